/*
 * Checks, mostly by comparing JSON text, how a computer's record becomes a dive, how that dive is
 * merged into one the diver has edited, and how a planned dive becomes a log entry. Small helpers
 * build the input from fragments and cut the result down to the keys or cylinder roles that
 * matter, so each expectation shows little else. The merge cases feed results back into a second
 * merge, because reading the same dive again must change nothing. Tables of cases print the record
 * or a reason when a row fails.
 */
#include "DiveLog/LogEntryTest.h"

#include "Model/ComputationParameters.h"
#include "Model/DiveParameters.h"

#include <gmock/gmock.h>

namespace {
// Ends in a comma, so another member has to follow it before converted() closes the braces. The
// start of 0 is there because a record without a numeric start gives no dive.
constexpr char rebreather[] = R"("start": 0, "mode": "Rebreather", )";

// Takes the members of a record without their outer braces. The device has a numeric serial, which
// comes out as text, and an empty firmware, which lets a firmware number in the record take its
// place. Since nonNull() is called on the result, every record passed here needs a numeric start.
NN<BaseDictionary> converted(const std::string& record, double offset = 0) {
    return LogEntry::fromComputerDive(parsed("{" + record + "}"),
                                      parsed(R"({"model": "M", "serial": 7, "firmware": ""})"), offset)
        .nonNull();
}

// Those of the keys that the dive has.
std::string keysOf(const NN<BaseDictionary>& dive, std::initializer_list<KeyRef> keys) {
    // A key that the dive lacks leaves no trace in the text, so an expected "{}" means that none
    // of the listed keys were written.
    const auto part = makeObject<BaseDictionary>();
    for (const KeyRef key : keys)
        part->setObjectForKey(BaseDictionary::objectForKey(dive, key), key);
    return json(part);
}

// Both halves are needed: divePlan() gives nothing once the computation parameters are taken out,
// as the end of the first plan case shows.
NN<BaseDictionary> planOf(const DiveParameters& dive) {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"computation_parameters", makeObject<ComputationParameters>()->encodeToDictionary()},
         {"dive_parameters", dive.encodeToDictionary()}});
}

// Writes each cylinder as its role with oxygen and helium in per cent, so 0.18 and 0.45 give
// "18/45". A gas without a helium value prints "nan", which tells an absent value from a helium of
// 0. Each entry ends in a comma and a space, the last one too.
std::string rolesOf(const PN<BaseDictionary>& dive) {
    std::string roles;
    for (const auto& cylinder : BaseDictionary::dictionariesForKey(dive, "cylinders"))
        roles +=
            BaseString::stringWithFormat("%S %.0f/%.0f, ", BaseDictionary::stringForKey(cylinder, "role"),
                                         BaseDictionary::doubleForKey(cylinder, "oxygen") * 100,
                                         BaseDictionary::doubleForKey(cylinder, "helium") * 100)
                ->text();
    return roles;
}
} // namespace

