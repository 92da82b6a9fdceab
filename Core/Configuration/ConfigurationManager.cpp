/*
 * Keeps settings as groups of keys in several scopes, each group in a JSON file below the root
 * folder or in memory only. A key path is split into group and key, and groupNamed makes the group
 * when it is first needed. Reading goes from the user's scope down to the system's; writing goes
 * to the user's scope, if the lower ones allow it, and observers are registered there too. A
 * changed group is marked as pending, which wakes the manager's thread to save it. There are two
 * managers, one for stored settings and one for globals in memory.
 */
#include "Core/Configuration/ConfigurationManager.h"

#include "Core/Configuration/SettingsGroup.h"
#include "Core/Configuration/UserAlert.h"
#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/LocalTimeAdapter.h"
#include "Platform/Clock.h"

#include <cstdlib>

void ConfigurationMessage::deliver(const NN<BaseObject>& owner,
                                   const PN<BaseFunction<Observer>>& callback) const {
    // A callback takes the place of the owner's own method; BaseUnitFormatter, for one, registers
    // without a callback and is called through observeValueForKeyPath.
    if (callback)
        (*callback)(NN<ConfigurationMessage>(*this));
    else
        owner->observeValueForKeyPath(keyPath_, value_, flags_);
}

// The two managers

namespace {
constinit LazyStaticPointer<ConfigurationManager> sharedManager([] {
    // The process can end before the manager's thread has written the latest changes.
    std::atexit([] {
        BaseAutoreleasePool pool; // any thread of the host may end the process
        runGuarded("ConfigurationManager",
                   [] { ConfigurationManager::sharedInstance()->savePendingModifications(); });
    });
    return makeObject<ConfigurationManager>(nullptr);
});

constinit LazyStaticPointer<ConfigurationManager> globals([] {
    // Creating the globals also fills these hooks, which answer and watch the "Background" value.
    FoundationHooks::isInBackground = [] {
        return ConfigurationManager::getGlobals()->getBool("Background");
    };
    // The function is moved into the callback, which owns it from then on. It runs on the thread
    // that changes the value.
    FoundationHooks::observeBackground = [](const NN<BaseObject>& observer,
                                            FunctionArgument<void(bool)> function) {
        ConfigurationManager::getGlobals()->addObserver(
            observer, "Background",
            [function = Owned<BaseFunction<void(bool)>>(std::move(function))](
                const NN<ConfigurationMessage>& message) {
                (*function)(BaseObject::boolValue(message->value()));
            },
            NotificationThread::Caller);
    };
    return makeObject<ConfigurationManager>(":memory:"_S);
});

// Null means that nothing is stored in files, either on request with ":memory:" or because there
// is no private folder. An empty root counts like a missing one and leads to the folder "config"
// in the private one.
PN<BaseString> rootFolder(const PN<BaseString>& root) {
    if (root && root->text() == ":memory:")
        return nullptr;
    if (root && root->length())
        return root;
    const NN<BaseString> privateFolder = StoragePaths::privateDirectory();
    return privateFolder->length() ? PN<BaseString>(privateFolder->stringByAppendingPathComponent("config"))
                                   : nullptr;
}
} // namespace

NN<ConfigurationManager> ConfigurationManager::sharedInstance() {
    return sharedManager.get();
}
NN<ConfigurationManager> ConfigurationManager::getGlobals() {
    return globals.get();
}

ConfigurationManager::ConfigurationManager(const PN<BaseString>& root)
    : BaseThread(static_cast<BaseObject&>(*this), ThreadFlags::Unretained), root_(rootFolder(root)) {
    // Without a folder there is nothing to write, so no thread is started.
    if (!root_)
        return;
    BaseFile::createDirectoryAtPath(root_);
    // Last, when the folder exists and the members that run() uses are ready.
    start();
}

ConfigurationManager::~ConfigurationManager() {
    // The thread has to end before the members go. What it had not written yet is then saved here,
    // together with groups whose last attempt failed.
    stop();
    savePendingModifications();
}

LiteralString ConfigurationManager::getClass() const {
    return "ConfigurationManager";
}

