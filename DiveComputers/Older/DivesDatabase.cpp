/*
 * Keeps finished dives and their samples in an SQL database and reads the newest one back.
 * commitDive and lastDive both get the connection from database(), which opens it on demand and
 * hands createSchema and checkSchema to the wrapper. A dive becomes one row of dives and one row
 * of samples for each reading, tied by dive_id and written in a single transaction. Reading goes
 * through dictionaries keyed by column name, so a renamed column also changes what the decoding of
 * a dive finds.
 */
#include "DiveComputers/Older/DivesDatabase.h"

#include "Core/IO/BaseFile.h"
#include "Core/SQL/SQLTransaction.h"
#include "Core/Utility/BaseDate.h"
#include "Model/LogNames.h"

namespace {
constexpr int64_t currentVersion = 1; // a logbook of another one is begun anew

// The columns are the keys under which dives and their samples are stored. Gradient factors are fractions.
constexpr char creation[] =
    "CREATE TABLE metadata(creation_time REAL_s, version INTEGER);"
    "CREATE TABLE dives(id INTEGER PRIMARY KEY, start REAL_s, max_depth REAL_m, duration REAL_s, water TEXT, "
    "altitude REAL_m, pressure REAL, gf_low INTEGER, gf_hi INTEGER, CNS_start REAL, CNS_end REAL, "
    "tissues_at_end TEXT);"
    "CREATE TABLE samples(id INTEGER PRIMARY KEY, dive_id INTEGER, timestamp REAL_s, depth REAL_m, "
    "temperature REAL, gas TEXT, mode TEXT, setpoint REAL);"
    "CREATE INDEX dives_idx ON dives(start);"
    "CREATE INDEX samples_idx ON samples(dive_id);";

bool createSchema(const NN<SQLWrapper>& database) {
    // The tables and the version row are committed together, so a failure halfway leaves no tables
    // without a version.
    SQLTransaction change(database, "CreateLogbook");
    if (SQLWrapper::executeQuery(database, BaseString::stringWithLiteral(creation)) &&
        SQLWrapper::executeQuery(database, "INSERT INTO metadata VALUES(?,?)"_S, BaseDate::getTimestamp(),
                                 currentVersion))
        return change.commit();
    change.rollback();
    return false;
}

bool checkSchema(const NN<SQLWrapper>& database) {
    int64_t version = 0;
    // Without a row, version stays 0, which differs from currentVersion, so such a logbook doesn't
    // pass.
    return SQLWrapper::executeQuery(database, "SELECT version FROM metadata"_S, &version) &&
           version == currentVersion;
}
} // namespace

PN<SQLWrapper> DivesDatabase::database() {
    if (!database_) {
        BaseFile::createDirectoryAtPath(path_->stringByDeletingLastPathComponent(), true);
        // A failed attempt leaves null here, so the next call tries again.
        database_ = SQLWrapper::open(path_, 0, &createSchema, &checkSchema);
    }
    return database_;
}

bool DivesDatabase::commitDive(const LoggedDive& dive) {
    BaseAutoreleasePool pool;
    const PN<SQLWrapper> log = database();
    if (!log)
        return false;
    SQLTransaction transaction(log, "CommitDive");
    const auto [low, high] = dive.getGradientFactors();
    // Filled in by the INSERT below; the samples refer to their dive by it.
    int64_t id = 0;
    bool isKept = SQLWrapper::executeQuery(
        log,
        "INSERT INTO dives (start,max_depth,duration,water,altitude,pressure,gf_low,gf_hi,CNS_start,CNS_end,"
        "tissues_at_end) VALUES(?,?,?,?,?,?,?,?,?,?,?)"_S,
        dive.getStart(), dive.getMaxDepth(), dive.getDuration(), logNameOf(dive.getWaterType()),
        dive.getAltitude(), dive.getSurfacePressure(), low, high, dive.getCNSStart(), dive.getCNSEnd(),
        dive.tissuesText(), SQLLastInsertRowId{&id});
    // The first sample that fails ends the loop, and the rollback then removes the row of the dive
    // too.
    for (const auto& sample : LoggedDive::Samples::items(dive.getSamples())) {
        if (!isKept)
            break;
        BaseAutoreleasePool samplePool;
        const DiveSample::Reading& reading = sample->getReading();
        isKept = SQLWrapper::executeQuery(
            log,
            "INSERT INTO samples (dive_id,timestamp,depth,temperature,gas,mode,setpoint) VALUES(?,?,?,?,?,?,?)"_S,
            id, reading.time, reading.depth, reading.temperature, reading.gasName,
            static_cast<int>(reading.mode), reading.setPoint);
    }
    if (isKept)
        return transaction.commit();
    transaction.rollback();
    return false;
}

PN<LoggedDive> DivesDatabase::lastDive() {
    const PN<SQLWrapper> log = database();
    PN<BaseDictionary> row;
    // Ids grow with each insertion, so this is the dive committed last, whatever its start. An
    // empty table gives no row.
    if (!SQLWrapper::executeQuery(log, "SELECT * FROM dives ORDER BY id DESC LIMIT 1"_S, &row) || !row)
        return nullptr;
    PN<BaseArray> samples;
    SQLWrapper::executeQuery(log, "SELECT * FROM samples WHERE dive_id=? ORDER BY timestamp"_S,
                             BaseDictionary::int64ForKey(row, "id"), &samples);
    // The samples join the row of the dive, because decodeFromDictionary takes a single
    // dictionary.
    row->setObjectForKey(samples, "samples");
    const auto dive = makeObject<LoggedDive>();
    dive->decodeFromDictionary(row); // what can be read of a damaged one still counts
    return dive;
}
