// The tables of the log, and the upgrade of those that older versions have written.

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "DiveLog/DiveLogDatabase.h"
#include "DiveLog/LogEntry.h"

#include <set>
#include <string>

namespace {
constexpr int64_t currentVersion = 5;

// "representation" is the dive; the other columns follow from it. They lie before it, since SQLite has to
// read through all that comes before a value.
constexpr char creation[] =
    "CREATE TABLE metadata(creation_time REAL, version INTEGER);"
    "CREATE TABLE dives(id INTEGER PRIMARY KEY, uuid TEXT NOT NULL UNIQUE, number INTEGER, start REAL, "
    "utc_offset REAL, duration REAL, max_depth REAL, water_temperature REAL, fingerprint TEXT, "
    "computer_serial TEXT, site TEXT, place TEXT, latitude REAL, longitude REAL, "
    "dirty INTEGER NOT NULL DEFAULT 1, bottom_temperature REAL, deco_duration REAL, mode TEXT, tags TEXT, "
    "photo_count INTEGER, has_computer INTEGER, search_text TEXT, summary TEXT, representation TEXT)";

// What came after version 1, and all indexes, by their names in the schema.
struct Addition {
    int64_t version;
    const char* name;
    const char* statement;
};
constexpr Addition additions[] = {
    {2, "dives_start_idx", "CREATE INDEX dives_start_idx ON dives(start)"},
    {2, "dives.fingerprint", "ALTER TABLE dives ADD COLUMN fingerprint TEXT"},
    {2, "dives.computer_serial", "ALTER TABLE dives ADD COLUMN computer_serial TEXT"},
    {2, "dives_fingerprint_idx", "CREATE INDEX dives_fingerprint_idx ON dives(fingerprint)"},
    {3, "dives.dirty", "ALTER TABLE dives ADD COLUMN dirty INTEGER NOT NULL DEFAULT 1"},
    {3, "tombstones", "CREATE TABLE tombstones(uuid TEXT PRIMARY KEY, deleted REAL, pushed REAL)"},
    {3, "photo_uploads", "CREATE TABLE photo_uploads(file TEXT PRIMARY KEY)"},
    {3, "sync_meta", "CREATE TABLE sync_meta(key TEXT PRIMARY KEY, value TEXT)"},
    {5, "dives.bottom_temperature", "ALTER TABLE dives ADD COLUMN bottom_temperature REAL"},
    {5, "dives.deco_duration", "ALTER TABLE dives ADD COLUMN deco_duration REAL"},
    {5, "dives.mode", "ALTER TABLE dives ADD COLUMN mode TEXT"},
    {5, "dives.tags", "ALTER TABLE dives ADD COLUMN tags TEXT"},
    {5, "dives.photo_count", "ALTER TABLE dives ADD COLUMN photo_count INTEGER"},
    {5, "dives.has_computer", "ALTER TABLE dives ADD COLUMN has_computer INTEGER"},
    {5, "retired_photos", "CREATE TABLE retired_photos(file TEXT PRIMARY KEY, retired REAL)"},
    {5, "dives_number_idx", "CREATE INDEX dives_number_idx ON dives(number)"},
    {5, "dives_dirty_idx", "CREATE INDEX dives_dirty_idx ON dives(start) WHERE dirty<>0"},
};

using Names = std::set<std::string, std::less<>>;

// Tables, indexes and the columns of the dives; nothing when they can't be read.
std::optional<Names> schemaNames(const NN<SQLWrapper>& database) {
    Names names;
    const bool isRead = SQLWrapper::executeQuery(
        database,
        "SELECT name FROM sqlite_master UNION ALL SELECT 'dives.' || name FROM pragma_table_info('dives')"_S,
        [&](const NN<BaseString>& name) { names.emplace(name->text()); });
    return isRead ? std::optional(names) : std::nullopt;
}

// While an index can't be read, lists lack dives and none can be saved. SQLite can't drop it either; but once
// the schema has forgotten it, the upgrade makes it anew. Answers whether the schema has changed.
bool forgetDamagedIndexes(const NN<SQLWrapper>& database, const Names& names) {
    bool hasChanged = false;
    for (const Addition& addition : additions) {
        const std::string_view statement = addition.statement;
        if (!statement.starts_with("CREATE INDEX") || !names.contains(addition.name))
            continue;
        const size_t condition = std::min(statement.find(" WHERE "), statement.size());
        int64_t sum = 0;
        if (SQLWrapper::lookUp(database,
                               BaseString::stringWithFormat("SELECT sum(id) FROM dives INDEXED BY %s%s",
                                                            addition.name, addition.statement + condition),
                               &sum) != SQLWrapper::Answer::Failed)
            continue;
        DebugManager::log(LogLevel::Warning, "The index %s of the dive log is damaged", addition.name);
        SQLWrapper::executeQuery(database, "PRAGMA writable_schema=ON"_S);
        hasChanged |=
            SQLWrapper::executeQuery(database, "DELETE FROM sqlite_master WHERE type='index' AND name=?"_S,
                                     BaseString::stringWithBytes(addition.name));
        SQLWrapper::executeQuery(database, "PRAGMA writable_schema=RESET"_S);
    }
    return hasChanged;
}

bool isComplete(const Names& names, int64_t version) {
    return std::all_of(std::begin(additions), std::end(additions), [&](const Addition& addition) {
        return addition.version != version || names.contains(addition.name);
    });
}

bool addMissing(const NN<SQLWrapper>& database, const Names& names, int64_t version) {
    return std::all_of(std::begin(additions), std::end(additions), [&](const Addition& addition) {
        return addition.version != version || names.contains(addition.name) ||
               SQLWrapper::executeQuery(database, BaseString::stringWithBytes(addition.statement));
    });
}

// The columns of version 5 for dives that were stored without them.
bool fillColumns(const NN<SQLWrapper>& database) {
    return SQLWrapper::executeQuery(
        database, "UPDATE dives SET mode=coalesce(json_extract(representation, '$.mode'), 'OPEN_CIRCUIT'), "
                  "tags=coalesce((SELECT '|' || group_concat(value, '|') || '|' "
                  "FROM json_each(representation, '$.tags') WHERE type='text'), ''), "
                  "photo_count=coalesce(json_array_length(representation, '$.photos'), 0), "
                  "has_computer=(json_type(representation, '$.computer')='object')"_S);
}
} // namespace

