/*
 * Prints real documents into temporary folders and searches the text that pdftotext reads back
 * from them, so that tool has to be installed. The first test writes a tiny layout of its own,
 * while the others use the templates in the folder "Templates" beside the test program. Checks on
 * pages rely on the form feed with which pdftotext ends a page.
 */
#include "Briefings/DiveBriefingToPDF.h"
#include "Briefings/BriefingVocabulary.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/JSONTest.h"
#include "Platform/Environment.h"
#include "Platform/UniqueIdentifier.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <sstream>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {
// Writes the text beside the PDF, so it vanishes with the test's folder. The quotes keep a path
// with spaces in one piece for the shell.
std::string textOf(const PN<BaseString>& pdf) {
    const std::string path(pdf->text());
    std::system(("pdftotext -layout '" + path + "' '" + path + ".txt'").c_str());
    const PN<BaseString> text = BaseFile::readStringAtPath(BaseString::stringWithText(path + ".txt"));
    // If the tool has failed there is no file to read, and the empty text makes the searches for
    // words fail.
    return text ? std::string(text->text()) : "";
}
} // namespace

TEST(DiveBriefingToPDF, printsASiteUnderAFreeName) {
    const BaseAutoreleasePool pool;
    const NN<BaseString> folder =
        BaseFile::temporaryDirectory()->stringByAppendingPathComponent(Platform::uniqueIdentifier());
    const NN<BaseString> layout = folder->stringByAppendingPathComponent("layout.json");
    // The name has a colon and a slash: they must appear unchanged in the document, while the
    // file's name goes through safeFileName.
    const auto document = [&](const char* name) {
        return DiveBriefingToPDF(makeObject<SiteBriefing>(BaseString::stringWithBytes(name)), nullptr, folder,
                                 DiveBriefingToPDF::Layout::Page, BriefingTexts::Units(false));
    };
    // Without divers and photos their pages vanish.
    BaseFile::createDirectoryAtPath(folder, true);
    // All three sections use the same page template, so each one that is printed shows the title
    // once.
    BaseFile::writeStringAtomically(
        layout, R"({"styles": {"default": {"value-font": {"fontname": "Helvetica", "size": 9}}},
        "layout": {"document": ["main", "roster", "photos"], "doc-sections": {
            "main": {"page-template-any": "page", "page-count": 1}, "roster": {"page-template-any": "page", "page-count": 1}, "photos": {"page-template-any": "page", "page-count": 1}},
            "page-templates": {"page": {"page-size": "A4", "page-orientation": "portrait", "content": {
                "b-title": {"type": "text-area", "rect": "20 700 x 300 20"}}}}}})");
    const PN<BaseString> first = document("Reef: North/East").renderPDF(layout, folder, nullptr);
    const PN<BaseString> second = document("Reef: North/East").renderPDF(layout, folder, nullptr);
    ASSERT_TRUE(first && second);
    // Both documents have the same name and folder; the second must not take the path of the
    // first.
    EXPECT_FALSE(first->isEqual(*second));
    const std::string text = textOf(first);
    // The first and the last place of the title are the same only if no page for divers or photos
    // repeats it. They would also agree if the title were missing, hence the next check.
    EXPECT_EQ(text.find("Reef: North/East"), text.rfind("Reef: North/East")) << "one page";
    EXPECT_NE(text.find("Reef: North/East"), std::string::npos);

    // Valid JSON, but an array: renderPDF needs a dictionary and answers null.
    BaseFile::writeStringAtomically(layout, "[]");
    EXPECT_FALSE(document("Reef").renderPDF(layout, folder, nullptr));
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
}

TEST(DiveBriefingToPDF, printsLongTextsWhole) {
    const BaseAutoreleasePool pool;
    std::string words;
    // A line break after every seventh word gives 143 lines of at most 55 bytes. Taken by itself
    // through cellParts, where each counts as 60, such a text fills ten parts of up to 15 lines.
    for (int i = 1; i <= 1000; ++i)
        words += "word" + std::to_string(i) + (i % 7 ? " " : "\n");
    const auto site = makeObject<SiteBriefing>("Reef"_S);
    site->record()->setObjectForKey(BaseArray::arrayWithObjects({BaseDictionary::dictionaryWithKeysAndValues(
                                        {{"kind", "Nets"_S}, {"text", BaseString::stringWithText(words)}})}),
                                    "hazards");
    const PN<BaseString> folder = BaseFile::createPrivateTemporaryFolder();
    const std::filesystem::path program = Platform::programPath();
    // The template of the slate gets the content for Layout::Page too, so the same long text has
    // to come through both page formats.
    for (const char* layout : {"DIVEBRIEFING.JSON", "DIVEBRIEFING_SLATE.JSON"}) {
        const std::string path = (program.parent_path() / "Templates" / layout).string();
        const std::string text =
            textOf(DiveBriefingToPDF(site, nullptr, ""_S, DiveBriefingToPDF::Layout::Page,
                                     BriefingTexts::Units(false))
                       .renderPDF(BaseString::stringWithText(path), folder.nonNull(), nullptr));
        // Stops at the first lost word, so that one cut doesn't bring hundreds of messages.
        for (int i = 1; i <= 1000; ++i)
            ASSERT_NE(text.find("word" + std::to_string(i)), std::string::npos) << layout << " " << i;
    }
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
}

