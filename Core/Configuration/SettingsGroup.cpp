/*
 * Keeps settings as a dictionary of entries, each with a value and a flag for overriding it, and
 * carries changes on to a file and to observers. setValue() and removeValue() alter the document's
 * content, report the group to the manager as pending and then tell the observers of that key. The
 * file is written later, by save(), which first moves the current one to the backup path;
 * saveToDictionary() supplies the entries and their checksum. On the way back loadFromDictionary()
 * refuses contents whose checksum differs, and the constructor then turns to the backup.
 */
#include "Core/Configuration/SettingsGroup.h"

#include "Core/Cryptography/BaseDeviceIdentifier.h"
#include "Core/Cryptography/BaseMD5.h"
#include "Core/Cryptography/BaseTEA.h"
#include "Core/IO/BaseFile.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

SettingsGroup::SettingsGroup(const PN<BaseString>& path, const PN<ConfigurationManager>& manager,
                             const NN<BaseString>& logPrefix)
    : BaseDocument(Locking::ContentOnly, Hash::None),
      manager_(manager ? manager->getWeakReference() : PN<WeakRefObject>()), logPrefix_(logPrefix) {
    setPath(path);
    // Without a path the group lives in memory only: markPending() reports nothing and save()
    // returns true at once.
    if (!path)
        return;
    BaseFile::createDirectoryAtPath(path->stringByDeletingLastPathComponent());
    // The backup is moved over the file that failed, not copied, so there is no backup again until
    // the next save() makes one. The second load() applies the same checksum test; if it fails
    // too, the group begins empty.
    if (!load() && BaseFile::existsAtPath(backupPath()) && BaseFile::movePath(backupPath(), path.nonNull()))
        load();
}

LiteralString SettingsGroup::getClass() const {
    return "SettingsGroup";
}

// Values

namespace {
constexpr char checksumKey[] = "checksum"; // in the file: MD5 over its other entries

// Reading and writing both ask this function, so an entry is deciphered exactly when it was
// enciphered. The word may stand anywhere in the key: "WifiPassword" and "passwordHint" both
// count.
bool isPasswordKey(const NN<BaseString>& key) {
    return BaseString::containsString(key, "password"_S, BaseString::Case::Insensitive);
}

// Null where the device has no secret for the application: a key that everybody knows would protect nothing.
Owned<BaseTEA> passwordCipher() {
    const NN<BaseString> secret = BaseDeviceIdentifier::appUniqueId();
    // "Unknown" is the default that valueForIdentityKey() gives for a missing key. The two texts
    // must stay the same, or that word itself would become the key.
    return secret->text() == "Unknown" ? nullptr : makeObject<BaseTEA>(secret);
}

// Null when the password can't be stored.
PN<BaseString> encipherPassword(const PN<BaseString>& password) {
    const Owned<BaseTEA> cipher = passwordCipher();
    // Cipher bytes are no text, so base64 makes them fit for the JSON file: "secret" becomes 8 + 4
    // = 12 bytes and then 16 characters.
    return cipher && password ? PN<BaseString>(base64EncodeBuffer(cipher->encryptString(password.nonNull())))
                              : nullptr;
}

// Empty when it can't be read.
NN<BaseString> decipherPassword(const NN<BaseString>& stored) {
    const Owned<BaseTEA> cipher = passwordCipher();
    const PN<BaseString> password = cipher ? cipher->decryptToString(base64Decode(stored)) : nullptr;
    // A wrong key gives wrong bytes and no error, so a result that isn't valid UTF-8 counts as
    // unreadable.
    return password && password->isValidUTF8() ? password.nonNull() : BaseString::emptyString();
}
} // namespace

// The entry exists even when its value is null, so hasValue() is true for a key that was set to
// null.
PN<BaseDictionary> SettingsGroup::entryForKey(const NN<BaseString>& key) const {
    return BaseDictionary::dictionaryForKey(content(), key);
}

PN<BaseObject> SettingsGroup::getValue(const NN<BaseString>& key) const {
    const PN<BaseObject> value = BaseDictionary::objectForKey(entryForKey(key), "value");
    // Stays null for a password key that has no text stored, and the raw value is then returned as
    // it is.
    const PN<BaseString> password = isPasswordKey(key) ? asBaseString(value) : nullptr;
    return password ? PN<BaseObject>(decipherPassword(password.nonNull())) : value;
}

