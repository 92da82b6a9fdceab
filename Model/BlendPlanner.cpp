/*
 * Plans a fill in ideal amounts, which add up, and turns them into real pressures only for the
 * steps it reports. planBlend converts start and target into amounts, lets amountToKeep decide how
 * much start gas may stay, and lets Additions work out the rest. It then replays bleed and fills
 * on Contents to get the pressure after each. bestMixForDepth is separate: it derives oxygen from
 * the ppO2 and then the helium that narcosis and density ask for.
 */
#include "Model/BlendPlanner.h"

#include "Model/DivePhysics.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {
constexpr double pascalsPerBar = 1e5;
constexpr double barPerPascal = 1e-5;

// What a cylinder holds: the pressure in bar that each gas would have alone, were it ideal. Amounts of real
// gas add up like this; their pressures don't.
struct Contents {
    double oxygen;
    double helium;
    double nitrogen;

    static Contents of(const GasFractions& mix, double amount) {
        return {mix.oxygen * amount, mix.helium * amount, mix.nitrogen() * amount};
    }
    double amount() const { return oxygen + helium + nitrogen; }
    Contents operator+(const Contents& other) const {
        return {oxygen + other.oxygen, helium + other.helium, nitrogen + other.nitrogen};
    }
};

double realPressureOfContents(bool isRealGas, const Contents& contents) {
    const double amount = contents.amount();
    if (!isRealGas)
        return amount;
    const GasFractions mix =
        amount > 0 ? GasFractions{contents.oxygen / amount, contents.helium / amount} : GasFractions{0, 0};
    double low = 0;
    // The search needs the answer below twice the ideal amount; the 1 gives an empty cylinder an
    // interval too.
    double high = std::max(1.0, 2 * amount);
    // For an amount of 200 the interval 0 to 400 is narrow enough after 42 halvings. For huge
    // amounts neighbouring doubles lie further apart than 1e-10, and the fixed count ends the
    // loop.
    for (int i = 0; i < 200 && high - low > 1e-10; ++i) {
        const double middle = (low + high) / 2;
        (amount > middle / compressibilityFactor(mix, middle) ? low : high) = middle;
    }
    return (low + high) / 2;
}

// Additions divides by the top-up's nitrogen, hence its minimum. A pressure that is NaN fails its
// comparison and is invalid as well.
bool isValid(const BlendRequest& request) {
    return request.startMix.canBe() && request.targetMix.canBe() && request.topUpMix.canBe() &&
           request.topUpMix.nitrogen() >= 0.01 && request.targetPressure > 0 && request.startPressure >= 0 &&
           request.waterVolume >= 0;
}

// The ideal amount, in bar, of a mix at a pressure.
double amountAtPressure(const BlendRequest& request, const GasFractions& mix, double pressure) {
    const double bar = pressure * barPerPascal;
    return request.isRealGas ? bar / compressibilityFactor(mix, bar) : bar;
}

// What must be added, in bar, when a part of the start gas is kept.
struct Additions {
    double helium;
    double oxygen;
    double topUp;

    Additions(const BlendRequest& request, double targetAmount, double keptAmount) {
        const GasFractions& start = request.startMix;
        const GasFractions& target = request.targetMix;
        const GasFractions& filler = request.topUpMix;
        // Comes first because only the top-up brings nitrogen; helium and oxygen then make up what
        // it lacks. From 50 bar of air to 200 of nitrox 32, ideally: (136 - 39.5) / 0.79 = 122.2
        // of air, which leaves 27.8 of oxygen.
        topUp = (target.nitrogen() * targetAmount - start.nitrogen() * keptAmount) / filler.nitrogen();
        helium = target.helium * targetAmount - start.helium * keptAmount - filler.helium * topUp;
        oxygen = target.oxygen * targetAmount - start.oxygen * keptAmount - filler.oxygen * topUp;
    }
    // NaN fails too: an infinite target without helium multiplies 0 by infinity and so ends as
    // unreachable.
    bool isPossible(double tolerance) const {
        return helium >= -tolerance && oxygen >= -tolerance && topUp >= -tolerance;
    }
};

// The most start gas that can stay in the cylinder: no gas can be taken out by itself. Each addition is
// linear in what is kept, and an addition that only shrinks with it sets no limit here.
double amountToKeep(const BlendRequest& request, double targetAmount, double startAmount, double tolerance) {
    const Additions fromEmpty(request, targetAmount, 0), fromFull(request, targetAmount, startAmount);
    double kept = startAmount;
    // Finds where the straight line between both ends crosses zero. From 200 bar of nitrox 32 to
    // trimix 21/35, the top-up falls from 111.4 to -60.8, so 129.4 can stay. An addition that is
    // negative but grows with the kept gas is left to isPossible.
    for (const auto gas : {&Additions::helium, &Additions::oxygen, &Additions::topUp})
        if (fromFull.*gas < -tolerance && fromFull.*gas < fromEmpty.*gas)
            kept = std::min(kept, fromEmpty.*gas * startAmount / (fromEmpty.*gas - fromFull.*gas));
    return std::max(0.0, kept);
}
} // namespace

