#include "Planning/WarningLines.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
void warn(DiveModelObjectAbstract& object, ValidationSeverity severity, const NN<BaseString>& key,
          const NN<BaseString>& text) {
    object.addIssue(makeObject<BaseValidationMessage>(severity, key, text));
}
} // namespace

TEST(WarningLines, areTheWorstFirstAndEachOnce) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<ComputedDive>();
    const auto phase = makeObject<Phase>();
    dive->addPhase(phase);
    warn(*dive, ValidationSeverity::Info, ""_S, "Much gas is left"_S);
    warn(*dive, ValidationSeverity::Warning, ""_S, " "_S);
    // Without a table of texts the place is its key.
    warn(*phase, ValidationSeverity::Warning, "PPO2|(1.62)|END_OF_DESCENT"_S, "High PPO2 END_OF_DESCENT"_S);
    warn(*phase, ValidationSeverity::Warning, "PPO2|(1.62)|DURING_LEVEL"_S, "High PPO2 DURING_LEVEL "_S);
    warn(*phase, ValidationSeverity::Error, "END|x"_S, "Narcosis DURING_LEVEL"_S);
    EXPECT_THAT(warningLines(*dive),
                ElementsAre("• Narcosis DURING_LEVEL", "• High PPO2", "• Much gas is left"));
}

TEST(WarningLines, breakBetweenWordsAndIdeographs) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<ComputedDive>();
    const std::string longWord(80, 'x');
    const std::string fullLine(70, 'y');
    warn(*dive, ValidationSeverity::Warning, ""_S,
         BaseString::stringWithText("A " + longWord + " " + fullLine + " b c"));
    warn(
        *dive, ValidationSeverity::Info, ""_S,
        "氧分压在该深度超过了一点四个大气压请减小深度或者更换气体。在继续潜水之前请检查所有气瓶的压力 30 bar"_S);
    EXPECT_THAT(warningLines(*dive),
                ElementsAre("• A", "  " + longWord, "  " + fullLine + " b", "  c",
                            "• 氧分压在该深度超过了一点四个大气压请减小深度或者",
                            "  更换气体。在继续潜水之前请检查所有气瓶的压力 30", "  bar"));
}
