/*
 * Checks the readers and writers of dive files against texts: dives go in as JSON, come back as
 * JSON, and are compared character by character, so the order of keys and the form of numbers
 * count too. Some tests export and import again; others give the readers handmade documents with
 * the habits of real devices and programs, or compare a writer's output with the exact markup. In
 * the expected texts "(unusable)" stands for a dive without a usable start, and "(no log)" for a
 * file that is refused. The last tests cover the small parsers and formatters beneath the formats.
 */
#include "DiveLog/Exchange/ExchangeFormatsTest.h"
#include "DiveLog/Exchange/ExportText.h"
#include "DiveLog/Exchange/XMLImport.h"
#include "Platform/ChildProcess.h"

#include <gmock/gmock.h>

using ::testing::HasSubstr;

namespace {
// What all formats but CSV carry, in the order of JSON keys.
constexpr char wholeDive[] =
    R"({"air_temperature":25,"average_depth":12.5,"buddies":["Zoë","Tom & \"Jerry\" <TJ>"],)"
    R"("cylinders":[{"begin_pressure":200,"end_pressure":50,"helium":0,"oxygen":0.32,"volume":12},)"
    R"({"helium":0.35,"oxygen":0.21}],"duration":2730,)"
    R"("entry":{"latitude":-8.5,"longitude":115.25},"max_depth":18.35,"notes":"Line one\nLine 'two'",)"
    R"("number":7,"place":"Bali","rating":4,)"
    R"("samples":[{"depth":0,"gas":0,"t":0},{"depth":18.35,"t":600,"temperature":20},)"
    R"({"depth":5,"gas":1,"t":2700}],)"
    R"("site":"Blue Hole","start":1714551630,"utc_offset":7200,"water_temperature":20})";

// The message of an independent reader; empty for a well-formed document.
std::string faultOf(const std::string& document) {
    // With --noout xmllint prints nothing but its complaints, and "-" has it read its input. The
    // input must be closed before the wait, since xmllint reads to its end and both sides would
    // wait for each other. A missing xmllint yields a text as well, so the tests fail instead of
    // passing unchecked.
    std::string messages;
    const auto reader = Platform::ChildProcess::start("/usr/bin/xmllint", {"--noout", "-"},
                                                      [&](const std::string& line) { messages += line; });
    if (!reader)
        return "xmllint is missing";
    reader->write(document.data(), document.size());
    reader->closeInput();
    reader->wait();
    return messages;
}

// Defines the gas "ean" with 32% oxygen, to which the waypoints of the tests refer. A reference to
// another name finds no gas.
std::string around(const char* dives) {
    return "<uddf><gasdefinitions><mix id='ean'><o2>0.32</o2></mix></gasdefinitions><profiledata>"
           "<repetitiongroup>" +
           std::string(dives) + "</repetitiongroup></profiledata></uddf>";
}
// The default time is 1714558830 in seconds since 1970, with an offset of 0; the expected texts
// below rely on both. The rest follows the part before the dive, so it can hold tanks, samples and
// what comes after the dive.
std::string uddfDive(const std::string& rest, const char* datetime = "2024-05-01T10:20:30Z") {
    return "<dive><informationbeforedive><datetime>" + std::string(datetime) +
           "</datetime></informationbeforedive>" + rest + "</dive>";
}
std::string importedUDDF(const std::string& rest) {
    return imported(importUDDF, around(uddfDive(rest).c_str()));
}
} // namespace

