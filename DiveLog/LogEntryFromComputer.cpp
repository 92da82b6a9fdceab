/*
 * Turns the raw record of a dive computer into the keys of a log entry, and brings such an entry
 * together with one that the diver has edited. The conversion runs in steps over one object: the
 * samples come first, since what they reveal decides the mode, and the mode decides which gases
 * stay and what role each has. Samples refer to gases by number, so the order of the cylinders
 * carries meaning, and whatever drops or reorders a gas must keep those numbers true. Merging
 * therefore sorts the diver's cylinders into the computer's order before it fills in gases and
 * pressures.
 */
#include "DiveLog/LogEntry.h"

#include "DiveLog/DiveNumbers.h"
#include "Model/LogNames.h"

#include <algorithm>
#include <optional>

namespace {
using Dictionaries = std::vector<Owned<BaseDictionary>>;

// A value that the source lacks, or has as null, leaves the target's own value in place. The merge
// relies on this to keep what only the diver knows.
void copyValue(const PN<BaseDictionary>& source, const NN<BaseDictionary>& target, KeyRef key) {
    if (const PN<BaseObject> value = BaseDictionary::knownObjectForKey(source, key))
        target->setObjectForKey(value, key);
}

// A value that a computer sends may be any number: it is compared before it becomes an index.
std::optional<uint32_t> gasIndex(const PN<BaseDictionary>& sample, uint32_t gasCount) {
    // A missing gas is NaN here, which fails both comparisons and so gives no index. Fractions are
    // cut off, so 1.9 names gas 1. A value like 1e300 is refused while still a double, because
    // converting it to an integer would be undefined.
    const double index = std::trunc(numberIn(sample, "gas"));
    if (index >= 0 && index < gasCount)
        return static_cast<uint32_t>(index);
    return std::nullopt;
}

// Marks the gases that at least one sample names. Samples without a usable gas number mark
// nothing.
std::vector<bool> gasesNamedBy(const Dictionaries& samples, uint32_t gasCount) {
    std::vector<bool> isNamed(gasCount);
    for (const Owned<BaseDictionary>& sample : samples)
        if (const auto index = gasIndex(sample, gasCount))
            isNamed[*index] = true;
    return isNamed;
}

// The limits belong to the denser type: 1027.5 is already Salt1030, 1010 is Salt, and 1000 is
// Fresh. NaN would also end up as Fresh, so the caller has to rule it out first.
WaterType waterOfDensity(double density) { // kg/m³
    return density >= 1027.5 ? WaterType::Salt1030 : density >= 1010 ? WaterType::Salt : WaterType::Fresh;
}

// Gives null for a model that isn't in the table, and the dive then has no "deco_model". A
// conservatism is appended whenever the record has one, so VPMB with 0 becomes "VPM-B +0".
PN<BaseString> modelLabel(const NN<BaseDictionary>& record) {
    constexpr struct {
        const char *model, *label;
    } labels[] = {
        {"GradientFactors", "Bühlmann ZH-L16C"},
        {"VPMB", "VPM-B"},
        {"VPMBGFS", "VPM-B/GFS"},
        {"DCIEM", "DCIEM"},
    };
    const PN<BaseString> model = BaseDictionary::stringForKey(record, "deco_model");
    const double conservatism = numberIn(record, "conservatism");
    for (const auto& [name, label] : labels) {
        if (TextView(model) != name)
            continue;
        return std::isnan(conservatism)
                   ? BaseString::stringWithBytes(label)
                   : BaseString::stringWithFormat("%s +%d", label,
                                                  BaseDictionary::intForKey(record, "conservatism"));
    }
    return nullptr;
}

// Turns one record into the keys of a dive, in the order of the functions below.
class ComputerDive {
public:
    // Fills in what can be read from the record without its samples. The caller must have made
    // sure that "start" is a number, since it goes into a subtraction here unchecked.
    ComputerDive(const NN<BaseDictionary>& record, double deviceUTCOffset) : record_(record) {
        const double recordOffset = numberIn(record, "utc_offset");
        // An offset in the record wins over the device's. Subtracting it turns the local start
        // into UTC: 5000 with an offset of 3600 gives 1400.
        const double offset = std::isnan(recordOffset) ? deviceUTCOffset : recordOffset;
        dive_->setObjectsForKeys({
            {"start", numberIn(record, "start") - offset},
            {"utc_offset", offset},
            {"duration", numberOrTextIn(record, "duration", 0)},
            {"max_depth", numberOrTextIn(record, "max_depth", 0)},
            {"deco_model", modelLabel(record)},
        });
        const double density = numberIn(record, "water_density");
        if (!std::isnan(density))
            dive_->setObjectForKey(logNameOf(waterOfDensity(density)), "water");
        // Without this value the number is NaN, for which no key is written. The summary of the
        // samples and the tank pressures rely on the same behaviour.
        dive_->setDoubleForKey(numberIn(record, "atmospheric"), "atmospheric");
        const double gfLow = numberIn(record, "gf_low"), gfHigh = numberIn(record, "gf_high");
        // Both factors are kept or neither. A missing one is NaN and fails the comparison, 30 and
        // 70 fail the limit of 1, and a low factor above the high one fails the order.
        if (0 < gfLow && gfLow <= gfHigh && gfHigh <= 1)
            dive_->setObjectsForKeys({{"gf_low", gfLow}, {"gf_high", gfHigh}});
    }