BlendResult planBlend(const BlendRequest& request) {
    BlendResult result;
    if (!isValid(request))
        return result;
    const double startAmount = amountAtPressure(request, request.startMix, request.startPressure);
    const double targetAmount = amountAtPressure(request, request.targetMix, request.targetPressure);
    // Rounding leaves tiny remainders where nothing needs to be added; without this margin they
    // would become steps or make a plan unreachable.
    const double tolerance = 1e-9 * targetAmount;

    const double kept = amountToKeep(request, targetAmount, startAmount, tolerance);
    const Additions additions(request, targetAmount, kept);
    if (!additions.isPossible(tolerance)) {
        result.status = BlendStatus::Unreachable;
        return result;
    }
    Contents contents = Contents::of(request.startMix, kept);
    double pressure = realPressureOfContents(request.isRealGas, contents);
    // Four places are enough: the bleed and each of the three gases are recorded at most once.
    const auto record = [&](const BlendStep& step) { result.stepStorage[result.stepCount++] = step; };
    if (startAmount - tolerance > kept)
        record({BlendStepKind::Bleed, pressure * pascalsPerBar,
                pressure * pascalsPerBar - request.startPressure, 0});

    const auto fill = [&](BlendStepKind kind, const GasFractions& gas, double amount) {
        if (!(amount > tolerance))
            return;
        contents = contents + Contents::of(gas, amount);
        // Worked out from the whole contents each time, because the rise in real pressure depends
        // on what is already inside.
        const double before = std::exchange(pressure, realPressureOfContents(request.isRealGas, contents));
        record({kind, pressure * pascalsPerBar, (pressure - before) * pascalsPerBar,
                amount * request.waterVolume});
    };
    if (request.isOxygenFirst)
        fill(BlendStepKind::Oxygen, {1, 0}, additions.oxygen);
    fill(BlendStepKind::Helium, {0, 1}, additions.helium);
    if (!request.isOxygenFirst)
        fill(BlendStepKind::Oxygen, {1, 0}, additions.oxygen);
    fill(BlendStepKind::TopUp, request.topUpMix, additions.topUp);

    // The same threshold as in fill, so this is true exactly when there is an oxygen step.
    result.needsOxygenService = additions.oxygen > tolerance;
    result.isHypoxic = isHypoxicAtSurface(request.targetMix);
    result.status = BlendStatus::OK;
    return result;
}

bool isHypoxicAtSurface(const GasFractions& mix) {
    // Slightly below 0.18, so that a mix of 18 % with a rounding error doesn't count as hypoxic.
    return mix.oxygen < 0.179999999;
}

bool bestMixForDepth(double depth, double maximumPPO2, double maximumEND, double maximumDensity,
                     GasFractions& mix) {
    // Written as a negation so that NaN is refused as well.
    if (!(depth >= 0 && maximumPPO2 > 0 && maximumEND >= 0 && maximumDensity > 0))
        return false;
    constexpr WaterColumn water{WaterType::Salt, standardAtmosphere};
    const double pressure = absolutePressureAtmAtDepth(depth, water);
    const double narcoticPressure = absolutePressureAtmAtDepth(maximumEND, water);
    // Rounded down to stay within the ppO2. The small addition keeps a quotient like 19.9999999999
    // at 20 % instead of 19. Below 1 % the result is 0, and there is no mix.
    const double oxygen = std::min(1.0, std::floor(maximumPPO2 / pressure * 100 + 1e-9) / 100);
    if (!(oxygen > 0))
        return false;

    const double heliumForNarcosis = 1 - narcoticPressure / pressure; // oxygen counts as narcotic
    // Density falls evenly as helium replaces nitrogen, so this divides the excess without helium
    // by what a full exchange would save. A negative result means that density asks for none.
    const double heliumForDensity = (gasDensity(oxygen, 1 - oxygen, 0) * pressure - maximumDensity / 1000) /
                                    ((gasDensity(0, 1, 0) - gasDensity(0, 0, 1)) * pressure);
    const double neededHelium = std::max({0.0, heliumForNarcosis, heliumForDensity});
    // Rounded up to stay within both limits. With no helium needed, ceil(-1e-9) gives -0, which
    // adding 0.0 makes positive.
    double helium = std::ceil(neededHelium * 100 - 1e-9) / 100 + 0.0; // never a negative zero
    // Oxygen is in whole percent, so the sum passes 1 only if the needed helium itself exceeds the
    // room. An excess of up to 1e-9 is taken for rounding.
    if (oxygen + helium > 1.000000001) {
        if (neededHelium > 1 - oxygen + 1e-9)
            return false;
        helium = 1 - oxygen; // rounding up asked for more than there is room for
    }
    mix = {oxygen, helium};
    return true;
}
