/*
 * Runs a handler in one of two forms: a function that works on an ApiHandlerContext, or else an
 * override of handle.
 */
#include "Core/IO/HeadlessInterface/HeadlessInterfaceAPIHandlerAbstract.h"

#include "Core/Utility/BaseException.h"

PN<BaseObject> HeadlessInterfaceAPIHandlerAbstract::execute(const PN<BaseDictionary>& parameters,
                                                            const NN<BaseDictionary>& result,
                                                            HeadlessInterfaceStatus& status) {
    if (!function_)
        return handle(parameters, result, status);
    // The result starts as the new, empty answer, so a function that only fills the answer needs
    // to set nothing else. The dictionary passed in as result is used by handle alone.
    ApiHandlerContext context{
        .parameters = parameters, .answer = makeObject<BaseDictionary>(), .status = status};
    (*function_)(context);
    // The context has its own copy of the status, so a change reaches the caller only by this
    // line.
    status = context.status;
    return std::move(context.result);
}

// Without an override the answer is null and the status stays as it was.
PN<BaseObject> HeadlessInterfaceAPIHandlerAbstract::handle(const PN<BaseDictionary>&,
                                                           const NN<BaseDictionary>&,
                                                           HeadlessInterfaceStatus&) {
    return nullptr;
}

void HeadlessInterfaceAPIHandlerAbstract::throwExceptionWithReason(TextView reason) {
    throw BaseException(
        BaseDictionary::dictionaryWithKeysAndValues({{"error", BaseString::stringWithText(reason)}}));
}
