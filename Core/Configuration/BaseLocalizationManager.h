#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/LockedPointer.h"

#include <mutex>

// The texts of the user's language by their keys. They come from string tables in the engine's resources,
// such as "HALCYRA_IOS_DE.JSON": a text that the language lacks is the English one, a text that English lacks
// too is its key. A text may hold other texts, as in "${kMax} 40". Safe from any thread.
class BaseLocalizationManager final : public BaseObject {
public:
    // The prefix begins the names of the tables, as "Halcyra_iOS" does above.
    explicit BaseLocalizationManager(const NN<BaseString>& tablePrefix) { tablePrefix_.set(tablePrefix); }

    // The manager that all of the engine's texts come from. The first prefix that isn't empty stays.
    static NN<BaseLocalizationManager> sharedInstanceForApplication(const NN<BaseString>& tablePrefix);
    static NN<BaseString> localize(const PN<BaseString>& key);

    // Null loads English. Nothing happens when the language is current already.
    void loadLanguage(const PN<BaseString>& code);
    NN<BaseString> localizedString(const PN<BaseString>& key) const;

    // For a manager of one's own, whose texts come from elsewhere.
    void setStrings(const NN<BaseDictionary>& strings) { strings_.set(strings); }

private:
    PN<BaseDictionary> loadTable(const NN<BaseString>& code) const;

    std::mutex loading_;
    AtomicObjectPointer<BaseString> tablePrefix_;
    AtomicObjectPointer<BaseString> language_; // null until one is loaded
    // Also keeps texts once others are put into them, and the keys that were reported as missing.
    AtomicObjectPointer<BaseDictionary> strings_;
};
