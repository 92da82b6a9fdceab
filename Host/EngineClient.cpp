/*
 * Turns a request written as text into a call of the engine's C interface and collects what the
 * engine says as lines. startEngine() has to come first, as it loads the library in which call()
 * looks up each function. play() then hands a request to send() and takes the lines from the
 * transcript, which the callbacks fill: "< " begins an answer, "! " a notification.
 */
#include "Host/EngineClient.h"

#include "Host/Halcyra.h"
#include "Host/Transcript.h"

#include <iostream>
#include <sstream>
#include <stdexcept>

#include <dlfcn.h>

namespace {

void* library = nullptr;

// Function is the type declared in Halcyra.h, so the compiler checks the arguments although
// dlsym() gives only an address.
template <class Function, class... Arguments>
auto call(const char* name, Arguments... arguments) {
    auto* function = reinterpret_cast<Function*>(dlsym(library, name));
    using Result = decltype(function(arguments...));
    if (function)
        return function(arguments...);
    std::cerr << "The library has no " << name << ".\n";
    // A zero, false or null, and valid for void too. A missing hcCorrectVideo thus counts as not
    // started, and a missing hcLocalize gives no answer.
    return Result();
}

// Calls an exported function by its name.
#define CALL(function, ...) call<decltype(function)>(#function __VA_OPT__(, ) __VA_ARGS__)

// The callbacks have no other way to pass on what the engine says. Never destroyed: its threads may still
// speak.
Transcript& transcript = *new Transcript;

void receiveAnswer(const char* text) {
    transcript.add(std::string("< ") + text);
}

void receiveResource(const void*, size_t length) {
    transcript.add("< " + std::to_string(length) + " bytes");
}

void ignoreProgress(int32_t, double) {}

// An empty text means success, which gets a word of its own in the transcript.
void receiveCompletion(int32_t, const char* error) {
    transcript.complete(*error ? error : "corrected");
}

void receiveNotification(int64_t subscriber, const char* name, const char* json) {
    transcript.add("! " + std::to_string(subscriber) + ' ' + name + ' ' + json);
}

// Splits a request at blanks. Where the last argument is read with getline, it takes the rest of
// the line and may contain blanks itself.
void send(const std::string& request) {
    std::istringstream arguments(request);
    std::string function, label, name, text;
    int64_t subscriber = 0;
    arguments >> function;
    if (function == "subscribeToSharedNotificationCenter") {
        arguments >> subscriber >> label >> name;
        CALL(subscribeToSharedNotificationCenter, subscriber, label.c_str(), name.c_str());
    } else if (function == "unsubscribeFromSharedNotificationCenter") {
        arguments >> subscriber >> name;
        CALL(unsubscribeFromSharedNotificationCenter, subscriber, name.c_str());
    } else if (function == "unsubscribeAllFromSharedNotificationCenter") {
        arguments >> subscriber;
        CALL(unsubscribeAllFromSharedNotificationCenter, subscriber);
    } else if (function == "hasSubscriberInSharedNotificationCenter") {
        arguments >> name;
        receiveAnswer(CALL(hasSubscriberInSharedNotificationCenter, name.c_str()) ? "true" : "false");
    } else if (function == "notifySharedSide") {
        arguments >> name >> std::ws;
        // Reading fails when nothing follows the name, and the engine then gets null instead of an
        // empty text.
        const bool hasData = !std::getline(arguments, text).fail();
        CALL(notifySharedSide, name.c_str(), hasData ? text.c_str() : nullptr);
    } else if (function == "vtLoadResource") {
        std::getline(arguments >> std::ws, text);
        CALL(vtLoadResource, text.c_str(), receiveResource);
    } else if (function == "hcCallLibrary") {
        std::getline(arguments >> std::ws, text);
        CALL(hcCallLibrary, text.c_str(), receiveAnswer);
    } else if (function == "hcCorrectVideo") {
        std::string input, output;
        std::getline(arguments >> input >> output >> std::ws, text);
        // Announced before the call, since the job's thread may report its end before the call
        // returns.
        transcript.expectCompletion();
        // With 0 there is no job to report an end, so it is reported here; otherwise play() would
        // go on waiting for it.
        if (!CALL(hcCorrectVideo, input.c_str(), output.c_str(), text.c_str(), nullptr, ignoreProgress,
                  receiveCompletion))
            transcript.complete("not started");
    } else if (function == "hcLoadLanguage") {
        arguments >> name;
        CALL(hcLoadLanguage, name.c_str());
    } else if (function == "hcLocalize") {
        std::getline(arguments >> std::ws, text);
        if (const char* localized = CALL(hcLocalize, text.c_str()))
            receiveAnswer(localized);
    } else {
        // Passes the whole request, as its first word, already read into function, belongs to the
        // JSON.
        CALL(vtCallInterface, request.c_str(), receiveAnswer);
    }
}

} // namespace

void startEngine(const std::string& libraryPath, const std::string& storageRoot) {
    // RTLD_NOW resolves the library's undefined functions at once, so that a missing one fails
    // here and not in a later call.
    library = dlopen(libraryPath.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library)
        throw std::runtime_error(dlerror());
    CALL(hcStart, storageRoot.c_str());
    CALL(setNativeSideMessageCallback, receiveNotification);
}

std::vector<std::string> play(const Exchange& exchange) {
    send(exchange.request);
    // Notifications arrive only while the event loop runs, so the transcript gets a function that
    // runs it. This has to happen on the thread that called startEngine().
    return transcript.take(exchange.expected, [] { CALL(hcRunEventLoopOnce); });
}
