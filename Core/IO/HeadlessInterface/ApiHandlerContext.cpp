/*
 * Gathers what a handler finds wrong with its parameters and words it for the log.
 * rejectParameters sets the status and collects names, from which rejectionReason later makes one
 * sentence; logOthersThan collects unknown names without touching the status.
 */
#include "Core/IO/HeadlessInterface/ApiHandlerContext.h"

#include "Core/Utility/BaseException.h"

#include <algorithm>

// Several calls add up, and a name that is already there isn't added twice. Without names only the
// status changes.
void ApiHandlerContext::rejectParameters(std::initializer_list<KeyRef> names) {
    status = HeadlessInterfaceStatus::API_InvalidOrMissingParameters;
    for (const KeyRef name : names)
        if (const std::string text(static_cast<const BaseString*>(name.object())->text());
            std::ranges::find(rejected, text) == rejected.end())
            rejected.push_back(text);
}

// The first missing parameter is reported alone. If all are present, they are listed together:
// "uuid", "depth" can't be used.
std::string ApiHandlerContext::rejectionReason() const {
    if (rejected.empty())
        return "what is stored can't be read or written";
    std::string names;
    for (const std::string& name : rejected) {
        const std::string quoted = '"' + name + '"';
        if (!BaseDictionary::objectForKey(parameters, BaseString::stringWithText(name)))
            return quoted + " is missing";
        names += names.empty() ? quoted : ", " + quoted;
    }
    return names + " can't be used";
}

void ApiHandlerContext::logOthersThan(std::initializer_list<std::string_view> known,
                                      const PN<BaseDictionary>& values) {
    // Sorted, so that the same request gives the same order. Keys that are no strings are passed
    // over.
    for (const auto& [key, value] : BaseDictionary::entries(values, KeyOrder::Sorted))
        if (const PN<BaseString> name = asBaseString(key); name && !std::ranges::count(known, name->text()))
            unread.emplace_back(name->text());
}

void ApiHandlerContext::throwExceptionWithReason(TextView reason) {
    throw BaseException(
        BaseDictionary::dictionaryWithKeysAndValues({{"error", BaseString::stringWithText(reason)}}));
}
