/*
 * Runs the case, Latin letter and normalisation functions over small tables of texts and compares
 * the resulting UTF-8 exactly.
 */
#include "Core/Utility/BaseString.h"

#include <gtest/gtest.h>

TEST(Transliteration, mapsCase) {
    BaseAutoreleasePool pool;
    // The second row mixes letters of one and two bytes with a character beyond U+FFFF, which
    // mapCase passes through. ß stays in upper case, since the map gives one character for one.
    const struct {
        const char *text, *lower, *upper;
    } rows[] = {{"ABC", "abc", "ABC"}, {"aÉß\U0001F600Б", "aéß\U0001F600б", "AÉß\U0001F600Б"}, {"", "", ""}};
    for (const auto& row : rows) {
        EXPECT_EQ(BaseString::stringWithBytes(row.text)->lowercaseString()->text(), row.lower);
        EXPECT_EQ(BaseString::stringWithBytes(row.text)->uppercaseString()->text(), row.upper);
    }
    // Nothing to map, so the very same object has to come back, not an equal one.
    const NN<BaseString> lower = "abc 1"_S;
    EXPECT_EQ(lower->lowercaseString().get(), lower.get());
}

TEST(Transliteration, writesOtherScriptsInLatinLetters) {
    BaseAutoreleasePool pool;
    // Covers entries of several letters (Щ), empty ones (ъ) and letters without an entry, which
    // stay (ά, ó, ź). U+047D is the last index of the offset table and € lies beyond it, so both
    // sides of the size check are met.
    const std::pair<const char*, const char*> rows[] = {{"Щука", "Shchuka"},
                                                        {"объект", "obekt"},
                                                        {"Цирк, цапля", "TSirk, tsaplia"},
                                                        {"中", " CJK4E2D "},
                                                        {"Ψάρι", "Psάri"},
                                                        {"Straße Łódź", "Strasse Lódź"},
                                                        {"ϙ\u047D€a", "ḳ\u047D€a"},
                                                        {"", ""}};
    for (const auto& [text, latin] : rows)
        EXPECT_EQ(BaseString::stringWithBytes(text)->replaceCommonScriptLettersToLatin()->text(), latin);
}

TEST(Transliteration, normalizes) {
    BaseAutoreleasePool pool;
    using Platform::NormalizationForm;
    // D and C keep the ligature, while KD and KC write it as f and i. D and KD also split é into e
    // and U+0301.
    const NN<BaseString> text = "éﬁ"_S; // with a ligature
    const std::pair<NormalizationForm, const char*> forms[] = {{NormalizationForm::D, "e\u0301ﬁ"},
                                                               {NormalizationForm::C, "éﬁ"},
                                                               {NormalizationForm::KD, "e\u0301fi"},
                                                               {NormalizationForm::KC, "éfi"}};
    for (const auto& [form, normalized] : forms)
        EXPECT_EQ(text->stringByNormalizing(form)->text(), normalized);
    EXPECT_EQ("éÅo\u20DD"_S->stringByRemovingDiacritics()->text(), "eAo\u20DD"); // other combining marks stay
}
