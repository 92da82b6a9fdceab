/*
 * Measures the dive log on a real database file in a temporary folder. A class fills the log with
 * made-up dives, one shared instance serves the reading benchmarks and the one that saves, and the
 * two that receive changes set up logs of their own. Several operations are paired with a bare
 * query or lookup that does the least work possible, so that the ratio of the two times means
 * something on a machine of any speed. Logs are opened before the timed loops, and an autorelease
 * pool in each turn keeps temporaries from piling up.
 */
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveLogSync.h"
#include "DiveLog/LogEntry.h"
#include "Platform/UniqueIdentifier.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>

// A log of 5,000 dives with 260 samples each, which the store has. At most
// - listNewest takes twice as long as summariesAlone
// - pendingWithoutChanges 1.5 times as long as photosAlone, and 20 MB
// - diveAtNoTime ten times as long as unknownDive

namespace {
class Log {
public:
    Log() {
        const BaseAutoreleasePool pool;
        std::filesystem::create_directories(folder_);
        Owned<DiveLogDatabase> log = open().nonNull();
        // Each saveEntry opens a transaction of its own inside this one, so the 5,000 dives reach
        // the disk with one commit.
        SQLTransaction change = log->transaction("Fill");
        for (int i = 0; i < 5000; ++i) {
            // Without a pool for each dive, the 1.3 million sample dictionaries would stay in
            // memory until the constructor ends.
            const BaseAutoreleasePool dive;
            // Origin::Store writes the row as not dirty, so the filled log has no dives of its own
            // to send.
            log->saveEntry(makeDive(i), DiveLogDatabase::Origin::Store);
        }
        change.commit();
        // Has to follow the dives: the query takes its names from them, and saving a new dive
        // deletes the upload rows of its photos.
        SQLWrapper::executeQuery(database(),
                                 "INSERT INTO photo_uploads SELECT 'photo' || number FROM dives"_S);
    }
    ~Log() { std::filesystem::remove_all(folder_); }

    NN<BaseString> path() const { return BaseString::stringWithText((folder_ / "log.sqlite").string()); }
    PN<DiveLogDatabase> open() const { return DiveLogDatabase::open(path()); }
    PN<SQLWrapper> database() const { return SQLWrapper::open(path(), 0); }

private:
    // Dives start 100,000 s apart and last 2,600 s, so no two overlap. The samples run from 0 to
    // 2,590 s, while the depth falls from 20.5 m to 2.37 m.
    static Owned<LogEntry> makeDive(int number) {
        const Owned<LogEntry> entry = makeObject<LogEntry>();
        const auto samples = makeObject<BaseArray>();
        for (int i = 0; i < 260; ++i)
            samples->addObject(BaseDictionary::dictionaryWithKeysAndValues({{"t", 10 * i},
                                                                            {"depth", 20.5 - 0.07 * i},
                                                                            {"temperature", 12.5},
                                                                            {"gas", 0},
                                                                            {"ndl", 1200},
                                                                            {"cns", 0.01 * i},
                                                                            {"tts", 100}}));
        // Has to be 'photo' and the dive's number, as the constructor's query builds the same name
        // from the number column.
        const NN<BaseString> file = BaseString::stringWithFormat("photo%d", number + 1);
        entry->dictionary()->setObjectsForKeys({
            {"start", 1e9 + 1e5 * number},
            {"duration", 2600},
            {"number", number + 1},
            {"max_depth", 20.5},
            {"site", "Blue Hole"},
            {"tags", BaseArray::arrayWithObjects({"deep", "wreck"})},
            {"samples", samples},
            {"photos", BaseArray::arrayWithObjects(
                           {BaseDictionary::dictionaryWithKeysAndValues({{"uuid", file}, {"file", file}})})},
        });
        return entry;
    }

