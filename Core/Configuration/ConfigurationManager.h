#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/NotificationThread.h"

#include <mutex>

class SettingsGroup;

// What an observer of a setting receives.
class ConfigurationMessage final : public BaseObject {
public:
    using Observer = void(const NN<ConfigurationMessage>&);

    ConfigurationMessage(const NN<BaseString>& keyPath, const PN<BaseObject>& value, uint16_t flags)
        : keyPath_(keyPath), value_(value), flags_(flags) {}

    // The key within its group; the whole key path when the message comes with the registration.
    const NN<BaseString>& keyPath() const { return keyPath_; }
    const PN<BaseObject>& value() const { return value_; } // null after a removal
    uint16_t flags() const { return flags_; }              // KeyObserverFlags

    // Calls the callback, or without one the owner's observeValueForKeyPath.
    void deliver(const NN<BaseObject>& owner, const PN<BaseFunction<Observer>>& callback) const;

private:
    const Owned<BaseString> keyPath_;
    const Owned<BaseObject> value_;
    const uint16_t flags_;
};

enum class ConfigurationScope : uint8_t { System, Admin, User, Volatile };

// The engine's settings: values under key paths such as "debug.logNotifications", that is a group and a key.
// A key path of any other number of pieces names its last piece in the group "default". Each group is a file
// of JSON for each scope. Reading goes from the user's scope down to the system's, writing to the user's.
// Changes are written by a thread of the manager, some 10 ms after the first; a group that can't be written
// is tried again every 10 s. Safe from any thread.
class ConfigurationManager final : public BaseKeyPathStorageObject, public BaseThread {
public:
    using Observer = ConfigurationMessage::Observer;

    // The settings that last, under "config" in the private folder. Asked for before that folder is known,
    // they last as long as the process.
    static NN<ConfigurationManager> sharedInstance();
    // Switches for the time of the run: in memory, without files and without a thread.
    static NN<ConfigurationManager> getGlobals();
    // Lets the local time and the notification log follow their settings, and work that pauses in the
    // background the switch "Background". For the start of the engine, once the folders are known.
    static void connectServices();
    // Tells the user and ends the process 5 s later.
    static void exit();

    // Null means the folder of the shared settings, ":memory:" none.
    explicit ConfigurationManager(const PN<BaseString>& root);
    ~ConfigurationManager() override; // writes what is pending

    PN<BaseObject> getValue(TextView keyPath);
    bool hasValue(TextView keyPath); // in the user's scope alone
    // The value when it is a number, or a text for getString; else the default.
    bool getBool(TextView keyPath);
    double getDouble(TextView keyPath, double defaultValue);
    int64_t getInteger(TextView keyPath);
    PN<BaseString> getString(TextView keyPath);
    // False when a lower scope forbids it, and for the key "checksum", which the files use themselves.
    bool setValue(TextView keyPath, const ValueRef& value);
    void removeValue(TextView keyPath);

    // The user's, of the groups used so far in this run; passwords enciphered.
    NN<BaseDictionary> getAllSettings();
    NN<BaseStringArray> getAllKeyPaths(); // sorted

    // Whether an observer hears at once, on the calling thread, of the current value of its first key path.
    enum class InitialValue : uint8_t { Skip, Deliver };
    // Without a callback the owner's observeValueForKeyPath is called.
    void addObserver(const NN<BaseObject>& owner, TextView keyPath, FunctionArgument<Observer> callback,
                     NotificationThread mode = NotificationThread::Default,
                     InitialValue initialValue = InitialValue::Skip);
    void addObserverForKeyPaths(const NN<BaseObject>& owner, std::initializer_list<TextView> keyPaths,
                                FunctionArgument<Observer> callback,
                                NotificationThread mode = NotificationThread::Default,
                                InitialValue initialValue = InitialValue::Skip);
    void removeObserver(const BaseObject& owner, TextView keyPath);

    // Writes what has changed, on the calling thread. False when a group can't be written; it stays pending.
    bool savePendingModifications();

    // For the groups.
    NN<SettingsGroup> groupForKeyPath(TextView keyPath, ConfigurationScope scope);
    void markGroupPending(const NN<SettingsGroup>& group);

    // BaseObject
    LiteralString getClass() const override;

protected:
    // BaseThread
    void run() override;

private:
    NN<SettingsGroup> groupNamed(const NN<BaseString>& name, ConfigurationScope scope);
    Owned<SettingsGroup> createGroup(const NN<BaseString>& name, ConfigurationScope scope);
    enum class FailedGroups : uint8_t { Wait, Retry };
    bool saveGroups(FailedGroups failed);

    const Owned<BaseString> root_; // null in memory
    const Owned<BaseDictionary> groups_[4] = {makeObject<BaseDictionary>(), makeObject<BaseDictionary>(),
                                              makeObject<BaseDictionary>(), makeObject<BaseDictionary>()};
    std::mutex creation_; // of groups: two objects for one file would undo each other's changes
    const Owned<BaseArray> pendingGroups_ = makeObject<BaseArray>();
    const Owned<BaseArray> failedGroups_ = makeObject<BaseArray>(); // could not be written the last time
    std::mutex saving_; // whoever saves next returns after a save that is under way
};