// Whatever a format drops or rounds changes the text and fails here. The second cylinder has no
// pressures and the middle sample no gas, so keys that are absent must stay absent rather than
// come back as 0.
TEST(ExchangeFormats, bringBackWhatTheyCarry) {
    const BaseAutoreleasePool pool;
    const std::string uddf = exported(exportUDDF, {wholeDive});
    EXPECT_EQ(imported(importUDDF, uddf), wholeDive) << uddf;

    // Also the tags, the cylinders' names and the computer; "Halcyra" when it is none.
    const NN<BaseDictionary> dive = parsed(wholeDive);
    dive->setObjectForKey(parsedValue(R"(["wreck","deep"])"), "tags");
    dive->setObjectForKey(parsedValue(R"({"model":"Halcyra"})"), "computer");
    // The reader is given the dive's own offset, 7200, as that of the device: it takes the times
    // in such a file for those of a local clock, and with another offset both start and utc_offset
    // would differ.
    const std::string subsurface = exported(exportSubsurfaceXML, {json(dive).c_str()});
    EXPECT_EQ(imported(importSubsurfaceXML, subsurface, 7200), json(dive)) << subsurface;

    // A place without a site must not turn into a site. Of Subsurface's result just the place is
    // compared, since more keys may come back than went in, such as the computer.
    const char* const withoutSite =
        R"({"duration":0,"max_depth":9,"place":"Bali","start":1000,"utc_offset":0})";
    EXPECT_EQ(imported(importUDDF, exported(exportUDDF, {withoutSite})), withoutSite);
    EXPECT_THAT(imported(importSubsurfaceXML, exported(exportSubsurfaceXML, {withoutSite})),
                HasSubstr(R"("place":"Bali")"));
}

TEST(ExchangeFormats, areReadByOtherPrograms) {
    const BaseAutoreleasePool pool;
    // What XML can't hold is left out: control characters and U+FFFF.
    const char* const pasted = "{\"start\":1000,\"site\":\"A\\u000bB\xFF\xEF\xBF\xBF\\tC\\uFFFD\"}";
    // Pairs a writer with the reader of the same format, so that both formats pass the same
    // checks.
    for (const auto& [write, read] :
         {std::pair(&exportUDDF, &importUDDF), std::pair(&exportSubsurfaceXML, &importSubsurfaceXML)}) {
        const std::string file = exported(write, {wholeDive, pasted});
        EXPECT_EQ(faultOf(file), "") << file;
        // A log without dives still has to give a whole document. Below, it reads as a log with
        // nothing in it, which is an empty text and not "(no log)".
        EXPECT_EQ(faultOf(exported(write, {})), "");
        // The vertical tab between A and B is gone, the stray byte FF has become U+FFFD, and
        // U+FFFF is gone as well. The tab is allowed in XML and stays, as does the U+FFFD that was
        // in the text from the start.
        EXPECT_NE(file.find("AB\uFFFD\tC\uFFFD"), std::string::npos) << file;
        EXPECT_EQ(imported(read, exported(write, {})), "");
    }
}

// The order and the omissions are those that the format's schema asks for.
TEST(ExchangeFormats, writeUDDFByItsSchema) {
    const BaseAutoreleasePool pool;
    // Buddies are numbered as they first appear across the dives: Zoë gets 0 in the first dive,
    // and Tom 1 in the second, which links to both in its own order, 1 before 0. A number or
    // rating of 0 means none and is left out.
    const std::string bare =
        exported(exportUDDF, {R"({"start":1000,"number":0,"rating":0,"buddies":["Zoë"]})",
                              R"({"start":1000,"buddies":["Tom","Zoë"]})"});
    // Compared from the first buddy on, so what the document says before it is free to change. The
    // start, 1000 s, is 16 min 40 s after midnight, and a dive without an offset is written with
    // +00:00.
    EXPECT_EQ(
        bare.substr(bare.find("<buddy")),
        "<buddy id=\"buddy-0\"><personal><firstname>Zoë</firstname><lastname></lastname></personal></buddy>\n"
        "<buddy id=\"buddy-1\"><personal><firstname>Tom</firstname><lastname></lastname></personal></buddy>\n"
        "</diver>\n<divesite>\n</divesite>\n"
        "<profiledata><repetitiongroup id=\"group\">\n"
        "<dive id=\"dive-0\"><informationbeforedive><link ref=\"buddy-0\"/>"
        "<datetime>1970-01-01T00:16:40+00:00</datetime></informationbeforedive><informationafterdive>"
        "<greatestdepth>0</greatestdepth><diveduration>0</diveduration></informationafterdive></dive>\n"
        "<dive id=\"dive-1\"><informationbeforedive><link ref=\"buddy-1\"/><link ref=\"buddy-0\"/>"
        "<datetime>1970-01-01T00:16:40+00:00</datetime></informationbeforedive><informationafterdive>"
        "<greatestdepth>0</greatestdepth><diveduration>0</diveduration></informationafterdive></dive>\n"
        "</repetitiongroup></profiledata>\n</uddf>\n");
    // There is one cylinder, so the gases -1 and 1 point to none and write no switch. The dive has
    // neither depth nor duration of its own; the samples give them, 2 m and 10 s.
    const std::string sampled = exported(
        exportUDDF, {R"({"start":1000,"cylinders":[{"oxygen":0.5}],"samples":[{"t":0,"depth":1,"gas":0,)"
                     R"("temperature":20},{"t":9,"depth":2,"gas":-1},{"t":10,"depth":1,"gas":1}]})"});
    // UDDF counts temperatures in kelvins: 20 °C is 293.15. In a waypoint the depth comes before
    // the time, and the switch before the temperature.
    EXPECT_NE(sampled.find("<tankdata><link ref=\"mix-0-0\"/></tankdata><samples><waypoint><depth>1</depth>"
                           "<divetime>0</divetime><switchmix ref=\"mix-0-0\"/><temperature>293.15"
                           "</temperature></waypoint><waypoint><depth>2</depth><divetime>9</divetime>"
                           "</waypoint><waypoint><depth>1</depth><divetime>10</divetime></waypoint></samples>"
                           "<informationafterdive><greatestdepth>2</greatestdepth><diveduration>10<"),
              std::string::npos)
        << sampled;
}

