/*
 * Checks what ends up in a briefing's PDF by comparing its content as JSON, without drawing
 * anything. Two complete documents are compared with stored files; the other tests take small
 * records and look at one rule each: how texts are cut and units rounded, when the description
 * gets a section, and what incomplete or empty records give.
 */
#include "Briefings/DiveBriefingToPDF.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

namespace {
// A file that can't be opened gives an empty text. Compared with contentOf(), which ends with a
// line break and so is never empty, that fails the test.
std::string contentsOf(const char* name) {
    std::ifstream file(std::string(BRIEFING_TEST_DATA) + "/" + name);
    std::stringstream text;
    text << file.rdbuf();
    return text.str();
}

// The content of a document, a line for each text and number.
std::string contentOf(const NN<DiveBriefing>& briefing, DiveBriefingToPDF::Layout layout, bool isImperial) {
    const NN<BaseDictionary> content = DiveBriefingToPDF(briefing->site().nonNull(), briefing, "/images"_S,
                                                         layout, BriefingTexts::Units(isImperial))
                                           .makeContent();
    // The sketch is the same in both entries and would fill the expected files, so a short text
    // takes its place. The options and the view stay and are compared. The briefing has to have a
    // sketch, else these entries don't exist.
    for (const KeyRef key : {KeyRef("e-sketch-main"), KeyRef("f-sketch-second")})
        BaseDictionary::dictionaryForKey(content, key)->setObjectForKey("the sketch"_S, "sketch");
    return json(content, TextFormat::fileJSON) + "\n";
}
} // namespace

// Two complete documents: a finding too many fails as well as one that is missing. Texts are those of a
// program without tables, in English.
TEST(BriefingContent, saysWhatTheRecordsSay) {
    const NN<DiveBriefing> briefing = DiveBriefing::withRecord(parsed(contentsOf("briefing.json"))).nonNull();
    // Two cases are enough to go through both layouts and both systems of units.
    const struct {
        const char* file;
        DiveBriefingToPDF::Layout layout;
        bool isImperial;
    } cases[] = {
        {"page-metric.json", DiveBriefingToPDF::Layout::Page, false},
        {"slate-imperial.json", DiveBriefingToPDF::Layout::Slate, true},
    };
    for (const auto& [file, layout, isImperial] : cases) {
        const std::string content = contentOf(briefing, layout, isImperial);
        EXPECT_EQ(content, contentsOf(file));
    }
}

TEST(BriefingContent, keepsTextsShortAndWhole) {
    using namespace BriefingTexts;
    // The limit is for the bytes before the ellipsis: "some words" has 10 of 12, and the ellipsis
    // adds three. A text without spaces is cut at half the limit: 10 bytes come down to 5, and as
    // each é takes two, two of them fit.
    EXPECT_EQ(shortened("  some words here  ", 12), "some words…");
    EXPECT_EQ(shortened("short", 12), "short");
    EXPECT_EQ(shortened("ééééééééé", 10), "éé…") << "never half a character";
    EXPECT_LT(shortened(std::string(40, '\x80'), 10).size(), 12u);
    // Rounding: 18 °C are 64.4 °F, 200 bar are about 2900.8 psi and 0.5 m/s are about 0.97 kt. A
    // temperature just below zero must not become "-0".
    EXPECT_EQ(Units(true).temperature(18), "64 °F");
    EXPECT_EQ(Units(false).temperature(-0.4), "0 °C");
    EXPECT_EQ(Units(true).pressure(200), "2901 psi");
    EXPECT_EQ(Units::speed(0.5), "1.0 kt");
    // A number is tied to a unit, not to a word that merely starts like one, as "men" and "места"
    // do.
    EXPECT_EQ(withWholeNumbers("12 m, 2 men, 5 °C, 15 м. 4 места, 0740 1.1 1355 0.5, 8 м"),
              "12\u00A0m, 2 men, 5\u00A0°C, 15\u00A0м. 4 места, 0740 1.1 1355 0.5, 8\u00A0м");
}