    // Has to run before findMode() and convertGases(), which read the flags and samples collected
    // here.
    void convertSamples() {
        const auto samples = BaseDictionary::dictionariesForKey(record_, "samples");
        samples_.reserve(samples.size());
        for (const Owned<BaseDictionary>& sample : samples) {
            const BaseAutoreleasePool pool;
            samples_.push_back(convertSample(sample));
            summarise(samples_.back());
        }
        const auto list = makeObject<BaseArray>(static_cast<uint32_t>(samples_.size()));
        // The list holds the same objects as samples_, not copies. When convertGases() renumbers
        // the gases later, the change therefore shows in the dive as well.
        for (const Owned<BaseDictionary>& sample : samples_)
            list->addObject(sample);
        dive_->setObjectForKey(list, "samples");
        const struct {
            KeyRef key;
            double value;
        } values[] = {
            {"water_temperature", lowestTemperature_},
            {"bottom_temperature", bottomTemperature_},
            {"cns_start", firstCNS_},
            {"cns_end", lastCNS_},
            {"setpoint_low", lowestSetPoint_},
            {"setpoint_high", highestSetPoint_},
        };
        // A summary that no sample contributed to is still NaN and leaves no key.
        for (const auto& [key, value] : values)
            dive_->setDoubleForKey(value, key);
    }

    // A rebreather computer also records dives on open circuit, and those that end on it.
    void findMode() {
        // A record in rebreather mode stays one if some sample was on the loop, or if no sample
        // says anything about it. Only when the samples that tell all say open circuit does the
        // dive become an open-circuit dive.
        isRebreather_ = isMode("Rebreather") && (hasClosedCircuit_ || !hasOpenCircuit_);
        dive_->setObjectForKey(
            logNameOf(isRebreather_ ? DiveMode::ClosedCircuitRebreather : DiveMode::OpenCircuit), "mode");
        // Time on the loop isn't required here: what counts is that a rebreather dive has at least
        // one sample on open circuit.
        if (isRebreather_ && hasOpenCircuit_)
            dive_->setObjectForKey(true, "bailout");
    }

