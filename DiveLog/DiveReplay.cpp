/*
 * Replays a logged dive through CurrentDive with chosen gradient factors and measures how closely
 * the model's stops match the recorded ones. RecordedDive parses the entry once and stays constant
 * from then on, while each replay builds its own model, so several can run side by side. The rows
 * of a replay go to replayStatistics, and isBetterReplayAgreement ranks the outcomes. The fit
 * tries a coarse grid, climbs from its best pair in finer steps, and replays the winner in full.
 * NaN marks a missing figure throughout, and many comparisons rely on being false for it.
 */
#include "DiveLog/DiveReplay.h"

#include "Core/Utility/ParallelFor.h"
#include "Core/Utility/PhysicalUnits.h"
#include "Model/CurrentDive.h"
#include "Model/LogNames.h"

#include <algorithm>
#include <optional>
#include <utility>

// Rows

ReplayRow ReplayRow::fromSample(const NN<BaseDictionary>& sample) {
    const auto number = [&](KeyRef key) { return BaseDictionary::numberForKey(sample, key); };
    const double stopDepth = number("deco_depth"), time = number("deco_time");
    // The order of the arguments matters: std::max(0.0, NaN) gives 0, so a sample without a depth
    // counts as at the surface, whereas std::max(NaN, 0.0) would give NaN.
    ReplayRow row = {.time = number("t"), .depth = std::max(0.0, number("depth")), .cns = number("cns")};
    // The meaning of "deco_time" depends on the stop depth: at 6 m it is the time of the stop, at
    // exactly 0 m it stands in for a missing "ndl". Without a stop depth it is ambiguous and
    // ignored, since NaN is neither above nor equal to 0.
    if (stopDepth > 0) {
        row.stopDepth = stopDepth;
        row.stopTime = time;
    } else {
        row.noStopTime = number("ndl");
        if (std::isnan(row.noStopTime) && stopDepth == 0)
            row.noStopTime = time;
    }
    return row;
}

namespace {
struct Figure {
    KeyRef key;
    double value; // NaN leaves it out
};
// Makes the dictionaries of rows and agreements alike, so that a figure which is NaN has no key at
// all in either.
NN<BaseDictionary> dictionaryOf(std::initializer_list<Figure> figures) {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>(static_cast<uint32_t>(figures.size()));
    for (const auto& [key, value] : figures)
        result->setDoubleForKey(value, key);
    return result;
}
} // namespace

NN<BaseDictionary> ReplayRow::toDictionary() const {
    return dictionaryOf({{"t", time},
                         {"depth", depth},
                         {"computed_stop_depth", computedStopDepth},
                         {"computed_stop_time", computedStopTime},
                         {"computed_ndl", computedNoStopTime},
                         {"computed_tts", computedTimeToSurface},
                         {"computed_cns", computedCNS},
                         {"stop_depth", stopDepth},
                         {"stop_time", stopTime},
                         {"ndl", noStopTime},
                         {"cns", cns}});
}

// Agreement

namespace {
// A running mean that is NaN until a value is added, so a figure that no row could supply stays
// distinct from an error of 0.
class Mean {
public:
    void add(double value) {
        sum_ += value;
        ++count_;
    }
    double value() const { return count_ ? sum_ / count_ : NAN; }

private:
    double sum_ = 0;
    uint32_t count_ = 0;
};
} // namespace

