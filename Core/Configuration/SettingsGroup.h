#pragma once

#include "Core/Configuration/BaseDocument.h"
#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Utility/WeakRefObject.h"

// The settings of one group in one scope, and whoever observes them. With a path they are kept in that file,
// a dictionary of entries with a checksum; beside it lies the file's previous version, which takes its place
// when the file is missing or damaged. Safe from any thread.
class SettingsGroup final : public BaseDocument {
public:
    // Reads the file, or its previous version; begins empty without either. The manager is told of changes
    // that are to be written. The prefix stands before keys in the log.
    SettingsGroup(const PN<BaseString>& path, const PN<ConfigurationManager>& manager,
                  const NN<BaseString>& logPrefix);

    PN<BaseObject> getValue(const NN<BaseString>& key) const;
    bool hasValue(const NN<BaseString>& key) const { return static_cast<bool>(entryForKey(key)); }
    // A key that contains "password" keeps its text enciphered; without a cipher, or for a value that is no
    // text, nothing of it is stored. False for the key "checksum", which means something else in the file.
    bool setValue(const PN<BaseObject>& value, const NN<BaseString>& key, bool allowOverride);
    void removeValue(const NN<BaseString>& key);
    // Whether a higher scope may have a value of its own.
    bool allowsOverride(const NN<BaseString>& key) const;
    NN<BaseDictionary> storedValues() const; // by key; passwords enciphered

    // The mode is not Default any more. An observer leaves by itself when its owner dies.
    void addObserver(const NN<BaseObject>& owner, const NN<BaseString>& key,
                     const PN<BaseFunction<ConfigurationManager::Observer>>& callback,
                     NotificationThread mode);
    void removeObserver(const BaseObject& owner, const NN<BaseString>& key);

    // Writes the file if anything changed. False when it can't be written; the old one is then as it was.
    bool save();

    // BaseSerializableModuleAbstract
    bool
    loadFromDictionary(const NN<BaseDictionary>& dictionary) override; // refused when the checksum is wrong
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    LiteralString getClass() const override;

private:
    PN<BaseDictionary> entryForKey(const NN<BaseString>& key) const;
    void notifyObservers(const NN<BaseString>& key, const PN<BaseObject>& value, uint32_t change);
    void markPending();
    NN<BaseString> backupPath() const;

    const Owned<WeakRefObject> manager_;
    const Owned<BaseString> logPrefix_;
    const Owned<BaseDictionary> observers_ = makeObject<BaseDictionary>(); // arrays by key
    std::mutex saving_; // a second save would take the file of the first for the previous version
};
