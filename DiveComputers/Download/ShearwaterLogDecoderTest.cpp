/*
 * Checks the decoder on logs built in memory, byte by byte. Most tests list just the records they
 * care about, as offset, width and value; recordLog adds the required rest, decode runs the
 * decoder, and the resulting dive is compared field by field or as JSON. Offsets in a record count
 * its type byte, so they are one higher than those that addSample uses. The last test builds a
 * DownloadedDive by hand and looks at its dictionary alone.
 */
#include "DiveComputers/Download/ShearwaterLogDecoder.h"

#include "Core/Utility/JSONTest.h"
#include "DiveComputers/Download/SimulatedDiveComputer.h"

#include <gmock/gmock.h>

using namespace testing;

namespace {
// A log that can't be read fails the test with the decoder's reason, and the caller gets an empty
// dive to go on with. Model 0 stands for a computer that hasn't named itself.
DownloadedDive decode(const ByteList& log, uint32_t model = 0) {
    ShearwaterLogDecoder decoder(log, model);
    std::optional<DownloadedDive> dive = decoder.decodeDive();
    EXPECT_TRUE(dive) << TextView(decoder.error());
    return dive ? std::move(*dive) : DownloadedDive();
}

// What a test says about a log of records; the records that it leaves out are there, but empty.
ByteList recordLog(std::vector<ByteList> records) {
    // The test's own records go first, because the decoder keeps the first record of each kind;
    // the empty ones added behind them merely fill gaps. Samples may therefore precede the header
    // records.
    std::vector<ByteList> all = std::move(records);
    for (const uint8_t type : {0x10, 0x11, 0x12, 0x13, 0x14, 0x20, 0x21, 0x22, 0x23, 0x24})
        all.push_back(logRecord(type));
    return joined(all);
}

// A depth of 30.0, the gas in percent, and the open circuit bit 0x10 in the status byte. A gas of
// 0/0 means that the gas hasn't changed.
ByteList sample(uint8_t oxygen, uint8_t helium, bool isClosed) {
    return logRecord(0x01, {{1, 2, 300}, {8, 1, oxygen}, {9, 1, helium}, {12, 1, isClosed ? 0u : 0x10u}});
}

// Looks the gases up through the index of each point, so that dives whose gas lists are ordered
// differently can be compared.
std::vector<double> gasesBreathed(const DownloadedDive& dive) {
    std::vector<double> oxygen;
    for (const ProfilePoint& point : dive.samples)
        oxygen.push_back(dive.gasMixes.at(point.gas).oxygen);
    return oxygen;
}
} // namespace

// Each log breaks one rule, and the exact text shows which check caught it.
TEST(ShearwaterLogDecoder, saysWhyALogCannotBeRead) {
    std::vector<ByteList> gases;
    // One gas more than the 20 that fit. The empty header adds none, so the sample with 21% is the
    // one refused.
    for (uint8_t oxygen = 1; oxygen <= 21; ++oxygen)
        gases.push_back(sample(oxygen, 0, false));
    // Filled with FF, so that the log is taken for blocks. 352 bytes are 11 whole samples but less
    // than three blocks; 400 are enough for the blocks but leave 16 bytes over.
    const auto blocks = [](size_t size) { return ByteList(size, 0xFF); };
    const struct {
        ByteList log;
        const char* error;
    } cases[] = {
        {{}, "Dive of 0 bytes: too short"},
        {ByteList(31), "Dive of 31 bytes: too short"},
        {blocks(352), "Dive of 352 bytes: shorter than its opening, closing and final blocks"},
        {blocks(400), "Dive of 400 bytes: not a whole number of 32 byte samples"},
        {ByteList(32), "Opening record 0 missing"},
        {joined({logRecord(0x10), logRecord(0x11)}), "Closing record 0 missing"},
        // What lies behind the final record doesn't count.
        {joined({logRecord(0x10), logRecord(0x20), logRecord(0xFF), logRecord(0x11)}),
         "Opening record 1 missing"},
        {recordLog(gases), "More than 20 gases"},
    };
    for (const auto& [log, error] : cases) {
        ShearwaterLogDecoder decoder(log, 0);
        EXPECT_FALSE(decoder.decodeDive()) << error;
        EXPECT_EQ(TextView(decoder.error()), error);
    }
}