TEST(LogEntryFromComputer, readsWhatTheRecordTells) {
    BaseAutoreleasePool pool;
    // A start given as text doesn't count as a number, so the record is refused before the null
    // computer is looked at.
    EXPECT_FALSE(LogEntry::fromComputerDive(parsed(R"({"start": "5"})"), nullptr, 0));
    // The local start of 5000 less the device's offset of 3600 gives 1400, and the offset is kept
    // beside it. Duration and maximum depth fall back to 0, while values such as the atmospheric
    // pressure leave no key when the record lacks them.
    EXPECT_EQ(json(converted(R"("start": 5000)", 3600)),
              R"({"computer":{"model":"M","serial":"7"},"cylinders":[],"duration":0,"max_depth":0,)"
              R"("mode":"OPEN_CIRCUIT","samples":[],"start":1400,"utc_offset":3600})");
    // The first densities sit exactly on the lower limits of their water types. The record's own
    // offset of -60 wins over the device's 0 and gives 0 - (-60) = 60. A conservatism of 0 still
    // shows as "+0", because only an absent one is left out. Gradient factors of 30 and 70 exceed
    // 1, and 0.7 over 0.3 is in the wrong order, so neither pair is kept. A position needs both
    // coordinates, and its extra members are dropped.
    const struct {
        const char *record, *dive;
    } cases[] = {
        {R"("water_density": 1027.5)", R"({"water":"SALTED_1030"})"},
        {R"("water_density": 1010)", R"({"water":"SALTED_EN13319"})"},
        {R"("water_density": 1000, "utc_offset": -60)", R"({"start":60,"water":"FRESH"})"},
        {R"("water_density": "1000")", "{}"},
        {R"("deco_model": "VPMB", "conservatism": 0)", R"({"deco_model":"VPM-B +0"})"},
        {R"("deco_model": "GradientFactors", "gf_low": 0.3, "gf_high": 0.7)",
         R"({"deco_model":"Bühlmann ZH-L16C","gf_high":0.7,"gf_low":0.3})"},
        {R"("deco_model": "Unknown", "gf_low": 30, "gf_high": 70)", "{}"},
        {R"("gf_low": 0.7, "gf_high": 0.3)", "{}"},
        {R"("entry": {"latitude": 1, "longitude": 2, "z": 3}, "exit": {"latitude": 1})",
         R"({"entry":{"latitude":1,"longitude":2}})"},
    };
    for (const auto& [record, dive] : cases) {
        const NN<BaseDictionary> result = converted(R"("start": 0, )" + std::string(record));
        // Each row starts at 0, so the start is taken out unless an offset has moved it. Only the
        // row with its own offset has to name it.
        if (BaseDictionary::doubleForKey(result, "start") == 0)
            result->removeObjectForKey("start");
        EXPECT_EQ(keysOf(result, {"water", "deco_model", "gf_low", "gf_high", "entry", "exit", "start"}),
                  dive)
            << record;
    }
    // The largest unsigned 32-bit number has to come out whole; formatted as a signed int it
    // wouldn't fit. The record's number is used because the device's firmware text is empty.
    EXPECT_EQ(keysOf(converted(R"("start": 0, "firmware": 4294967295, "fingerprint": "ab==")"), {"computer"}),
              R"({"computer":{"fingerprint":"ab==","firmware":"V4294967295","model":"M","serial":"7"}})");
    // A download tells the model as a number, and its name beside it.
    const PN<BaseDictionary> downloaded = LogEntry::fromComputerDive(
        parsed(R"({"start": 0})"), parsed(R"({"model": 8, "product": "P", "serial": 7})"), 0);
    EXPECT_EQ(keysOf(downloaded.nonNull(), {"computer"}), R"({"computer":{"model":"P","serial":"7"}})");
}

