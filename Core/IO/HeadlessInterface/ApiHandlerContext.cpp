#include "Core/IO/HeadlessInterface/ApiHandlerContext.h"

#include "Core/Utility/BaseException.h"

void ApiHandlerContext::throwExceptionWithReason(TextView reason) {
    throw BaseException(
        BaseDictionary::dictionaryWithKeysAndValues({{"error", BaseString::stringWithText(reason)}}));
}
