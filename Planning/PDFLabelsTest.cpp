/*
 * Checks the table of labels through pdfLabels: the blanks at the ends of each text must agree
 * with the English ones, and codes outside the list must give English.
 */
#include "Planning/PDFLabels.h"

#include <gmock/gmock.h>

namespace {
// The blanks at both ends of a text, which is joined with others as it is.
std::string ends(const PN<BaseString>& text) {
    const std::string_view bytes = text->text();
    // The braces make a string of these two characters: "after " gives "- " and " at the surface"
    // gives " -".
    return {bytes.starts_with(' ') ? ' ' : '-', bytes.ends_with(' ') ? ' ' : '-'};
}
} // namespace

TEST(PDFLabels, everyLanguageJoinsLikeEnglish) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> english = pdfLabels("en"_S);
    // English has "- " for this key and French two blanks, so it would fail the comparison below.
    english->removeObjectForKey(": "); // French has a blank before it
    std::set<std::string_view> wordsForDive;
    for (const char* language : {"fr", "de", "es", "pt", "it", "nl", "pl", "ru", "ja", "zh", "ko"}) {
        const NN<BaseDictionary> labels = pdfLabels(BaseString::stringWithBytes(language));
        for (const auto& [key, text] : BaseDictionary::entries(english))
            EXPECT_EQ(ends(BaseDictionary::stringForKey(labels, key)), ends(asBaseString(text)))
                << language << ' ' << asBaseString(key)->bytes();
        wordsForDive.insert(BaseDictionary::stringForKey(labels, "DIVE")->text());
    }
    // Two languages that shared a column would leave 10 words.
    EXPECT_EQ(wordsForDive.size(), 11U);
}

TEST(PDFLabels, anyOtherCodeGivesEnglish) {
    BaseAutoreleasePool pool;
    const std::pair<const char*, const char*> cases[] = {
        {"de", "Tauchgang"}, {"zh", "潜水"}, {"en", "Dive"}, {"fr_CH", "Dive"}, {"FR", "Dive"}, {"", "Dive"},
    };
    for (const auto& [code, dive] : cases)
        EXPECT_EQ(BaseDictionary::stringForKey(pdfLabels(BaseString::stringWithBytes(code)), "DIVE")->text(),
                  dive);
    EXPECT_EQ(BaseDictionary::stringForKey(pdfLabels(nullptr), "DIVE")->text(), "Dive");
    EXPECT_EQ(BaseDictionary::stringForKey(pdfLabels("ko"_S), "CCR")->text(), "폐쇄식 리브리더");
    // No entry at all, rather than the abbreviation as its text.
    EXPECT_FALSE(BaseDictionary::stringForKey(pdfLabels("ja"_S), "CCR"));
}