    // A cylinder for each gas, without the diluents that an open-circuit dive didn't breathe.
    void convertGases() {
        const PN<BaseArray> mixes = BaseDictionary::arrayForKey(record_, "gas_mixes");
        const uint32_t mixCount = BaseArray::count(mixes);
        // Taken from the samples while they still use the record's gas numbers, so before the
        // renumbering below.
        const std::vector<bool> isBreathed = gasesNamedBy(samples_, mixCount);

        Dictionaries kept;
        std::vector<uint32_t> newIndices(mixCount); // 0 for what is left out
        for (uint32_t i = 0; i < mixCount; ++i) {
            const PN<BaseDictionary> mix = asBaseDictionary(BaseArray::objectAtIndex(mixes, i));
            // An entry that isn't a dictionary is left out as well. On a rebreather dive an
            // unbreathed diluent stays.
            if (!mix || (!isRebreather_ && !isBreathed[i] && BaseDictionary::boolForKey(mix, "diluent")))
                continue;
            // If the first of three gases is dropped, the new numbers are 0, 0 and 1, so a sample
            // with gas 2 will point to 1.
            newIndices[i] = static_cast<uint32_t>(kept.size());
            kept.emplace_back(mix);
        }
        // Each sample is changed once, from the old number to the new. Those whose number names no
        // gas keep it as it was.
        if (kept.size() < mixCount)
            for (const Owned<BaseDictionary>& sample : samples_)
                if (const auto index = gasIndex(sample, mixCount))
                    sample->setObjectForKey(newIndices[*index], "gas");

        // Nothing but their number tells which tank held which gas.
        const PN<BaseArray> tanks = BaseDictionary::arrayForKey(record_, "tanks");
        // Tanks are paired with gases by place, which holds only if there are as many of them and
        // no gas has been dropped. Otherwise pressures could land on the wrong cylinder, so none
        // are used.
        const bool hasTanks = kept.size() == mixCount && BaseArray::count(tanks) == mixCount;
        const auto cylinders = makeObject<BaseArray>();
        for (uint32_t i = 0; i < kept.size(); ++i) {
            // The role is looked up by the place among the gases kept, not by the one in the
            // record.
            auto cylinder = BaseDictionary::dictionaryWithKeysAndValues({{"role", roleOf(kept, i)}});
            copyValue(kept[i], cylinder, "oxygen");
            copyValue(kept[i], cylinder, "helium");
            // With equal counts an entry may still not be a dictionary. Its cylinder then goes
            // without pressures and name, and the others keep theirs.
            if (const auto tank = asBaseDictionary(BaseArray::objectAtIndex(tanks, i)); tank && hasTanks) {
                cylinder->setDoubleForKey(numberIn(tank, "begin_pressure"), "begin_pressure");
                cylinder->setDoubleForKey(numberIn(tank, "end_pressure"), "end_pressure");
                cylinder->setObjectForKey(BaseDictionary::stringForKey(tank, "name"), "name");
            }
            cylinders->addObjectByMove(std::move(cylinder));
        }
        dive_->setObjectForKey(cylinders, "cylinders");
    }

    void addPositions() {
        // A position is taken only with both coordinates, and just these two are copied. A record
        // without one gives NaN for each and is skipped.
        for (const KeyRef key : {KeyRef("entry"), KeyRef("exit")}) {
            const PN<BaseDictionary> position = BaseDictionary::dictionaryForKey(record_, key);
            const double latitude = numberIn(position, "latitude");
            const double longitude = numberIn(position, "longitude");
            if (!std::isnan(latitude) && !std::isnan(longitude))
                dive_->setObjectForKey(BaseDictionary::dictionaryWithKeysAndValues(
                                           {{"latitude", latitude}, {"longitude", longitude}}),
                                       key);
        }
    }

    void addComputer(const PN<BaseDictionary>& computer) {
        // The device's own text comes first. If that is missing or empty, a positive number in the
        // record is used, so 12 becomes "V12". It is formatted as a double because large unsigned
        // values don't fit an int.
        PN<BaseString> firmware = BaseDictionary::stringForKey(computer, "firmware");
        // An empty one would make all dives of such a computer the same.
        const PN<BaseString> fingerprint = BaseDictionary::stringForKey(record_, "fingerprint");
        const bool hasFingerprint = fingerprint && fingerprint->length();
        const double version = std::trunc(numberIn(record_, "firmware"));
        if (!firmware || !firmware->length())
            firmware = version > 0 ? BaseString::stringWithFormat("V%.0f", version) : PN<BaseString>();
        // A download tells the model as a number, and its name beside it.
        const PN<BaseString> product = asBaseString(BaseDictionary::objectForKey(computer, "product"));
        // The product name is used only when the model is a number and a product is there;
        // otherwise the model is taken as text.
        const bool isNumber = !std::isnan(numberIn(computer, "model"));
        dive_->setObjectForKey(
            BaseDictionary::dictionaryWithKeysAndValues({
                {"model", isNumber && product ? product : BaseDictionary::stringForKey(computer, "model")},
                {"serial", BaseDictionary::stringForKey(computer, "serial")},
                {"firmware", firmware},
                {"fingerprint", hasFingerprint ? fingerprint : nullptr},
            }),
            "computer");
    }

    // The reference is to a member, so it lasts no longer than this object.
    const Owned<BaseDictionary>& dive() const { return dive_; }

private:
    bool isMode(TextView name) const {
        return TextView(BaseDictionary::stringForKey(record_, "mode")) == name;
    }