// Goes through the rows once, in order of time. Durations, deepest stops and CNS draw on all rows,
// the means only on those with something recorded to compare.
ReplayAgreement replayStatistics(const std::vector<ReplayRow>& rows) {
    constexpr double sameStop = 0.5, longestNoStopTime = 3600; // m, s; longer ones are not compared
    ReplayAgreement result;
    Mean agreement, depthError, depthBias, stopTimeError, noStopTimeError;
    const ReplayRow* previous = nullptr;
    for (const ReplayRow& row : rows) {
        // An interval belongs to the state at its start.
        if (previous && previous->stopDepth > 0)
            result.decoDuration += row.time - previous->time;
        if (previous && previous->computedStopDepth > 0)
            result.computedDecoDuration += row.time - previous->time;
        // Must come before the `continue` below: a row that cannot be compared still ends the
        // interval before it. A stop at 50 s followed by an empty row at 70 s adds 20 s.
        previous = &row;

        // NaN > 0 is false, so a row without a recorded stop counts as out of deco here. Whether
        // the computer really said so is decided further down.
        const bool isInDeco = row.stopDepth > 0, isInComputedDeco = row.computedStopDepth > 0;
        if (isInDeco) {
            result.deepestStop = std::max(result.deepestStop, row.stopDepth);
            if (std::isnan(result.firstStopTime))
                result.firstStopTime = row.time;
        }
        if (isInComputedDeco) {
            result.computedDeepestStop = std::max(result.computedDeepestStop, row.computedStopDepth);
            if (std::isnan(result.computedFirstStopTime))
                result.computedFirstStopTime = row.time;
        }
        // Both values come from the same row, the last with a recorded CNS, so that their
        // difference compares one moment even if later rows lack the record.
        if (!std::isnan(row.cns)) {
            result.cnsEnd = row.cns;
            result.computedCNSEnd = row.computedCNS;
        }

        // With neither a stop nor a no-stop time, the record does not tell whether a stop was due,
        // so the row must not count as agreement.
        if (!isInDeco && std::isnan(row.noStopTime))
            continue;
        ++result.comparedRows;
        // The bool adds 1 or 0, which makes the mean the share of matching rows: 4 of 6 give
        // 0.667.
        agreement.add(isInDeco == isInComputedDeco);
        if (isInDeco && isInComputedDeco) {
            // Bias keeps the sign and error drops it. Computed stops of 3 m and 9 m against a
            // recorded 6 m give a bias of 0 but an error of 3 m.
            const double difference = row.computedStopDepth - row.stopDepth, error = std::abs(difference);
            depthBias.add(difference);
            depthError.add(error);
            // The maximum starts as NaN, and std::fmax then takes the other operand; std::max
            // would keep the NaN for good.
            result.maxStopDepthError = std::fmax(result.maxStopDepthError, error);
            // Times are compared only at practically the same stop: 6.4 m against 6 m counts, 9 m
            // against 6 m does not.
            if (error < sameStop && !std::isnan(row.stopTime))
                stopTimeError.add(std::abs(row.computedStopTime - row.stopTime));
        } else if (!isInDeco && !isInComputedDeco && row.noStopTime < longestNoStopTime &&
                   row.computedNoStopTime < longestNoStopTime) {
            // The recorded time cannot be NaN here, as such rows were left above. Capping both
            // times keeps long ones, far from any stop, from dominating the mean.
            noStopTimeError.add(std::abs(row.noStopTime - row.computedNoStopTime));
        }
    }
    result.stopAgreement = agreement.value();
    result.stopDepthError = depthError.value();
    result.stopDepthBias = depthBias.value();
    result.stopTimeError = stopTimeError.value();
    result.noStopTimeError = noStopTimeError.value();
    return result;
}

// The CNS error is derived only here, positive when the model ends higher. It is NaN, and so left
// out, if either end is.
NN<BaseDictionary> ReplayAgreement::toDictionary() const {
    const NN<BaseDictionary> result = dictionaryOf({{"deco_duration", decoDuration},
                                                    {"computed_deco_duration", computedDecoDuration},
                                                    {"deepest_stop", deepestStop},
                                                    {"computed_deepest_stop", computedDeepestStop},
                                                    {"stop_agreement", stopAgreement},
                                                    {"stop_depth_error", stopDepthError},
                                                    {"stop_depth_bias", stopDepthBias},
                                                    {"max_stop_depth_error", maxStopDepthError},
                                                    {"stop_time_error", stopTimeError},
                                                    {"ndl_error", noStopTimeError},
                                                    {"first_stop_time", firstStopTime},
                                                    {"computed_first_stop_time", computedFirstStopTime},
                                                    {"cns_end", cnsEnd},
                                                    {"computed_cns_end", computedCNSEnd},
                                                    {"cns_error", computedCNSEnd - cnsEnd}});
    // Here "samples" is the number of compared rows, while in the result around it the same key
    // holds the rows themselves.
    result->setObjectForKey(comparedRows, "samples");
    return result;
}