TEST(LogEntryFromComputer, convertsAndSummarisesTheProfile) {
    BaseAutoreleasePool pool;
    // The bottom temperature is the 12 of the second sample: the third is no deeper, and the
    // fourth, though deepest, has no temperature. The last setpoint of 0 is left out of the range,
    // so the lowest is 0.7. CNS runs from the first sample that has it to the last, 0.1 to 0.2.
    const NN<BaseDictionary> dive = converted(R"("start": 0, "samples": [
        {"t": 0, "depth": 5, "temperature": 20, "cns": 0.1, "deco_type": "NoStop", "deco_time": 900, "mine": 1},
        {"t": 10, "depth": 30, "temperature": 12, "setpoint": 1.3, "deco_type": "Stop", "deco_depth": 0},
        {"t": 20, "depth": 30, "temperature": 11, "setpoint": 0.7, "cns": 0.2},
        {"t": 30, "depth": 40, "setpoint": 0, "deco_type": "Stop", "deco_depth": 3, "deco_time": 60}])");
    EXPECT_EQ(keysOf(dive, {"water_temperature", "bottom_temperature", "cns_start", "cns_end", "setpoint_low",
                            "setpoint_high"}),
              R"({"bottom_temperature":12,"cns_end":0.2,"cns_start":0.1,"setpoint_high":1.3,)"
              R"("setpoint_low":0.7,"water_temperature":11})");
    // The no-stop time of 900 moves to "ndl", and the unknown key "mine" goes. A stop at depth 0
    // leaves no decompression keys, while the one at 3 m keeps its depth and time. The setpoint of
    // 0 stays in the sample itself.
    EXPECT_EQ(json(BaseDictionary::objectForKey(dive, "samples")),
              R"([{"cns":0.1,"depth":5,"ndl":900,"t":0,"temperature":20},)"
              R"({"depth":30,"setpoint":1.3,"t":10,"temperature":12},)"
              R"({"cns":0.2,"depth":30,"setpoint":0.7,"t":20,"temperature":11},)"
              R"({"deco_depth":3,"deco_time":60,"depth":40,"setpoint":0,"t":30}])");
    // On a freedive the computer reckons no no-stop times.
    EXPECT_EQ(keysOf(converted(R"("start": 0, "mode": "Apnea", "samples": [
        {"t": 2, "depth": 9, "deco_type": "NoStop", "deco_depth": 0, "deco_time": 0}])"),
                     {"samples"}),
              R"({"samples":[{"depth":9,"t":2}]})");
    // The live computer tells the load of the brain in percent.
    EXPECT_EQ(keysOf(converted(R"("start": 0, "cns_start": 12, "samples": [{"cns": 12}, {"cns": 25}])"),
                     {"cns_start", "cns_end", "samples"}),
              R"({"cns_end":0.25,"cns_start":0.12,"samples":[{"cns":0.12},{"cns":0.25}]})");
    // A host may have written null for what the record of a download lacks.
    EXPECT_EQ(keysOf(converted(std::string(rebreather) +
                               R"("cns_start": null, "samples": [{"cns": 0.5, "open_circuit": null}])"),
                     {"cns_end", "mode", "samples"}),
              R"({"cns_end":0.5,"mode":"CLOSED_CIRCUIT_REBREATHER","samples":[{"cns":0.5}]})");
}

TEST(LogEntryFromComputer, givesEachGasARole) {
    BaseAutoreleasePool pool;
    // Without diluents the leanest oxygen is 0.21, and both cylinders that hold it are bottom
    // gases. On a rebreather whose record marks no diluent the first gas is taken for it. Explicit
    // marks win over that order, as in the last row, where the second gas is the diluent.
    const struct {
        std::string record;
        const char* roles;
    } cases[] = {
        {R"("start": 0, "gas_mixes": [{"oxygen": 0.21}, {"oxygen": 0.5}, {"oxygen": 0.21}])",
         "bottom 21/nan, deco 50/nan, bottom 21/nan, "},
        {std::string(rebreather) + R"("gas_mixes": [{"oxygen": 0.21, "helium": 0.35}, {"oxygen": 0.5}])",
         "diluent 21/35, bailout 50/nan, "},
        {std::string(rebreather) +
             R"("gas_mixes": [{"oxygen": 0.5, "diluent": false}, {"oxygen": 0.21, "diluent": true}])",
         "bailout 50/nan, diluent 21/nan, "},
    };
    for (const auto& [record, roles] : cases)
        EXPECT_EQ(rolesOf(converted(record)), roles) << record;
}