bool DiveLogDatabase::createSchema(const NN<SQLWrapper>& database) {
    SQLTransaction change(database, "CreateLog");
    bool succeeds = SQLWrapper::executeQuery(database, BaseString::stringWithBytes(creation));
    const std::optional<Names> names = schemaNames(database);
    for (int64_t version = 2; version <= currentVersion; ++version)
        succeeds = succeeds && names && addMissing(database, *names, version);
    succeeds = succeeds && SQLWrapper::executeQuery(database, "INSERT INTO metadata VALUES(?,?)"_S,
                                                    BaseDate::getTimestamp(), currentVersion);
    if (!succeeds)
        change.rollback();
    return succeeds && change.commit();
}

// What exists decides, not only the version: earlier upgrades went on after a failed statement, and left logs
// of version 5 without some of the columns.
bool DiveLogDatabase::migrate(const NN<SQLWrapper>& database) {
    int64_t version = 0;
    if (!SQLWrapper::executeQuery(database, "SELECT version FROM metadata LIMIT 1"_S, &version) ||
        version == 0)
        return false;
    if (version > currentVersion) {
        DebugManager::log(LogLevel::Warning,
                          "The dive log was written by a newer version (%u), used as it is", version);
        return true;
    }
    std::optional<Names> names = schemaNames(database);
    if (names && forgetDamagedIndexes(database, *names))
        names = schemaNames(database);
    for (const int64_t target : {2, 3, 5}) {
        if (names && version >= target && isComplete(*names, target))
            continue;
        if (names && upgrade(database, version, target))
            continue;
        // What is there can still be read, and the next opening goes on from here.
        DebugManager::log(LogLevel::Error, "The dive log cannot be migrated to version %u", target);
        break;
    }
    // An identifier that is no UTF-8 has another form once its dive is read, and is looked for in that.
    forEachRow(database, "SELECT id FROM dives WHERE uuid GLOB '*[^ -~]*'"_S,
               [&](int64_t id, const PN<BaseString>& text) {
                   if (const PN<LogEntry> entry = LogEntry::entryWithText(text))
                       SQLWrapper::executeQuery(database, "UPDATE OR IGNORE dives SET uuid=? WHERE id=?"_S,
                                                entry->uuid(), id);
                   return true;
               });
    return true;
}

bool DiveLogDatabase::upgrade(const NN<SQLWrapper>& database, int64_t version, int64_t target) {
    SQLTransaction change(database, "UpgradeLog");
    // First, because it keeps others from upgrading the log at the same time.
    bool succeeds =
        SQLWrapper::executeQuery(database, "UPDATE metadata SET version=max(version, ?)"_S, target);
    const std::optional<Names> names = schemaNames(database);
    succeeds = succeeds && names && addMissing(database, *names, target);
    if (succeeds && target == 5) {
        const bool hasValues = version >= 4 && names->contains("dives.bottom_temperature") &&
                               names->contains("dives.deco_duration");
        const bool hasColumns = version >= 5 && names->contains("dives.mode") &&
                                names->contains("dives.tags") && names->contains("dives.photo_count") &&
                                names->contains("dives.has_computer");
        succeeds = (hasValues && (hasColumns || fillColumns(database))) || recomputeSummaries(database);
    }
    if (!succeeds)
        change.rollback();
    return succeeds && change.commit();
}

// Dives that can't be read are left out; "dirty" stays, since nothing has changed for other devices.
bool DiveLogDatabase::recomputeSummaries(const NN<SQLWrapper>& database) {
    bool succeeds = true;
    const auto recompute = [&](int64_t id, const PN<BaseString>& text) {
        const PN<LogEntry> entry = succeeds ? LogEntry::entryWithText(text) : nullptr;
        if (!entry)
            return succeeds;
        const Columns columns(entry.nonNull());
        succeeds = SQLWrapper::executeQuery(
            database,
            "UPDATE dives SET summary=?, bottom_temperature=?, deco_duration=?, mode=?, tags=?, "
            "photo_count=?, has_computer=? WHERE id=?"_S,
            columns.summaryText, columns.bottomTemperature, columns.decoDuration, columns.mode, columns.tags,
            columns.photoCount, columns.hasComputer, id);
        return succeeds;
    };
    return forEachRow(database, "SELECT id FROM dives"_S, recompute) && succeeds;
}
