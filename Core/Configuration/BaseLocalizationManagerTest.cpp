/*
 * Checks the string tables against each other and against the engine's source code, then the
 * manager that serves them. Some tests compare parsed tables or their raw lines. Others search the
 * .cpp files under SOURCE_FOLDER with regular expressions for keys and default texts, and so
 * depend on the way the calls are written. The last ones load languages in turn and from two
 * threads at once.
 */
#include "Core/Configuration/BaseLocalizationManager.h"

#include "Briefings/BriefingVocabulary.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/JSONParser.h"
#include "Model/DiveIssue.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <thread>

using testing::AnyOf;
using testing::IsEmpty;

namespace {
constexpr const char* languages[] = {"de", "en", "es", "fr", "it", "ja", "ko", "nl", "pl", "pt", "ru", "zh"};

using Table = std::map<std::string, std::string>; // texts by their keys

// The raw text, because parsing would lose the order of the lines, their ends and repeated keys.
PN<BaseString> tableFileOf(const char* language) {
    return StoragePaths::stringFromResource(BaseString::stringWithFormat("Halcyra_iOS_%s.json", language));
}

Table tableOf(const char* language) {
    const PN<BaseDictionary> texts = asBaseDictionary(JSONParser::parseString(tableFileOf(language)));
    Table table;
    for (const auto& [key, text] : BaseDictionary::entries(texts))
        table.emplace(BaseObject::stringValue(key)->text(), BaseString::stringValue(text)->text());
    return table;
}

// What a caller fills in, "%d" or "%@", and the other texts that a text holds, in their order.
std::vector<std::string> placeholders(const std::string& text) {
    // "%.1f m ${kMax}" gives "%.1f" and "${kMax}". A percent sign before a blank is not a
    // placeholder.
    static const std::regex placeholder(R"(%[-+0-9.#]*[A-Za-z@]|\$\{\w+\})");
    std::vector<std::string> found;
    for (std::sregex_iterator match(text.begin(), text.end(), placeholder), end; match != end; ++match)
        found.push_back(match->str());
    return found;
}

std::string contentsOf(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Adds the keys that stand in the arguments of a call, which begin at `position`. A format's own arguments
// are no keys: in "GAS_NOT_CARRIED|%S" the key ends at the bar.
void addKeysOfCall(const std::string& code, std::ptrdiff_t position, std::set<std::string>& keys) {
    // A string literal is matched as a whole, so parentheses inside it don't count towards the
    // depth.
    static const std::regex token(R"re("((?:[^"\\]|\\.)*)"|[()])re");
    // The call's own opening parenthesis lies before the position. The count therefore starts at
    // one and reaches zero at the parenthesis that closes the call.
    int depth = 1;
    for (std::sregex_iterator match(code.begin() + position, code.end(), token), end; match != end; ++match) {
        const std::string text = match->str();
        if (text == "(" || text == ")") {
            depth += text == "(" ? 1 : -1;
            if (depth == 0)
                return;
            continue;
        }
        // Without a bar, find gives npos and the key is the whole literal.
        const std::string literal = (*match)[1], key = literal.substr(0, literal.find('|'));
        // A literal such as "%d m" is a format without a key.
        if (key.find('%') == std::string::npos)
            keys.insert(key);
        // What follows a format are its arguments. Literals among them must not be taken for keys.
        if (literal.find('%') != std::string::npos)
            return;
    }
}

// What the engine's code hands to the functions that look texts up.
struct TextsInCode {
    std::set<std::string> keys;
    Table defaults; // for hosts that load no language
};

TextsInCode textsInCode() {
    // The parenthesis must follow the name at once, so "localize(" and "localized(" match but
    // "localizedString(" doesn't. The word boundary keeps "generate(" from counting as "rate(".
    static const std::regex call(R"(\b(localized?|rate|presentUserAlert)\()");
    static const std::regex withDefault(R"re(\blocalizedOrFallback\(\s*"(\w+)"_S,\s*"([^"]+)"\))re");
    // Joins literals that continue on the next line: "one " and "two" become "one two". Otherwise
    // a default text would be cut off at the end of its first line.
    static const std::regex splitLiteral("\"\\s*\n\\s*\"");
    TextsInCode texts;
    for (const auto& folder : std::filesystem::directory_iterator(SOURCE_FOLDER)) {
        const std::string folderName = folder.path().filename();
        // Only folders are entered, so sources lying directly in SOURCE_FOLDER are not searched.
        if (!folder.is_directory() || folderName == "build" || folderName.starts_with('.'))
            continue;
        for (const auto& file : std::filesystem::recursive_directory_iterator(folder)) {
            const std::string name = file.path().filename();
            // Tests use made-up keys that need no text.
            if (!name.ends_with(".cpp") || name.ends_with("Test.cpp"))
                continue;
            const std::string code = std::regex_replace(contentsOf(file.path()), splitLiteral, "");
            // Position plus length is the place just behind the opening parenthesis, where
            // addKeysOfCall expects to begin.
            for (std::sregex_iterator match(code.begin(), code.end(), call), end; match != end; ++match)
                addKeysOfCall(code, match->position() + match->length(), texts.keys);
            for (std::sregex_iterator match(code.begin(), code.end(), withDefault), end; match != end;
                 ++match)
                texts.defaults.emplace((*match)[1], (*match)[2]);
        }
    }
    return texts;
}
} // namespace

TEST(BaseLocalizationManager, theTablesOfAllLanguagesFitTogether) {
    BaseAutoreleasePool pool;
    // Courses, licences and the briefings of agencies; the order of a date
    static const std::regex properNames("BRIEFING_VOC_CERTIFICATIONS_.*_TEXT|BRIEFING_VOC_LICENCES_CC_.*|"
                                        "BRIEFING_PRESET_(BSAC|GUE)|BRIEFING_DATE");
    const Table english = tableOf("en");
    // With an empty table the loops below would have nothing to check and the test would pass.
    ASSERT_FALSE(english.empty());
    for (const char* const language : languages) {
        SCOPED_TRACE(language);
        const Table table = tableOf(language);
        // Since each English key is looked for below, an equal size also rules out keys that
        // English lacks.
        EXPECT_EQ(table.size(), english.size()) << "as many keys as in English";
        for (const auto& [key, englishText] : english) {
            SCOPED_TRACE(key);
            const auto entry = table.find(key);
            if (entry == table.end()) {
                ADD_FAILURE() << "The key is missing.";
                // Goes on, so that one run reports all missing keys.
                continue;
            }
            const std::string& text = entry->second;
            EXPECT_FALSE(text.empty());
            // The order counts too, because callers pass the arguments by position. A translation
            // can't swap two of them.
            EXPECT_EQ(placeholders(text), placeholders(englishText));
            EXPECT_EQ(text.ends_with(' '), englishText.ends_with(' ')); // what follows joins without a blank
            // Abbreviations, single words and names may be the same in several languages, phrases are not.
            if (std::string_view(language) != "en" && englishText.find(' ') < englishText.size() - 1 &&
                !std::regex_match(key, properNames)) {
                // Reached when a blank stands before the last character: in "Max depth" it does,
                // in "Depth " it is the last one and in "Depth" there is none.
                EXPECT_NE(text, englishText);
            }
        }
    }
}

// So that a change of a text is a change of one line, and a new key has one place.
TEST(BaseLocalizationManager, aTableHoldsOneKeyALineInOrder) {
    BaseAutoreleasePool pool;
    // The tables have lines that end in CR LF. std::getline takes away only the line feed, so the
    // carriage return is part of each pattern here.
    static const std::regex line("  \"([^\"]+)\": \".+\",?\r");
    for (const char* const language : languages) {
        SCOPED_TRACE(language);
        const PN<BaseString> contents = tableFileOf(language);
        ASSERT_TRUE(contents);
        std::istringstream file{std::string(contents->text())};
        std::string text, previousKey;
        EXPECT_TRUE(std::getline(file, text) && text == "{\r");
        while (std::getline(file, text) && text != "}\r") {
            std::smatch parts;
            ASSERT_TRUE(std::regex_match(text, parts, line)) << text;
            // Strictly less, so a key that occurs twice fails as well. The comparison goes by
            // character codes, which puts "_" behind the capital letters. The first key is
            // compared with an empty string.
            EXPECT_LT(previousKey, parts[1].str());
            previousKey = parts[1];
        }
        // The loop also stops at the end of the file. This tells a closed table from one that
        // breaks off.
        EXPECT_EQ(text, "}\r");
    }
}

TEST(BaseLocalizationManager, everyKeyOfTheCodeHasAText) {
    BaseAutoreleasePool pool;
    std::set<std::string> keys = textsInCode().keys;
    // A key known to be in the code. If the search found nothing, the rest would prove little.
    EXPECT_TRUE(keys.contains("NO_DECO"));
    // Those that the code puts together or hands on.
    keys.insert({"AIR", "OXYGEN", "SALT_WATER_1030", "SALT_WATER", "FRESH_WATER", "DURATION_TOO_SHORT",
                 "NO_SUITABLE_GAS", "STOP_WITHOUT_END", "PREVIOUS_DIVE_NOT_COMPUTED", "MODEL_NO_HELIUM",
                 "MODEL_HELIOX_CCR_ONLY", "MODEL_HELIOX_SET_POINT", "MODEL_HELIOX_MAX_DEPTH"});
    const auto insertNames = [&](SmartEnumBase names, int firstValue) {
        // Counts up until a value has no name, so it relies on values without gaps.
        for (int value = firstValue; const PN<BaseString> name = names.nameForValue(value); ++value)
            keys.insert(std::string(name->text()));
    };
    insertNames(namesOf(IssueCode()), static_cast<int>(IssueCode::Model) + 1); // those before have reasons
    // Starts at 1 and leaves out the name of the value 0.
    insertNames(namesOf(IssuePlace()), 1);
    // Adds 24 keys, from "M_1" and "ML_1" to "M_12" and "ML_12".
    for (int month = 1; month <= 12; ++month)
        for (const char* const length : {"M_", "ML_"})
            keys.insert(length + std::to_string(month));
    const Table english = tableOf("en");
    // Only keys without an English text remain, and a failure lists them by name.
    std::erase_if(keys, [&](const std::string& key) { return english.contains(key); });
    EXPECT_THAT(keys, IsEmpty());
}

TEST(BaseLocalizationManager, theDefaultsOfTheCodeAreTheEnglishTexts) {
    BaseAutoreleasePool pool;
    Table defaults = textsInCode().defaults;
    EXPECT_TRUE(defaults.contains("BRIEFING_MAX_DEPTH"));
    // Vocabularies have their default texts in data rather than in calls, so the search of the
    // code doesn't find them. An entry's longer text has the key of its title with "_TEXT" behind
    // it.
    for (const BriefingVocabulary& vocabulary : briefingVocabularies())
        for (const BriefingVocabularyEntry& entry : vocabulary.entries) {
            const std::string key(vocabularyLocalizationKey(vocabulary.name, entry.code)->text());
            defaults.emplace(key, entry.title);
            if (!entry.text.empty() && vocabulary.name != "licences") // those have addresses
                defaults.emplace(key + "_TEXT", entry.text);
        }
    // Not const, because operator[] adds an empty text for a missing key. Such a key then shows up
    // as a difference.
    Table english = tableOf("en");
    for (const auto& [key, text] : defaults)
        EXPECT_EQ(english[key], text) << key;
}

TEST(BaseLocalizationManager, eachLanguageChangesTheTextsAtOnce) {
    BaseAutoreleasePool pool;
    // A manager of the test's own, so the language of the shared one stays as it is.
    const auto manager = makeObject<BaseLocalizationManager>("Halcyra_iOS"_S);
    std::set<std::string> texts;
    for (const char* const language : languages) {
        manager->loadLanguage(BaseString::stringWithBytes(language));
        const std::string text(manager->localizedString("DIVE_NOT_COMPUTED"_S)->text());
        EXPECT_EQ(text, tableOf(language)["DIVE_NOT_COMPUTED"]) << language;
        // The insertion succeeds only if no language before gave the same text, so a load that
        // left the old texts in place would show.
        EXPECT_TRUE(texts.insert(text).second) << language;
    }
}

TEST(BaseLocalizationManagerThreads, languagesLoadWhileOthersLoadAndTextsAreRead) {
    BaseAutoreleasePool pool;
    const auto manager = makeObject<BaseLocalizationManager>("Halcyra_iOS"_S);
    const std::string german = tableOf("de")["FRESH_WATER"], french = tableOf("fr")["FRESH_WATER"];
    // Loaded before the threads start, so that the first lookups already find a text in one of the
    // two languages.
    manager->loadLanguage("de"_S);
    // The number of threads still loading. The loop below reads texts until it reaches zero.
    std::atomic<int> loading = 2;
    const auto load = [&](const char* first, const char* second) {
        for (int i = 0; i < 20; ++i) {
            BaseAutoreleasePool inner;
            // Even rounds load the second language and odd ones the first. One thread thus starts
            // with French and ends with German, the other does the reverse.
            manager->loadLanguage(BaseString::stringWithBytes(i % 2 ? first : second));
        }
        --loading;
    };
    std::thread one(load, "de", "fr"), other(load, "fr", "de");
    while (loading) {
        BaseAutoreleasePool inner;
        // The key itself or the English text would mean that a lookup saw a table that was missing
        // or half filled.
        EXPECT_THAT(std::string(manager->localizedString("FRESH_WATER"_S)->text()), AnyOf(german, french));
    }
    one.join();
    other.join();
    // A language that is current already isn't loaded again: its texts must be there.
    manager->loadLanguage("fr"_S);
    EXPECT_EQ(manager->localizedString("FRESH_WATER"_S)->text(), french);
}
