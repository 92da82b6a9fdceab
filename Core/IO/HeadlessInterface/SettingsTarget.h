#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "Core/IO/HeadlessInterface/SettingsCollection.h"
#include "Core/Utility/BaseSet.h"

// "Settings": the host reads and changes the settings screens, which it names by path below the root
// collection.
class SettingsTarget final : public HeadlessInterfaceTarget {
public:
    static NN<SettingsTarget> sharedInstance();

    SettingsTarget() : HeadlessInterfaceTarget("Settings"_S, Calls::OneByOne) {}

    // While the engine starts, before the host can call.
    void setRootCollection(const NN<SettingsCollection>& collection) { rootCollection_ = collection; }

    // "units.depth" is the collection "depth" in the root's collection "units". A single identifier that the
    // root doesn't hold is looked for in the whole tree.
    PN<SettingsCollection> findCollection(const PN<BaseString>& path) const;

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    using ValuesOperation = PN<BaseObject> (*)(SettingsCollection& collection, const PN<BaseObject>& values);
    void addValuesAPI(const NN<BaseString>& name, ValuesOperation operation);
    using CollectionOperation = void (SettingsCollection::*)();
    void addDisplayAPI(const NN<BaseString>& name, CollectionOperation operation);
    void addRootDisplayAPI(const NN<BaseString>& name, bool (BaseSet::*change)(KeyRef));
    PN<SettingsCollection> findAnywhere(const PN<BaseString>& identifier) const;
    PN<SettingItem> findValueItem(const PN<BaseDictionary>& parameters) const;

    Owned<SettingsCollection> rootCollection_ = makeObject<SettingsCollection>("application_settings"_S);
    const Owned<BaseSet> displayed_ = makeObject<BaseSet>(); // identifiers of root collections on the screen
};
