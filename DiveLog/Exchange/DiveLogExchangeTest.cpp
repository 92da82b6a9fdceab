/*
 * Runs the import and export operations against logs in test folders and compares three things:
 * the answer or status, the rows of the log, and the files on disk. Most imported files come from
 * the exporters themselves, so one test exercises both directions; malformed archives are put
 * together by hand with BaseZip. The fixture turns an operation's result into a short text, such
 * as "3 0 0" for created, updated and skipped, or the name of a status. Tests of failures raise
 * the step given to FailingFiles until a run meets no failure.
 */
#include "DiveLog/Exchange/DiveLogExchange.h"

#include "Core/IO/BaseUnzip.h"
#include "Core/IO/BaseZip.h"
#include "DiveLog/DiveLogDatabaseTest.h"
#include "DiveLog/Exchange/ExchangeFormatsTest.h"
#include "Platform/FailingFiles.h"

#include <gmock/gmock.h>

namespace {
using testing::HasSubstr;

// An export's folder belongs to the caller, so the fixture remembers the path of each file that
// fileOf() sees and clears up when the test ends.
class DiveLogExchange : public DiveLogTest {
protected:
    // The parent goes too, since each export lies in a new folder of its own, outside the paths
    // that a test chooses.
    ~DiveLogExchange() override {
        for (const std::filesystem::path& file : exportedFiles_)
            std::filesystem::remove_all(file.parent_path());
    }

    using Operation = void (*)(const NN<DiveLogDatabase>& log, ApiHandlerContext& context);

    // The answer, or the name of the status.
    static std::string call(const NN<DiveLogDatabase>& log, Operation operation,
                            const std::string& parameters) {
        // The braces are added here, so callers pass only the members: an empty text becomes {}
        // and stands for a call without parameters.
        ApiHandlerContext context{parsed("{" + parameters + "}"), makeObject<BaseDictionary>()};
        operation(log, context);
        // An answer begins with a brace and the name of a status doesn't. The helpers below tell
        // the two apart by that first character.
        return context.status == HeadlessInterfaceStatus::None ? json(context.answer)
                                                               : std::string(nameOf(context.status)->text());
    }
    NN<DiveLogDatabase> openLogNamed(const std::string& name) const {
        return DiveLogDatabase::open(path(name)).nonNull();
    }
    // "created updated skipped"
    std::string importFile(const NN<DiveLogDatabase>& log, const std::string& name, int utcOffset = 0) const {
        // The offset is in seconds: 3600 reads the times of a file as those of a device one hour
        // from UTC.
        const std::string answer = call(log, importDives,
                                        "\"path\": \"" + std::string(path(name)->text()) +
                                            "\", \"device_utc_offset\": " + std::to_string(utcOffset));
        // The name of the status passes through unchanged, so a test can compare failures and
        // counts with the same call.
        if (answer[0] != '{')
            return answer;
        const NN<BaseDictionary> numbers = parsed(answer);
        std::string text;
        // The order of these keys is the order of the numbers in each expectation: "1 0 2" is one
        // created, none updated and two skipped.
        for (const KeyRef key : {KeyRef("created"), KeyRef("updated"), KeyRef("skipped")})
            text += (text.empty() ? "" : " ") + std::to_string(BaseDictionary::intForKey(numbers, key));
        return text;
    }
    // The path of the file; the name of the status when there is none.
    std::string fileOf(const std::string& answer) {
        if (answer[0] != '{')
            return answer;
        const PN<BaseString> path = BaseDictionary::stringForKey(parsed(answer), "path");
        // Recorded before it is returned, so the folder is removed even when a later expectation
        // fails.
        exportedFiles_.emplace_back(path.nonNull()->text());
        return exportedFiles_.back().string();
    }
    // The text in rest follows the format directly, so it has to begin with its own comma, as in ,
    // "uuids": ["a"].
    std::string exportFile(const NN<DiveLogDatabase>& log, const char* format, const std::string& rest = "") {
        return fileOf(call(log, exportDives, "\"format\": \"" + std::string(format) + "\"" + rest));
    }
    static std::string contents(const std::string& path) {
        // Binary, because an archive has to arrive byte for byte when a test writes it to another
        // place.
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator(file), {}};
    }

private:
    std::vector<std::filesystem::path> exportedFiles_;
};
} // namespace