TEST(ExchangeFormats, readTheTimesOfUDDF) {
    const BaseAutoreleasePool pool;
    // A zone moves the start the other way: 10:20:30+02:00 is 08:20:30 UTC, hence -7200. In
    // 10:20-04:30 the missing seconds count as 0, which takes 30 s off the 16200 that the zone
    // adds. Fractions of a second are dropped, and single digits for month and day are accepted.
    constexpr struct {
        const char* datetime;
        double start; // from 10:20:30 UTC, 1714558830
        double utcOffset;
    } cases[] = {
        {"2024-05-01T10:20:30Z", 0, 0},
        {"2024-05-01T10:20:30.5Z", 0, 0},
        {" 2024-5-1T10:20:30+02:00", -7200, 7200},
        {"2024-05-01T10:20-04:30", 16200 - 30, -16200},
        {"2024-05-01T10:20:30", -3600, 3600},
        {"2024-05-01T10:20:30+02", -7200, 7200},
        {"2024-05-01T10:20:30+00:02", -7200, 7200}, // hours in the place of minutes
        {"2024-05-01T10:20:30+00:15", -900, 900},
        {"2024-05-01T10:20:30+0200", -7200, 7200},
        {"2024-05-01T10:20:30-0330", 12600, -12600},
        {"2024-05-01T10:20:30+02:99", -3600, 3600}, // no zone
    };
    for (const auto& [datetime, start, utcOffset] : cases) {
        // The device's offset is 3600, unlike the zones in the cases, so that a fallback shows:
        // without a zone, or with one of 99 minutes, the result is -3600 and 3600.
        const NN<BaseDictionary> dive =
            parsed(imported(importUDDF, around(uddfDive("", datetime).c_str()), 3600));
        EXPECT_EQ(BaseDictionary::doubleForKey(dive, "start"), 1714558830 + start) << datetime;
        EXPECT_EQ(BaseDictionary::doubleForKey(dive, "utc_offset"), utcOffset) << datetime;
    }
    // A date alone, a month 13, an hour 99 or a day too long for an integer gives no start. The
    // dive is then counted as unusable, but the file isn't refused.
    for (const char* datetime : {"", "2024-05-01", "2024-13-01T10:20:30Z", "2024-05-01T99:20:30Z",
                                 "2024-05-99999999999999999999T10:20:30Z"})
        EXPECT_EQ(imported(importUDDF, around(uddfDive("", datetime).c_str())), "(unusable)") << datetime;

    // UDDF tells zones in whole minutes; the start stays.
    EXPECT_EQ(imported(importUDDF, exported(exportUDDF, {R"({"start":1714558830,"utc_offset":7213})"})),
              R"({"duration":0,"max_depth":0,"start":1714558830,"utc_offset":7200})");
}