    Owned<BaseDictionary> convertSample(const NN<BaseDictionary>& sample) const {
        // Only these keys pass over unchanged, so anything else in the record is dropped. The
        // decompression keys are missing here because their meaning depends on "deco_type", which
        // is dealt with below.
        constexpr KeyRef keys[] = {"t",        "depth", "temperature", "ppo2",        "setpoint",
                                   "cns",      "gas",   "tanks",       "gas_time",    "bearing",
                                   "bookmark", "tts",   "ppo2_used",   "open_circuit"};
        auto converted = makeObject<BaseDictionary>();
        for (const KeyRef key : keys)
            copyValue(sample, converted, key);
        // Replaces the value just copied: 25 becomes 0.25. It has to happen before summarise()
        // sees the sample, so that "cns_start" and "cns_end" are fractions too.
        if (isLive_)
            converted->setDoubleForKey(numberIn(sample, "cns") / 100, "cns");
        if (TextView(BaseDictionary::stringForKey(sample, "deco_type")) == TextView("NoStop")) {
            // For a no-stop sample "deco_time" is the time left without a stop, so it moves to
            // "ndl". Without a decompression model it is dropped altogether.
            if (hasDecoModel_)
                converted->setObjectForKey(BaseDictionary::objectForKey(sample, "deco_time"), "ndl");
        } else if (numberOrTextIn(sample, "deco_depth", 0) > 0) {
            // Reached only with a stop deeper than 0. A stop at depth 0 sets no ceiling, and its
            // time would mislead without a depth.
            copyValue(sample, converted, "deco_depth");
            copyValue(sample, converted, "deco_time");
        }
        return converted;
    }

    // Expects a converted sample, with CNS as a fraction and null values gone.
    void summarise(const NN<BaseDictionary>& sample) {
        const double temperature = numberIn(sample, "temperature");
        const double depth = numberOrTextIn(sample, "depth", 0);
        // fmin() ignores a NaN operand, so the first temperature replaces the initial NaN and
        // samples without one change nothing.
        lowestTemperature_ = std::fmin(lowestTemperature_, temperature);
        // The comparison is strict, so of several samples at the same greatest depth the first one
        // counts. Starting at -1 lets a sample at the surface count too.
        if (!std::isnan(temperature) && depth > bottomDepth_) {
            bottomDepth_ = depth;
            bottomTemperature_ = temperature;
        }
        if (const double cns = numberIn(sample, "cns"); !std::isnan(cns)) {
            firstCNS_ = std::isnan(firstCNS_) ? cns : firstCNS_;
            lastCNS_ = cns;
        }
        // A setpoint of 0 or a missing one is passed over. Otherwise a single 0 would become the
        // lowest of the dive.
        if (const double setPoint = numberIn(sample, "setpoint"); setPoint > 0) {
            lowestSetPoint_ = std::fmin(lowestSetPoint_, setPoint);
            highestSetPoint_ = std::fmax(highestSetPoint_, setPoint);
        }
        // A sample without the key says nothing about the loop and sets neither flag. Over a whole
        // dive both can become true, which is how a bailout shows.
        if (BaseDictionary::objectForKey(sample, "open_circuit"))
            (BaseDictionary::boolForKey(sample, "open_circuit") ? hasOpenCircuit_ : hasClosedCircuit_) = true;
    }

    // Depends on isRebreather_, so findMode() must have run. The index refers to the list passed
    // in.
    const char* roleOf(const Dictionaries& mixes, uint32_t index) const {
        const PN<BaseDictionary> mix = mixes[index];
        // An explicit mark in the record decides. Without one the first gas of a rebreather is
        // taken for its diluent, and on open circuit none is.
        if (BaseDictionary::boolForKey(mix, "diluent", isRebreather_ && index == 0))
            return "diluent";
        if (isRebreather_)
            return "bailout";
        // The start of 2 is above any fraction of oxygen, and a gas without a value counts as 1.
        // Diluents don't compete, so with a diluent of 0.2 and another gas of 0.3 the latter is
        // the bottom gas. Gases that tie for the leanest are all "bottom".
        double leanest = 2;
        for (const Owned<BaseDictionary>& other : mixes)
            if (!BaseDictionary::boolForKey(other, "diluent"))
                leanest = std::min(leanest, numberOrTextIn(other, "oxygen", 1));
        return numberOrTextIn(mix, "oxygen", 1) <= leanest ? "bottom" : "deco";
    }