TEST_F(DiveLogExchange, tellsWhichDivesAreTheSame) {
    // The rows come in pairs around a limit. With a profile, a gap of 30 s in dives of 60 s
    // overlaps and gives one dive, while 120 s gives two. Without one, 300 s still matches and 301
    // s doesn't; a depth 0.9 m off matches and one 1.2 m off doesn't. An hour's shift is forgiven
    // when the depths are equal, but not when they differ by 0.1 m.
    constexpr struct {
        int gap;      // s, between the starts of two dives
        int duration; // s, of both
        double depth; // m, of the second; the first was at 10 m
        bool isOneFile;
        bool hasProfile;
        int utcOffset; // with which the second file is imported
        int stored;
        const char* reason;
    } cases[] = {
        {120, 60, 10, true, true, 0, 2, "two freedives"},
        {30, 60, 10, true, true, 0, 1, "two computers"},
        {0, 0, 10, true, false, 0, 1, "two records without a duration"},
        {30, 60, 12, true, true, 0, 2, "two divers"},
        {300, 3000, 10.9, false, false, 0, 1, "a dive typed from memory"},
        {301, 3000, 10, false, false, 0, 2, "too far apart"},
        {300, 3000, 11.2, false, false, 0, 2, "too deep"},
        {120, 60, 10, false, true, 0, 2, "two freedives, one by one"},
        {0, 3000, 10, false, true, 3600, 1, "the same file in winter"},
        {0, 3000, 10.1, false, true, 3600, 2, "two dives, an hour apart"},
    };
    for (const auto& [gap, duration, depth, isOneFile, hasProfile, utcOffset, count, reason] : cases) {
        const BaseAutoreleasePool pool;
        // Duration and hasProfile are captured under their own names because not every compiler
        // lets a lambda capture structured bindings by default.
        const auto makeDive = [&, duration = duration, hasProfile = hasProfile](int start, double maxDepth) {
            // Starts count from 1,000,000,000 s, so a gap of 0 is still a valid date. The single
            // sample is enough to make a dive count as one with a profile.
            return R"({"start":)" + std::to_string(1000000000 + start) + R"(,"duration":)" +
                   std::to_string(duration) + R"(,"max_depth":)" + std::to_string(maxDepth) +
                   (hasProfile ? R"(,"samples":[{"t":0,"depth":1}]})" : "}");
        };
        const std::string first = makeDive(0, 10), second = makeDive(gap, depth);
        // Each case has a log of its own, in a folder named after its reason; dives of an earlier
        // case would otherwise match those of this one.
        const NN<DiveLogDatabase> log = openLogNamed(std::string(reason) + "/log.sqlite");
        // Within one file the two dives meet in a single import. Apart, the second has to be
        // recognised against what the log already stores, and only it gets the offset.
        if (isOneFile) {
            write("both.ssrf", exported(exportSubsurfaceXML, {first.c_str(), second.c_str()}));
            importFile(log, "both.ssrf");
        } else {
            write("first.ssrf", exported(exportSubsurfaceXML, {first.c_str()}));
            write("second.ssrf", exported(exportSubsurfaceXML, {second.c_str()}));
            importFile(log, "first.ssrf");
            importFile(log, "second.ssrf", utcOffset);
        }
        EXPECT_EQ(log->count(), count) << reason;
    }
}