TEST(ExchangeFormats, understandTheTanksAndWaypointsOfDevices) {
    const BaseAutoreleasePool pool;
    // The end of the expected texts. The keys are in alphabetical order, and these two come after
    // the others that the dives of this test have.
    const std::string start = R"("start":1714558830,"utc_offset":0})";
    // A computer lists the tanks that it could track, and those that it didn't use have a pressure
    // of 0. They must not become cylinders, nor keep the one real tank from being matched with the
    // one gas.
    const std::string emptySlot = "<tankdata><tankpressurebegin>0</tankpressurebegin></tankdata>";
    // Pressures are in pascals: 20000000 is 200 bar.
    const std::string usedSlot = "<tankdata><tankpressurebegin>20000000</tankpressurebegin></tankdata>";
    // The only tank that isn't an empty slot holds the only gas. The first waypoint tells nothing but that.
    EXPECT_EQ(importedUDDF(emptySlot + usedSlot + emptySlot +
                           "<samples><waypoint><alarm>ascent</alarm><switchmix ref='ean'/></waypoint>"
                           "<waypoint><depth>3</depth><divetime>10</divetime></waypoint></samples>"),
              R"({"cylinders":[{"begin_pressure":200,"helium":0,"oxygen":0.32}],"duration":10,"max_depth":3,)"
              R"("samples":[{"depth":3,"gas":0,"t":10}],)" +
                  start);
    // So do two tanks.
    EXPECT_EQ(importedUDDF(usedSlot + usedSlot +
                           "<samples><waypoint><depth>3</depth><divetime>0</divetime><switchmix ref='ean'/>"
                           "</waypoint></samples>"),
              R"({"cylinders":[{"begin_pressure":200,"helium":0,"oxygen":0.32},)"
              R"({"begin_pressure":200,"helium":0,"oxygen":0.32}],"duration":0,"max_depth":3,)"
              R"("samples":[{"depth":3,"gas":0,"t":0}],)" +
                  start);
    // With two gases nobody knows which one it is. A gas that no tank holds gets one.
    EXPECT_EQ(importedUDDF(usedSlot +
                           "<samples><waypoint><depth>3</depth><divetime>0</divetime><switchmix ref='ean'/>"
                           "</waypoint><waypoint><depth>3</depth><divetime>10</divetime>"
                           "<switchmix ref='unknown'/></waypoint></samples>"),
              R"({"cylinders":[{"begin_pressure":200,"helium":0,"oxygen":0.21},{"helium":0,"oxygen":0.32},)"
              R"({"helium":0,"oxygen":0.21}],"duration":10,"max_depth":3,)"
              R"("samples":[{"depth":3,"gas":1,"t":0},{"depth":3,"gas":2,"t":10}],)" +
                  start);
    // A computer shows a little less than 0 m at the surface, and 0 K for a temperature that it doesn't know.
    EXPECT_EQ(importedUDDF("<samples><waypoint><depth>-0.1</depth><divetime>0</divetime>"
                           "<temperature>0.0</temperature></waypoint></samples><informationafterdive>"
                           "<lowesttemperature>0</lowesttemperature></informationafterdive>"),
              R"({"duration":0,"max_depth":0,"samples":[{"depth":0,"t":0}],)" + start);
    // The clock was set back during the dive, and the gas is in per cent.
    const std::string percent =
        "<uddf><gasdefinitions><mix id='t'><o2>18.0</o2><he>45</he></mix></gasdefinitions>"
        "<profiledata><repetitiongroup>" +
        uddfDive("<tankdata><link ref='t'/></tankdata><samples><waypoint><depth>9</depth>"
                 "<divetime>20</divetime></waypoint><waypoint><depth>8</depth>"
                 "<divetime>10</divetime></waypoint></samples>") +
        "</repetitiongroup></profiledata></uddf>";
    // A share above 1 can only be per cent, so 18.0 becomes 0.18 and 45 becomes 0.45. The samples
    // keep the order of the file, though their time goes back from 20 to 10, and the duration is
    // the latest time, not that of the last sample.
    EXPECT_EQ(imported(importUDDF, percent),
              R"({"cylinders":[{"helium":0.45,"oxygen":0.18}],"duration":20,"max_depth":9,)"
              R"("samples":[{"depth":9,"t":20},{"depth":8,"t":10}],)" +
                  start);
    // UDDF rates up to ten: half of 7 is 3.5, which is rounded up to 4. Paragraphs are trimmed and
    // joined by line breaks, and the empty one leaves no blank line.
    EXPECT_EQ(importedUDDF("<informationafterdive><rating><ratingvalue>7</ratingvalue></rating>"
                           "<notes><para> a </para><para/><para>b</para></notes></informationafterdive>"),
              R"({"notes":"a\nb","rating":4,)" + start);
}

