/*
 * Works out what a log entry can tell beyond its stored keys: profile figures, gas use, oxygen
 * exposure and the surface interval. computedValues() makes a ProfileWalk, whose constructor goes
 * through the samples once and gathers sums and extremes, which its write methods then read. NaN
 * stands for what isn't known and is carried through the arithmetic. Recorded CNS and OTU values
 * come before computed ones, and a dive's CNS can build on what endCNS() gives for the previous
 * dive.
 */
#include "DiveLog/LogEntry.h"

#include "DiveLog/DiveNumbers.h"
#include "Model/LogNames.h"
#include "Model/OxygenExposureComputer.h"

#include <numeric>
#include <optional>

namespace {
struct Point {
    double time;  // s
    double depth; // m
};

// Time spent at depths.
struct Stay {
    double time = 0;
    double depthTime = 0; // m·s

    // Depths are weighted by time: 60 s at 10 m and 30 s at 40 m make 1800 m·s in 90 s, a mean of
    // 20 m.
    void add(double duration, double depth) {
        time += duration;
        depthTime += duration * depth;
    }
    double meanDepth() const { return depthTime / time; } // NaN without time
};

// Follows a dive along its samples. Between two of them counts what the earlier ones have said.
class ProfileWalk {
public:
    // Members are initialised in the order of their declarations, so cylinders_ has to stay
    // declared before staysByCylinder_, which takes its size. The samples come last, as adding
    // them uses the other members.
    explicit ProfileWalk(const NN<BaseDictionary>& dive)
        : water_{valueWithLogName(BaseDictionary::stringForKey(dive, "water"), WaterType::Salt),
                 surfacePressure(dive)},
          isRebreather_(valueWithLogName(BaseDictionary::stringForKey(dive, "mode"), DiveMode::OpenCircuit) ==
                        DiveMode::ClosedCircuitRebreather),
          cylinders_(BaseDictionary::dictionariesForKey(dive, "cylinders")),
          staysByCylinder_(cylinders_.size()), duration_(numberIn(dive, "duration", 0)),
          setPoint_(numberIn(dive, "setpoint_high")) {
        const auto samples = BaseDictionary::dictionariesForKey(dive, "samples");
        points_.reserve(samples.size());
        for (const Owned<BaseDictionary>& sample : samples)
            addSample(sample);
        whole_.time = total_.time > 0 ? total_.time : duration_;
        whole_.meanDepth = total_.time > 0 ? total_.meanDepth() : numberIn(dive, "average_depth");
    }

    void writeProfileValues(const NN<BaseDictionary>& values) const {
        values->setDoubleForKey(whole_.meanDepth, "average_depth");
        if (total_.time > 0)
            values->setObjectForKey(highestPPO2_, "max_ppo2");
        if (const double rate = fastestAscent(); rate > 0)
            values->setObjectForKey(rate, "max_ascent_rate");
        if (hasDecompressionData_)
            values->setObjectForKey(decompressionTime_, "deco_duration");
        if (deepestStop_ > 0)
            values->setObjectForKey(deepestStop_, "deepest_stop");
        // Once there has been a stop, the shortest no-decompression limit no longer describes the
        // dive.
        if (decompressionTime_ == 0)
            values->setDoubleForKey(shortestNDL_, "min_ndl");
        if (BaseArray::count(gasSwitches_))
            values->setObjectForKey(gasSwitches_, "gas_switches");
    }

    void writeGasUse(const NN<BaseDictionary>& values) const {
        const auto uses = makeObject<BaseArray>();
        double totalUsed = 0;
        for (size_t i = 0; i < cylinders_.size(); ++i) {
            auto use = makeObject<BaseDictionary>();
            const double used = gasUsedFrom(cylinders_[i]);
            const Stay& stay = staysByCylinder_[i];
            use->setDoubleForKey(used, "used");
            // If no sample names a gas, the stays can't tell the cylinders apart, and the time and
            // depth of the whole dive serve for each of them.
            use->setDoubleForKey(
                surfaceConsumption(used, hasGases_ ? Average{stay.time, stay.meanDepth()} : whole_), "sac");
            // A single NaN would make the whole sum NaN, so a cylinder whose use isn't known
            // counts as 0.
            totalUsed += std::isnan(used) ? 0 : used;
            uses->addObjectByMove(std::move(use));
        }
        values->setObjectForKey(uses, "cylinders");
        if (totalUsed > 0)
            values->setDoubleForKey(surfaceConsumption(totalUsed, whole_), "sac");
    }

    bool hasTime() const { return total_.time > 0; }
    double cns() const { return cns_; }
    double otu() const { return otu_; }

private:
    struct Average {
        double time = 0;
        double meanDepth = NAN;
    };