TEST_F(DiveLogExchange, bringsALogIntoAnEmptyOne) {
    const NN<DiveLogDatabase> log = openLog();
    // It starts last, so lastEntry() below finds it whatever order the dives were imported in. Its
    // umlaut shows whether the text keeps its encoding on the way.
    log->saveEntry(diveAt("a", 1e9 + 5000, R"("duration": 600, "max_depth": 12, "number": 5, "notes": "ü")"));
    log->saveEntry(diveAt("b", 1e9, R"("duration": 600, "max_depth": 30)"));
    log->saveEntry(diveAt("d", 1e9, R"("duration": 600, "max_depth": 29)")); // the diver knew only the day
    for (const char* format : {"uddf", "subsurface", "divelog"}) {
        const std::string file = exportFile(log, format);
        // The copy has no extension, so the import has to tell the format from the contents.
        write("file", contents(file));
        // A new log for each format, so "3 0 0" can't be spoiled by dives of the format before.
        // The second import goes into the same log and must recognise all three, even the two that
        // start together at depths of 30 and 29 m.
        const NN<DiveLogDatabase> target = openLogNamed(std::string(format) + "/log.sqlite");
        EXPECT_EQ(importFile(target, "file"), "3 0 0") << format;
        EXPECT_EQ(importFile(target, "file"), "0 0 3") << format;
        const NN<LogEntry> last = target->lastEntry().nonNull();
        EXPECT_EQ(last->number(), 5) << format;
        EXPECT_EQ(last->maxDepth(), 12) << format;
        EXPECT_EQ(TextView(BaseDictionary::stringForKey(last->dictionary(), "notes")), TextView("ü"));
    }
    // Only the chosen ones, oldest first.
    const std::string chosen = contents(exportFile(log, "csv", R"(, "uuids": ["a", "c"])"));
    // The header is cut off at the first line break. The start is 1,000,005,000 s: 1,000,000,000 s
    // is 01:46:40 UTC on that day, and 5000 s later it is 03:10. The 600 s appear as 10 minutes.
    // No dive has the uuid "c", and it adds no line and causes no failure.
    EXPECT_EQ(chosen.substr(chosen.find('\n')), "\n5,2001-09-09,03:10,+00:00,,,,,,12.0,,10,,,,,,ü\n");
    // The name of the format is "subsurface"; "ssrf" is only the extension of its file and isn't
    // accepted in its place.
    EXPECT_EQ(exportFile(log, "ssrf"), "API_InvalidOrMissingParameters");
}

TEST_F(DiveLogExchange, numbersDivesInTheOrderOfTheirStarts) {
    const NN<DiveLogDatabase> log = openLog();
    log->saveEntry(diveAt("a", 1000, R"("number": 41)"));
    // The file is out of order on purpose. The dive that starts at 0 is skipped, and the one with
    // number 7 keeps it. The other two go on from 41, the greatest number, by their starts: 200000
    // becomes 42 and 300000 becomes 43, though the file has them the other way round.
    write("file", exported(exportUDDF,
                           {R"({"start": 300000, "max_depth": 2})", R"({"start": 0, "max_depth": 5})",
                            R"({"start": 200000, "max_depth": 1})", R"({"start": 100000, "number": 7})"}));
    EXPECT_EQ(importFile(log, "file"), "3 0 1");
    EXPECT_EQ(stored("SELECT number FROM dives ORDER BY start"), "41 7 42 43 ");
}

TEST_F(DiveLogExchange, anOddValueCostsNoDive) {
    const NN<DiveLogDatabase> log = openLog();
    // The first dive has an average depth greater than its maximum, the second a maximum of 500 m.
    // Both are still created, and the depth of 500 m is stored as 0.0.
    write("file", exported(exportSubsurfaceXML,
                           {R"({"start": 1000000, "duration": 60, "max_depth": 10, "average_depth": 10.02})",
                            R"({"start": 2000000, "duration": 60, "max_depth": 500, "number": 4})"}));
    EXPECT_EQ(importFile(log, "file"), "2 0 0");
    // The second import has to match the dives by what was stored, although 500 in the file no
    // longer equals the 0.0 in the log.
    EXPECT_EQ(importFile(log, "file"), "0 0 2");
    EXPECT_EQ(stored("SELECT max_depth FROM dives ORDER BY start"), "10.0 0.0 ");
}

TEST_F(DiveLogExchange, knowsADiveWhoseDepthOnlyItsSamplesTell) {
    const NN<DiveLogDatabase> log = openLog();
    // No max_depth is given, so the 12.5 in the column comes from the deeper of the two samples.
    // An import that compared only the given depth would take the exported dive for another one.
    log->saveEntry(diveAt("a", 1e9, R"("samples": [{"t": 0, "depth": 9}, {"t": 60, "depth": 12.5}])"));
    EXPECT_EQ(stored("SELECT max_depth FROM dives"), "12.5 ");
    for (const char* format : {"uddf", "subsurface"}) {
        write("file", contents(exportFile(log, format)));
        EXPECT_EQ(importFile(log, "file"), "0 0 1") << format;
    }
}