TEST(DiveBriefingToPDF, putsWhatADiverNeedsFirstOnTheSlate) {
    const BaseAutoreleasePool pool;
    const PN<BaseString> folder = BaseFile::createPrivateTemporaryFolder();
    const std::filesystem::path program = Platform::programPath();
    // Prints a site with the entries of a JSON record and answers the text of each page. Calls
    // share the folder, where each document gets a free name of its own.
    const auto pagesOf = [&](const std::string& record) {
        const auto site = makeObject<SiteBriefing>("Reef"_S);
        site->record()->addEntriesFromDictionary(parsed(record));
        const std::string layout = (program.parent_path() / "Templates/DIVEBRIEFING_SLATE.JSON").string();
        const std::string text =
            textOf(DiveBriefingToPDF(site, nullptr, ""_S, DiveBriefingToPDF::Layout::Slate,
                                     BriefingTexts::Units(false))
                       .renderPDF(BaseString::stringWithText(layout), folder.nonNull(), nullptr));
        std::vector<std::string> pages;
        std::istringstream stream(text);
        // A form feed at the very end gives no further page: "A\fB\f" becomes two, so the numbers
        // of pages compared below are exact.
        for (std::string page; std::getline(stream, page, '\f');)
            pages.push_back(page);
        return pages;
    };
    // Under a map three ways with their directions, all signals, and five numbers: the rest is on the next
    // page.
    std::string record =
        R"({"sketches": [{"frame": {"width": 50, "height": 40}}], "emergency": {"vhf_channel": "16", "oxygen_location": "Under the seat", "phones": [)";
    for (int i = 1; i <= 5; ++i)
        record += std::string(i > 1 ? "," : "") +
                  R"({"label": "The rescue station of harbour", "number": "+20 12 )" + std::to_string(i) +
                  R"( 34"})";
    record +=
        R"(]}, "routes": [{"name": "N", "direction": "Along the wall", "max_depth": 18, "duration": 2700}, {"direction": "To the wreck"}, {"name": "S"}], "signals": [)";
    // Each code brings a comma with it, and the last comma is then overwritten by the closing
    // bracket. The object itself stays open, as the record is changed and used again below; each
    // call adds the brace.
    for (const BriefingVocabularyEntry& signal : findVocabulary("hand_signals")->entries)
        record += "\"" + std::string(signal.code) + "\",";
    record.back() = ']';
    const std::vector<std::string> pages = pagesOf(record + "}");
    // Also guards the access to the first two pages.
    ASSERT_GT(pages.size(), 2u);
    // The duration is in seconds: 2700 / 60 = 45 min. The depth is in metres, as Units(false) asks
    // for.
    EXPECT_THAT(pages[0], AllOf(HasSubstr("O2: Under the seat"), HasSubstr("VHF 16"),
                                HasSubstr("N · 18 m · 45 min"), HasSubstr("Along the wall")));
    for (int i = 1; i <= 5; ++i)
        EXPECT_THAT(pages[0] + pages[1], HasSubstr("+20 12 " + std::to_string(i) + " 34"));
    std::string front = pages[0] + pages[1];
    std::ranges::replace(front, '\n', ' '); // a signal may go on in the next line
    // The record holds codes, but a diver must read the titles.
    for (const BriefingVocabularyEntry& signal : findVocabulary("hand_signals")->entries)
        EXPECT_THAT(front, HasSubstr("• " + std::string(signal.title)));

    // Without one there is room for all of it.
    record.replace(record.find("sketches"), 8, "none");
    EXPECT_THAT(pagesOf(record + "}")[0],
                AllOf(HasSubstr("+20 12 5 34"), HasSubstr("Show me your pressure")));

    // Signals alone fill no second page.
    EXPECT_THAT(
        pagesOf(
            R"({"sketches": [{"frame": {"width": 50, "height": 40}}], "routes": [{"name": "N", "direction": "Along the wall"}], "signals": ["1", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11", "12"]})"),
        ElementsAre(HasSubstr("• 1 • 2 • 3"), HasSubstr("After the dive")));

    // A long text keeps the oxygen off no first page.
    const std::string longName(500, 'x');
    // The name has no space at which it could be broken, which makes it a hard case for the room
    // on the first page.
    EXPECT_THAT(
        pagesOf(
            R"({"sketches": [{}], "emergency": {"oxygen_location": "Under the seat"}, "routes": [{"name": ")" +
            longName + "\"}]}")[0],
        HasSubstr("O2: Under the seat"));

    // Also a site of which nothing is known has a front page.
    EXPECT_THAT(pagesOf("{}"), ElementsAre(HasSubstr("Reef"), HasSubstr("After the dive")));
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
}
