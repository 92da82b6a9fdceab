/*
 * Times imports and exports of one generated log and relates the memory they take to the size of
 * the data. The log is filled once in a temporary folder; imports read an exported file of it into
 * a target that is made anew for every iteration, and exports write it out again. They call the
 * same handlers as the API. A further benchmark does just the XML tree and the row inserts with
 * libxml2 and SQLite, as a yardstick for the Subsurface import. Peak memory comes from Linux's
 * /proc, so the "memory" counters depend on that.
 */
#include "Core/IO/BaseFile.h"
#include "Core/IO/BaseUnzip.h"
#include "DiveLog/Exchange/DiveLogExchange.h"
#include "DiveLog/LogEntry.h"
#include "Platform/HeapMemory.h"
#include "Platform/UniqueIdentifier.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <string>

#include <libxml/parser.h>
#include <sqlite3.h>

// A log of 1,000 dives with 250 samples each. At most
// - importSubsurface takes five times as long as treeAndRowsAlone
// - an import needs 12 times the size of its file in memory, and an export 3 times ("memory"); an archive
//   counts as it is unpacked

namespace {
class Folder {
public:
    Folder() { std::filesystem::create_directories(path_); }
    ~Folder() { std::filesystem::remove_all(path_); }
    std::string operator/(const char* name) const { return (path_ / name).string(); }

private:
    // Initialized before the constructor's body, which creates the folder by it. The unique name
    // keeps two runs at once from deleting each other's logs.
    const std::filesystem::path path_ =
        std::filesystem::temp_directory_path() / ("halcyra-" + Platform::uniqueIdentifier());
};
// Made at the first use and removed at exit. sourceLog() comes here while its own static is still
// being set up, so that static is finished later and destroyed earlier: the log is let go before
// its folder is deleted.
const Folder& folder() {
    static const Folder folder;
    return folder;
}

NN<DiveLogDatabase> openLog(const char* name) {
    return DiveLogDatabase::open(BaseString::stringWithText(folder() / name)).nonNull();
}

// Runs a handler without a server. The context's status is dropped, so a failure shows in what the
// answer lacks: importDives then sets no "created".
NN<BaseDictionary> call(void (*operation)(const NN<DiveLogDatabase>&, ApiHandlerContext&),
                        const NN<DiveLogDatabase>& log, const NN<BaseDictionary>& parameters) {
    ApiHandlerContext context{parameters, makeObject<BaseDictionary>()};
    operation(log, context);
    return context.answer;
}

// The starts lie 100,000 s apart, far beyond the 300 s within which an import compares the dives
// of one file, so none passes for a second recording of its neighbour.
const NN<DiveLogDatabase>& sourceLog() {
    static const NN<DiveLogDatabase> log = [] {
        const NN<DiveLogDatabase> filled = openLog("source.sqlite");
        SQLTransaction change = filled->transaction("Fill");
        for (int i = 0; i < 1000; ++i) {
            const BaseAutoreleasePool pool;
            const auto entry = makeObject<LogEntry>();
            const auto samples = makeObject<BaseArray>();
            // The depths swing between 10 and 30 m, and i shifts the wave so that the profiles
            // differ. The last sample is at 2,490 s, within the duration.
            for (int j = 0; j < 250; ++j)
                samples->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                    {{"t", 10 * j}, {"depth", 20 + 10 * std::sin(0.1 * j + i)}, {"temperature", 12.5}}));
            entry->dictionary()->setObjectsForKeys({{"start", 1e9 + 1e5 * i},
                                                    {"duration", 2500},
                                                    {"max_depth", 30},
                                                    {"site", "Blue Hole"},
                                                    {"samples", samples}});
            filled->saveEntry(entry);
        }
        change.commit();
        return filled;
    }();
    return log;
}

// The log in a file, which is deleted with the object.
class ExportedLog {
public:
    explicit ExportedLog(const char* format)
        : path_(BaseDictionary::stringForKey(
              call(exportDives, sourceLog(),
                   BaseDictionary::dictionaryWithKeysAndValues({{"format", format}})),
              "path")) {}
    // The folder around the file goes too, so the export must have put the file into one of its
    // own.
    ~ExportedLog() {
        BaseFile::deleteFile(path_->stringByDeletingLastPathComponent(), BaseFile::DeleteContents);
    }
    const NN<BaseString>& path() const { return path_.nonNull(); }
    double size() const {
        const PN<BaseBuffer> archived = makeObject<BaseUnzip>(path())->bufferForEntry("log.json"_S);
        return static_cast<double>(archived ? archived->length() : BaseFile::fileSizeAtPath(path_));
    }

private:
    const PN<BaseString> path_;
};

