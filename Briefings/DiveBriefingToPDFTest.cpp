#include "Briefings/DiveBriefingToPDF.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/JSONTest.h"
#include "Platform/Environment.h"
#include "Platform/UniqueIdentifier.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

namespace {
std::string textOf(const PN<BaseString>& pdf) {
    const std::string path(pdf->text());
    std::system(("pdftotext -layout '" + path + "' '" + path + ".txt'").c_str());
    const PN<BaseString> text = BaseFile::readStringAtPath(BaseString::stringWithText(path + ".txt"));
    return text ? std::string(text->text()) : "";
}
} // namespace

TEST(DiveBriefingToPDF, printsASiteUnderAFreeName) {
    const BaseAutoreleasePool pool;
    const NN<BaseString> folder =
        BaseFile::temporaryDirectory()->stringByAppendingPathComponent(Platform::uniqueIdentifier());
    const NN<BaseString> layout = folder->stringByAppendingPathComponent("layout.json");
    const auto document = [&](const char* name) {
        return DiveBriefingToPDF(makeObject<SiteBriefing>(BaseString::stringWithBytes(name)), nullptr, folder,
                                 DiveBriefingToPDF::Layout::Page, BriefingTexts::Units(false));
    };
    // Without divers and photos their pages vanish.
    BaseFile::createDirectoryAtPath(folder, true);
    BaseFile::writeStringAtomically(
        layout, R"({"styles": {"default": {"value-font": {"fontname": "Helvetica", "size": 9}}},
        "layout": {"document": ["main", "roster", "photos"], "doc-sections": {
            "main": {"page-template-any": "page", "page-count": 1}, "roster": {"page-template-any": "page", "page-count": 1}, "photos": {"page-template-any": "page", "page-count": 1}},
            "page-templates": {"page": {"page-size": "A4", "page-orientation": "portrait", "content": {
                "b-title": {"type": "text-area", "rect": "20 700 x 300 20"}}}}}})");
    const PN<BaseString> first = document("Reef: North/East").renderPDF(layout, folder, nullptr);
    const PN<BaseString> second = document("Reef: North/East").renderPDF(layout, folder, nullptr);
    ASSERT_TRUE(first && second);
    EXPECT_FALSE(first->isEqual(*second));
    const std::string text = textOf(first);
    EXPECT_EQ(text.find("Reef: North/East"), text.rfind("Reef: North/East")) << "one page";
    EXPECT_NE(text.find("Reef: North/East"), std::string::npos);

    BaseFile::writeStringAtomically(layout, "[]");
    EXPECT_FALSE(document("Reef").renderPDF(layout, folder, nullptr));
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
}

TEST(DiveBriefingToPDF, printsLongTextsWhole) {
    const BaseAutoreleasePool pool;
    std::string words;
    for (int i = 1; i <= 1000; ++i)
        words += "word" + std::to_string(i) + (i % 7 ? " " : "\n");
    const auto site = makeObject<SiteBriefing>("Reef"_S);
    site->record()->setObjectForKey(BaseArray::arrayWithObjects({BaseDictionary::dictionaryWithKeysAndValues(
                                        {{"kind", "Nets"_S}, {"text", BaseString::stringWithText(words)}})}),
                                    "hazards");
    const PN<BaseString> folder = BaseFile::createPrivateTemporaryFolder();
    const std::filesystem::path program = Platform::programPath();
    for (const char* layout : {"DIVEBRIEFING.JSON", "DIVEBRIEFING_SLATE.JSON"}) {
        const std::string path = (program.parent_path() / "Templates" / layout).string();
        const std::string text =
            textOf(DiveBriefingToPDF(site, nullptr, ""_S, DiveBriefingToPDF::Layout::Page,
                                     BriefingTexts::Units(false))
                       .renderPDF(BaseString::stringWithText(path), folder.nonNull(), nullptr));
        for (int i = 1; i <= 1000; ++i)
            ASSERT_NE(text.find("word" + std::to_string(i)), std::string::npos) << layout << " " << i;
    }
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
}