// "skipped" would stand for dives that are there already.
TEST_F(DiveLogExchange, saysThatTheLogCannotBeWritten) {
    const LogCapture messages;
    const NN<DiveLogDatabase> log = openLog();
    write("file", exported(exportUDDF, {R"({"start": 1000000})", R"({"start": 2000000})"}));
    // The trigger refuses just the second dive, whose start is beyond 1500000, so the import fails
    // after the first is already stored.
    OtherProgram(path("log.sqlite"))
        .run("CREATE TRIGGER full BEFORE INSERT ON dives WHEN NEW.start>1500000 "
             "BEGIN SELECT raise(FAIL, 'full'); END");
    EXPECT_EQ(importFile(log, "file"), "ExceptionWhenComputingValue");
    OtherProgram(path("log.sqlite")).run("DROP TRIGGER full");
    // The dive stored before the failure stays and counts as skipped, and only the one that was
    // refused is created. This is what makes it possible to import the same file again.
    EXPECT_EQ(importFile(log, "file"), "1 0 1");
}

TEST_F(DiveLogExchange, refusesWhatIsNoLog) {
    const LogCapture messages;
    const NN<DiveLogDatabase> log = openLog();
    write("empty", "");
    write("short", "PK");
    write("log.csv", exported(exportCSV, {}));
    write("cut.uddf", "<uddf><profiledata>");
    // The comment pushes the root element more than 1024 characters into the file, where it is no
    // longer recognised.
    write("late.uddf", "<!--" + std::string(1024, ' ') + "--><uddf/>");
    write("cut.zip", "PK\3\4 and no more");
    // The name of the format is compared exactly, so "DiveLog" with capitals isn't the "divelog"
    // that ManifestReader asks for.
    makeObject<BaseZip>(path("other.zip"))->addEntry("log.json"_S, "{\"dives\":[],\"format\":\"DiveLog\"}");
    makeObject<BaseZip>(path("text.zip"))->addEntry("log.txt"_S, "text");
    for (const char* name : {"missing", "", "empty", "short", "log.csv", "cut.uddf", "late.uddf", "cut.zip",
                             "other.zip", "text.zip"})
        EXPECT_EQ(importFile(log, name), "API_InvalidOrMissingParameters") << name;
    EXPECT_EQ(call(log, importDives, ""), "API_InvalidOrMissingParameters");
    // The closing brace is left out, so the text is cut short as it stands. The variants add a
    // brace too many, a comma before the end and an array around it all. The dive in it is
    // readable each time, yet the archive is refused as a whole.
    const std::string manifest = R"({"dives":[{"uuid":"a","start":1000}],"format":"divelog")";
    for (const std::string& text : {manifest, manifest + "}}", manifest + ",}", "[" + manifest + "}]"}) {
        makeObject<BaseZip>(path("damaged.zip"))->addEntry("log.json"_S, text);
        EXPECT_EQ(importFile(log, "damaged.zip"), "API_InvalidOrMissingParameters") << text;
    }
    write("none.uddf", "<uddf/>");
    // A file of a known format without dives is a valid, empty log, unlike the files above.
    EXPECT_EQ(importFile(log, "none.uddf"), "0 0 0");
}