// The most memory that was in use since the last reset, in bytes.
double peakMemory() {
    // From "VmHWM: 2048 kB" the word after the label, times 1024, gives 2,097,152 bytes. Without
    // that label the result is 0.
    std::ifstream file("/proc/self/status");
    for (std::string word; file >> word;)
        if (word == "VmHWM:")
            return file >> word ? std::stod(word) * 1024 : 0;
    return 0;
}
// Freed memory goes back to the system first: if the heap kept it, the baseline would be too high
// and hide what the next step takes. Writing 5 then resets the kernel's peak to what is in use
// now.
double resetPeakMemory() {
    Platform::returnFreedMemory();
    std::ofstream("/proc/self/clear_refs") << 5;
    return peakMemory();
}

void importFile(benchmark::State& state, const char* format) {
    const BaseAutoreleasePool pool;
    const ExportedLog file(format);
    const auto parameters = BaseDictionary::dictionaryWithKeysAndValues({{"path", file.path()}});
    double memory = 0;
    for (auto _ : state) {
        state.PauseTiming();
        const BaseAutoreleasePool turn;
        // In a target that still held the dives of the last turn, the import would skip them.
        std::filesystem::remove(folder() / "target.sqlite");
        const NN<DiveLogDatabase> log = openLog("target.sqlite");
        const double before = resetPeakMemory();
        state.ResumeTiming();
        const NN<BaseDictionary> answer = call(importDives, log, parameters);
        memory = peakMemory() - before;
        // An import that skips dives has less to do and would look too fast.
        if (BaseDictionary::intForKey(answer, "created") != 1000)
            state.SkipWithError("not all dives came in");
    }
    // The ratio of the last turn: 12 means twelve times the size of the file.
    state.counters["memory"] = memory / file.size();
}
void importSubsurface(benchmark::State& state) {
    importFile(state, "subsurface");
}
void importUDDFFile(benchmark::State& state) {
    importFile(state, "uddf");
}
void importArchive(benchmark::State& state) {
    importFile(state, "divelog");
}
BENCHMARK(importArchive)->Unit(benchmark::kMillisecond);
BENCHMARK(importSubsurface)->Unit(benchmark::kMillisecond);
BENCHMARK(importUDDFFile)->Unit(benchmark::kMillisecond);

// What an import can't do without: the document's tree, and the same rows in one transaction.
void treeAndRowsAlone(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const ExportedLog file("subsurface");
    // The file is filled by now, as ExportedLog has gone through sourceLog().
    const std::string attach = "ATTACH '" + (folder() / "source.sqlite") + "' AS source";
    for (auto _ : state) {
        state.PauseTiming();
        const BaseAutoreleasePool turn;
        std::filesystem::remove(folder() / "target.sqlite");
        // Creates the table that the bare INSERT below needs.
        openLog("target.sqlite");
        sqlite3* database = nullptr;
        sqlite3_open((folder() / "target.sqlite").c_str(), &database);
        sqlite3_exec(database, attach.c_str(), nullptr, nullptr, nullptr);
        state.ResumeTiming();
        xmlFreeDoc(xmlReadFile(file.path()->bytes(), nullptr, XML_PARSE_HUGE));
        // One statement is one transaction, so the rows are committed together. The count catches
        // a source that wasn't filled.
        if (sqlite3_exec(database, "INSERT INTO dives SELECT * FROM source.dives", nullptr, nullptr,
                         nullptr) ||
            sqlite3_changes(database) != 1000)
            state.SkipWithError(sqlite3_errmsg(database));
        state.PauseTiming();
        sqlite3_close(database);
        state.ResumeTiming();
    }
}
BENCHMARK(treeAndRowsAlone)->Unit(benchmark::kMillisecond);

void exportFile(benchmark::State& state, const char* format) {
    const BaseAutoreleasePool pool;
    // Filled beforehand, or the first turn would pay for it in time and memory.
    sourceLog();
    double memory = 0;
    for (auto _ : state) {
        const BaseAutoreleasePool turn;
        const double before = resetPeakMemory();
        // The file is deleted at the end of the turn, which counts in the time as well.
        const ExportedLog file(format);
        memory = (peakMemory() - before) / file.size();
    }
    state.counters["memory"] = memory;
}
void exportSubsurfaceFile(benchmark::State& state) {
    exportFile(state, "subsurface");
}
void exportUDDFFile(benchmark::State& state) {
    exportFile(state, "uddf");
}
BENCHMARK(exportSubsurfaceFile)->Unit(benchmark::kMillisecond);
BENCHMARK(exportUDDFFile)->Unit(benchmark::kMillisecond);
} // namespace
