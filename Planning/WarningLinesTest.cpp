#include "Planning/WarningLines.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(WarningLines, areTheWorstFirstAndEachOnce) {
    BaseAutoreleasePool pool;
    using enum ValidationSeverity;
    const auto dive = makeObject<ComputedDive>();
    const auto phase = makeObject<Phase>();
    dive->addPhase(phase);
    dive->addIssue({.severity = Info, .code = IssueCode::GasNotCarried, .gas = "OXYGEN"_S});
    phase->addIssue({Warning, IssueCode::PPO2TooHigh, {}, "(1.62)"_S, IssuePlace::EndOfDescent});
    phase->addIssue({Warning, IssueCode::PPO2TooHigh, {}, "(1.62)"_S, IssuePlace::DuringLevel});
    phase->addIssue({Error, IssueCode::OverMValue});
    EXPECT_THAT(warningLines(*dive), ElementsAre("• OVER_M_VALUE_DUE_TO_ICD", "• PPO2_TOO_HIGH (1.62)",
                                                 "• GAS_NOT_CARRIED OXYGEN"));
}

TEST(WarningLines, breakBetweenWordsAndIdeographs) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<ComputedDive>();
    const std::string longWord(80, 'x');
    const std::string fullLine(70, 'y');
    const auto warn = [&](ValidationSeverity severity, const NN<BaseString>& text) {
        dive->addIssue({.severity = severity, .reason = text});
    };
    warn(ValidationSeverity::Warning, BaseString::stringWithText("A " + longWord + " " + fullLine + " b c"));
    warn(
        ValidationSeverity::Info,
        "氧分压在该深度超过了一点四个大气压请减小深度或者更换气体。在继续潜水之前请检查所有气瓶的压力 30 bar"_S);
    EXPECT_THAT(warningLines(*dive),
                ElementsAre("• A", "  " + longWord, "  " + fullLine + " b", "  c",
                            "• 氧分压在该深度超过了一点四个大气压请减小深度或者",
                            "  更换气体。在继续潜水之前请检查所有气瓶的压力 30", "  bar"));
}
