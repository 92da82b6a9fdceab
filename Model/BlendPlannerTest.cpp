/*
 * Checks blend plans in two ways: against known results in a table, and by replaying the steps of
 * random plans. The replay does its own bookkeeping of oxygen, helium and total amount, so it
 * doesn't lean on the planner's. For plans called unreachable it tries many parts of the start gas
 * to find a way after all. A last table covers the best mix for a depth, including inputs that
 * have none.
 */
#include "Model/BlendPlanner.h"

#include <gmock/gmock.h>

#include <random>

namespace {
constexpr GasFractions air{0.21, 0};
constexpr GasFractions nitrox32{0.32, 0};
constexpr GasFractions trimix{0.21, 0.35};
constexpr double bar = 1e5;

// Pressures are given in bar and passed on in Pa. Oxygen comes after helium in these plans.
BlendRequest fill(double startBar, GasFractions start, double targetBar, GasFractions target,
                  bool isRealGas = false, GasFractions topUp = air) {
    return {startBar * bar, start, targetBar * bar, target, topUp, 12, isRealGas, false};
}

// "BLEED 129.4, HELIUM 196.7": each step with the pressure after it.
std::string text(const BlendResult& result) {
    std::string text(nameOf(result.status)->text());
    for (const BlendStep& step : result.steps()) {
        char pressure[32];
        std::snprintf(pressure, sizeof pressure, " %.1f", step.pressureAfter / bar);
        text += ", " + std::string(nameOf(step.kind)->text()) + pressure;
    }
    return text;
}
} // namespace

TEST(BlendPlannerTest, plansUsualFills) {
    BaseAutoreleasePool pool;
    // The two rows to 28 % with nitrox 32 as top-up show that more start gas can help: 100 bar of
    // air leave 4.4 bar of oxygen to add, while 50 bar need so much nitrox that oxygen would be
    // -3.7. Bleeding makes that worse, so the plan is unreachable.
    const struct {
        BlendRequest request;
        const char* plan;
    } cases[] = {
        {fill(50, air, 200, nitrox32), "OK, OXYGEN 77.8, TOP_UP 200.0"},
        {fill(50, air, 200, nitrox32, true), "OK, OXYGEN 76.1, TOP_UP 200.0"},
        {fill(200, nitrox32, 200, trimix), "OK, BLEED 129.4, HELIUM 199.4, OXYGEN 200.0"},
        {fill(200, trimix, 200, nitrox32), "OK, BLEED 0.0, OXYGEN 27.8, TOP_UP 200.0"},
        {fill(200, air, 200, air), "OK"},
        {fill(0, air, 200, {0.10, 0}), "UNREACHABLE"},
        {fill(100, air, 200, {0.28, 0}, false, nitrox32), "OK, OXYGEN 104.4, TOP_UP 200.0"},
        {fill(50, air, 200, {0.28, 0}, false, nitrox32), "UNREACHABLE"},
        {fill(200, {0.10, 0}, 200, {0.10, 0}), "OK"},
        {fill(200, {0.10, 0}, 150, {0.10, 0}, true), "OK, BLEED 150.0"},
        {fill(-1, air, 200, air), "INVALID"},
        {fill(50, air, 200, {NAN, 0}), "INVALID"},
        {fill(50, air, INFINITY, nitrox32), "UNREACHABLE"},
    };
    for (const auto& [request, plan] : cases)
        EXPECT_EQ(text(planBlend(request)), plan);
}