    static double surfacePressure(const NN<BaseDictionary>& dive) {
        const double bar = numberIn(dive, "atmospheric");
        return bar > 0 ? bar * 1e5 : isaPressureAtAltitude(numberIn(dive, "altitude", 0));
    }

    // The interval up to this sample is added first, while gas, stop and setpoint are still those
    // of the earlier samples. The point is stored last, because takeGas() recognises the first
    // sample by points_ being empty.
    void addSample(const PN<BaseDictionary>& sample) {
        const Point point{numberOrTextIn(sample, "t", 0), numberOrTextIn(sample, "depth", 0)};
        // With a duration of 1800 s, a sample at 1790 s and one at 1810 s in 0.5 m of water add 10
        // s. Another at 1820 s adds nothing, as its end of 1800 s isn't after 1810 s.
        const double end = isAfterDive(point) ? duration_ : point.time;
        if (!points_.empty() && end > points_.back().time)
            addInterval(end - points_.back().time, std::midpoint(points_.back().depth, point.depth));
        takeGas(numberIn(sample, "gas"), point);
        takeStop(numberIn(sample, "deco_depth"), numberIn(sample, "ndl"));
        hasLeftLoop_ = BaseDictionary::boolForKey(sample, "open_circuit");
        setPoint_ = numberIn(sample, "setpoint", setPoint_);
        const std::vector<double> sensors = BaseArray::numbers(BaseDictionary::arrayForKey(sample, "ppo2"));
        const double used = numberIn(sample, "ppo2_used"); // without a cell that has failed
        // Without sensors this divides 0 by 0, and the NaN makes addInterval() go by the setpoint.
        sensorPPO2_ = used > 0.2 ? used
                                 : std::accumulate(sensors.begin(), sensors.end(), 0.0) /
                                       static_cast<double>(sensors.size());
        points_.push_back(point);
    }

    // Computers go on for some minutes at the surface, lest a dive becomes two.
    bool isAfterDive(const Point& point) const {
        constexpr double surface = 1; // m; the arm of a diver afloat hangs down
        return duration_ > 0 && point.time > duration_ && point.depth < surface;
    }

    void addInterval(double duration, double depth) {
        const std::optional<size_t> cylinder = currentCylinder();
        const double oxygen = cylinder ? numberIn(cylinders_[*cylinder], "oxygen", 0.21) : 0.21;
        double ppo2 = absolutePressureAtmAtDepth(depth, water_) * oxygen;
        // On the loop the sensors decide. Without them it is the setpoint, or the gas's own
        // partial pressure where that is higher: a setpoint of 1.3 and a gas at 1.4 give 1.4.
        // fmax() passes over a setpoint that is NaN.
        if (isRebreather_ && !hasLeftLoop_)
            ppo2 = std::isnan(sensorPPO2_) ? std::fmax(ppo2, setPoint_) : sensorPPO2_;
        total_.add(duration, depth);
        if (cylinder)
            staysByCylinder_[*cylinder].add(duration, depth);
        cns_ += OxygenExposureComputer::cnsForExposure(ppo2, duration);
        otu_ += OxygenExposureComputer::otuForExposure(ppo2, duration);
        highestPPO2_ = std::fmax(highestPPO2_, ppo2);
        if (stopDepth_ > 0)
            decompressionTime_ += duration;
    }

    // A sample may name any number: it is compared before it becomes an index.
    std::optional<size_t> currentCylinder() const {
        const double index = std::trunc(gas_);
        // NaN fails both comparisons and so names no cylinder.
        if (index >= 0 && index < static_cast<double>(cylinders_.size()))
            return static_cast<size_t>(index);
        return std::nullopt;
    }