void ConfigurationManager::connectServices() {
    // Called for its effect: it fills the hooks in FoundationHooks.
    getGlobals();
    const NN<ConfigurationManager> settings = sharedInstance();
    // The callback ignores its message and reads all four settings anew, so it doesn't matter
    // which one changed, and the single initial delivery is enough.
    settings->addObserverForKeyPaths(
        UserSelectedTimeAdapter::sharedInstance(),
        {"timeZoneMode", "debug.timeZoneMode", "debug.timeZoneName", "debug.fixedOffsetTimeZone"},
        [](const NN<ConfigurationMessage>&) {
            const NN<ConfigurationManager> current = sharedInstance();
            UserSelectedTimeAdapter::sharedInstance()->applyConfiguration({
                .timeZoneMode = current->getInteger("timeZoneMode"),
                .debugTimeZoneMode = current->getInteger("debug.timeZoneMode"),
                .debugTimeZoneName = current->getString("debug.timeZoneName"),
                .debugFixedOffsetTimeZone = current->getDouble("debug.fixedOffsetTimeZone", 0),
            });
        },
        NotificationThread::Caller, InitialValue::Deliver);
    settings->addObserver(
        NotificationCenter::sharedInstance(), "debug.logNotifications",
        [](const NN<ConfigurationMessage>& message) {
            NotificationCenter::sharedInstance()->applyLogSetting(boolValue(message->value()));
        },
        NotificationThread::EventLoop, InitialValue::Deliver);
}

void ConfigurationManager::exit() {
    constexpr double timeToRead = 5; // s
    presentUserAlert("Application will exit"_S,
                     "The application will exit in few seconds. Please restart the application "
                     "manually to apply changes"_S);
    // Runs apart, so the caller isn't held up while the user reads the alert.
    BaseAsyncLambda::launch([] {
        sleep(timeToRead);
        // _Exit doesn't run the functions registered with atexit, so the save made there has to be
        // made here.
        sharedInstance()->savePendingModifications();
        std::_Exit(0);
    });
}

// Groups

namespace {
constexpr ConfigurationScope userScope = ConfigurationScope::User;
// Indexed with the scope, so the order has to follow that of ConfigurationScope.
constexpr const char* scopeNames[] = {"system", "admin", "user", "volatile"}; // also of the folders
constexpr char defaultGroup[] = "default";

// The scopes below the user's, lowest first.
constexpr ConfigurationScope lowerScopes[] = {ConfigurationScope::System, ConfigurationScope::Admin};
// Where values are looked for.
constexpr ConfigurationScope readScopes[] = {userScope, ConfigurationScope::Admin,
                                             ConfigurationScope::System};

// Splits a path with one point: "debug.timeZoneMode" is the key "timeZoneMode" in the group
// "debug". "Background" has no point and is a key in the group "default"; there rfind gives npos,
// and npos + 1 is 0, so the whole path is the key.
struct KeyPath {
    explicit KeyPath(TextView path)
        : group(BaseString::stringWithText(groupOf(path))),
          key(BaseString::stringWithText(path.substr(path.rfind('.') + 1))) {} // all of it without a point

    static std::string_view groupOf(TextView path) {
        const size_t point = path.find('.');
        return point != TextView::npos && point == path.rfind('.') ? path.substr(0, point) : defaultGroup;
    }

    const NN<BaseString> group, key;
};
} // namespace

NN<SettingsGroup> ConfigurationManager::groupForKeyPath(TextView keyPath, ConfigurationScope scope) {
    return groupNamed(KeyPath(keyPath).group, scope);
}

NN<SettingsGroup> ConfigurationManager::groupNamed(const NN<BaseString>& name, ConfigurationScope scope) {
    const NN<BaseDictionary> groups = groups_[static_cast<size_t>(scope)];
    // The usual way, without the lock, for a group that exists already.
    if (const PN<BaseObject> group = BaseDictionary::objectForKey(groups, name))
        return uncheckedCast<SettingsGroup>(group).nonNull();
    // Two threads may both have missed the group above. Under the lock the second one finds what
    // the first inserted, so there are not two objects for one file.
    const std::lock_guard guard(creation_);
    return uncheckedCast<SettingsGroup>(
               groups->objectForKeyOrInsert(name, [&] { return PN<BaseObject>(createGroup(name, scope)); }))
        .nonNull();
}

Owned<SettingsGroup> ConfigurationManager::createGroup(const NN<BaseString>& name, ConfigurationScope scope) {
    // A manager without a folder gives no group a file, whatever the scope.
    if (!root_)
        return makeObject<SettingsGroup>(nullptr, borrow(this), "Globals."_S);
    if (scope == ConfigurationScope::Volatile)
        return makeObject<SettingsGroup>(nullptr, borrow(this), "volatile."_S);
    const char* const folder = scopeNames[static_cast<size_t>(scope)];
    // The group "debug" of the user scope gets the file user/debug.json below the root and the
    // prefix "debug.". The default group has an empty prefix, as its keys stand without a group in
    // a key path.
    return makeObject<SettingsGroup>(
        BaseString::stringWithFormat("%S/%s/%S.json", root_, folder, name), borrow(this),
        name->text() == defaultGroup ? BaseString::emptyString() : BaseString::stringWithFormat("%S.", name));
}