// Ranks by one figure at a time: stop agreement first, then the error in stop depth, then that in
// no-stop time. A later figure matters only when the earlier ones are equal within the slack.
bool isBetterReplayAgreement(const ReplayAgreement& candidate, const ReplayAgreement* best) {
    // Absorbs rounding in the means, which would otherwise settle a tie before the next figure is
    // looked at.
    constexpr double slack = 1e-9;
    // Dereferences `best`, so it may be called only after the null check below.
    const auto difference = [&](double ReplayAgreement::*figure) {
        // NaN would make each comparison false. As 0 it is the lowest agreement, but for an error
        // it equals a perfect match.
        const auto known = [](double value) { return std::isnan(value) ? 0 : value; };
        return known(candidate.*figure) - known(best->*figure);
    };
    if (!best)
        return true;
    if (const double gain = difference(&ReplayAgreement::stopAgreement); std::abs(gain) > slack)
        return gain > 0;
    if (const double loss = difference(&ReplayAgreement::stopDepthError); std::abs(loss) > slack)
        return loss < 0;
    // Strictly less, so a candidate that equals the best does not replace it; fitAmong relies on
    // this to keep the first.
    return difference(&ReplayAgreement::noStopTimeError) < 0;
}

NN<BaseDictionary> replayResult(double gfLow, double gfHigh, const std::vector<ReplayRow>& rows) {
    const auto samples = makeObject<BaseArray>(static_cast<uint32_t>(rows.size()));
    for (const ReplayRow& row : rows) {
        // Frees the temporaries of each row at once, instead of gathering them over a long dive.
        BaseAutoreleasePool pool;
        samples->addObject(row.toDictionary());
    }
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"gf_low", gfLow},
         {"gf_high", gfHigh},
         {"samples", samples},
         {"agreement", replayStatistics(rows).toDictionary()}});
}

// Replays

double loopPPO2(const NN<BaseDictionary>& sample) {
    // A value outside the open range from 0.2 to 2, such as a 0 from a computer that does not fill
    // it in, gives way to the setpoint. The setpoint is returned unchecked; replay() applies the
    // same range to it.
    const double used = BaseDictionary::numberForKey(sample, "ppo2_used");
    return used > 0.2 && used < 2 ? used : BaseDictionary::numberForKey(sample, "setpoint");
}

std::optional<uint32_t> diluentCylinderIndex(const NN<BaseDictionary>& entry,
                                             const std::vector<Owned<BaseDictionary>>& cylinders) {
    // A mode that is missing or unknown counts as open circuit and so yields no diluent.
    if (valueWithLogName(BaseDictionary::stringForKey(entry, "mode"), DiveMode::OpenCircuit) !=
            DiveMode::ClosedCircuitRebreather ||
        cylinders.empty())
        return std::nullopt;
    const auto isDiluent = [](const PN<BaseDictionary>& cylinder) {
        return TextView(BaseDictionary::stringForKey(cylinder, "role")) == TextView("diluent");
    };
    // The range is checked on the double, because converting NaN or a negative number to size_t is
    // undefined. Samples that name a cylinder of another role are passed over.
    for (const auto& sample : BaseDictionary::dictionariesForKey(entry, "samples"))
        if (const double gas = std::trunc(BaseDictionary::numberForKey(sample, "gas"));
            gas >= 0 && gas < static_cast<double>(cylinders.size()) &&
            isDiluent(cylinders[static_cast<size_t>(gas)]))
            return static_cast<uint32_t>(gas);
    // No sample names a diluent: the first cylinder with that role is taken, or cylinder 0 if none
    // has it.
    const auto first = std::ranges::find_if(cylinders, isDiluent);
    return first == cylinders.end() ? 0 : static_cast<uint32_t>(first - cylinders.begin());
}

