#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/NotificationThread.h"

class SettingsGroup;

// What an observer of a setting receives.
class ConfigurationMessage final : public BaseObject {
public:
    ConfigurationMessage(const NN<BaseString>& keyPath, const PN<BaseObject>& value, uint16_t flags)
        : keyPath_(keyPath), value_(value), flags_(flags) {}

    // The key within its group; the whole key path when the message comes with the registration.
    const NN<BaseString>& keyPath() const { return keyPath_; }
    const PN<BaseObject>& value() const { return value_; } // null after a removal
    uint16_t flags() const { return flags_; }              // KeyObserverFlags

private:
    const Owned<BaseString> keyPath_;
    const Owned<BaseObject> value_;
    const uint16_t flags_;
};

enum class ConfigurationScope : uint8_t { System, Admin, User, Volatile };

// The engine's settings: values under key paths such as "debug.logNotifications", that is a group and a key. A group is a
// JSON file for each scope; reading goes from the user's down to the system's, then to built-in defaults. Changes are
// written by a thread of the manager, some 10 ms after the first. Safe from any thread.
class ConfigurationManager final : public BaseKeyPathStorageObject, public BaseThread {
public:
    using Observer = void(const NN<ConfigurationMessage>&);

    // The settings that last, under "config" in the private folder.
    static NN<ConfigurationManager> sharedInstance();
    // Switches for the time of the run: in memory, without files and without a thread.
    static NN<ConfigurationManager> getGlobals();
    // Tells the user and ends the process 5 s later.
    static void exit();

    explicit ConfigurationManager(const PN<BaseString>& root);
    ~ConfigurationManager() override;

    PN<BaseObject> getValue(TextView keyPath);
    bool hasValue(TextView keyPath); // in the user's scope alone
    // The value when it is a number, or a text for getString; else the default.
    bool getBool(TextView keyPath);
    double getDouble(TextView keyPath, double defaultValue);
    int64_t getInteger(TextView keyPath);
    PN<BaseString> getString(TextView keyPath);
    // False when a lower scope forbids it.
    bool setValue(TextView keyPath, const ValueRef& value);
    void removeValue(TextView keyPath);

    // Of the groups used so far in this run.
    NN<BaseDictionary> getAllSettings();
    NN<BaseStringArray> getAllKeyPaths();

    // Without a callback the owner's observeValueForKeyPath is called. Initial values are delivered at once on the calling
    // thread: none for null, the current value for an empty dictionary, else its entries.
    void addObserver(const NN<BaseObject>& owner, TextView keyPath, FunctionArgument<Observer> callback,
                     NotificationThread mode = NotificationThread::Default,
                     const PN<BaseDictionary>& initialValues = nullptr);
    void addObserverForKeyPaths(const NN<BaseObject>& owner, std::initializer_list<const char*> keyPaths,
                                FunctionArgument<Observer> callback,
                                NotificationThread mode = NotificationThread::Default,
                                const PN<BaseDictionary>& initialValues = nullptr);
    void removeObserver(const BaseObject& owner, TextView keyPath);

    void savePendingModifications(); // now, on the calling thread

    // For the groups.
    PN<SettingsGroup> groupForKeyPath(TextView keyPath, ConfigurationScope scope);
    void markGroupPending(const NN<SettingsGroup>& group);

    // BaseObject
    LiteralString getClass() const override;

protected:
    // BaseThread
    void run() override;

private:
    Owned<BaseString> root_; // null in memory
    const Owned<BaseDictionary> groups_[4] = {makeObject<BaseDictionary>(), makeObject<BaseDictionary>(),
                                              makeObject<BaseDictionary>(), makeObject<BaseDictionary>()};
    const Owned<BaseArray> pendingGroups_ = makeObject<BaseArray>();
};