// Whoever follows the steps must end with the mix that he breathes.
TEST(BlendPlannerTest, stepsGiveTheTargetMix) {
    BaseAutoreleasePool pool;
    // A fixed seed, so that a failing index can be run again.
    std::mt19937 random(7);
    std::uniform_real_distribution<double> fraction(0, 1);
    // Oxygen lies between 8 and 98 %, helium takes a random part of the rest, and nitrogen is what
    // remains.
    const auto mix = [&] {
        const double oxygen = 0.08 + 0.9 * fraction(random);
        return GasFractions{oxygen, (1 - oxygen) * fraction(random)};
    };
    int reachable = 0;
    for (int i = 0; i < 500; ++i) {
        // Braces evaluate their entries from left to right, which keeps the random numbers in a
        // fixed order. The remainders by 5, 2 and 3 share no factor, so 30 rounds in a row meet
        // every combination of top-up, gas law and oxygen order. A cylinder of 1 litre makes each
        // step's volume equal to its amount in bar.
        const BlendRequest request{200 * bar * fraction(random),
                                   mix(),
                                   (150 + 100 * fraction(random)) * bar,
                                   mix(),
                                   i % 5 == 0   ? nitrox32
                                   : i % 5 == 1 ? trimix
                                                : air,
                                   1,
                                   i % 2 == 0,
                                   i % 3 == 0};
        const BlendResult result = planBlend(request);
        const GasFractions& target = request.targetMix;
        const GasFractions& topUp = request.topUpMix;
        const auto idealAmount = [&](const GasFractions& gas, double pressure) {
            return pressure / bar / (request.isRealGas ? compressibilityFactorAtPressure(gas, pressure) : 1);
        };
        // Whether what is missing beside a part of the start gas can be had from the top-up and pure gases.
        const auto isEnough = [&](double part) {
            const double all = idealAmount(target, request.targetPressure);
            const double kept = part * idealAmount(request.startMix, request.startPressure);
            const auto missing = [&](auto share) {
                return share(target) * all - share(request.startMix) * kept;
            };
            // What the target holds less what the kept gas brings; a negative value would mean
            // taking this gas out.
            const double nitrogen = missing([](const GasFractions& gas) { return gas.nitrogen(); });
            const double oxygen = missing([](const GasFractions& gas) { return gas.oxygen; });
            const double helium = missing([](const GasFractions& gas) { return gas.helium; });
            // Nitrogen alone fixes the amount of top-up. The helium and oxygen that come with it
            // must not exceed what is missing, as pure gases can only add.
            const double filler = nitrogen / topUp.nitrogen();
            return nitrogen >= 0 && helium >= filler * topUp.helium && oxygen >= filler * topUp.oxygen;
        };
        if (result.status == BlendStatus::Unreachable) {
            // From an emptied cylinder to one that keeps everything; a single part that works
            // would prove the planner wrong.
            for (int percent = 0; percent <= 100; ++percent)
                ASSERT_FALSE(isEnough(percent / 100.0)) << i;
            continue;
        }
        ASSERT_EQ(result.status, BlendStatus::OK);
        ++reachable;
        // Starting from the request lets a plan without steps pass the final checks too, if the
        // cylinder already holds the target.
        double pressure = request.startPressure;
        double amount = idealAmount(request.startMix, pressure);
        double oxygen = request.startMix.oxygen * amount;
        double helium = request.startMix.helium * amount;
        for (const BlendStep& step : result.steps()) {
            if (step.kind == BlendStepKind::Bleed) {
                // A bleed comes before any fill, so the cylinder still holds the start mix. Its
                // gases leave in proportion, and one factor fits all three amounts.
                const double kept = idealAmount(request.startMix, step.pressureAfter) / amount;
                oxygen *= kept;
                helium *= kept;
                amount *= kept;
            } else {
                EXPECT_GT(step.pressureChange, 0);
                // Pure oxygen counts in full, a top-up with its share, and helium adds no oxygen.
                oxygen += step.volume * (step.kind == BlendStepKind::Oxygen  ? 1
                                         : step.kind == BlendStepKind::TopUp ? topUp.oxygen
                                                                             : 0);
                helium += step.volume * (step.kind == BlendStepKind::Helium  ? 1
                                         : step.kind == BlendStepKind::TopUp ? topUp.helium
                                                                             : 0);
                amount += step.volume;
            }
            pressure = step.pressureAfter;
        }
        // The tolerance is 10 Pa, or 0.0001 bar.
        EXPECT_NEAR(pressure, request.targetPressure, 10);
        EXPECT_NEAR(oxygen / amount, target.oxygen, 1e-6);
        EXPECT_NEAR(helium / amount, target.helium, 1e-6);
    }
    // Guards against a planner that calls nearly everything unreachable, which would skip the
    // checks above.
    EXPECT_GT(reachable, 100);
}

TEST(BlendPlannerTest, findsTheBestMix) {
    // At 60 m the helium for narcosis would be about 43 %, so the expected 50 % comes from the
    // density limit. At the surface 1.4 atm would allow more than pure oxygen, and the result
    // stops at 1. At 200 m the helium needed doesn't fit beside the oxygen.
    const struct {
        double depth, ppo2, end, density;
        GasFractions mix; // no oxygen for no mix
    } cases[] = {
        {60, 1.4, 30, 5.2, {0.2, 0.5}}, {0, 1.4, 30, 5.2, {1, 0}},   {200, 1.3, 30, 5.2, {0, 0}},
        {60, 0.05, 30, 5.2, {0, 0}},    {NAN, 1.4, 30, 5.2, {0, 0}}, {60, 1.4, 30, 0, {0, 0}},
    };
    for (const auto& [depth, ppo2, end, density, expected] : cases) {
        // A refused request leaves this as it is, so the comparisons below also show that the mix
        // wasn't touched.
        GasFractions mix{0, 0};
        EXPECT_EQ(bestMixForDepth(depth, ppo2, end, density, mix), expected.oxygen > 0);
        EXPECT_NEAR(mix.oxygen, expected.oxygen, 1e-9);
        EXPECT_NEAR(mix.helium, expected.helium, 1e-9);
        // The comparison above can't tell -0 from 0.
        EXPECT_FALSE(std::signbit(mix.helium)) << depth; // "-0" in an answer
    }
}