// One sample in feet and °F, traced to metric values: 1000 tenths of a foot are 30.48 m, and 50 °F
// are 10 °C. The pressure word 0x1400 keeps its lower twelve bits, 0x400 = 1024, in units of 2
// psi: about 141.2 bar. 0xFFF0 is a code, so the second transmitter gets no tank, and the two
// unwritten samples add no points.
TEST(ShearwaterLogDecoder, readsBlocksInFeet) {
    const ByteList log = joined({
        logBytes(128, {{0, 2, 0xFFFF},
                       {4, 2, 0x1E46},
                       {8, 1, 1},
                       {12, 4, 1700000000},
                       {20, 2, 0x1532},
                       {47, 2, 1013},
                       {83, 2, 1020},
                       {127, 1, 7}}),
        // 100 ft, a stop of 2 min at 10 ft, 8 min to the surface, 50 °F, both transmitters
        logBytes(32, {{0, 2, 1000},
                      {2, 2, 10},
                      {4, 2, 8},
                      {7, 1, 21},
                      {9, 1, 2},
                      {11, 1, 0x10},
                      {13, 1, 50},
                      {19, 2, 0xFFF0},
                      {21, 1, 30},
                      {22, 1, 5},
                      {27, 2, 0x1400}}),
        logBytes(2 * 32, {}), // never written
        logBytes(128, {{4, 2, 100}, {6, 2, 25}}),
        logBytes(128, {{2, 4, 0xFFFFFFFF}, {10, 1, 0x93}, {13, 1, 3}}),
    });
    EXPECT_EQ(
        json(decode(log).toDictionary()),
        R"({"atmospheric":1.013,"deco_model":"GradientFactors","duration":1500,"firmware":93,)"
        R"("gas_mixes":[{"diluent":false,"helium":0,"oxygen":0.21},{"diluent":false,"helium":0,"oxygen":0.5}],)"
        R"("gf_high":0.7,"gf_low":0.3,"max_depth":30.48,"mode":"OpenCircuit","samples":[{"cns":0.05,)"
        R"("deco_depth":3.048,"deco_time":120,"deco_type":"Stop","depth":30.48,"gas":0,"gas_time":1800,)"
        R"("open_circuit":true,"t":10,"tanks":[{"pressure":141.2046292992,"tank":0}],"temperature":10.0000000000001,)"
        R"("tts":480}],"serial":4294967295,"start":1700000000,"tanks":[{"begin_pressure":141.2046292992,)"
        R"("end_pressure":141.2046292992}],"water_density":1020})");
}

// Newer logs name their mode, so that the diluents of the header come before the gases of the samples.
TEST(ShearwaterLogDecoder, putsEachSampleOnItsOwnGas) {
    // The same dive in two versions. Slots 0 and 1 hold 21% and 50%, slots 5 and 6 the diluents
    // 18/45 and 10/70, and the mask lets all ten slots through; unused ones are 0/0 and drop out.
    const auto log = [](uint8_t version) {
        return recordLog({
            logRecord(0x10, {{20, 1, 21}, {21, 1, 50}, {25, 1, 18}, {26, 1, 10}, {30, 2, 0}}),
            logRecord(0x11, {{4, 1, 45}, {5, 1, 70}}), // helium of the slots 5 and 6
            logRecord(0x14, {{16, 1, version}, {17, 2, 0xFFFF}}),
            sample(10, 70, true),
            sample(0, 0, true), // still the same
            sample(50, 0, false),
            sample(32, 0, false),
            sample(18, 45, true),
        });
    };
    // The second 0.10 comes from the sample with 0/0, which stays on the gas before it.
    const std::vector<double> breathed{0.10, 0.10, 0.50, 0.32, 0.18};
    const auto indices = [](const DownloadedDive& dive) {
        std::vector<int> gases;
        for (const ProfilePoint& point : dive.samples)
            gases.push_back(point.gas);
        return gases;
    };
    // Version 7 leaves the mode to the samples, version 8 reads mode code 0 as a rebreather.
    const DownloadedDive older = decode(log(7)), newer = decode(log(8));
    for (const DownloadedDive& dive : {older, newer}) {
        EXPECT_EQ(dive.mode, ComputerDiveMode::Rebreather);
        EXPECT_EQ(dive.gasMixes.size(), 5u);
        EXPECT_EQ(gasesBreathed(dive), breathed);
    }
    // Older: 21% and 50% take 0 and 1, then the samples add 10/70 as 2, 32% as 3 and 18/45 as 4.
    // Newer: the header has already put 18/45 at 2 and 10/70 at 3, which leaves 4 for 32%.
    EXPECT_THAT(indices(older), ElementsAre(2, 2, 1, 3, 4));
    EXPECT_THAT(indices(newer), ElementsAre(3, 3, 1, 4, 2));
}