namespace {
// An entry, read once for all its replays. Many threads may replay it at the same time.
class RecordedDive {
public:
    explicit RecordedDive(const NN<BaseDictionary>& entry);

    // The first sample only sets the start of time and gives no row, so a single one would leave
    // nothing to replay.
    bool canBeReplayed() const { return samples_.size() >= 2; }
    bool hasRecordedStops() const { return hasRecordedStops_; }
    std::vector<ReplayRow> replay(double gfLow, double gfHigh, uint32_t stride) const;

private:
    struct Sample {
        ReplayRow recorded;
        double elapsed;     // s since the first sample
        double temperature; // K
        double gas;         // index; NaN for the one before
        double setPoint;
        bool isOpenCircuit;
    };
    // Plain fractions, from which each replay makes its own blend objects, so that threads share
    // none.
    struct Mix {
        double oxygen, helium;
    };

    std::vector<Sample> samples_;
    std::vector<Mix> gases_; // in the order of the cylinders
    // In range once the constructor is done, since gases_ then has one mix per cylinder and at
    // least one in all.
    uint32_t firstGas_;      // an index into them
    WaterColumn water_;
    double cnsStart_;
    bool isRebreather_;
    // True once any sample has a stop depth or a no-stop time; a fit has nothing to aim at
    // otherwise.
    bool hasRecordedStops_ = false;
};

RecordedDive::RecordedDive(const NN<BaseDictionary>& entry)
    : water_{valueWithLogName(BaseDictionary::stringForKey(entry, "water"), WaterType::Salt),
             surfacePressureFromBar(BaseDictionary::numberForKey(entry, "atmospheric"))},
      cnsStart_(BaseDictionary::numberForKey(entry, "cns_start", 0)),
      isRebreather_(valueWithLogName(BaseDictionary::stringForKey(entry, "mode"), DiveMode::OpenCircuit) ==
                    DiveMode::ClosedCircuitRebreather) {
    constexpr double roomTemperature = 20;
    for (const auto& sample : BaseDictionary::dictionariesForKey(entry, "samples")) {
        BaseAutoreleasePool pool;
        const auto number = [&](KeyRef key, double defaultValue = NAN) {
            return BaseDictionary::numberForKey(sample, key, defaultValue);
        };
        // Times count from the first sample: 100, 110 and 120 s become 0, 10 and 20 s. If that
        // sample has no time, the recorded NaN is replaced by 0 just below. A later sample without
        // a time gets NaN as elapsed time, and replay() skips it.
        const double start = samples_.empty() ? number("t", 0) : samples_[0].recorded.time;
        samples_.push_back({.recorded = ReplayRow::fromSample(sample),
                            .elapsed = number("t") - (std::isnan(start) ? 0 : start),
                            .temperature = temperatureToKelvin(number("temperature", roomTemperature),
                                                               TemperatureUnit::Celsius),
                            .gas = std::trunc(number("gas")),
                            .setPoint = loopPPO2(sample),
                            .isOpenCircuit = BaseDictionary::boolForKey(sample, "open_circuit")});
        const ReplayRow& recorded = samples_.back().recorded;
        hasRecordedStops_ |= !std::isnan(recorded.stopDepth) || !std::isnan(recorded.noStopTime);
    }
    const auto cylinders = BaseDictionary::dictionariesForKey(entry, "cylinders");
    // On open circuit the dive begins on the first cylinder.
    firstGas_ = diluentCylinderIndex(entry, cylinders).value_or(0);
    for (const auto& cylinder : cylinders) {
        // A blend that cannot exist is replaced by air rather than dropped, because the samples
        // refer to cylinders by index and a gap would shift those that follow.
        const PN<GasBlend> gas =
            GasBlend::fromFractions(BaseDictionary::numberForKey(cylinder, "oxygen", airOxygenFraction),
                                    BaseDictionary::numberForKey(cylinder, "helium", 0));
        gases_.push_back(gas ? Mix{gas->getOxygenFraction(), gas->getHeliumFraction()}
                             : Mix{airOxygenFraction, 0});
    }
    // Keeps index 0 valid for a dive without cylinders.
    if (gases_.empty())
        gases_.push_back({airOxygenFraction, 0});
}

// Feeds the samples in order to a new model and reads it after each computed one. `stride` must be
// at least 1, as it is a divisor. The order within the loop matters: gas, mode and setpoint apply
// to the stretch that addSample then adds.
std::vector<ReplayRow> RecordedDive::replay(double gfLow, double gfHigh, uint32_t stride) const {
    BaseAutoreleasePool pool;
    const auto modeFor = [](bool isOnLoop) {
        return isOnLoop ? DiveMode::ClosedCircuitRebreather : DiveMode::OpenCircuit;
    };
    const auto computation = makeObject<ComputationParameters>();
    computation->setGradientFactors(gfLow, gfHigh);
    const auto parameters = makeObject<DiveParameters>();
    parameters->setWaterType(water_.type);
    parameters->setPressureAtSeaLevel(water_.surfacePressure);
    parameters->setDiveMode(modeFor(isRebreather_));
    const auto gases = makeObject<GasBlends>();
    for (const auto& [oxygen, helium] : gases_)
        gases->addObject(makeObject<GasBlend>(oxygen, helium));
    parameters->setGasBlendsAvailable(gases);
    const auto dive =
        makeObject<CurrentDive>(0, nullptr, computation, parameters, CurrentDive::KeptSamples::Latest);
    // Set before the loop, since samples that name no gas keep the one before.
    dive->setCurrentGas(GasBlends::objectAtIndex(gases, firstGas_).nonNull());

    std::vector<ReplayRow> rows;
    uint32_t index = 0;
    for (const Sample& sample : samples_) {
        BaseAutoreleasePool samplePool;
        // With 14 samples and a stride of 6 these are the indices 0, 6, 12 and 13; index 0 then
        // drops out because no time has elapsed.
        const bool isComputed = index % stride == 0 || index + 1 == samples_.size();
        // Advanced before any `continue`, so that skipped samples count too and the last one is
        // still recognised.
        ++index;
        // NaN and an index without a cylinder both fail the test, which leaves the current gas as
        // it is.
        if (sample.gas >= 0 && sample.gas < static_cast<double>(gases_.size()))
            dive->setCurrentGas(GasBlends::objectAtIndex(gases, static_cast<uint32_t>(sample.gas)).nonNull());
        if (isRebreather_) {
            // Follows a diver who leaves the loop and returns to it. An unusable setpoint leaves
            // the previous one in force.
            dive->setDiveMode(modeFor(!sample.isOpenCircuit));
            if (!sample.isOpenCircuit && sample.setPoint > 0.2 && sample.setPoint < 2)
                dive->setSetpoint(sample.setPoint);
        }
        // Written as a negation so that NaN is skipped as well. Gas and mode of the skipped sample
        // have been applied by now and hold for the next.
        if (!(sample.elapsed > 0))
            continue;
        const double depth = sample.recorded.depth;
        // Each sample with elapsed time goes into the model, whatever the stride, as its state
        // depends on the whole profile. The stride saves only the computation of stops.
        dive->addSample(depth, absolutePressureAtDepth(depth, water_), sample.elapsed, sample.temperature,
                        isComputed ? CurrentDive::Stops::Compute : CurrentDive::Stops::Keep);
        if (!isComputed)
            continue;
        ReplayRow row = sample.recorded;
        row.computedStopDepth = dive->getCurrentStop().depth;
        row.computedStopTime = dive->getCurrentStop().time;
        row.computedNoStopTime = dive->getNoDecoTime();
        row.computedTimeToSurface = dive->getTimeToSurface();
        // Replaces the model's starting CNS by the recorded one: a gain of 0.08 on a start of 0.25
        // gives 0.33.
        row.computedCNS = dive->getCNSEnd() - dive->getCNSStart() + cnsStart_;
        rows.push_back(row);
    }
    return rows;
}
} // namespace

