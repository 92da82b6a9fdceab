// The functions through which the host reaches the headless interface and takes part in the engine's
// notifications. Each works in an autorelease pool of its own, and no exception leaves it.

#include "Core/IO/BaseFile.h"
#include "Core/IO/HeadlessInterface/HeadlessInterfaceAPIManager.h"
#include "Core/IO/HeadlessInterface/HostSubscriptions.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/JSONParser.h"
#include "Host/Halcyra.h"

// Calls answer exactly once, before it returns. The text belongs to objects of this call, so the
// host must copy it inside the callback and not keep the pointer.
void vtCallInterface(const char* request, void (*answer)(const char* text)) {
    BaseAutoreleasePool pool;
    PN<BaseString> text;
    // An exception ends the call with text still null, which leads to the error answer below.
    runGuardedForHost("vtCallInterface", [&] {
        text =
            HeadlessInterfaceAPIManager::getAPIManager()->callInterface(BaseString::stringWithBytes(request));
    });
    // The host waits for one answer, whatever happens.
    answer(text ? text->bytes() : "Error 4 (ExceptionWhenComputingValue)");
}

// receive is called at most once, and not at all when nothing could be read; the host has to take
// a return without a call as a failure. The bytes must be copied inside the callback.
void vtLoadResource(const char* nameOrPath, void (*receive)(const void* bytes, size_t length)) {
    BaseAutoreleasePool pool;
    PN<BaseBuffer> buffer;
    runGuardedForHost("vtLoadResource", [&] {
        const NN<BaseString> name = BaseString::stringWithBytes(nameOrPath);
        // "/tmp/a.png", "C:/a.png" and "C:\a.png" count as paths. A relative name such as
        // "icons/a.png" matches none of the three and is looked up as a resource.
        const bool isPath =
            name->hasPrefix("/") || name->indexOfString(":/") >= 0 || name->indexOfString(":\\") >= 0;
        buffer = isPath ? BaseFile::readContentsAtPath(name) : StoragePaths::bufferFromResource(name);
    });
    if (buffer)
        receive(buffer->bytes(), static_cast<size_t>(buffer->length()));
}

void setNativeSideMessageCallback(void (*receive)(int64_t subscriber, const char* name, const char* json)) {
    HostSubscriptions::setCallback(receive);
}

void subscribeToSharedNotificationCenter(int64_t subscriber, const char* label, const char* name) {
    BaseAutoreleasePool pool;
    runGuardedForHost("subscribeToSharedNotificationCenter", [&] {
        HostSubscriptions::subscribe(subscriber, BaseString::stringWithBytes(label),
                                     BaseString::stringWithBytes(name));
    });
}

// The number and the name say which subscription ends; the label given when subscribing is not
// needed.
void unsubscribeFromSharedNotificationCenter(int64_t subscriber, const char* name) {
    BaseAutoreleasePool pool;
    runGuardedForHost("unsubscribeFromSharedNotificationCenter",
                      [&] { HostSubscriptions::unsubscribe(subscriber, BaseString::stringWithBytes(name)); });
}

void unsubscribeAllFromSharedNotificationCenter(int64_t subscriber) {
    BaseAutoreleasePool pool;
    runGuardedForHost("unsubscribeAllFromSharedNotificationCenter",
                      [&] { HostSubscriptions::unsubscribeAll(subscriber); });
}

bool hasSubscriberInSharedNotificationCenter(const char* name) {
    BaseAutoreleasePool pool;
    // Stays false when the question itself fails, so the host cannot tell an error from a missing
    // subscriber.
    bool isSubscribed = false;
    runGuardedForHost("hasSubscriberInSharedNotificationCenter", [&] {
        isSubscribed = NotificationCenter::sharedInstance()->hasSubscriber(BaseString::stringWithBytes(name));
    });
    return isSubscribed;
}

// Subscribers that asked for the caller's thread run inside this call. An exception from one of
// them ends in the guard and does not reach the host.
void notifySharedSide(const char* name, const char* json) {
    BaseAutoreleasePool pool;
    runGuardedForHost("notifySharedSide", [&] {
        // A text that is no object still posts the notification, without data.
        const PN<BaseDictionary> data =
            asBaseDictionary(JSONParser::parseString(BaseString::stringWithBytes(json)));
        NotificationCenter::sharedInstance()->notify(BaseString::stringWithBytes(name), data);
    });
}