TEST(ExchangeFormats, readSubsurfaceXMLAsItsProgramWritesIt) {
    const BaseAutoreleasePool pool;
    // Holds a dive inside a trip, one directly in the list, and one with a time but no date. The
    // second one has two computers, a sample without a depth, a gas change that names no cylinder,
    // and a site at 0, 0.
    const char* const file =
        "<divelog program='subsurface' version='3'><divesites>"
        "<site uuid='1' name='Null Island' gps='0.000000 0.000000'/></divesites><dives>"
        "<trip date='2024-05-02'><dive date='2024-05-02' time='10:00:00'/></trip>"
        "<dive date='2024-05-01' duration='45:30 min' divesiteid='1' tags=' wreck,, deep '>"
        "<buddy>Zoë, Tom</buddy><cylinder size='12.0 l'/>"
        "<divecomputer model='First'><depth max='30.5 m' mean='12 m'/><temperature water='9.5 C'/>"
        "<event time='10:00 min' name='gaschange' cylinder='1'/><event time='0:00 min' name='gaschange'/>"
        "<sample time='9:50 min' depth='30 m'/><sample time='10:00 min'/>"
        "<sample time='10:10 min' depth='29 m' temp='10.0 C'/></divecomputer>"
        "<divecomputer model='Second'><depth max='31 m'/></divecomputer></dive>"
        "<dive time='10:00:00'/></dives></divelog>";
    // The first computer counts, so the depth is 30.5 and not 31. The gas change at 10:00 falls on
    // a sample without a depth, which is dropped, and therefore shows at 610 s. The change without
    // a cylinder leaves no gas at 590 s, and the coordinates 0, 0 leave no position. A cylinder
    // without a mix holds air. Without a time the dive starts at midnight of the clock: 1714521600
    // in UTC less 7200 is 1714514400.
    EXPECT_EQ(imported(importSubsurfaceXML, file, 7200),
              R"({"average_depth":12,"buddies":["Zoë","Tom"],"computer":{"model":"First"},)"
              R"("cylinders":[{"helium":0,"oxygen":0.21,"volume":12}],"duration":2730,"max_depth":30.5,)"
              R"("samples":[{"depth":30,"t":590},{"depth":29,"gas":1,"t":610,"temperature":10}],)"
              R"("site":"Null Island","start":1714514400,"tags":["wreck","deep"],"utc_offset":7200,)"
              R"("water_temperature":9.5})"
              R"({"start":1714636800,"utc_offset":7200}(unusable))");
    // Events are written for changes, not for samples: the gas at 1 s is still 0 and writes none.
    // Gas 2 at 3 s has no cylinder among the two, so it is passed over, and gas 1 at 4 s is no
    // change either. That leaves 0:00, 0:02 and 1:05, and they stand before the samples.
    const std::string written = exported(
        exportSubsurfaceXML,
        {R"({"start":1000,"cylinders":[{},{}],"samples":[{"t":0,"gas":0},{"t":1,"gas":0},{"t":2,"gas":1},)"
         R"({"t":3,"gas":2},{"t":4,"gas":1},{"t":65,"gas":0}]})"});
    EXPECT_NE(written.find("  <event time='0:00 min' type='25' name='gaschange' cylinder='0' />\n"
                           "  <event time='0:02 min' type='25' name='gaschange' cylinder='1' />\n"
                           "  <event time='1:05 min' type='25' name='gaschange' cylinder='0' />\n"
                           "  <sample time='0:00 min' />\n"),
              std::string::npos)
        << written;
}