PN<BaseDictionary> replayComputerDive(const NN<BaseDictionary>& entry, double gfLow, double gfHigh,
                                      uint32_t stride) {
    const RecordedDive dive(entry);
    if (!dive.canBeReplayed())
        return nullptr;
    return replayResult(gfLow, gfHigh, dive.replay(gfLow, gfHigh, stride));
}

PN<BaseDictionary> replayComputerDiveFull(const NN<BaseDictionary>& entry, double gfLow, double gfHigh) {
    return replayComputerDive(entry, gfLow, gfHigh, 1);
}

// Fitting

namespace {
// Whole percent, so that steps of 5 stay exact and a pair already tried is found by plain
// equality.
struct Percentages {
    int low, high;
    bool operator==(const Percentages&) const = default;
};

// Comparable only with a fit from the same stride, since the agreement depends on which rows were
// computed.
struct Fit {
    Percentages factors;
    ReplayAgreement agreement;
};

// Replays every pair, all cores at once, and keeps the best; of equal ones the first.
void fitAmong(const std::vector<Percentages>& candidates, const RecordedDive& dive, uint32_t stride,
              std::optional<Fit>& best) {
    // Each replay writes to a slot of its own, so no lock is needed. Choosing afterwards in index
    // order makes the result independent of which thread finishes first.
    std::vector<std::optional<ReplayAgreement>> agreements(candidates.size());
    (void)ParallelFor::run(static_cast<uint32_t>(candidates.size()), [&](unsigned index) {
        const auto [low, high] = candidates[index];
        agreements[index] = replayStatistics(dive.replay(low / 100.0, high / 100.0, stride));
    });
    for (size_t i = 0; i < candidates.size(); ++i)
        if (agreements[i] && isBetterReplayAgreement(*agreements[i], best ? &best->agreement : nullptr))
            best = Fit{candidates[i], *agreements[i]};
}

// From `first` on always to the best neighbour, until none is better.
std::optional<Fit> climbFrom(Percentages first, const RecordedDive& dive) {
    constexpr int lowest = 15, highest = 100, step = 5; // %
    constexpr uint32_t stride = 3;
    std::optional<Fit> best; // replays compare only with those of the same rows
    std::vector<Percentages> tried, candidates{first};
    while (!candidates.empty()) {
        fitAmong(candidates, dive, stride, best);
        // Without a single agreement there is no pair whose neighbours could be tried.
        if (!best)
            break;
        // When a round brings nothing better, the neighbours are those of the same pair, all tried
        // by now, so no candidates remain and the loop ends.
        tried.insert(tried.end(), candidates.begin(), candidates.end());
        candidates.clear();
        const auto [middleLow, middleHigh] = best->factors;
        // Up to eight new pairs surround the best one. After a move from 40/70 to 40/65, only the
        // three with a high factor of 60 are new.
        for (int low = middleLow - step; low <= middleLow + step; low += step)
            for (int high = middleHigh - step; high <= middleHigh + step; high += step)
                if (low >= lowest && low <= high && high <= highest &&
                    std::ranges::find(tried, Percentages{low, high}) == tried.end())
                    candidates.push_back({low, high});
    }
    return best;
}
} // namespace

PN<BaseDictionary> fitGradientFactors(const NN<BaseDictionary>& entry) {
    const RecordedDive dive(entry);
    if (!dive.canBeReplayed() || !dive.hasRecordedStops())
        return nullptr;

    std::optional<Fit> best;
    std::vector<Percentages> grid;
    // Five by five pairs, 20/60 to 60/100, in which low never exceeds high.
    for (int low = 20; low <= 60; low += 10)
        for (int high = 60; high <= 100; high += 10)
            grid.push_back({low, high});
    fitAmong(grid, dive, 6, best);
    // Only the factors carry over. The grid used every sixth sample and the climb uses every
    // third, so the climb measures the starting pair anew.
    if (best)
        best = climbFrom(best->factors, dive);
    if (!best)
        return nullptr;
    const auto [low, high] = best->factors;
    // The search saw only part of the samples; this replay gives the caller rows and agreement for
    // all of them.
    return replayResult(low / 100.0, high / 100.0, dive.replay(low / 100.0, high / 100.0, 1));
}
