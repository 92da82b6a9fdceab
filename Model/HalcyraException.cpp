/*
 * Stores the code's name, the reason and the details as the exception's information; toIssue
 * passes on the code and reason but leaves out the details.
 */
#include "Model/HalcyraException.h"

HalcyraException::HalcyraException(IssueCode code, const NN<BaseString>& reason,
                                   const NN<BaseString>& details)
    : BaseException(Information{BaseDictionary::dictionaryWithKeysAndValues(
          {{"key", nameOf(code)}, {"text", reason}, {"info", details}})}),
      code_(code) {}

DiveIssue HalcyraException::toIssue() const {
    return {.code = code_, .reason = BaseDictionary::stringForKey(information(), "text").nonNull()};
}