TEST_F(DiveLogExchange, keepsTheNewerVersionOfAnArchivedDive) {
    const NN<DiveLogDatabase> log = openLog();
    // The keys stand in another order than the export writes them, and the version is 2: the
    // reader depends on neither.
    const auto archive = [&](const char* dives) {
        makeObject<BaseZip>(path("file"))
            ->addEntry("log.json"_S,
                       "{\"version\":2,\"format\":\"divelog\",\"dives\":[" + std::string(dives) + "]}");
        return importFile(log, "file");
    };
    // The number 5 is no dive and "b" has no start, so both count as skipped, and they don't keep
    // "a" from being created.
    EXPECT_EQ(archive(R"({"uuid":"a","start":1000,"modified":10,"own":{"key":[1]}},5,{"uuid":"b"})"),
              "1 0 2");
    // An equal "modified" isn't newer, so the start stays 1000 although the archive has 2000.
    EXPECT_EQ(archive(R"({"uuid":"a","start":2000,"modified":10})"), "0 0 1");
    EXPECT_EQ(json(log->entryByUuid("a"_S)->dictionary()),
              R"({"modified":10,"number":1,"own":{"key":[1]},"start":1000,"uuid":"a"})");
    // It tells that "own" is as old as it is here.
    EXPECT_EQ(archive(R"({"uuid":"a","start":2000,"modified":11,"notes":"n",)"
                      R"("halcyra_times":{"modified":11,"most":9,"others":{"start":11,"notes":11}}})"),
              "0 1 0");
    // The new start and notes are taken and "own" is kept. The result is neither the log's version
    // from 10 nor the archive's from 11, and it is marked 12.
    EXPECT_EQ(json(log->entryByUuid("a"_S)->dictionary()),
              R"({"modified":12,"notes":"n","number":1,"own":{"key":[1]},"start":2000,"uuid":"a"})");
    // Without times for its keys, the newer version replaces the dive as a whole: "own" and
    // "notes" are gone, and "modified" stays 13.
    EXPECT_EQ(archive(R"({"uuid":"a","number":1,"start":2000,"modified":13})"), "0 1 0");
    EXPECT_EQ(json(log->entryByUuid("a"_S)->dictionary()),
              R"({"modified":13,"number":1,"start":2000,"uuid":"a"})");
}

TEST_F(DiveLogExchange, takesPhotosAlong) {
    const NN<DiveLogDatabase> log = openLogNamed("old/log.sqlite");
    // Of the four photos, "a.jpg" has a file and a thumbnail, "b.jpg" only a file and "d.jpg"
    // neither. The name "../c" would lead out of the photo folder.
    log->saveEntry(
        diveAt("a", 1000, R"("photos": [{"uuid": "1", "file": "a.jpg"}, {"uuid": "2", "file": "b.jpg"},
                                                   {"uuid": "3", "file": "../c"}, {"uuid": "4", "file": "d.jpg"}])"));
    log->photosDirectory();
    // Each file contains its own name, which shows later what was copied where. No dive refers to
    // "other.jpg", so it must not be in the archive.
    for (const char* file : {"a.jpg", "b.jpg", "thumbnails/a.jpg.jpg", "other.jpg"})
        write("old/photos/" + std::string(file), file);
    // This is where "../c" leads from the photo folder. Neither the archive nor the new log may
    // receive it.
    write("old/c", "secret");
    const std::string file = exportFile(log, "divelog");
    write("file", contents(file));
    std::string entries;
    for (const NN<BaseUnzip::File>& entry : makeObject<BaseUnzip>(path("file"))->entries())
        entries.append(entry->name()->text()).append(" ");
    // The log comes first, then the files in the sorted order of the map in PhotoFiles.
    EXPECT_EQ(entries, "log.json photos/a.jpg photos/b.jpg thumbnails/a.jpg.jpg ");

    const NN<DiveLogDatabase> target = openLogNamed("new/log.sqlite");
    target->photosDirectory();
    write("new/photos/a.jpg", ""); // as a power cut leaves it
    write("new/photos/b.jpg", "already there");
    EXPECT_EQ(importFile(target, "file"), "1 0 0");
    // The empty "a.jpg" counts as missing and is filled, while "b.jpg" has contents and stays as
    // it was.
    EXPECT_EQ(read("new/photos/a.jpg") + " " + read("new/photos/thumbnails/a.jpg.jpg") + " " +
                  read("new/photos/b.jpg") + " " + read("new/c"),
              "a.jpg thumbnails/a.jpg.jpg already there (none)");

    // A dive that the log doesn't take leaves no photo behind, and a damaged one comes without its file.
    const auto archive = makeObject<BaseZip>(path("file"));
    archive->addEntry("photos/x.jpg"_S, "x");
    // The start of -1 makes the log refuse the dive, but its photo is collected with the manifest,
    // before anything is stored.
    archive->addEntry("log.json"_S, R"({"format":"divelog","dives":[
        {"uuid":"x","start":-1,"photos":[{"uuid":"5","file":"x.jpg"}]}]})");
    archive->close();
    const LogCapture messages;
    EXPECT_EQ(importFile(target, "file"), "0 0 1");
    // The photo was unpacked before the dive was refused, so the import has to remove it again.
    EXPECT_EQ(read("new/photos/x.jpg"), "(none)");
}