// Without the loop the diluent would count as the diver's gas, and the log would tell too little oxygen.
TEST(ExchangeFormats, knowRebreathersInUDDF) {
    const BaseAutoreleasePool pool;
    // The depth is the same throughout, so the expected samples differ just in time and in what
    // the mode and the setpoint add.
    const auto waypoint = [](int time, const std::string& rest) {
        return "<waypoint><depth>9</depth><divetime>" + std::to_string(time) + "</divetime>" + rest +
               "</waypoint>";
    };
    // A mode holds until the next one: the waypoint at 20 s names none and is still on the loop.
    // The oxygen pressure is given in bar as calculatedpo2 and in pascals as setpo2, where 130000
    // is 1.3 bar. Both end up as the setpoint.
    const std::string dive =
        importedUDDF("<samples>" + waypoint(0, "<divemode type='opencircuit'/>") +
                     waypoint(10, "<divemode type='closedcircuit'/><calculatedpo2>1.2</calculatedpo2>") +
                     waypoint(20, "<setpo2 setby='user'>130000</setpo2>") +
                     waypoint(30, "<divemode type='opencircuit'/>") + "</samples>");
    // One stretch on the loop makes the whole dive a rebreather dive, and the samples off it are
    // marked as open circuit.
    EXPECT_EQ(dive,
              R"({"bailout":true,"duration":30,"max_depth":9,"mode":"CLOSED_CIRCUIT_REBREATHER","samples":[)"
              R"({"depth":9,"open_circuit":true,"t":0},{"depth":9,"setpoint":1.2,"t":10},)"
              R"({"depth":9,"setpoint":1.3,"t":20},{"depth":9,"open_circuit":true,"t":30}],)"
              R"("start":1714558830,"utc_offset":0})");
    // The writer has to tell the modes and setpoints in a way that its own reader understands
    // again.
    EXPECT_EQ(imported(importUDDF, exported(exportUDDF, {dive.c_str()})), dive);
    // A dive on open circuit throughout is an ordinary one: it must read as if no mode were given,
    // without marks on its samples.
    EXPECT_EQ(importedUDDF("<samples>" + waypoint(0, "<divemode type='opencircuit'/>") + "</samples>"),
              importedUDDF("<samples>" + waypoint(0, "") + "</samples>"));
}

// 98.4 ft are no 98.4 m.
TEST(ExchangeFormats, readImperialUnits) {
    const BaseAutoreleasePool pool;
    const NN<BaseDictionary> dive = parsed(imported(
        importSubsurfaceXML,
        "<divelog><dives><dive date='2024-05-01'>"
        "<cylinder size='13.0 cuft' workpressure='3000 psi' start='2900,75 psi' end='0 psi'/>"
        "<divecomputer><depth max='98.4 ft' mean='10 ft'/><temperature water='50.0 F' air='14 °F'/>"
        "<sample time='1:00 min' depth='98.4 ft' temp='50 F'/></divecomputer></dive></dives></divelog>"));
    // The document has one cylinder and one sample, so the first of each list is the one to check.
    const PN<BaseDictionary> cylinder = BaseDictionary::dictionariesForKey(dive, "cylinders").front(),
                             sample = BaseDictionary::dictionariesForKey(dive, "samples").front();
    // Expected in metres, °C and bar: 98.4 ft times 0.3048 is 29.99, 14 °F is -10 °C, and 2900,75
    // psi, with a decimal comma, is 200 bar. The end pressure of 0 psi is kept as a value and not
    // taken for a missing one.
    const struct {
        PN<BaseDictionary> part;
        KeyRef key;
        double value;
    } cases[] = {
        {dive, "max_depth", 29.99},
        {dive, "average_depth", 3.05},
        {dive, "water_temperature", 10},
        {dive, "air_temperature", -10},
        {sample, "depth", 29.99},
        {sample, "temperature", 10},
        {cylinder, "begin_pressure", 200},
        {cylinder, "end_pressure", 0},
        {cylinder, "working_pressure", 206.84},
    };
    // The values are rounded to two decimals here, hence the tolerance of half of the last one.
    for (const auto& [part, key, value] : cases)
        EXPECT_NEAR(BaseDictionary::numberForKey(part, key), value, 0.005);
    EXPECT_FALSE(BaseDictionary::objectForKey(cylinder, "volume")); // cubic feet tell the gas in it

    // Visibility is typed by hand. A range counts with its first number, while the unit is found
    // after the second. In "20 m (66 ft)" the unit next to the number wins over the later one, or
    // 20 m would become 6.096.
    for (const auto& [typed, metres] :
         {std::pair("20 ft", "6.096"), {"20-30 Feet", "6.096"}, {"20 m (66 ft)", "20"}})
        EXPECT_EQ(importedUDDF("<informationafterdive><visibility>" + std::string(typed) +
                               "</visibility></informationafterdive>"),
                  R"({"start":1714558830,"utc_offset":0,"visibility":)" + std::string(metres) + "}");
}

