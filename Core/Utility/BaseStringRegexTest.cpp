/*
 * Checks matching, replacing and the handling of bad patterns, then two burdens: very long texts
 * and several threads sharing one pattern. Groups are joined with '|' so that a row can state them
 * as a single text.
 */
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <thread>

using testing::HasSubstr;

TEST(BaseStringRegex, matchesByGrammarAndOptions) {
    BaseAutoreleasePool pool;
    // The optional "(d)" takes no part, so its empty text leaves a '|' at the end. "(?:ab)+" must
    // not be taken for options, the unknown letter "Q" is skipped without harm to the "i", and "n"
    // leaves only the whole match as a group.
    const struct {
        const char *pattern, *text;
        const char* groups; // joined by '|'; null when nothing matches
    } rows[] = {
        {"b(c)(d)?", "abcb", "bc|c|"},
        {"(?i)ABC", "xabcx", "abc"},
        {"(?:ab)+", "xabab", "abab"},
        {"^b", "ab", nullptr},
        {"(?b)\\(a\\)(", "a(", "a(|a"}, // POSIX: parentheses are plain unless escaped
        {"(?xi)A{2}", "aaa", "aa"},
        {"(?n)(a)b", "ab", "ab"},
        {"(?Qi)a", "A", "A"},
        {"\\bdive\\b", "a dive.", "dive"},
        {"\\w+", "é1", "1"}, // letters are those of ASCII, whatever the locale
    };
    for (const auto& row : rows) {
        const NN<BaseString> pattern = BaseString::stringWithBytes(row.pattern),
                             text = BaseString::stringWithBytes(row.text);
        const PN<BaseStringArray> groups = BaseString::matchRegexGroups(text, pattern);
        // The pattern object was used just before, so this call also runs on an expression that is
        // already attached.
        EXPECT_EQ(text->matchesRegex(pattern), row.groups != nullptr) << row.pattern;
        ASSERT_EQ(static_cast<bool>(groups), row.groups != nullptr) << row.pattern;
        if (groups) {
            EXPECT_EQ(BaseString::stringByJoiningArray(groups, "|")->text(), row.groups) << row.pattern;
        }
    }
    EXPECT_FALSE(BaseString::matchRegexGroups(nullptr, "a"_S));
}

TEST(BaseStringRegex, replacesAPatternThatDoesNotCompile) {
    BaseAutoreleasePool pool;
    // One string object serves both matches below, as the compiled expression belongs to it.
    const NN<BaseString> pattern = BaseString::stringWithBytes("a(");
    const LogCapture log;
    // The text equals the pattern, but the substitute expression does not match it.
    EXPECT_FALSE("a("_S->matchesRegex(pattern));
    EXPECT_THAT(log.text(), HasSubstr("Invalid regex \"a(\": "));
    const std::string logged = log.text();
    EXPECT_TRUE("O"_S->matchesRegex(pattern));
    // The second match logged nothing, so the pattern was not compiled again.
    EXPECT_EQ(log.text(), logged);
}

TEST(BaseStringRegex, replacesMatches) {
    BaseAutoreleasePool pool;
    // For "30 m" the groups are "30" and "m", so the format gives "m", "30" and a dollar sign.
    EXPECT_EQ("30 m, 5 m"_S->stringByReplacingRegex("(\\d+) (m)"_S, "$2$1$$")->text(), "m30$, m5$");
    EXPECT_EQ("30 m"_S->stringByReplacingRegex(" m"_S, nullptr)->text(), "30");

    // Puts each match in angle brackets, except "keep", for which the callback returns null and
    // the match stays.
    const auto replace = [](const char* text, const char* pattern) {
        return BaseString::stringWithBytes(text)->stringByReplacingRegexWithCallback(
            BaseString::stringWithBytes(pattern), [](const NN<BaseStringArray>& groups) -> PN<BaseString> {
                const PN<BaseString> match = BaseStringArray::objectAtIndex(groups, 0);
                return match->text() == "keep" ? nullptr
                                               : PN<BaseString>(BaseString::stringWithFormat("<%S>", match));
            });
    };
    // The last three rows match the empty text, where the search has to move on by itself and
    // still visit the end once.
    const struct {
        const char *text, *pattern, *result;
    } rows[] = {
        {"a1b22", "\\d+", "a<1>b<22>"}, {"keep it", "\\w+", "keep <it>"}, {"aaa", "^a", "<a>aa"},
        {"ab", "\\bb|a", "<a>b"}, // the word boundary sees the byte before the search
        {"ab", "", "<>a<>b<>"},         {"ab", "x*", "<>a<>b<>"},         {"", "^$", "<>"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(replace(row.text, row.pattern)->text(), row.result) << row.pattern;
}

TEST(BaseStringRegex, survivesLongTexts) {
    BaseAutoreleasePool pool;
    const auto text = makeObject<BaseMutableString>();
    text->setLengthWithFill(300000,
                            'x'); // more than one call for each character leaves room for on the stack
    text->appendString("</color>");
    // Group 1 is all that stands before the tag, so its length shows that nothing was cut off.
    EXPECT_EQ(
        BaseStringArray::objectAtIndex(BaseString::matchRegexGroups(text, "(.*?)</color>"_S), 1)->length(),
        300000);
    EXPECT_EQ(text->stringByReplacingRegex("(\\S*)"_S, "")->text(), "");
}

TEST(BaseStringRegex, compilesAPatternOnSeveralThreads) {
    BaseAutoreleasePool pool;
    const NN<BaseString> pattern = BaseString::stringWithBytes("^[a-z]+\\d$");
    std::atomic<int> matches{0};
    {
        // The threads are joined at the end of this block, so the count is read after all have
        // finished and the pattern outlives them.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&] {
                // Each thread opens a pool of its own for the objects it makes.
                BaseAutoreleasePool threadPool;
                // Adds 1 for a match and 0 otherwise; the counter is atomic because the threads
                // add to it at the same time.
                matches += "depth1"_S->matchesRegex(pattern);
            });
    }
    EXPECT_EQ(matches, 4);
}