TEST(BriefingContent, showsALongDescriptionWholeInASection) {
    const auto site = makeObject<SiteBriefing>("Reef"_S);
    const auto reefs = [](int count) {
        std::string words;
        while (count-- > 0)
            words += " reef";
        return words;
    };
    // In the last case the first paragraph and the empty one take a line each. Four lines are
    // left, which is 4 * 107 - 3 = 425 bytes: "A" and 84 times " reef" make 421, and one more
    // would make 426.
    const struct {
        std::string description;
        std::string besideSketch;
    } cases[] = {
        {std::string(640, 'x'), std::string(640, 'x')},
        {std::string(641, 'x'), std::string(320, 'x') + "…"},
        {"1\n2\n3\n4\n5\n6", "1\n2\n3\n4\n5\n6"},
        {"1\n2\n3\n4\n5\n6\n7", "1\n2\n3\n4\n5\n6…"},
        {"1\n" + std::string(600, 'x') + "\n3", "1\n" + std::string(266, 'x') + "…"},
        {"Coral" + reefs(140), "Coral" + reefs(126) + "…"}, // which needs room on the last line, too
        {"Blue Hole, Gozo\n\nA" + reefs(140), "Blue Hole, Gozo\n\nA" + reefs(84) + "…"},
    };
    for (const auto& [description, besideSketch] : cases) {
        site->record()->setObjectForKey(BaseString::stringWithText(description), "description");
        EXPECT_EQ(briefingDescriptionBesideSketch(site->record()), besideSketch);
        const NN<BaseArray> sections = briefingSectionsTable(
            site->record(), nullptr, BriefingTexts::Units(false), DiveBriefingToPDF::Layout::Page);
        // The section "overview" appears just when the text beside the sketch was cut, so the full
        // text is always somewhere and never there twice.
        EXPECT_EQ(json(sections).find("overview") != std::string::npos, description != besideSketch);
    }
}

// Whatever somebody has entered stands on the page.
TEST(BriefingContent, leavesOutNothingOfAnIncompleteRecord) {
    // Half a range still gives a row, an empty entry in a list gives none, and a number where text
    // is expected is shown by its digits.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"depth": {"min": 12}})", R"(["Depth","≥ 12 m"])"},
        {R"({"depth": {"max": 24}})", R"(["Depth","0 m – 24 m"])"},
        {R"({"routes": [{"name": "To the arch"}, {}]})", R"("item":[["To the arch",""]])"},
        {R"({"contingencies": [{"code": "Lost scooter"}, {}]})", R"("item":[["Lost scooter",""]])"},
        {R"({"emergency": {"phones": [{"label": "Boat", "number": 35699112233}], "vhf_channel": 16}})",
         R"("item":[["Boat","35699112233"],["VHF channel","16"]])"},
    };
    // Looks for the row anywhere in the table, so the sections that each site gets don't matter
    // here.
    for (const auto& [site, expected] : cases)
        EXPECT_NE(json(briefingSectionsTable(parsed(site), nullptr, BriefingTexts::Units(false),
                                             DiveBriefingToPDF::Layout::Page))
                      .find(expected),
                  std::string::npos)
            << site;
}

TEST(BriefingContent, isShortForAnEmptySite) {
    const auto site = makeObject<SiteBriefing>("Reef"_S);
    const std::string content = json(
        DiveBriefingToPDF(site, nullptr, ""_S, DiveBriefingToPDF::Layout::Page, BriefingTexts::Units(false))
            .makeContent());
    // Keys are expected in alphabetical order, not in the order makeContent() sets them. A new key
    // that sorts before "sections-table" changes this beginning.
    EXPECT_TRUE(content.starts_with(
        R"({"b-title":"Reef","c-subtitle":"","h-description":"","key-figures":{"sections":{"figures":[]}},)"
        R"("sections-table":{"sections":[{"item":[["BWRAF","BCD, Weights, Releases, Air, Final OK"]],)"))
        << content;
}
