/*
 * Turns three host calls into key codes and hands them to the objects that asked for them. Each
 * handler binds one code and calls dispatch on the shared KeyboardManager, whose list of receivers
 * is guarded by a mutex.
 */
#include "Core/IO/HeadlessInterface/KeyboardTarget.h"

#include "Core/Utility/LockedPointer.h"

#include <algorithm>

namespace {
constinit LazyStaticPointer<KeyboardManager> sharedManager([] { return makeObject<KeyboardManager>(); });

uint32_t modifierCode(const PN<BaseDictionary>& parameters) {
    using enum KeyModifier;
    for (const KeyModifier modifier : {None, Shift, Control, Alt})
        if (BaseDictionary::boolForKey(parameters, nameOf(modifier)))
            return 3;
    return 0;
}
} // namespace

NN<KeyboardManager> KeyboardManager::sharedInstance() {
    return sharedManager.get();
}

void KeyboardManager::removeReceiver(const KeyboardReceiver& receiver) {
    const std::scoped_lock lock(mutex_);
    // Drops all entries of the receiver, also when it was added several times for different keys.
    std::erase_if(receivers_, [&](const Entry& entry) { return entry.receiver == &receiver; });
}

void KeyboardManager::dispatch(uint32_t keyCode, uint32_t modifierCode) const {
    // The lock covers the copying alone: keyPressed may add or remove receivers, which would
    // deadlock if the mutex were still held. The copies own their objects, so a receiver removed
    // meanwhile stays alive and still gets this key.
    const std::vector<Entry> receivers = [&] { // receivers may come and go meanwhile
        const std::scoped_lock lock(mutex_);
        return receivers_;
    }();
    // No key codes means every key, but an empty set matches none. A receiver with {257, 258}
    // isn't told of escape, 256.
    for (const Entry& entry : receivers)
        if (!entry.keyCodes || entry.keyCodes->contains(keyCode))
            entry.receiver->keyPressed(keyCode, modifierCode);
}

void KeyboardTarget::registerAPIs() {
    const std::pair<const char*, uint32_t> keys[] = {{"tab_pressed", KeyCode::tab},
                                                     {"escape_pressed", KeyCode::escape},
                                                     {"enter_pressed", KeyCode::enter}};
    for (const auto& [name, keyCode] : keys)
        addAPI(BaseString::stringWithBytes(name), [keyCode = keyCode](ApiHandlerContext& context) {
            KeyboardManager::sharedInstance()->dispatch(keyCode, modifierCode(context.parameters));
        });
}