    // The unique part keeps logs apart that exist at the same time, such as the two in
    // receiveChanges and the shared one.
    const std::filesystem::path folder_ =
        std::filesystem::temp_directory_path() / ("halcyra-" + Platform::uniqueIdentifier());
};

// Filled on the first call, which the benchmarks make before their timed loop, and removed from
// the disk when the program ends.
const Log& sharedLog() {
    static const Log log;
    return log;
}

// The second field of statm is the resident size in pages, counted here as 4,096 bytes each:
// 25,000 pages give 102.4 MB. Where the file does not exist, the answer is 0.
double residentMegabytes() {
    std::ifstream file("/proc/self/statm");
    double total = 0, resident = 0;
    file >> total >> resident;
    return resident * 4096 / 1e6;
}

// The log is opened once, outside the measurement. The pool of each turn is emptied inside it, so
// freeing what the operation made is part of its time.
void run(benchmark::State& state, FunctionRef<void(const NN<DiveLogDatabase>& log)> operation) {
    const BaseAutoreleasePool pool;
    const NN<DiveLogDatabase> log = sharedLog().open().nonNull();
    for (auto _ : state) {
        const BaseAutoreleasePool turn;
        operation(log);
    }
}

void listNewest(benchmark::State& state) {
    run(state, [](const NN<DiveLogDatabase>& log) {
        const auto answer =
            BaseDictionary::dictionaryWithKeysAndValues({{"dives", log->search(nullptr, 0, 100)},
                                                         {"count", log->count()},
                                                         {"next_number", log->nextNumber()}});
        // Turning the answer into text is timed here as in summariesAlone, so the two differ in
        // how they get at the dives and not in the output.
        benchmark::DoNotOptimize(BaseObject::toStringWithFormat(answer, TextFormat::hostJSON));
    });
}
BENCHMARK(listNewest)->Unit(benchmark::kMillisecond);

void summariesAlone(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<SQLWrapper> database = sharedLog().database();
    for (auto _ : state) {
        const BaseAutoreleasePool turn;
        const auto summaries = makeObject<BaseArray>();
        // With ids counted from 1 in the order of filling, the condition leaves 4901 to 5000, a
        // hundred dives.
        SQLWrapper::executeQuery(
            database, "SELECT summary FROM dives WHERE id>4900"_S,
            [&](const PN<BaseString>& text) { summaries->addObject(JSONParser::parseString(text)); });
        benchmark::DoNotOptimize(BaseObject::toStringWithFormat(summaries, TextFormat::hostJSON));
    }
}
BENCHMARK(summariesAlone)->Unit(benchmark::kMillisecond);

void pendingWithoutChanges(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<DiveLogDatabase> log = sharedLog().open();
    const DiveLogSync sync([&] { return log; }, [](const NN<BaseArray>&) {});
    // Read once the log is open, so that neither filling nor opening it counts.
    const double before = residentMegabytes();
    for (auto _ : state) {
        const BaseAutoreleasePool turn;
        benchmark::DoNotOptimize(sync.pendingChanges(100));
    }
    // The growth over the whole loop, not its peak: memory given back to the system before this
    // line does not show.
    state.counters["MB"] = residentMegabytes() - before;
}
BENCHMARK(pendingWithoutChanges)->Unit(benchmark::kMillisecond);

void photosAlone(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<SQLWrapper> database = sharedLog().database();
    for (auto _ : state) {
        const BaseAutoreleasePool turn;
        int64_t count = 0;
        // Each dive has one photo, so the callback runs 5,000 times a turn. It ignores the name,
        // but SQLite still has to take it out of the JSON.
        SQLWrapper::executeQuery(
            database,
            "SELECT json_extract(photo.value, '$.file') FROM dives, json_each(representation, "
            "'$.photos') AS photo WHERE photo_count>0 AND json_valid(representation)"_S,
            [&](const PN<BaseString>&) { ++count; });
        benchmark::DoNotOptimize(count);
    }
}
BENCHMARK(photosAlone)->Unit(benchmark::kMillisecond);

// Dive 4000 of the fill starts at 1.4e9 and ends 2,600 s later, and the next starts at 1.4001e9,
// so nothing was under way at 1.4e9 + 50,000. Only two dives start within the 48 hours that
// entryAtTime looks back.
void diveAtNoTime(benchmark::State& state) {
    run(state,
        [](const NN<DiveLogDatabase>& log) { benchmark::DoNotOptimize(log->entryAtTime(1.4e9 + 5e4)); });
}
BENCHMARK(diveAtNoTime);

void unknownDive(benchmark::State& state) {
    run(state,
        [](const NN<DiveLogDatabase>& log) { benchmark::DoNotOptimize(log->entryByUuid("unknown"_S)); });
}
BENCHMARK(unknownDive);

// The comparison with the stored dive takes a twentieth of it.
void saveDive(benchmark::State& state) {
    int count = 0;
    run(state, [&](const NN<DiveLogDatabase>& log) {
        const NN<LogEntry> stored = log->lastEntry().nonNull();
        const Owned<LogEntry> entry = LogEntry::entryWithDictionary(stored->dictionary()).nonNull();
        // Runs through 1, 2, 3, 4, 0, so the rating differs from the one saved a turn earlier and
        // each turn has a change to write.
        entry->dictionary()->setObjectForKey(++count % 5, "rating");
        // Compares with the stored dive, so it has to come before the save that replaces it.
        entry->markChanged(stored);
        log->saveEntry(entry);
    });
}
BENCHMARK(saveDive);

// On a quiet disk 500 dives take less than 0.2 s.
void receiveDives(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const auto dives = makeObject<BaseArray>();
    for (int i = 0; i < 500; ++i)
        dives->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"uuid", BaseString::stringWithFormat("received%d", i)}, {"start", 1e9 + 1e5 * i}}));
    const auto changes = BaseDictionary::dictionaryWithKeysAndValues({{"dives", dives}});
    for (auto _ : state) {
        // Each turn needs an empty log, as the same 500 dives would otherwise be known from the
        // second turn on. Making and removing its folder is not timed.
        state.PauseTiming();
        const BaseAutoreleasePool turn;
        const std::filesystem::path folder =
            std::filesystem::temp_directory_path() / ("halcyra-" + Platform::uniqueIdentifier());
        std::filesystem::create_directories(folder);
        Owned<DiveLogDatabase> log =
            DiveLogDatabase::open(BaseString::stringWithText((folder / "log.sqlite").string()));
        DiveLogSync sync([&] { return PN<DiveLogDatabase>(log); }, [](const NN<BaseArray>&) {});
        state.ResumeTiming();
        sync.applyRemoteChanges(changes);
        state.PauseTiming();
        // The log is still open here. Linux lets its files be removed all the same and frees them
        // when it closes.
        std::filesystem::remove_all(folder);
        state.ResumeTiming();
    }
}
// Real time, because waiting for the disk does not show in processor time.
BENCHMARK(receiveDives)->Unit(benchmark::kMillisecond)->UseRealTime();