// "1 0 0" without its photo would be a loss that nobody notices.
TEST_F(DiveLogExchange, tellsOfPhotosThatADiskHasNoRoomFor) {
    const LogCapture messages;
    const auto archive = makeObject<BaseZip>(path("file"));
    archive->addEntry("photos/x.jpg"_S, "x");
    archive->addEntry("log.json"_S, R"({"format":"divelog","dives":[
        {"uuid":"x","start":1,"photos":[{"uuid":"5","file":"x.jpg"}]}]})");
    archive->close();
    // Starts as if something had failed, so the loop runs at least once; it ends with the first
    // import in which no step failed.
    for (int step = 0, hasFailed = true; hasFailed; ++step) {
        // A new log for each step, since an earlier one may already have stored the dive or the
        // photo.
        const NN<DiveLogDatabase> log = openLogNamed(std::to_string(step) + "/log.sqlite");
        // Called before FailingFiles exists, so none of the failures can hit it.
        log->thumbnailsDirectory();
        const FailingFiles files(step);
        const std::string answer = importFile(log, "file");
        hasFailed = files.hasFailed();
        const bool hasPhoto = read(std::to_string(step) + "/photos/x.jpg") == "x";
        // After "1 0 0" the photo must be there, even if something failed on the way. Any other
        // answer must be the status for a failed write, and only when a failure did occur.
        EXPECT_TRUE(answer == "1 0 0" ? hasPhoto : hasFailed && answer == "ExceptionWhenComputingValue")
            << answer << " " << files.steps();
    }
}

