#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/SmartEnumBase.h"

#include <string>
#include <vector>

// How a headless call ended. The host reads a failure as "Error 3 (API_InvalidOrMissingParameters)".
enum class HeadlessInterfaceStatus : uint8_t {
    None,
    TargetInvalid,
    API_InvalidForTarget,
    API_InvalidOrMissingParameters,
    ExceptionWhenComputingValue,
};
constexpr SmartEnumBase namesOf(HeadlessInterfaceStatus) {
    return "None, TargetInvalid, API_InvalidForTarget, API_InvalidOrMissingParameters, "
           "ExceptionWhenComputingValue,,U8";
}

// What a handler function gets, and what it answers.
struct ApiHandlerContext {
    const PN<BaseDictionary> parameters; // null when the request has none
    const NN<BaseDictionary> answer;     // empty at first; the result unless the handler replaces that
    PN<BaseObject> result = answer;      // the object to answer, written to the host as JSON
    HeadlessInterfaceStatus status = HeadlessInterfaceStatus::None;
    std::vector<std::string> rejected = {}; // names of parameters
    std::vector<std::string> unread = {};   // and of those that are no parameters

    // The handler cannot use its parameters: what it has answered is not sent. The log tells a host's
    // developer which of those that are named is missing, or that they are of no use. Without names it is
    // what is stored that can't be read or written.
    void rejectParameters(std::initializer_list<KeyRef> names = {});
    std::string rejectionReason() const; // "uuid" is missing
    // For handlers whose parameters have defaults, which a misspelt one would get unnoticed: the log names
    // all but the known ones. The values are the parameters, or a group of them.
    void logOthersThan(std::initializer_list<std::string_view> known, const PN<BaseDictionary>& values);
    // For input that a handler refuses: ends the request with ExceptionWhenComputingValue.
    [[noreturn]] static void throwExceptionWithReason(TextView reason);
};