// Values

PN<BaseObject> ConfigurationManager::getValue(TextView keyPath) {
    BaseAutoreleasePool pool;
    const KeyPath path(keyPath);
    // The first scope that has a value wins, so the user's value hides the admin's and that one
    // the system's. Volatile groups are not looked at.
    for (const ConfigurationScope scope : readScopes) {
        if (PN<BaseObject> value = groupNamed(path.group, scope)->getValue(path.key))
            return value;
        // The path may name a whole group.
        if (PN<BaseObject> group = BaseDictionary::objectForKey(groups_[static_cast<size_t>(scope)],
                                                                BaseString::stringWithText(keyPath)))
            return group;
    }
    return nullptr;
}

bool ConfigurationManager::hasValue(TextView keyPath) {
    BaseAutoreleasePool pool;
    const KeyPath path(keyPath);
    // Asks the user's scope only, while getValue goes on to the lower ones.
    return groupNamed(path.group, userScope)->hasValue(path.key);
}

bool ConfigurationManager::getBool(TextView keyPath) {
    BaseAutoreleasePool pool;
    const PN<BaseNumber> number = asBaseNumber(getValue(keyPath));
    // A missing value and one that is no number both count as false.
    return number && number->boolValue();
}

double ConfigurationManager::getDouble(TextView keyPath, double defaultValue) {
    BaseAutoreleasePool pool;
    const PN<BaseNumber> number = asBaseNumber(getValue(keyPath));
    return number ? number->doubleValue() : defaultValue;
}

int64_t ConfigurationManager::getInteger(TextView keyPath) {
    BaseAutoreleasePool pool;
    const PN<BaseNumber> number = asBaseNumber(getValue(keyPath));
    // The answer 0 can also mean that there is no number; getDouble lets the caller choose the
    // default instead.
    return number ? number->int64Value() : 0;
}

PN<BaseString> ConfigurationManager::getString(TextView keyPath) {
    return asBaseString(getValue(keyPath));
}

bool ConfigurationManager::setValue(TextView keyPath, const ValueRef& value) {
    BaseAutoreleasePool pool;
    const KeyPath path(keyPath);
    // The admin and system scopes can each lock a key. One refusal is enough, and then nothing is
    // written.
    for (const ConfigurationScope scope : lowerScopes)
        if (!groupNamed(path.group, scope)->allowsOverride(path.key))
            return false;
    return groupNamed(path.group, userScope)->setValue(PN<BaseObject>(value.get()), path.key, true);
}

void ConfigurationManager::removeValue(TextView keyPath) {
    BaseAutoreleasePool pool;
    const KeyPath path(keyPath);
    // Takes away the user's value only; getValue then finds that of a lower scope, if there is
    // one.
    groupNamed(path.group, userScope)->removeValue(path.key);
}

NN<BaseDictionary> ConfigurationManager::getAllSettings() {
    BaseAutoreleasePool pool;
    NN<BaseDictionary> settings = makeObject<BaseDictionary>();
    // Covers the user's scope and the groups made so far, without the values of lower scopes.
    for (const auto& [group, entries] : BaseDictionary::entries(groups_[static_cast<size_t>(userScope)])) {
        const NN<BaseString> groupName = checkedCast<BaseString>(group);
        for (const auto& [key, value] :
             BaseDictionary::entries(static_cast<SettingsGroup&>(*entries).storedValues())) {
            const NN<BaseString> name = checkedCast<BaseString>(key);
            // Puts the key path together again, the reverse of KeyPath: "debug" and "timeZoneMode"
            // give "debug.timeZoneMode", and a key of the default group stands alone.
            settings->setObjectForKey(value, groupName->text() == defaultGroup
                                                 ? name
                                                 : BaseString::stringWithFormat("%S.%S", groupName, name));
        }
    }
    return settings;
}

NN<BaseStringArray> ConfigurationManager::getAllKeyPaths() {
    return BaseDictionary::allKeyStrings(getAllSettings(), KeyOrder::Sorted);
}

// Observers