    void takeGas(double gas, const Point& point) {
        if (std::isnan(gas))
            return;
        hasGases_ = true;
        // What the first sample names is the gas the dive begins with, not a switch. Until a
        // sample names one, gas_ is 0, the first cylinder.
        if (!points_.empty() && gas != gas_)
            gasSwitches_->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                {{"t", point.time}, {"depth", point.depth}, {"gas", gas}}));
        gas_ = gas;
    }

    void takeStop(double stopDepth, double ndl) {
        hasDecompressionData_ |= !std::isnan(stopDepth) || !std::isnan(ndl);
        // Unlike a gas, a stop doesn't carry over: a sample that names none ends it.
        stopDepth_ = std::isnan(stopDepth) ? 0 : stopDepth;
        deepestStop_ = std::max(deepestStop_, stopDepth_);
        shortestNDL_ = std::fmin(shortestNDL_, ndl);
    }

    // In m/s, over spans of about a minute, so that a wave or a raised arm is no ascent.
    double fastestAscent() const {
        constexpr double span = 60, shortestSpan = 30;
        double fastest = 0;
        // This index moves forward and isn't reset for the next point, which saves a search from
        // the start but needs times that ascend.
        size_t end = 0;
        for (const Point& point : points_) {
            while (end + 1 < points_.size() && points_[end].time < point.time + span)
                ++end;
            const double time = points_[end].time - point.time;
            // Near the end of the samples less than a minute may be left, and spans under 30 s
            // don't count. From 12 m to 6 m in 60 s makes 0.1 m/s; a descent is negative and loses
            // to 0.
            if (time >= shortestSpan)
                fastest = std::max(fastest, (point.depth - points_[end].depth) / time);
        }
        return fastest;
    }

    // In l; NaN when it isn't known.
    static double gasUsedFrom(const PN<BaseDictionary>& cylinder) {
        const double used = numberIn(cylinder, "begin_pressure") - numberIn(cylinder, "end_pressure");
        // A missing pressure makes the difference NaN, which fails this comparison just as a rise
        // in pressure does. From 200 to 50 bar, a volume of 12 l gives 1800 l.
        return used >= 0 ? used * numberIn(cylinder, "volume") : NAN;
    }

    // In l/min at 1 atm; NaN when it isn't known, and on a rebreather, whose gas goes round.
    double surfaceConsumption(double used, const Average& stay) const {
        if (isRebreather_ || !(stay.time > 0))
            return NAN;
        // For example, 1800 l in 40 min are 45 l/min, and at a mean pressure of 3 atm that makes
        // 15.
        return used / (stay.time / 60) / absolutePressureAtmAtDepth(stay.meanDepth, water_);
    }

    const WaterColumn water_;
    const bool isRebreather_;
    const std::vector<Owned<BaseDictionary>> cylinders_;
    const Owned<BaseArray> gasSwitches_ = makeObject<BaseArray>();
    std::vector<Stay> staysByCylinder_;
    std::vector<Point> points_;
    const double duration_; // s; 0 for unknown

    // What the samples so far say
    double gas_ = 0;
    double stopDepth_ = 0;
    bool hasLeftLoop_ = false; // breathes the gas itself
    double setPoint_;
    double sensorPPO2_ = NAN;

    Stay total_;
    Average whole_; // without samples, what the diver has entered
    bool hasGases_ = false;
    bool hasDecompressionData_ = false;
    double decompressionTime_ = 0;
    double deepestStop_ = 0;
    // fmin() and fmax() pass over NaN, so the first known value takes its place.
    double shortestNDL_ = NAN;
    double highestPPO2_ = NAN;
    double cns_ = 0;
    double otu_ = 0;
};
} // namespace

NN<BaseDictionary> LogEntry::computedValues(const PN<LogEntry>& previous) const {
    const ProfileWalk walk(dictionary_);
    auto values = makeObject<BaseDictionary>();
    walk.writeProfileValues(values);
    walk.writeGasUse(values);

    double startCNS = numberIn(dictionary_, "cns_start", 0);
    const double interval = previous ? start() - (previous->start() + previous->duration()) : NAN;
    // Without a previous dive the interval is NaN, and with one that overlaps it is negative. Both
    // fail here, so previous isn't null inside.
    if (interval >= 0) {
        values->setObjectForKey(interval, "surface_interval");
        if (std::isnan(numberIn(dictionary_, "cns_start"))) {
            startCNS = OxygenExposureComputer::cnsAfterSurfaceInterval(previous->endCNS(), interval);
            values->setObjectForKey(startCNS, "cns_start");
        }
    }
    // Without time from samples there is no exposure to add and "cns_end" is left out; endCNS()
    // then goes on to the value at the start.
    if (walk.hasTime()) {
        if (std::isnan(numberIn(dictionary_, "cns_end")))
            values->setObjectForKey(startCNS + walk.cns(), "cns_end");
        if (std::isnan(numberIn(dictionary_, "otu")))
            values->setObjectForKey(walk.otu(), "otu");
    }
    values->setObjectForKey(planComparison(), "plan");
    return values;
}

double LogEntry::endCNS(const PN<LogEntry>& previous) const {
    const double recorded = numberIn(dictionary_, "cns_end");
    if (!std::isnan(recorded))
        return recorded;
    // A dive without a profile hands on what it began with.
    const NN<BaseDictionary> values = computedValues(previous);
    // A recorded "cns_start" isn't among the computed values, so it is looked up in the entry
    // itself before 0 is assumed.
    return numberIn(values, "cns_end", numberIn(values, "cns_start", numberIn(dictionary_, "cns_start", 0)));
}