TEST(ShearwaterLogDecoder, findsTheMode) {
    using enum ComputerDiveMode;
    // A mode code counts from version 8 on, and codes 8 and 13 name no mode, so the samples decide
    // there. Among samples, freediving outranks a closed circuit, and the first closed sample
    // tells whether the loop is semi-closed. A record of type 0x03 is open circuit even with its
    // status bit clear.
    const struct {
        uint8_t version, code;
        std::vector<ByteList> samples;
        ComputerDiveMode mode;
        size_t gases;
    } cases[] = {
        {8, 5, {}, Rebreather, 2},
        {8, 4, {}, SemiClosedRebreather, 2},
        {8, 1, {}, OpenCircuit, 1},
        {8, 12, {}, OpenCircuit, 1},
        {8, 2, {}, DepthGauge, 0},
        {8, 7, {}, Apnea, 0},
        {7, 7, {}, OpenCircuit, 1},
        {8, 13, {sample(0, 0, true)}, Rebreather, 2},
        {8, 8, {sample(0, 0, true)}, Rebreather, 2},
        {7, 0, {logRecord(0x01, {{12, 1, 0x08}}), sample(0, 0, true)}, SemiClosedRebreather, 2},
        {7, 0, {logRecord(0x02, {{1, 2, 1500}}), sample(0, 0, true)}, Apnea, 1},
        {7, 0, {logRecord(0x03, {{12, 1, 0}})}, OpenCircuit, 1},
    };
    // Slots 0 and 5 both hold 21%. A rebreather lists it twice, once as diluent; open circuit
    // lists it once, and a depth gauge not at all.
    for (const auto& [version, code, samples, mode, gases] : cases) {
        const DownloadedDive dive = decode(
            recordLog({logRecord(0x10, {{20, 1, 21}, {25, 1, 21}}),
                       logRecord(0x14, {{1, 1, code}, {16, 1, version}, {17, 2, 0xFFFF}}), joined(samples)}));
        EXPECT_EQ(dive.mode, mode) << +version << ' ' << +code;
        EXPECT_EQ(dive.gasMixes.size(), gases) << +version << ' ' << +code;
    }
}

TEST(ShearwaterLogDecoder, readsTemperaturesBelowZero) {
    // Bytes from -102 to -1 all give 0; below that, 102 is added: -112 becomes -10.
    const std::pair<int, double> cases[] = {{18, 18}, {0, 0}, {-1, 0}, {-102, 0}, {-103, -1}, {-112, -10}};
    for (const auto& [byte, celsius] : cases) {
        const DownloadedDive dive =
            decode(recordLog({logRecord(0x01, {{14, 1, static_cast<uint32_t>(byte)}})}));
        EXPECT_NEAR(dive.samples.at(0).temperature, celsius + 273.15, 1e-9) << byte;
    }
}

