#pragma once

#include "Core/Utility/BaseColor.h"
#include "Core/Utility/BaseFunction.h"
#include "Core/Utility/BaseSerializableModuleAbstract.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Core/Utility/WeakRefObject.h"

#include <optional>

class SettingsCollection;

enum class SettingItemRank : uint8_t { Primary, Secondary };
constexpr SmartEnumBase namesOf(SettingItemRank) {
    return "Primary, Secondary,U8";
}

enum class SettingValueValidation : uint8_t { Accepted, AcceptedButInvalid, Rejected };
constexpr SmartEnumBase namesOf(SettingValueValidation) {
    return "Accepted, AcceptedButInvalid, Rejected,U8";
}

enum class SettingChangeState : uint8_t { NoChange, Created, Updated, Deleted };
constexpr SmartEnumBase namesOf(SettingChangeState) {
    return "NoChange, Created, Updated, Deleted,U8";
}

// A row of a settings screen. The host draws what saveToDictionary writes and sends back what the user
// changed. The fields are the screen's content, for the code that builds it.
//
// Screens and their items know no locks: one thread at a time uses them. The host's calls of the target
// "Settings" take turns, whatever their thread. Everything else that reads or changes a screen, such as its
// refreshing, runs on the main thread and in SettingsTarget::performInTurn.
class SettingItemAbstract : public BaseSerializableModuleAbstract {
public:
    static const char className[];

    // The text up to a "|" is the key of a text in the user's language, unless the label is raw.
    struct Label {
        Owned<BaseString> text;
        bool isRaw = false;

        void encode(const NN<BaseDictionary>& dictionary, KeyRef key) const; // nothing without a text
    };
    struct Badge {
        int32_t count = 0;
        Owned<BaseColor> color; // red when null
    };

    explicit SettingItemAbstract(const NN<BaseString>& identifier);

    Label primaryLabel;
    Label secondaryLabel;
    Label subtitle;
    Owned<BaseSerializableModuleAbstract> image;
    SettingItemRank rank = SettingItemRank::Primary;
    Owned<BaseFunction<void(const NN<SettingItemAbstract>&)>> deleteFunction; // null when it can't be deleted
    bool hidden = false;
    bool disabled = false;
    std::optional<Badge> badge;

    const NN<BaseString>& identifier() const { return identifier_; }
    NN<BaseString> absoluteIdentifier() const; // "halcyra.units.depth"
    PN<SettingsCollection> parent() const;
    void setParent(const PN<SettingsCollection>& parent);
    bool isDisabled() const; // by itself or with a collection around it
    void performDelete();

    // The collection of that identifier in this item and below.
    virtual PN<SettingsCollection> findById(const NN<BaseString>& identifier);
    // The collection that the item leads to, when a path goes on with that identifier.
    virtual PN<SettingsCollection> findByPathComponent(const NN<BaseString>& component);
    virtual bool isHidden() const { return false; } // for items that hide by themselves

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>&) override { return true; }
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    LiteralString getClass() const override;

private:
    const Owned<BaseString> identifier_;
    Owned<WeakRefObject> parent_;
};

// An item with a value that the user edits.
class SettingItem : public SettingItemAbstract {
public:
    using SettingItemAbstract::SettingItemAbstract;

    // What the host shows while the user types; nothing is stored.
    virtual SettingValueValidation validateCandidateValue(const PN<BaseObject>& value,
                                                          const PN<BaseString>& optionalValue) = 0;
    virtual SettingChangeState changeState() const = 0;
};