TEST(LogEntryFromComputer, knowsWhetherARebreatherWasOnItsLoop) {
    BaseAutoreleasePool pool;
    // The text stops before the value of the last "open_circuit", so each use below completes it.
    // Three tanks stand against three gases, and the third tank is a plain number: it counts
    // towards the match but has no pressures to give.
    const std::string gases = R"("tanks": [{"begin_pressure": 200, "end_pressure": 50, "name": "D"},
        {"begin_pressure": 180}, 5], "gas_mixes": [{"oxygen": 0.1, "diluent": true}, {"oxygen": 0.2, "diluent":
        true}, {"oxygen": 0.3}], "samples": [{"gas": 1, "open_circuit": true}, {"gas": 2, "open_circuit": )";
    const std::initializer_list<KeyRef> keys = {"mode", "bailout", "cylinders"};
    // On open circuit the diluent that nobody breathed goes, and with it the order of the tanks.
    const NN<BaseDictionary> openCircuit =
        converted(rebreather + gases + R"(true}, {"gas": 1e300}, {"gas": -5}])");
    // Gas 0 is an unbreathed diluent and is dropped. Gas 1 was breathed and keeps its role, and
    // gas 2 is the leanest of those that aren't diluents, 0.3, hence "bottom". With two gases left
    // for three tanks, no pressures are assigned.
    EXPECT_EQ(keysOf(openCircuit, keys),
              R"({"cylinders":[{"oxygen":0.2,"role":"diluent"},{"oxygen":0.3,"role":"bottom"}],)"
              R"("mode":"OPEN_CIRCUIT"})");
    // Gas numbers follow the shortened list: 1 becomes 0 and 2 becomes 1. The values 1e300 and -5
    // name no gas and pass through unchanged.
    EXPECT_EQ(json(BaseDictionary::objectForKey(openCircuit, "samples")),
              R"([{"gas":0,"open_circuit":true},{"gas":1,"open_circuit":true},{"gas":1e+300},{"gas":-5}])");
    // A single sample on the loop keeps the dive a rebreather dive, and the one off it sets
    // "bailout". All three gases stay, so the tanks can be paired by number again.
    EXPECT_EQ(keysOf(converted(rebreather + gases + "false}]"), keys),
              R"({"bailout":true,"cylinders":[)"
              R"({"begin_pressure":200,"end_pressure":50,"name":"D","oxygen":0.1,"role":"diluent"},)"
              R"({"begin_pressure":180,"oxygen":0.2,"role":"diluent"},{"oxygen":0.3,"role":"bailout"}],)"
              R"("mode":"CLOSED_CIRCUIT_REBREATHER"})");
}