TEST(ExchangeFormats, readTextsInAnyEncoding) {
    const BaseAutoreleasePool pool;
    // Bytes that are valid UTF-8 are read as such, whatever the declaration says. Otherwise a
    // declared single-byte encoding applies, and a declaration that can't be true, or none, falls
    // back to Windows-1252, where 0x80 is the euro sign. References are resolved once: "&#38;amp;"
    // gives "&amp;" and not "&". Those to characters that XML doesn't allow vanish, while
    // unfinished ones stay as text. A CDATA mark inside a comment opens nothing, and in a real
    // section references stay as they are.
    constexpr struct {
        const char* declaration;
        const char* name;
        const char* expected;
    } cases[] = {
        {"<?xml version='1.0' encoding='ISO-8859-1'?>", "M\xFCller", "Müller"},
        {"<?xml version=\"1.0\" encoding=\"ISO-8859-5\"?>", "\xBC\xD8\xE0", "Мир"},
        {"", "M\xFCller \x80", "Müller €"},
        {"<?xml version='1.0' encoding='UTF-8'?>", "M\xFCller", "Müller"},
        {"<?xml version='1.0' encoding='UTF-16'?>", "M\xFCller", "Müller"},
        {"<?xml version='1.0' encoding='ISO-8859-1'?>", "Müller \uFFFD", "Müller \uFFFD"}, // is UTF-8
        {"", "M&#252;ller &#xfc;&#X; &#38;amp; &#60;&amp;lt;&#0;&#11;&#99999999999;",
         "Müller ü&#X; &amp; <&lt;"},
        {"<!-- <![CDATA[ -->", "<![CDATA[M&#252;ller]]>&#252;", "M&#252;llerü"},
        {"", "&#252", "&#252"},
    };
    for (const auto& [declaration, name, expected] : cases) {
        const std::string document = std::string(declaration) + "<a><b>" + name + "</b></a>";
        const PN<XML_MiniNode> root =
            parseXMLFromBuffer(BaseBuffer::bufferWithBytes(document.data(), document.size()));
        // Stops the test here, as without a root there is no text to compare.
        ASSERT_TRUE(root) << document;
        EXPECT_EQ(TextView(childElementText(root, "b"_S)), TextView(expected)) << document;
    }
}

TEST(ExchangeFormats, refuseWhatIsNoLog) {
    const BaseAutoreleasePool pool;
    const std::string uddf = exported(exportUDDF, {wholeDive});
    // Half a document must not pass for a shorter log, so it is refused as a whole and yields no
    // dives. The last case is the document that the first test reads without trouble, with a
    // DOCTYPE before it: that alone gets it refused. The Subsurface reader must also turn down
    // UDDF, since it isn't its format.
    for (const std::string& file :
         {std::string(), std::string("<html/>"), uddf.substr(0, uddf.size() / 2), "<!DOCTYPE uddf>" + uddf}) {
        EXPECT_EQ(imported(importUDDF, file), "(no log)") << file;
        EXPECT_EQ(imported(importSubsurfaceXML, file), "(no log)") << file;
    }
}