    // The caller's record is referred to, not held, so it must outlive this object. It is declared
    // first because the initialisers of the next two members read it, and members are set up in
    // the order of declaration.
    const NN<BaseDictionary>& record_;
    // The engine's own live computer counts CNS in percent, others in fractions. Only its records have this
    // key.
    const bool isLive_ = !std::isnan(numberIn(record_, "cns_start"));
    // Without one each sample has a no-stop time of 0, as if the diver had to go up at once.
    const bool hasDecoModel_ = !isMode("Apnea") && !isMode("DepthGauge");
    const Owned<BaseDictionary> dive_ = makeObject<BaseDictionary>(32);
    Dictionaries samples_;
    // Settled by findMode(); convertGases() and roleOf() read it afterwards.
    bool isRebreather_ = false;

    // What the samples say
    double lowestTemperature_ = NAN;
    double bottomTemperature_ = NAN;
    double bottomDepth_ = -1; // of the deepest sample with a temperature
    // NaN stands for "not seen yet" in these values, so a reading of 0 still counts as one.
    double firstCNS_ = NAN;
    double lastCNS_ = NAN;
    double lowestSetPoint_ = NAN;
    double highestSetPoint_ = NAN;
    bool hasOpenCircuit_ = false;
    bool hasClosedCircuit_ = false;
};

// A gas that isn't given counts as air, 0.21 oxygen and no helium, so an empty cylinder entry
// matches air. Oxygen and helium must each lie within the tolerance.
bool holdSameGas(const NN<BaseDictionary>& one, const NN<BaseDictionary>& other) {
    // By this, 0.328 and 0.32 are the same gas, 0.008 apart, while 0.3 and 0.32 are not, with 0.02
    // between them.
    constexpr double precision = 0.0151; // computers know whole per cent, divers what they have analysed
    const auto differ = [&](KeyRef key, double unsaid) {
        return std::fabs(numberOrTextIn(one, key, unsaid) - numberOrTextIn(other, key, unsaid)) >= precision;
    };
    return !differ("oxygen", 0.21) && !differ("helium", 0);
}

// The merge writes gases and pressures into what it gets from here, and removes helium. Working on
// copies keeps such changes out of the dive they came from.
Dictionaries copiesOfCylinders(const NN<BaseDictionary>& dive) {
    Dictionaries copies;
    for (const Owned<BaseDictionary>& cylinder : BaseDictionary::dictionariesForKey(dive, "cylinders"))
        copies.push_back(copyOf(*cylinder));
    return copies;
}

// The diver's cylinder of each of the computer's gases, or null, and then those that are left. Gases that he
// breathed are the first to choose: one with the same gas, else the next one. The others get none but one
// with the same gas or, for a bailout or a measured pressure, one whose gas he hasn't typed.
Dictionaries cylindersOfGases(const Dictionaries& gases, const NN<BaseDictionary>& dive) {
    const Dictionaries samples = BaseDictionary::dictionariesForKey(dive, "samples");
    std::vector<bool> isBreathed = gasesNamedBy(samples, static_cast<uint32_t>(gases.size()));
    // With no samples, or a first one that names no gas, the dive is taken to begin on gas 0. The
    // check for an empty list comes first because there is no element 0 to set then.
    if (!gases.empty() && (samples.empty() || std::isnan(numberIn(samples.front(), "gas"))))
        isBreathed[0] = true; // until a sample names another one

    // The result begins with an empty place for each gas, so up to that length a place is the gas
    // number. Cylinders that have been taken become null in the typed list and can't be given out
    // twice.
    Dictionaries typed = copiesOfCylinders(dive), sorted(gases.size());
    // Goes through the gases in the computer's order and gives each one that is still without a
    // cylinder the first free one that fits. It looks only at gases that were breathed, or only at
    // those that weren't.
    const auto choose = [&](bool areBreathed, auto fits) {
        for (size_t i = 0; i < gases.size(); ++i)
            for (size_t place = 0; place < typed.size() && !sorted[i] && isBreathed[i] == areBreathed;
                 ++place)
                if (typed[place] && fits(i, place))
                    sorted[i] = std::exchange(typed[place], nullptr);
    };
    const auto holdsGas = [&](size_t i, size_t place) { return holdSameGas(typed[place], gases[i]); };
    // All breathed gases look for their own blend before any takes just the next cylinder. With
    // gases 0.21 and 0.5 and a single typed 0.5, the first gas would otherwise take the cylinder
    // that belongs to the second.
    choose(true, holdsGas);
    choose(true, [](size_t, size_t) { return true; });
    choose(false, holdsGas);
    // An unbreathed gas may be one that stayed on the boat, so it needs a sign that its cylinder
    // was there. Even then it doesn't take one for which the diver has typed an oxygen value.
    choose(false, [&](size_t i, size_t place) {
        const bool isBailout = TextView(BaseDictionary::stringForKey(gases[i], "role")) == "bailout";
        return (isBailout || BaseDictionary::knownObjectForKey(gases[i], "begin_pressure")) &&
               !BaseDictionary::knownObjectForKey(typed[place], "oxygen");
    });
    // What is left goes behind the gases in the diver's order, so the gas numbers in the samples
    // still hold.
    std::ranges::copy_if(typed, std::back_inserter(sorted), [](const auto& left) { return bool(left); });
    return sorted;
}

// A cylinder typed as 0.3 with 0.1 helium that receives a plain 0.32 ends up without helium. If
// the source has no oxygen, the helium already there stays unless the source brings its own.
void copyGas(const NN<BaseDictionary>& source, const NN<BaseDictionary>& cylinder) {
    // Its oxygen with the helium of another gas would be a third one.
    if (BaseDictionary::objectForKey(source, "oxygen"))
        cylinder->removeObjectForKey("helium");
    for (const KeyRef key : {KeyRef("oxygen"), KeyRef("helium")})
        copyValue(source, cylinder, key);
}

// Gives the cylinders of a dive the gases and pressures that the computer knows. Those of a dive that is read
// anew stay in their places, whatever the diver has made of them since, unless he has deleted some.
void mergeCylinders(const NN<BaseDictionary>& dive, const PN<BaseArray>& converted, bool isReadAnew) {
    const Dictionaries gases = BaseArray::dictionaries(converted);
    // Without gases the list isn't rebuilt, so entries that aren't dictionaries survive too.
    if (gases.empty())
        return;
    Dictionaries sorted = copiesOfCylinders(dive);
    // Places are trusted only for the same dive with at least as many cylinders as gases. With one
    // cylinder left for two gases a place no longer says which gas was meant, so they are matched
    // by gas again.
    if (!isReadAnew || sorted.size() < gases.size())
        sorted = cylindersOfGases(gases, dive);
    sorted.resize(std::max(sorted.size(), gases.size()));
    const auto cylinders = makeObject<BaseArray>();
    for (const Owned<BaseDictionary>& known : sorted) {
        // One cylinder is added in each pass, so the count is the place in the list and, within
        // the computer's list, also the gas number. Cylinders beyond it are added as they are.
        const uint32_t i = BaseArray::count(cylinders);
        if (known && i < gases.size()) {
            copyGas(gases[i], known);
            for (const KeyRef key : {KeyRef("begin_pressure"), KeyRef("end_pressure")})
                copyValue(gases[i], known, key);
            const PN<BaseString> role = BaseDictionary::stringForKey(gases[i], "role");
            if (role && role->text() == "diluent" && !BaseDictionary::knownObjectForKey(known, "role"))
                known->setObjectForKey(role, "role"); // else a replay takes the first cylinder for it
        }
        // An entry is null only where a gas found no cylinder, so the number is within the
        // computer's list here. The copy keeps the new dive from sharing the cylinder with the
        // converted one.
        cylinders->addObject(known ? known : copyOf(*gases[i]));
    }
    dive->setObjectForKey(cylinders, "cylinders");
}
} // namespace

