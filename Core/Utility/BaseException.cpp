/*
 * Gathers what is known at the throw into one dictionary and renders it as text on demand. The
 * constructor stores the source location, class name, raw return addresses and payload under
 * string keys; the other methods read those keys back and put up with entries that a derived kind
 * left out. Addresses are resolved to functions and lines only in getStackTrace(), which keeps
 * that cost away from the throw.
 */
#include "Core/Utility/BaseException.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/DynamicArray.h"
#include "Core/Utility/TextFormat.h"
#include "Platform/StackTrace.h"

#include <array>

namespace {
using CallStack = DynamicArray<void*>; // return addresses, innermost first

// Fills a fixed buffer and passes on only the part that captureStack() reports as filled.
Owned<CallStack> currentCallStack() {
    std::array<void*, Platform::maximumStackDepth> addresses;
    return makeObject<CallStack>(std::span(addresses).first(Platform::captureStack(addresses)));
}
} // namespace

BaseException::BaseException(const PN<BaseObject>& payload, LiteralString className,
                             const std::source_location& location)
    : information_(BaseDictionary::dictionaryWithKeysAndValues({
          {"file", location.file_name()},
          {"line", location.line()},
          {"column", location.column()},
          {"function", location.function_name()},
          {"class", BaseString::stringWithLiteral(className)},
          {"stack", currentCallStack()},
          {"payload", payload},
      })) {}

PN<BaseObject> BaseException::payload() const {
    return BaseDictionary::objectForKey(information_, "payload");
}

// A kind with entries of its own has none of the usual ones.

NN<BaseString> BaseException::description() const {
    // Without the usual entries this reads "BaseException thrown at :0:0 in : " and then the
    // payload. The shortened path is a temporary that lives until the call returns, so its c_str()
    // stays valid.
    return BaseString::stringWithFormat(
        "%s thrown at %s:%d:%d in %s: %@",
        BaseDictionary::stringForKeyWithDefault(information_, "class", "BaseException"_S),
        shortSourcePath(TextView(BaseDictionary::stringForKey(information_, "file"))).c_str(),
        BaseDictionary::intForKey(information_, "line"), BaseDictionary::intForKey(information_, "column"),
        BaseDictionary::stringForKeyWithDefault(information_, "function", BaseString::emptyString()),
        payload());
}

NN<BaseString> BaseException::shortDescription() const {
    // A payload {"error": "no gas"} gives the kind, a colon and {"error":"no gas"}; a null payload
    // gives "null" after the colon.
    return BaseString::stringWithFormat(
        "%s:%s", BaseDictionary::stringForKeyWithDefault(information_, "class", "BaseException"_S),
        BaseObject::toStringWithFormat(payload(), TextFormat::digestJSON));
}

const char* BaseException::what() const noexcept {
    // The caller gets a bare pointer, so the text has to be kept in the exception; a temporary
    // would be gone on return.
    if (!what_)
        what_ = shortDescription();
    return what_->bytes();
}

NN<BaseString> BaseException::getStackTrace() const {
    FormatBuffer text;
    text.appendString("Exception stack trace:\n");
    const PN<BaseObject> entry = BaseDictionary::objectForKey(information_, "stack");
    // Null when the entry is missing or of another class. The loop then gets an empty span and the
    // heading stands alone.
    const auto* stack = dynamic_cast<const CallStack*>(entry.get());
    for (const void* address : stack ? stack->items() : std::span<void* const>()) {
        const Platform::SourcePlace place = Platform::resolveReturnAddress(address);
        text.appendByte('\t');
        // A frame with no known file shows its function only. Otherwise the directories are
        // skipped: in "/a/b.cpp" the last separator is at 2, so printing starts at 3.
        if (!place.file.empty())
            text.appendFormat("%s:%d: ", place.file.c_str() + place.file.find_last_of("/\\") + 1, place.line);
        text.appendString(place.function);
        text.appendByte('\n');
    }
    return text.makeString();
}

void BaseException::log() const {
    // Asking first avoids building a text that no one takes, above all the trace with its symbol
    // lookups.
    if (DebugManager::takes(LogLevel::Error))
        DebugManager::log(LogLevel::Error, "%s", description());
    if (DebugManager::takes(LogLevel::Debug))
        DebugManager::log(LogLevel::Debug, "%s", getStackTrace());
}