void ConfigurationManager::addObserver(const NN<BaseObject>& owner, TextView keyPath,
                                       FunctionArgument<Observer> callback, NotificationThread mode,
                                       InitialValue initialValue) {
    addObserverForKeyPaths(owner, {keyPath}, std::move(callback), mode, initialValue);
}

void ConfigurationManager::addObserverForKeyPaths(const NN<BaseObject>& owner,
                                                  std::initializer_list<TextView> keyPaths,
                                                  FunctionArgument<Observer> callback,
                                                  NotificationThread mode, InitialValue initialValue) {
    // The initial delivery below takes the first path, so the list must not be empty there.
    if (!keyPaths.size())
        return;
    BaseAutoreleasePool pool;
    // Settled once here, so the groups get the owner's own choice and not Default.
    if (mode == NotificationThread::Default)
        mode = owner->getNotificationThread();
    for (const TextView keyPath : keyPaths) {
        const KeyPath path(keyPath);
        // The callback is passed on without a move, because the next path and the initial delivery
        // need it too.
        groupNamed(path.group, userScope)->addObserver(owner, path.key, callback, mode);
    }
    // Delivered directly on the calling thread, whatever the mode, and once for the first path
    // only. It follows the registration, so a change in between is not missed. It carries the full
    // key path.
    if (initialValue == InitialValue::Deliver)
        makeObject<ConfigurationMessage>(BaseString::stringWithText(*keyPaths.begin()),
                                         getValue(*keyPaths.begin()),
                                         static_cast<uint16_t>(KeyObserverFlags::Unchanged))
            ->deliver(owner, callback);
}

void ConfigurationManager::removeObserver(const BaseObject& owner, TextView keyPath) {
    BaseAutoreleasePool pool;
    const KeyPath path(keyPath);
    groupNamed(path.group, userScope)->removeObserver(owner, path.key);
}

// Saving

void ConfigurationManager::markGroupPending(const NN<SettingsGroup>& group) {
    // Added under the lock of the waiting thread, which could otherwise check the list, find it
    // empty and go to sleep just before the group arrives. A group changed several times is in the
    // list once and is written once.
    notifyWithLock([&] { pendingGroups_->addObjectIfAbsent(group); });
}

bool ConfigurationManager::savePendingModifications() {
    // An explicit save also tries the failed groups at once, without waiting for their next turn.
    return saveGroups(FailedGroups::Retry);
}

bool ConfigurationManager::saveGroups(FailedGroups failed) {
    // The manager's thread and callers of savePendingModifications can meet here, and only one of
    // them may work through the lists at a time.
    const std::lock_guard guard(saving_);
    if (failed == FailedGroups::Retry)
        failedGroups_->removeAllObjectsCallingBlock(
            [&](const NN<BaseObject>& group) { pendingGroups_->addObjectIfAbsent(group); });
    bool isSaved = true;
    pendingGroups_->removeAllObjectsCallingBlock([&](const NN<BaseObject>& group) {
        if (static_cast<SettingsGroup&>(*group).save())
            return;
        // Kept in a list of its own: in pendingGroups_ it would wake the thread again at once and
        // have it try without a rest. The remaining groups are still saved.
        failedGroups_->addObjectIfAbsent(group);
        isSaved = false;
    });
    return isSaved;
}

void ConfigurationManager::run() {
    constexpr double collecting = 0.01, pause = 0.5; // s
    constexpr double pauseAfterFailure = 10;         // s, on a full disk; the other groups don't wait
    const auto hasChanges = [&] { return BaseArray::count(pendingGroups_) != 0; };
    // Zero lies in the past, so the first pass may retry.
    double nextRetry = 0;
    while (runLoopStep()) {
        // With failed groups the wait also ends when their retry is due; without them only a
        // change ends it.
        if (BaseArray::count(failedGroups_))
            waitUntilWithTimeout(hasChanges, nextRetry - Platform::monotonicSeconds());
        else
            waitUntil(hasChanges);
        // Gives a burst of changes a moment to arrive, so that they go into one write.
        sleep(collecting);
        const bool retries = Platform::monotonicSeconds() >= nextRetry;
        // Only a pass that retried moves the next retry. After a failure at 100 s the next one is
        // due at 110 s; a group that changes at 104 s is saved at once, and if that fails it waits
        // for 110 s with the others.
        if (!saveGroups(retries ? FailedGroups::Retry : FailedGroups::Wait) && retries)
            nextRetry = Platform::monotonicSeconds() + pauseAfterFailure;
        // Keeps steady changes from writing files more than about twice a second.
        sleep(pause);
    }
}