TEST(ExchangeFormats, writeALineForEachDiveIntoCSV) {
    const BaseAutoreleasePool pool;
    const std::string header =
        "number,date,time,utc_offset,site,place,country,latitude,longitude,max_depth_m,"
        "average_depth_m,duration_min,water_temperature_c,mode,gases,buddies,rating,notes\n";
    // Without dives the header is still written.
    EXPECT_EQ(exported(exportCSV, {}), header);
    // The start is 21:30 UTC, which is 23:30 at +02:00 and 17:00 at -04:30, on the same day. 2700
    // s are 45 min. Commas, quotes and line breaks, a lone \r among them, put a field in quotes,
    // and quotes inside are doubled. A depth that is no number leaves its field empty, but the
    // commas remain, so the columns stay in line.
    EXPECT_EQ(
        exported(exportCSV,
                 {R"({"start":1714599000,"utc_offset":7200,"number":12,"site":"The \"Wall\"","max_depth":30,)"
                  R"("duration":2700,"entry":{"latitude":-8.5,"longitude":115.25},"notes":"a,\nb",)"
                  R"("cylinders":[{"oxygen":0.21},{"oxygen":0.5}],"buddies":["Zoë","Tom"],"mode":"CCR"})",
                  R"({"start":1714599000,"utc_offset":-16200,"max_depth":"deep","site":"a\rb"})"}),
        header + "12,2024-05-01,23:30,+02:00,\"The \"\"Wall\"\"\",,,-8.50000,115.25000,30.0,,45,,CCR,"
                 "Air EAN50,Zoë; Tom,,\"a,\nb\"\n"
                 ",2024-05-01,17:00,-04:30,\"a\rb\",,,,,,,,,,,,,\n");
}

TEST(ExchangeFormats, nameGasesAndReadNumbers) {
    const BaseAutoreleasePool pool;
    constexpr struct {
        double oxygen, helium;
        const char* label;
    } gases[] = {
        {0.209, 0.004, "Air"}, {NAN, NAN, "Air"}, {1, 0, "O2"}, {0.32, 0, "EAN32"}, {0.21, 0.35, "Tx 21/35"}};
    // The shares are rounded to whole per cent before they are named: 0.209 and 0.004 become 21
    // and 0, which is air. Unknown shares count as air too.
    for (const auto& [oxygen, helium, label] : gases)
        EXPECT_EQ(TextView(gasMixLabel(oxygen, helium)), TextView(label));
    // A single number means minutes, so "45" is 2700 s; with two colons the first part is hours:
    // 3600 + 120 + 3 is 3723. Text without a number gives NaN and not 0, which would be a
    // duration.
    constexpr struct {
        const char* text;
        double seconds;
    } clocks[] = {{"45:30 min", 2730}, {"1:02:03", 3723}, {"45", 2700}, {"45:", 2700}, {"min", NAN}};
    for (const auto& [text, seconds] : clocks) {
        // NaN equals nothing, not even itself, so it needs a check of its own.
        const double read = parseClockDuration(BaseString::stringWithBytes(text));
        EXPECT_TRUE(std::isnan(seconds) ? std::isnan(read) : read == seconds) << text;
    }
    // A comma is a decimal sign when a digit follows at once and no point came before: "12,5" is
    // 12.5, but "12, 5" is 12 and "12.5,7" is 12.5. A digit has to come first, so ",5" is no
    // number. What overflows a double, and the word "inf", give NaN, so no infinite value gets
    // into a dive.
    constexpr struct {
        const char* text;
        double number;
    } quantities[] = {{" 12.5 m", 12.5}, {"12,5 m", 12.5}, {"-0,5", -0.5},
                      {"12, 5", 12},     {"12.5,7", 12.5}, {"20000000,0", 2e7},
                      {",5", NAN},       {"1,5e999", NAN}, {"inf", NAN}};
    for (const auto& [text, number] : quantities) {
        const double read = leadingNumber(BaseString::stringWithBytes(text));
        EXPECT_TRUE(std::isnan(number) ? std::isnan(read) : read == number) << text;
    }
    // Zeros are cut after the decimal point alone: 100 without decimals must not shrink to 1. What
    // rounds to zero loses its minus sign, so -0.0001 with two decimals is "0" and not "-0".
    constexpr struct {
        double number;
        int decimals;
        const char* text;
    } numbers[] = {{12.5, 2, "12.5"}, {100, 1, "100"}, {-0.0001, 2, "0"}, {100, 0, "100"}, {-0.1, 0, "0"}};
    for (const auto& [number, decimals, text] : numbers)
        EXPECT_EQ(TextView(formatTrimmedDecimal(number, decimals)), TextView(text));
}
