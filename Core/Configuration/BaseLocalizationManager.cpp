/*
 * Serves texts from one dictionary, in which the chosen language's table is laid over the English
 * one. loadLanguage builds a new dictionary under the loading_ mutex and swaps it in, while
 * lookups take the current one without that mutex. Lookups also write to it: texts with others put
 * into them, and missing keys that were reported.
 */
#include "Core/Configuration/BaseLocalizationManager.h"

#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/JSONParser.h"

namespace {
// With constinit the pointer is ready before any code of other static objects runs. Making the
// manager also connects the localize hook.
constinit LazyStaticPointer<BaseLocalizationManager> sharedManager([] {
    FoundationHooks::localize = [](const NN<BaseString>& key) {
        return BaseLocalizationManager::localize(key);
    };
    return makeObject<BaseLocalizationManager>(""_S);
});

// Keys such as "kMax" belong to screens, where a missing text is a mistake. Others may be texts themselves.
bool shouldHaveText(std::string_view key) {
    // "kMax" passes, "km" and "k" do not. The size is tested first so that key[1] exists.
    return key.size() > 1 && key[0] == 'k' && key[1] >= 'A' && key[1] <= 'Z';
}
} // namespace

NN<BaseLocalizationManager>
BaseLocalizationManager::sharedInstanceForApplication(const NN<BaseString>& tablePrefix) {
    const NN<BaseLocalizationManager> manager = sharedManager.get();
    // The mutex of loadLanguage, so the prefix can't change between the loading of two tables.
    const std::scoped_lock lock(manager->loading_);
    // A text may have been looked up, and the manager made, before the application named its tables.
    if (manager->tablePrefix_.get()->text().empty() && !tablePrefix->text().empty()) {
        manager->tablePrefix_.set(tablePrefix);
        // Without this, loadLanguage would return early for the same code and keep the texts of
        // the other tables.
        manager->language_.set(nullptr); // what was loaded came from other tables
    }
    return manager;
}

NN<BaseString> BaseLocalizationManager::localize(const PN<BaseString>& key) {
    return sharedManager.get()->localizedString(key);
}

void BaseLocalizationManager::loadLanguage(const PN<BaseString>& code) {
    BaseAutoreleasePool pool;
    const std::scoped_lock lock(loading_);
    const PN<BaseString> current = language_.get();
    if (code && current && code->text() == current->text())
        return;
    const NN<BaseString> language = code ? code.nonNull() : "en"_S;
    // English comes first and the translations go over it, so a key that only English has keeps
    // its English text.
    PN<BaseDictionary> strings = loadTable("en"_S);
    if (!strings) {
        DebugManager::log(LogLevel::Error, "Unable to load english localization");
        strings = makeObject<BaseDictionary>();
    }
    if (language->text() != "en") {
        if (const PN<BaseDictionary> translations = loadTable(language))
            strings->addEntriesFromDictionary(translations);
        else
            DebugManager::log(LogLevel::Error, "Unable to load localization for %S", language);
    }
    // Other threads look up texts meanwhile, and find the old language or the new one, whole.
    strings_.set(strings);
    // Set after the texts, so that a language counts as current only once its texts are in place.
    language_.set(language);
}

PN<BaseDictionary> BaseLocalizationManager::loadTable(const NN<BaseString>& code) const {
    // The prefix "Halcyra_iOS" and the code "de" give "Halcyra_iOS_de.json".
    const NN<BaseString> name = BaseString::stringWithFormat("%S_%S.json", tablePrefix_.get(), code);
    return asBaseDictionary(JSONParser::parseString(StoragePaths::stringFromResource(name)));
}

NN<BaseString> BaseLocalizationManager::localizedString(const PN<BaseString>& key) const {
    // The whole lookup works on this one dictionary, even if another language is swapped in
    // meanwhile.
    const PN<BaseDictionary> strings = strings_.get();
    const PN<BaseString> text = BaseDictionary::stringForKey(strings, key);
    if (!text) {
        if (strings && language_.get() && key && shouldHaveText(key->text())) {
            DebugManager::log(LogLevel::Warning, "Untranslated string (reported only once) '%s'.", key);
            // The key becomes its own text, so the next lookup finds it and reports nothing.
            strings->setObjectForKey(key, key);
        }
        return key ? key.nonNull() : ""_S;
    }
    // Spares most texts the regular expression. Once one "${k" is found, every "${name}" in the
    // text is replaced.
    if (text->text().find("${k") == std::string_view::npos)
        return text.nonNull();
    const NN<BaseString> whole =
        text->stringByReplacingRegexWithCallback("\\$\\{(\\w+)\\}"_S, [&](const NN<BaseStringArray>& groups) {
            return BaseDictionary::stringForKey(
                strings, uncheckedCast<BaseString>(BaseArray::objectAtIndex(groups, 1)));
        });
    // Kept in the dictionary it was made from, so it goes when another language is loaded.
    strings->setObjectForKey(whole, key);
    return whole;
}
