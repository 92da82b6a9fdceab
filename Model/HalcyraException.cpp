#include "Model/HalcyraException.h"

#include "Core/Utility/BaseValidationResults.h"

HalcyraException::HalcyraException(const NN<BaseString>& key, const NN<BaseString>& text,
                                   const NN<BaseString>& info)
    : BaseException(Information{
          BaseDictionary::dictionaryWithKeysAndValues({{"key", key}, {"text", text}, {"info", info}})}) {}

NN<BaseValidationMessage> HalcyraException::toValidationMessage() const {
    return makeObject<BaseValidationMessage>(ValidationSeverity::Error,
                                             BaseDictionary::stringForKey(information(), "key").nonNull(),
                                             BaseDictionary::stringForKey(information(), "text").nonNull());
}