TEST(ShearwaterLogDecoder, keepsFreedivesBelowTheSurface) {
    const DownloadedDive dive = decode(recordLog({
        logRecord(0x11, {{16, 2, 1000}}),
        logRecord(0x13, {{3, 2, 1000}}),
        logRecord(0x14, {{16, 1, 9}}),
        logRecord(0x15, {{23, 2, 500}}),
        logRecord(0x02, {{1, 2, 999}, {9, 2, 1981}, {11, 2, 0xFFF6}}), // two samples
        logRecord(0x02, {{1, 2, 1000}}),
    }));
    // Two points from the first record, whose third group is empty, and one from the second. At
    // 500 ms each, the third lies at 1.5 s.
    ASSERT_EQ(dive.samples.size(), 3u);
    EXPECT_EQ(dive.samples[0].depth, 0); // 1 mbar above it
    EXPECT_NEAR(dive.samples[1].depth, 10, 0.01);
    EXPECT_NEAR(dive.samples[1].temperature, 272.15, 1e-9);
    EXPECT_EQ(dive.samples[2].time, 1.5);
}

TEST(ShearwaterLogDecoder, followsTransmittersThroughTheDive) {
    // word0 belongs to the first transmitter, word1 to the second. A word of 0xFFF0 or above is a
    // code, and one whose lower twelve bits are 0, such as 0xF000, means not heard.
    const auto heard = [](uint32_t word0, uint32_t word1) {
        return logRecord(0x01, {{12, 1, 0x10}, {20, 2, word1}, {28, 2, word0}});
    };
    const DownloadedDive dive = decode(recordLog({
        logRecord(0x14, {{16, 1, 14}}),
        logRecord(0x16, {{20, 2, 0x5431}, {23, 2, 0x0001}}), // "T1"; the other has no name
        heard(0xFFFF, 0), heard(0xFFFF, 0x0800), logRecord(0xE1, {{1, 2, 0xFFFF}, {3, 2, 100}, {5, 2, 200}}),
        heard(0x1400, 0x0700), heard(0xFFFE, 0x0600), heard(0xF000, 0x1000), logRecord(0x02, {{1, 2, 1500}}),
        logRecord(0xE1, {{1, 2, 100}}), // belongs to no regular sample
    }));
    constexpr double twoPSI = 2 * 6894.75729;
    // The third transmitter sends nothing but a code and gets no tank, so the fourth one's
    // pressure of 100 lands in tank 2.
    ASSERT_EQ(dive.tanks.size(), 3u);
    EXPECT_NEAR(dive.tanks[0].beginPressure, 0x400 * twoPSI, 1e-6);
    EXPECT_EQ(TextView(dive.tanks[0].name), "T1");
    EXPECT_NEAR(dive.tanks[1].beginPressure, 0x800 * twoPSI, 1e-6);
    EXPECT_NEAR(dive.tanks[1].endPressure, 0x600 * twoPSI, 1e-6);
    EXPECT_FALSE(dive.tanks[1].name);
    EXPECT_TRUE(std::isnan(dive.samples[0].tankPressures[1]));
    EXPECT_NEAR(dive.samples[1].tankPressures[2], 100 * twoPSI, 1e-6);
    EXPECT_NEAR(dive.samples[1].diluentPressure, 200 * twoPSI, 1e-6);
    EXPECT_TRUE(std::isnan(dive.samples[1].oxygenPressure));
}

TEST(ShearwaterLogDecoder, readsWhereAndWhenTheDiveWas) {
    const auto log = [](uint8_t version, uint8_t model) {
        ByteList records = recordLog({
            logRecord(0xFF, {{13, 1, model}}),
            logRecord(0x14, {{16, 1, version}}),
            logRecord(0x15, {{26, 4, 0xFFFFFFC4}, {30, 1, 2}}), // -60 min and 2 h
            logRecord(0x19, {{16, 1, 2}, {21, 4, 4712345}, {25, 4, static_cast<uint32_t>(-850000)}}),
            logRecord(0x29, {{16, 1, 1}, {21, 4, 4712345}}), // no fix
            logRecord(0x30, {{1, 1, 0x26}}),                 // a bookmark before all samples
            logRecord(0x01),
            logRecord(0x30, {{1, 1, 0x26}, {8, 4, 270}}),
            logRecord(0x01),
            logRecord(0x30, {{1, 1, 0x26}, {8, 4, 0xFFFFFFFF}}),
        });
        // recordLog appends its filler behind the test's records, and the decoder stops at a final
        // record. Left in front, it would hide the whole log.
        std::rotate(records.begin(), records.begin() + 32, records.end()); // the final record to the end
        return records;
    };
    // The log gives model 0, so the 8 passed in decides that there is a UTC offset.
    const DownloadedDive dive = decode(log(17, 0), 8);
    EXPECT_EQ(dive.utcOffset, 3600);
    EXPECT_NEAR(dive.entry.latitude, 47.12345, 1e-9);
    EXPECT_NEAR(dive.entry.longitude, -8.5, 1e-9);
    EXPECT_FALSE(dive.exit.toDictionary());
    // The bookmark before all samples is dropped; the next two go to the sample before each, the
    // last one without a bearing.
    EXPECT_EQ(dive.samples.at(0).bearing, 270);
    EXPECT_TRUE(dive.samples.at(1).hasBookmark);
    EXPECT_TRUE(std::isnan(dive.samples.at(1).bearing));

    EXPECT_TRUE(std::isnan(decode(log(17, 6), 8).utcOffset)); // the log knows its model better
    // Positions need version 17, even though the records are there.
    EXPECT_FALSE(decode(log(16, 8)).entry.toDictionary());
}

