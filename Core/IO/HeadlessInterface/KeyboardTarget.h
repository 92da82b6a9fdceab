#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

#include <mutex>
#include <optional>
#include <set>
#include <vector>

namespace KeyCode {
constexpr uint32_t escape = 256, enter = 257, tab = 258;
} // namespace KeyCode

enum class KeyModifier : uint8_t { None, Shift, Control, Alt };
constexpr SmartEnumBase namesOf(KeyModifier) {
    return "None, Shift, Control, Alt,U8";
}

// For objects that the user can operate by keys.
class KeyboardReceiver {
public:
    // The modifier code is 3 with any modifier key and 0 without.
    virtual void keyPressed(uint32_t keyCode, uint32_t modifierCode) = 0;

protected:
    ~KeyboardReceiver() = default;
};

// Hands the keys that the host reports to the receivers, in the order in which they were added.
class KeyboardManager final : public BaseObject {
public:
    static NN<KeyboardManager> sharedInstance();

    // The receiver lives until it is removed. Without key codes it gets every key.
    template <std::derived_from<KeyboardReceiver> Receiver>
    void addReceiver(const NN<Receiver>& receiver,
                     std::optional<std::set<uint32_t>> keyCodes = std::nullopt) {
        const std::scoped_lock lock(mutex_);
        receivers_.push_back({receiver, receiver.get(), std::move(keyCodes)});
    }
    void removeReceiver(const KeyboardReceiver& receiver);
    void dispatch(uint32_t keyCode, uint32_t modifierCode) const;

private:
    struct Entry {
        Owned<BaseObject> object;
        KeyboardReceiver* receiver;
        std::optional<std::set<uint32_t>> keyCodes;
    };
    mutable std::mutex mutex_;
    std::vector<Entry> receivers_;
};

// "Keyboard": the host reports keys that mean something beyond the field that has the focus.
class KeyboardTarget final : public HeadlessInterfaceTarget {
public:
    KeyboardTarget() : HeadlessInterfaceTarget("Keyboard"_S) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;
};