// 500 dives that another device has changed.
void receiveChanges(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    // Logs of its own, since it deletes most of their dives and the other benchmarks need the
    // shared log whole.
    const Log here, there;
    const PN<DiveLogDatabase> log = here.open(), other = there.open();
    DiveLogSync sync([&] { return log; }, [](const NN<BaseArray>&) {});
    DiveLogSync otherSync([&] { return other; }, [](const NN<BaseArray>&) {});
    SQLWrapper::executeQuery(here.database(), "DELETE FROM dives"_S);
    SQLWrapper::executeQuery(there.database(), "DELETE FROM dives WHERE number>500"_S);
    otherSync.resetSync();
    // Hands the 500 dives over once before the loop, so that the loop times changes to dives this
    // log already has, not new ones.
    sync.applyRemoteChanges(otherSync.pendingChanges(500).nonNull());
    int count = 0;
    for (auto _ : state) {
        state.PauseTiming();
        const BaseAutoreleasePool turn;
        ++count;
        SQLTransaction change = other->transaction("Change");
        // The walk collects the ids before it reads the first dive, so saving dives from within it
        // does not disturb it.
        other->allEntries([&](const NN<LogEntry>& stored) {
            const Owned<LogEntry> entry = LogEntry::entryWithDictionary(stored->dictionary()).nonNull();
            // The count goes up once a turn, so all dives get the same rating, which is another
            // one than in the turn before.
            entry->dictionary()->setObjectForKey(count % 5, "rating");
            entry->markChanged(stored);
            other->saveEntry(entry);
        });
        change.commit();
        const PN<BaseDictionary> changes = otherSync.pendingChanges(500);
        state.ResumeTiming();
        sync.applyRemoteChanges(changes.nonNull());
    }
}
BENCHMARK(receiveChanges)->Unit(benchmark::kMillisecond)->UseRealTime();
} // namespace