TEST(ShearwaterLogDecoder, readsTheLoop) {
    const auto dive = [](uint8_t status, uint32_t factor) {
        // Mask 5 selects sensors 0 and 2; the factor 9999 belongs to sensor 1 and must not show
        // up.
        return decode(recordLog({
            logRecord(0x13, {{6, 1, 5}, {7, 2, factor}, {9, 2, 9999}, {11, 2, 2100}}), // sensors 0 and 2
            logRecord(0x01,
                      {{7, 1, 121}, {12, 1, status}, {13, 1, 50}, {15, 1, 51}, {16, 1, 52}, {19, 1, 130}}),
        }));
    };
    const auto text = [](const DownloadedDive& found) {
        const auto record = found.samples.at(0).toDictionary();
        return json(BaseDictionary::dictionaryWithKeysAndValues({
            {"ppo2", BaseDictionary::objectForKey(record, "ppo2")},
            {"setpoint", BaseDictionary::objectForKey(record, "setpoint")},
            {"used", BaseDictionary::objectForKey(record, "ppo2_used")},
        }));
    };
    // Sensor 0: 50 mV * 0.02 = 1. Sensor 2: 52 mV * 0.021 = 1.092. One factor other than 2100 is
    // enough for both to count.
    EXPECT_EQ(text(dive(0, 2000)), R"({"ppo2":[1,1.092],"setpoint":1.3,"used":1.21})");
    EXPECT_EQ(text(dive(0, 2100)), R"({"setpoint":1.3,"used":1.21})"); // no sensor was ever calibrated
    // Status 0x02 leaves the setpoint alone, and 0x10 is open circuit, which has none of the
    // three.
    EXPECT_EQ(text(dive(0x02, 2000)), R"({"setpoint":1.3})");
    EXPECT_EQ(text(dive(0x10, 2000)), "{}");
}

TEST(DownloadedDive, tellsOnlyWhatIsKnown) {
    DownloadedDive dive;
    EXPECT_EQ(
        json(dive.toDictionary()),
        R"({"duration":0,"gas_mixes":[],"max_depth":0,"mode":"OpenCircuit","samples":[],"start":0,"tanks":[]})");
    // A conservatism of 0 is a known value and is written; a latitude without its longitude is
    // not.
    dive.gfLow = 0.3;
    dive.entry.latitude = 47;
    dive.decoModel = DecoModel::VPMBGFS;
    dive.conservatism = 0;
    dive.fingerprint = BaseBuffer::bufferWithBytes("", 0);
    EXPECT_EQ(json(dive.toDictionary()),
              R"({"conservatism":0,"deco_model":"VPMBGFS","duration":0,"fingerprint":"","gas_mixes":[],)"
              R"("max_depth":0,"mode":"OpenCircuit","samples":[],"start":0,"tanks":[]})");
    dive.decoModel = DecoModel::GradientFactors;
    EXPECT_FALSE(BaseDictionary::objectForKey(dive.toDictionary(), "conservatism"));
}