TEST(LogEntryFromComputer, isMergedWithoutTouchingWhatTheDiverEntered) {
    BaseAutoreleasePool pool;
    // The cylinder list holds a number between two dictionaries. Rebuilding the list drops it, but
    // a merge that leaves the list alone keeps it.
    const Owned<BaseDictionary> stored = parsed(R"({"uuid": "a", "start": 1, "notes": "n", "gf_low": 0.3,
        "entry": {"latitude": 1}, "samples": [1], "duration": 60, "cylinders": [{"name": "Left", "role": "deco",
        "oxygen": 0.3, "helium": 0.1, "begin_pressure": 200, "end_pressure": 50}, 5, {"name": "Third"}]})");
    const std::string before = json(stored);
    const Owned<BaseDictionary> computer = parsed(R"({"start": 2, "samples": [2], "duration": 0,
        "entry": {"latitude": 9}, "exit": {"latitude": 9},
        "cylinders": [{"oxygen": 0.32, "begin_pressure": 210, "role": "bottom"}, {"oxygen": 0.5}]})");
    // The samples name no gas, so the first gas counts as breathed. It matches no cylinder, since
    // 0.32 and 0.3 are too far apart, and takes the next one, "Left". That cylinder loses the
    // helium of its old gas but keeps its name, role and end pressure. Gas 0.5 gets a cylinder of
    // its own, and "Third" follows behind. The duration of 0 doesn't replace 60.
    EXPECT_EQ(json(LogEntry::mergeComputerData(stored, computer)),
              R"({"cylinders":[{"begin_pressure":210,"end_pressure":50,"name":"Left","oxygen":0.32,)"
              R"("role":"deco"},{"oxygen":0.5},{"name":"Third"}],"duration":60,"entry":{"latitude":1},)"
              R"("exit":{"latitude":9},"gf_low":0.3,"notes":"n","samples":[2],"start":2,"uuid":"a"})");
    // The merge writes into cylinders, so this guards that it did so in copies and not in the
    // stored dive.
    EXPECT_EQ(json(stored), before);
    computer->setObjectForKey(makeObject<BaseArray>(), "cylinders");
    computer->setObjectForKey(9.5, "max_depth");
    stored->setObjectForKey(9.8, "average_depth"); // typed, for a dive to 10 m
    // The merged maximum depth is 9.5, and an average of 9.8 can't be deeper than that, so the
    // average goes.
    EXPECT_FALSE(
        BaseDictionary::objectForKey(LogEntry::mergeComputerData(stored, computer), "average_depth"));
    // An empty list from the computer leaves the stored one as it is, the stray number included,
    // hence 3 and not 2.
    EXPECT_EQ(BaseArray::count(
                  BaseDictionary::arrayForKey(LogEntry::mergeComputerData(stored, computer), "cylinders")),
              3u);

    // The samples of the computer count its gases, which the diver may have typed in another order.
    const Owned<BaseDictionary> typed = parsed(R"({"cylinders": [{"name": "Back", "end_pressure": 50},
        {"name": "Stage", "oxygen": 0.5, "end_pressure": 90}]})");
    const Owned<BaseDictionary> gases = parsed(R"({"samples": [1], "cylinders": [{"oxygen": 0.5, "helium": 0},
        {"oxygen": 0.21, "helium": 0}]})");
    // The first gas, 0.5, finds "Stage". "Back" has no oxygen and so counts as air, which makes it
    // the match for 0.21. The result follows the computer's order, because the samples refer to
    // gases by their place.
    EXPECT_EQ(json(LogEntry::mergeComputerData(typed, gases)),
              R"({"cylinders":[{"end_pressure":90,"helium":0,"name":"Stage","oxygen":0.5},)"
              R"({"end_pressure":50,"helium":0,"name":"Back","oxygen":0.21}],"samples":[1]})");

    // On two cylinders at his sides a diver may name only one gas.
    const Owned<BaseDictionary> sides = parsed(R"({"cylinders": [{"name": "Left"}, {"name": "Right"}]})");
    // Only gas 0 is named by a sample. It takes "Left", the next free cylinder. The second gas
    // gets "Right" because its measured begin pressure shows that a cylinder was there and no
    // oxygen has been typed for that one.
    const Owned<BaseDictionary> pressures = parsed(R"({"samples": [{"gas": 0}], "cylinders": [
        {"oxygen": 0.32, "end_pressure": 80}, {"oxygen": 0.32, "begin_pressure": 195, "end_pressure": 90}]})");
    EXPECT_EQ(keysOf(LogEntry::mergeComputerData(sides, pressures), {"cylinders"}),
              R"({"cylinders":[{"end_pressure":80,"name":"Left","oxygen":0.32},)"
              R"({"begin_pressure":195,"end_pressure":90,"name":"Right","oxygen":0.32}]})");

    // It lists gases that stayed on the boat, and doesn't know those for the suit. Once merged all stays so.
    const Owned<BaseDictionary> twinset = parsed(R"({"cylinders": [
        {"name": "Back", "oxygen": 0.18, "helium": 0.45}, {"name": "Suit"}, {"name": "Stage", "oxygen": 0.5}]})");
    // Samples name gases 2 and 1, so these choose first and get "Back" and "Stage". Gas 0 holds
    // the same blend as gas 2 but finds "Back" taken, so it gets a new cylinder without a name,
    // and so does the pure oxygen. "Suit" ends up behind the computer's four.
    const Owned<BaseDictionary> trimix =
        parsed(R"({"computer": {"fingerprint": "1"}, "samples": [{"gas": 2}, {"gas": 1}], "cylinders": [
        {"oxygen": 0.18, "helium": 0.45}, {"oxygen": 0.5}, {"oxygen": 0.18, "helium": 0.45}, {"oxygen": 1}]})");
    const NN<BaseDictionary> merged = LogEntry::mergeComputerData(twinset, trimix);
    EXPECT_EQ(keysOf(merged, {"cylinders"}),
              R"({"cylinders":[{"helium":0.45,"oxygen":0.18},{"name":"Stage","oxygen":0.5},)"
              R"({"helium":0.45,"name":"Back","oxygen":0.18},{"oxygen":1},{"name":"Suit"}]})");
    // The merged dive now carries the fingerprint "1", so a second merge goes by place and must
    // give the same text.
    EXPECT_EQ(json(LogEntry::mergeComputerData(merged, trimix)), json(merged));
    // With 0.21 the cylinder would no longer match its gas of 0.18 and 0.45. The places are kept
    // all the same, and the computer's blend replaces the correction.
    asBaseDictionary(BaseArray::objectAtIndex(BaseDictionary::arrayForKey(merged, "cylinders"), 2))
        ->setObjectForKey(0.21, "oxygen"); // as the diver corrects it
    EXPECT_EQ(keysOf(LogEntry::mergeComputerData(merged, trimix), {"cylinders"}),
              R"({"cylinders":[{"helium":0.45,"oxygen":0.18},{"name":"Stage","oxygen":0.5},)"
              R"({"helium":0.45,"name":"Back","oxygen":0.18},{"oxygen":1},{"name":"Suit"}]})");
}

