/*
 * Compares whole lists of lines from hand-made dives, so that order, merging and line breaks are
 * checked together.
 */
#include "Planning/WarningLines.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(WarningLines, areTheWorstFirstAndEachKindOnce) {
    BaseAutoreleasePool pool;
    using enum ValidationSeverity;
    const auto dive = makeObject<ComputedDive>();
    const auto phase = makeObject<Phase>();
    dive->addPhase(phase);
    // Two gases with the same code stay two lines, in the order they were added.
    dive->addIssue({.severity = Info, .code = IssueCode::GasNotCarried, .gas = "OXYGEN"_S});
    dive->addIssue({.severity = Info, .code = IssueCode::GasNotCarried, .gas = "Nitrox 50"_S});
    // The worst value stands in the middle, so keeping the first or the last would fail: the
    // highest counts here, the lowest in the next loop.
    for (const NN<BaseString>& ppO2 : {"(1.46)"_S, "(1.62)"_S, "(1.50)"_S})
        phase->addIssue({Warning, IssueCode::PPO2TooHigh, {}, ppO2, IssuePlace::EndOfDescent});
    for (const NN<BaseString>& ppO2 : {"(0.17)"_S, "(0.16)"_S, "(0.18)"_S})
        phase->addIssue({Warning, IssueCode::PPO2TooLow, {}, ppO2, IssuePlace::DuringLevel});
    // The Error gives this kind its rank: it comes last but is printed first, and once.
    phase->addIssue({Warning, IssueCode::InnerEarCounterDiffusion});
    phase->addIssue({Error, IssueCode::InnerEarCounterDiffusion});
    EXPECT_THAT(warningLines(*dive),
                ElementsAre("• ICD_INNER_EAR_DCS", "• PPO2_TOO_HIGH (1.62)", "• PPO2_TOO_LOW (0.16)",
                            "• GAS_NOT_CARRIED OXYGEN", "• GAS_NOT_CARRIED Nitrox 50"));
}

TEST(WarningLines, breakBetweenWordsAndIdeographs) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<ComputedDive>();
    const std::string longWord(80, 'x');
    // 70 bytes and " b" make exactly 72 without the beginning, so "c" needs a new line.
    const std::string fullLine(70, 'y');
    const auto warn = [&](ValidationSeverity severity, const NN<BaseString>& text) {
        dive->addIssue({.severity = severity, .reason = text});
    };
    warn(ValidationSeverity::Warning, BaseString::stringWithText("A " + longWord + " " + fullLine + " b c"));
    // An ideograph takes three bytes: 24 fill the first line with 72. The second has 22 and " 30",
    // 69 bytes; " bar" would make 73.
    warn(
        ValidationSeverity::Info,
        "氧分压在该深度超过了一点四个大气压请减小深度或者更换气体。在继续潜水之前请检查所有气瓶的压力 30 bar"_S);
    EXPECT_THAT(warningLines(*dive),
                ElementsAre("• A", "  " + longWord, "  " + fullLine + " b", "  c",
                            "• 氧分压在该深度超过了一点四个大气压请减小深度或者",
                            "  更换气体。在继续潜水之前请检查所有气瓶的压力 30", "  bar"));
}