PN<BaseDictionary> LogEntry::fromComputerDive(const NN<BaseDictionary>& record,
                                              const PN<BaseDictionary>& computer, double deviceUTCOffset) {
    // A missing start, or one that isn't a number, ends the conversion with null. It is the only
    // value that a record must have.
    if (std::isnan(numberIn(record, "start")))
        return nullptr;
    const BaseAutoreleasePool pool;
    ComputerDive conversion(record, deviceUTCOffset);
    // The order matters: findMode() needs the flags from the samples, and convertGases() needs
    // both the mode and the converted samples. The last two steps depend on neither.
    conversion.convertSamples();
    conversion.findMode();
    conversion.convertGases();
    conversion.addPositions();
    conversion.addComputer(computer);
    return conversion.dive();
}

PN<BaseString> LogEntry::fingerprintOf(const NN<BaseDictionary>& dive) {
    return BaseDictionary::stringForKey(BaseDictionary::dictionaryForKey(dive, "computer"), "fingerprint");
}

// Starts from a copy of the stored dive and lays the computer's values over it, so a key the
// computer doesn't know keeps what the diver entered. Returns the copy; the stored dive stays as
// it was.
NN<BaseDictionary> LogEntry::mergeComputerData(const NN<BaseDictionary>& stored,
                                               const NN<BaseDictionary>& converted) {
    // These follow the computer whenever it has a value, even without a profile. The mode isn't
    // among them, because it belongs with the samples.
    constexpr KeyRef measured[] = {
        "start",     "utc_offset", "water",        "atmospheric",   "water_temperature", "bottom_temperature",
        "cns_start", "cns_end",    "setpoint_low", "setpoint_high", "deco_model",        "gf_low",
        "gf_high",   "bailout",    "computer",
    };
    const auto hasProfile = [](const NN<BaseDictionary>& dive) {
        return BaseArray::count(BaseDictionary::arrayForKey(dive, "samples")) > 0;
    };
    auto merged = copyOf(*stored);
    for (const KeyRef key : measured)
        copyValue(converted, merged, key);
    // Here the diver's entry has precedence: a stored position stays even if it is incomplete, and
    // the computer's only fills a gap.
    for (const KeyRef key : {KeyRef("entry"), KeyRef("exit")})
        if (!BaseDictionary::dictionaryForKey(stored, key))
            copyValue(converted, merged, key);
    // What goes with a profile is not replaced by a record without one.
    if (hasProfile(stored) && !hasProfile(converted))
        return merged;
    // Both come from the same record, since the mode was derived from the samples.
    for (const KeyRef key : {KeyRef("samples"), KeyRef("mode")})
        copyValue(converted, merged, key);
    for (const KeyRef key : {KeyRef("duration"), KeyRef("max_depth")})
        if (numberIn(converted, key) > 0) // what the record doesn't tell is 0
            copyValue(converted, merged, key);
    // What the diver has guessed would make the dive invalid.
    if (numberOrTextIn(merged, "average_depth", 0) > numberOrTextIn(merged, "max_depth", 0))
        merged->removeObjectForKey("average_depth");
    // Read from the stored dive and not from the merged one, which already has the computer's data
    // and would match every time. Without a stored fingerprint the dive doesn't count as read
    // anew.
    const PN<BaseString> fingerprint = fingerprintOf(stored);
    mergeCylinders(merged, BaseDictionary::arrayForKey(converted, "cylinders"),
                   fingerprint && BaseObject::isEqualObjects(fingerprint, fingerprintOf(converted)));
    return merged;
}