// Which gas and which pressure each typed cylinder has after a download. All downloads are of one dive.
TEST(LogEntryFromComputer, eachTypedCylinderGetsItsOwnPressures) {
    BaseAutoreleasePool pool;
    // In the first row 0.328 and 0.317 both lie within the tolerance of 0.32, so each side keeps
    // its own end pressure. In the second, 0.494 is near enough to 0.5 for an unbreathed gas to
    // find its stage. In the third, the unbreathed gas gets a cylinder only because its role is
    // "bailout", and that role isn't copied.
    const struct {
        // The pony stays apart because the unbreathed gas has neither a begin pressure nor the
        // bailout role. In the last row the fingerprints agree, but one typed cylinder can't stand
        // for two gases, so they are matched by gas and "Stage" stays with 0.5.
        const char *why, *typed, *recorded, *merged;
    } rows[] = {
        {"analysed gases at both sides",
         R"({"cylinders": [{"name": "Left", "oxygen": 0.328}, {"name": "Right", "oxygen": 0.317}]})",
         R"({"samples": [{"gas": 0}, {"gas": 1}], "cylinders": [{"oxygen": 0.32, "end_pressure": 80},
             {"oxygen": 0.32, "end_pressure": 90}]})",
         R"({"cylinders":[{"end_pressure":80,"name":"Left","oxygen":0.32},)"
         R"({"end_pressure":90,"name":"Right","oxygen":0.32}]})"},
        {"an analysed stage that wasn't breathed",
         R"({"cylinders": [{"name": "Back"}, {"name": "Stage", "oxygen": 0.494}]})",
         R"({"samples": [{"gas": 0}], "cylinders": [{"oxygen": 0.21}, {"oxygen": 0.5, "end_pressure": 200}]})",
         R"({"cylinders":[{"name":"Back","oxygen":0.21},{"end_pressure":200,"name":"Stage","oxygen":0.5}]})"},
        {"a rebreather's cylinders without gases",
         R"({"cylinders": [{"name": "Diluent"}, {"name": "Bailout"}]})",
         R"({"samples": [{"gas": 0}], "cylinders": [{"oxygen": 0.18, "helium": 0.45, "role": "diluent"},
             {"oxygen": 0.32, "role": "bailout"}]})",
         R"({"cylinders":[{"helium":0.45,"name":"Diluent","oxygen":0.18,"role":"diluent"},)"
         R"({"name":"Bailout","oxygen":0.32}]})"},
        {"a pony without a gas, and a gas on the computer that nobody had along",
         R"({"cylinders": [{"name": "Back", "oxygen": 0.32}, {"name": "Pony"}]})",
         R"({"samples": [{"gas": 0}], "cylinders": [{"oxygen": 0.32}, {"oxygen": 0.1, "helium": 0.7}]})",
         R"({"cylinders":[{"name":"Back","oxygen":0.32},{"helium":0.7,"oxygen":0.1},{"name":"Pony"}]})"},
        {"read anew after the diver has deleted the first of two",
         R"({"computer": {"fingerprint": "1"}, "cylinders": [{"name": "Stage", "oxygen": 0.5}]})",
         R"({"samples": [{"gas": 0}, {"gas": 1}], "cylinders": [{"oxygen": 0.21}, {"oxygen": 0.5}]})",
         R"({"cylinders":[{"oxygen":0.21},{"name":"Stage","oxygen":0.5}]})"},
    };
    for (const auto& row : rows) {
        const Owned<BaseDictionary> recorded = parsed(row.recorded);
        // Every recorded dive gets the same fingerprint, but only a typed dive that carries it too
        // counts as read anew.
        recorded->setObjectForKey(parsed(R"({"fingerprint": "1"})"), "computer");
        EXPECT_EQ(keysOf(LogEntry::mergeComputerData(parsed(row.typed), recorded), {"cylinders"}), row.merged)
            << row.why;
    }
}