TEST_F(DiveLogExchange, refusesAnArchiveThatFillsMemoryOrDisk) {
    const LogCapture messages;
    const NN<DiveLogDatabase> log = openLog();
    std::string dives;
    // Each of these is a dictionary, so it counts towards the limit of 250,000 although it has no
    // start. All together take about 750 kB, so the number refuses them, not the size.
    for (int i = 0; i < 250'001; ++i)
        dives += "{},";
    const auto import = [&](const std::string& list, const std::string& photo) {
        const auto archive = makeObject<BaseZip>(path("file"));
        archive->addEntry("photos/x.jpg"_S, photo);
        // The 5 closes the list after the last comma. It is no dive, which is why an accepted
        // archive answers "0 0 1".
        archive->addEntry("log.json"_S, R"({"format":"divelog","dives":[)" + list + "5]}");
        archive->close();
        return importFile(log, "file");
    };
    // Up to 64 MiB may be unpacked whatever the size of the archive, so 60 MiB of spaces pass.
    EXPECT_EQ(import("", std::string(60 << 20, ' ')), "0 0 1");
    // The spaces shrink to about a thousandth, some 80 KiB. A hundred times that adds only about 8
    // MiB to the 64, less than the 80 MiB claimed.
    EXPECT_EQ(import("", std::string(80 << 20, ' ')), "API_InvalidOrMissingParameters");
    EXPECT_EQ(import(dives, ""), "API_InvalidOrMissingParameters");
}

TEST_F(DiveLogExchange, exportsADamagedLogByItsReadableDives) {
    const LogCapture messages;
    const NN<DiveLogDatabase> log = openLog();
    for (const char* uuid : {"a", "b", "c"})
        log->saveEntry(diveAt(uuid, 1000, R"("computer": {})"));
    // A single brace is no complete dictionary, so "b" remains in the log but can't be read.
    stored("UPDATE dives SET representation='{' WHERE uuid='b'");
    // An export that would have to leave out "b" fails instead of answering a file with fewer
    // dives. Choosing "a" and "c" avoids the damaged one and succeeds.
    EXPECT_EQ(exportFile(log, "csv"), "ExceptionWhenComputingValue");
    EXPECT_EQ(exportFile(log, "csv", R"(, "uuids": ["b"])"), "ExceptionWhenComputingValue");
    EXPECT_EQ(fileOf(call(log, exportComputerData, "")), "ExceptionWhenComputingValue");
    EXPECT_THAT(exportFile(log, "csv", R"(, "uuids": ["a", "c"])"), HasSubstr("Dive log.csv"));
}

TEST_F(DiveLogExchange, answersNothingButWholeFiles) {
    const LogCapture messages;
    const NN<DiveLogDatabase> log = openLog();
    log->saveEntry(diveAt("a", 1000));
    // An archive is whole when its log.json can be unpacked, and the UDDF file when it ends with
    // its closing tag. The name of a status meets neither condition.
    const auto isWhole = [&](const std::string& file) {
        const PN<BaseBuffer> dives =
            makeObject<BaseUnzip>(BaseString::stringWithText(file))->bufferForEntry("log.json"_S);
        return dives || contents(file).ends_with("</uddf>\n");
    };
    for (const char* format : {"uddf", "divelog"})
        for (int step = 0, hasFailed = true; hasFailed; ++step) {
            const FailingFiles files(step);
            const std::string file = exportFile(log, format);
            hasFailed = files.hasFailed();
            // A failed step may go without consequence, but then the file has to be whole;
            // otherwise only the status is allowed.
            EXPECT_TRUE(isWhole(file) || (hasFailed && file == "ExceptionWhenComputingValue"))
                << format << " " << files.steps();
        }
}

TEST_F(DiveLogExchange, replaysADiveWithTheFactorsThatItHas) {
    const NN<DiveLogDatabase> log = openLog();
    // The last sample is left open, so each case can add keys to it before closing the list.
    const std::string samples =
        R"("duration": 1200, "max_depth": 40, "cylinders": [{"oxygen": 0.21}], "samples":
        [{"t": 0, "depth": 0}, {"t": 120, "depth": 40}, {"t": 1200, "depth": 40)";
    // "dive" has two usable factors. "fitted" has a low one of 0.05, under the limit of 0.1, but
    // its last sample tells of a stop at 6 m that factors can be fitted to. The last two lack a
    // usable high factor and have no such sample, so they get the usual factors.
    constexpr struct {
        const char* uuid;
        const char* keys;
        const char* source;
    } cases[] = {
        {"dive", R"(}], "gf_low": 0.3, "gf_high": 0.8)", R"("gf_source":"dive")"},
        {"fitted", R"(, "ndl": 0, "deco_depth": 6, "deco_time": 60}], "gf_low": 0.05, "gf_high": 0.8)",
         R"("gf_source":"fitted")"},
        {"default", R"(}], "gf_low": 0.3)", R"("gf_source":"default")"},
        {"zero", R"(}], "gf_low": 0.3, "gf_high": 0)", R"("gf_source":"default")"}, // took 300 h to surface
    };
    for (const auto& [uuid, keys, source] : cases) {
        log->saveEntry(diveAt(uuid, 1000, samples + keys));
        EXPECT_THAT(call(log, getComputerData, R"("uuid": ")" + std::string(uuid) + "\""), HasSubstr(source));
    }
    // Without samples there is nothing to replay, so the answer below has no "replay". The shared
    // fingerprint leads to the download.
    log->saveEntry(diveAt("typed", 5000, R"("computer": {"fingerprint": "f"})"));
    log->keepComputerDownload(parsed(R"({"fingerprint": "f"})"), parsed("{}"));
    EXPECT_EQ(call(log, getComputerData, R"("uuid": "typed")"),
              R"({"dive":{"computer":{"fingerprint":"f"},"number":5,"start":5000,"uuid":"typed"},)"
              R"("downloaded":{"computer":{},"dive":{"fingerprint":"f"}}})");
    EXPECT_EQ(call(log, getComputerData, R"("uuid": "unknown")"), "API_InvalidOrMissingParameters");

    const std::string file = fileOf(call(log, exportComputerData, ""));
    // Only "typed" has a "computer", so the file counts one dive although the log holds five.
    EXPECT_THAT(file, testing::EndsWith("/dive_computer_data_1.json"));
    EXPECT_THAT(contents(file), HasSubstr(R"("downloaded":{"computer":{},"dive":{"fingerprint":"f"}})"));
}