bool SettingsGroup::setValue(const PN<BaseObject>& value, const NN<BaseString>& key, bool allowOverride) {
    // saveToDictionary() puts the digest beside the settings under this name, so a setting of that
    // name would be overwritten in the file and taken out on loading.
    if (key->text() == checksumKey) {
        DebugManager::log(LogLevel::Warning, "No setting can be called '%S'", key);
        return false;
    }
    PN<BaseObject> stored = value;
    if (isPasswordKey(key) && value) {
        stored = encipherPassword(asBaseString(value));
        // The entry is written with a null value all the same, so that an earlier password doesn't
        // stay under the key.
        if (!stored)
            DebugManager::log(LogLevel::Error,
                              "Password value not stored. Is cypher correctly initialized ?");
    }
    // Value and flag go in as one new entry, so a call replaces both together.
    const uint32_t change = setValueForKey(BaseDictionary::dictionaryWithKeysAndValues({
                                               {"value", stored},
                                               {"allowOverride", allowOverride},
                                           }),
                                           key);
    // Nothing to write and nobody to tell. True means that the key was accepted, not that
    // something changed.
    if (change == KeyObserverFlags::Unchanged)
        return true;
    DebugManager::log(LogLevel::Debug, "Configuration: %s%s is set", logPrefix_, key); // values are private
    markPending();
    // The message carries the stored form, which for a password key is the enciphered text and not
    // what getValue() returns.
    notifyObservers(key, stored, change);
    return true;
}

void SettingsGroup::removeValue(const NN<BaseString>& key) {
    if (!content()->removeObjectForKey(key))
        return;
    DebugManager::log(LogLevel::Debug, "Configuration: %s%s is removed", logPrefix_, key);
    markPending();
    notifyObservers(key, nullptr, KeyObserverFlags::Removed);
}

bool SettingsGroup::allowsOverride(const NN<BaseString>& key) const {
    // The default of 1 means that a key without an entry, or an entry without the flag, leaves
    // higher scopes free to override.
    return BaseDictionary::intForKey(entryForKey(key), "allowOverride", 1) != 0;
}

NN<BaseDictionary> SettingsGroup::storedValues() const {
    const NN<BaseDictionary> values = makeObject<BaseDictionary>();
    // Takes the values straight from the entries and not through getValue(), which would decipher
    // the passwords.
    for (const auto& [key, entry] : BaseDictionary::entries(content()))
        values->setObjectForKey(BaseDictionary::objectForKey(asBaseDictionary(entry), "value"), key);
    return values;
}

// Observers

namespace {
// One registration for one key.
class SettingObserver final : public BaseObject {
public:
    using Callback = BaseFunction<ConfigurationManager::Observer>;

    SettingObserver(const NN<WeakRefObject>& owner, const PN<Callback>& callback, NotificationThread mode)
        : owner_(owner), callback_(callback), mode_(mode) {}

    PN<BaseObject> owner() const { return WeakRefObject::get(owner_); }
    // Compares the reference objects themselves, so it relies on an owner handing out the same
    // weak reference each time.
    bool isOf(const WeakRefObject& owner) const { return owner_.get() == &owner; }

    // The function may run later and on another thread, so it holds the registration and the
    // message itself. It keeps only the weak reference to the owner and asks for the owner again
    // when it runs.
    void tell(const NN<ConfigurationMessage>& message) const {
        const PN<BaseObject> living = owner();
        if (!living)
            return;
        // Whoever has died before the function runs is not told any more.
        NotificationCenter::sharedInstance()->perform(
            mode_, living,
            [observer = Owned<SettingObserver>(this), message = Owned<ConfigurationMessage>(message)] {
                runGuarded("SettingsGroup::notifyObservers", [&] {
                    if (const PN<BaseObject> owner = observer->owner())
                        message->deliver(owner.nonNull(), observer->callback_);
                });
            });
    }

private:
    const Owned<WeakRefObject> owner_;
    const Owned<Callback> callback_;
    const NotificationThread mode_;
};
} // namespace

void SettingsGroup::addObserver(const NN<BaseObject>& owner, const NN<BaseString>& key,
                                const PN<BaseFunction<ConfigurationManager::Observer>>& callback,
                                NotificationThread mode) {
    const PN<BaseObject> observers =
        observers_->objectForKeyOrInsert(key, [] { return PN<BaseObject>(makeObject<BaseArray>()); });
    // The cast relies on observers_ being filled only here, with arrays.
    auto& list = static_cast<BaseArray&>(*observers);
    // Registrations of dead owners are cleared out when another one is added for the same key;
    // until then tell() skips them. Duplicates aren't looked for: an owner added twice is told
    // twice.
    list.removeObjectsPassingTest(
        [](const NN<BaseObject>& observer) { return !static_cast<SettingObserver&>(*observer).owner(); });
    list.addObject(makeObject<SettingObserver>(owner->getWeakReference(), callback, mode));
}