TEST(LogEntryFromPlan, hasItsDepthTimeAndSettings) {
    BaseAutoreleasePool pool;
    const auto parameters = makeObject<DiveParameters>(); // 25 minutes at 30 m
    const NN<BaseDictionary> plan = planOf(*parameters);
    const PN<BaseDictionary> planned = LogEntry::divePlan(plan);
    // The 25 minutes come out as 1500 seconds. The lowest setpoint is asked for but not expected,
    // since a plan on open circuit gives none.
    EXPECT_EQ(keysOf(planned.nonNull(), {"max_depth", "duration", "mode", "water", "altitude", "gf_low",
                                         "gf_high", "deco_model", "setpoint_low", "cylinders"}),
              R"({"altitude":0,"cylinders":[{"helium":0,"oxygen":0.21,"role":"bottom"}],)"
              R"("deco_model":"Bühlmann ZH-L16C","duration":1500,"gf_high":0.75,"gf_low":0.5,"max_depth":30,)"
              R"("mode":"OPEN_CIRCUIT","water":"SALTED_1030"})");
    // A given time replaces the planned one in two places, the entry's duration and the run time
    // within its "plan", and they have to agree.
    const PN<BaseDictionary> dived = LogEntry::divePlan(plan, 3000);
    EXPECT_EQ(BaseDictionary::doubleForKey(dived, "duration"), 3000);
    EXPECT_EQ(BaseDictionary::doubleForKey(BaseDictionary::dictionaryForKey(dived, "plan"), "run_time"),
              3000);
    // Neither call may have added or removed a key in the caller's plan.
    EXPECT_EQ(BaseDictionary::count(plan), 2u);
    plan->removeObjectForKey("computation_parameters");
    EXPECT_FALSE(LogEntry::divePlan(plan));
}

TEST(LogEntryFromPlan, hasACylinderForEachGas) {
    BaseAutoreleasePool pool;
    const auto gas = [](double oxygen, double helium = 0) { return makeObject<GasBlend>(oxygen, helium); };
    // The bottom gas is set on the deepest instruction, apart from the list of available gases, so
    // a case can make them differ in order or content.
    const auto rolesFor = [&](DiveMode mode, double bottomOxygen, std::initializer_list<ValueRef> gases) {
        const auto parameters = makeObject<DiveParameters>();
        parameters->setDiveMode(mode);
        parameters->setGasBlendsAvailable(BaseArray::arrayWithObjects(gases));
        parameters->getDeepestInstruction()->setGasBlend(gas(bottomOxygen));
        return rolesOf(LogEntry::divePlan(planOf(*parameters)));
    };
    // The gases are given as 100, 21 and 50, but the bottom gas comes first and the others follow
    // with rising oxygen.
    EXPECT_EQ(rolesFor(DiveMode::OpenCircuit, 0.21, {gas(1), gas(0.21), gas(0.5)}),
              "bottom 21/0, deco 50/0, deco 100/0, ");
    // The gas of the deepest instruction is the bottom gas even when a leaner one is along. A
    // computer's record is treated otherwise: there the leanest gas is the bottom one.
    EXPECT_EQ(rolesFor(DiveMode::OpenCircuit, 0.32, {gas(0.21), gas(0.32)}), "bottom 32/0, deco 21/0, ");
    // The diluent of 21 isn't among the gases passed in. The gas set for the bottom leads the
    // bailouts, ahead of the leaner 18/45.
    EXPECT_EQ(rolesFor(DiveMode::ClosedCircuitRebreather, 0.5, {gas(0.18, 0.45), gas(0.5)}),
              "diluent 21/0, bailout 50/0, bailout 18/45, ");
}