// Fills in the recorded gases of a dive that already has its samples, and changes the dive in
// place. The cylinders are matched as in a merge, but existing pressures and roles are kept.
void LogEntry::addRecordedGases(const NN<BaseDictionary>& dive, const PN<BaseArray>& recorded) {
    // The highest gas number that a sample names. fmax() passes over samples without one, and the
    // start at 0 means that gas 0 is never skipped below.
    double lastGas = 0;
    for (const Owned<BaseDictionary>& sample : BaseDictionary::dictionariesForKey(dive, "samples"))
        lastGas = std::fmax(lastGas, numberIn(sample, "gas"));
    const Dictionaries gases = BaseArray::dictionaries(recorded);
    const Dictionaries known = cylindersOfGases(gases, dive);
    const auto cylinders = makeObject<BaseArray>();
    for (size_t i = 0; i < known.size(); ++i) {
        // With three recorded gases and samples that go up to gas 1, a third without a cylinder is
        // skipped, while the first two get one even if nothing matched. Whatever moves up lies
        // beyond the last number in use, so the samples still point to the right places.
        if (!known[i] && static_cast<double>(i) > lastGas)
            continue; // the diver may have left out what wasn't breathed
        const Owned<BaseDictionary> cylinder = known[i] ? known[i] : makeObject<BaseDictionary>();
        if (i < gases.size()) {
            // The gas itself is replaced by the recorded one, unlike the values below, which only
            // fill what is missing.
            copyGas(gases[i], cylinder);
            for (const KeyRef key : {KeyRef("begin_pressure"), KeyRef("end_pressure"), KeyRef("role")})
                if (!BaseDictionary::knownObjectForKey(cylinder, key))
                    copyValue(gases[i], cylinder, key);
        }
        cylinders->addObject(cylinder);
    }
    // If nothing was collected, the dive keeps its list instead of getting an empty one.
    if (BaseArray::count(cylinders))
        dive->setObjectForKey(cylinders, "cylinders");
}