void SettingsGroup::removeObserver(const BaseObject& owner, const NN<BaseString>& key) {
    const NN<WeakRefObject> reference = owner.getWeakReference();
    // Drops every registration the owner has for this key, whatever its callback or thread.
    if (const PN<BaseArray> list = BaseDictionary::arrayForKey(observers_, key))
        list->removeObjectsPassingTest([&](const NN<BaseObject>& observer) {
            return static_cast<SettingObserver&>(*observer).isOf(*reference);
        });
}

void SettingsGroup::notifyObservers(const NN<BaseString>& key, const PN<BaseObject>& value, uint32_t change) {
    // A copy, since an observer may come or go while it is called.
    const Owned<BaseArray> observers = makeObject<BaseArray>();
    observers->addObjectsFromArray(BaseDictionary::arrayForKey(observers_, key));
    const NN<ConfigurationMessage> message =
        makeObject<ConfigurationMessage>(key, value, static_cast<uint16_t>(change));
    for (const auto& observer : BaseArray::items<SettingObserver>(observers))
        observer->tell(message);
}

// The file

namespace {
NN<BaseString> checksumOfDictionary(const NN<BaseDictionary>& dictionary) {
    // The key is removed from a copy, since loadFromDictionary() still needs the checksum in the
    // original. Leaving it out gives the same digest before the checksum is added on saving and
    // after it is read on loading.
    const NN<BaseDictionary> entries = makeObject<BaseDictionary>(CopyMode::Shared, *dictionary);
    entries->removeObjectForKey(checksumKey);
    return BaseMD5::hexDigestOfObject(entries, TextFormat::digestJSON);
}
} // namespace

bool SettingsGroup::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // A dictionary without a checksum gives null here, which equals no digest, so it is refused as
    // well.
    if (!isEqualObjects(checksumOfDictionary(dictionary),
                        BaseDictionary::objectForKey(dictionary, checksumKey))) {
        DebugManager::log(LogLevel::Warning,
                          "Checksum mismatch detected for file: %S, discarding its contents", path());
        return false;
    }
    // Otherwise the checksum would end up in the content as if it were a setting.
    dictionary->removeObjectForKey(checksumKey);
    return BaseDocument::loadFromDictionary(dictionary);
}

NN<BaseDictionary> SettingsGroup::saveToDictionary() const {
    // As a reader will see it, and so will its checksum: a float or a buffer is something else when it is
    // read back. An entry that can't be read back must not spoil the others.
    const NN<BaseDictionary> dictionary = makeObject<BaseDictionary>();
    for (const auto& [key, entry] : BaseDictionary::entries(content())) {
        const PN<BaseObject> readBack =
            JSONParser::parseString(toStringWithFormat(entry, TextFormat::fileJSON));
        if (!readBack)
            DebugManager::log(LogLevel::Error, "The value of the setting %S%S can't be stored", logPrefix_,
                              checkedCast<BaseString>(key));
        dictionary->setObjectForKey(readBack, key.get());
    }
    // Must come after the loop, since the digest covers the entries as they were read back.
    dictionary->setObjectForKey(checksumOfDictionary(dictionary), checksumKey);
    return dictionary;
}

void SettingsGroup::markPending() {
    if (const PN<ConfigurationManager> manager = WeakRefObject::getAs<ConfigurationManager>(manager_);
        manager && path())
        manager->markGroupPending(NN<SettingsGroup>(*this));
}

// Needs a path; the constructor and save() call it only after checking for one. "user/dive.json"
// gives "user/dive.json.bak".
NN<BaseString> SettingsGroup::backupPath() const {
    return path()->stringByAppendingString(".bak");
}

bool SettingsGroup::save() {
    const std::lock_guard guard(saving_);
    BaseAutoreleasePool pool;
    // Must be checked before the move below: with nothing to write, the file would be moved away
    // and no new one would take its place.
    if (!path() || !hasUnsavedChanges())
        return true;
    const NN<BaseString> file = path().nonNull(), backup = backupPath();
    // Moving comes before writing, so that a crash in between leaves the old contents in the
    // backup, where the constructor finds them. On a first save there is no file to move, and a
    // failure then has nothing to put back.
    const bool hasBackup = BaseFile::existsAtPath(file) && BaseFile::movePath(file, backup);
    if (saveIfChanged())
        return true;
    if (hasBackup)
        BaseFile::movePath(backup, file);
    return false;
}
