/*
 * Stores dives in an SQLite database, one row each: the whole dive as JSON text in representation,
 * and beside it columns derived from that dive, by which queries find and sort. Saving validates
 * the dive, then numbers it, clears an earlier deletion and writes the row in one transaction, so
 * that a failure leaves nothing half done. Lookups pick a row by its columns and parse its text
 * into an entry. Walks over many dives collect the ids first and then read one text at a time.
 * Changes made here are marked as dirty or leave a tombstone, those from the store do not.
 */
#include "DiveLog/DiveLogDatabase.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveNumbers.h"
#include "DiveLog/LogEntry.h"

#include <vector>

namespace {
using Answer = SQLWrapper::Answer;

// Bounds how far back entryAtTime has to look for a dive that is still under way.
constexpr double longestDuration = 48 * 3600; // s, of a valid dive

// Puts a bar on both sides of each tag, so "deep" and "wreck" give "|deep|wreck|" and a search for
// "|deep|" does not find "deepest". A dive without tags gives an empty text.
NN<BaseString> tagsText(const NN<BaseDictionary>& dive) {
    std::string text;
    for (const Owned<BaseString>& tag : BaseDictionary::stringsForKey(dive, "tags"))
        text.append(text.empty() ? "|" : "").append(tag->text()).append("|");
    return BaseString::stringWithText(text);
}
} // namespace

// Opening

NN<BaseString> DiveLogDatabase::defaultPath() {
    return StoragePaths::privateDirectory()->stringByAppendingPathComponent("dive_log/log.sqlite");
}

// Creates the folder first, as SQLite makes a missing file but not a missing folder. The answer is
// null when the connection fails, so callers have to check it.
PN<DiveLogDatabase> DiveLogDatabase::open(const NN<BaseString>& path) {
    BaseFile::createDirectoryAtPath(path->stringByDeletingLastPathComponent(), true);
    if (const PN<SQLWrapper> connection =
            SQLWrapper::open(path, SQLModeStatementCache32, &createSchema, &migrate))
        return makeObject<DiveLogDatabase>(connection.nonNull(), path);
    DebugManager::log(LogLevel::Error, "The dive log %S cannot be opened", path);
    return nullptr;
}

LiteralString DiveLogDatabase::getClass() const {
    return "DiveLogDatabase";
}

// Tells a damaged row from a database that fails as a whole. A metadata table without a row still
// counts as readable; only a failed query does not. forEachRow asks this before it gives up.
bool DiveLogDatabase::canBeRead(const PN<SQLWrapper>& database) {
    int32_t version = 0;
    return SQLWrapper::lookUp(database, "SELECT version FROM metadata LIMIT 1"_S, &version) != Answer::Failed;
}

// Changing dives

DiveLogDatabase::Columns::Columns(const NN<LogEntry>& entry)
    : summary(entry->listSummary()),
      bottomTemperature(BaseDictionary::numberForKey(entry->dictionary(), "bottom_temperature")),
      decoDuration(BaseDictionary::doubleForKey(entry->computedValues(), "deco_duration")),
      mode(BaseDictionary::stringForKeyWithDefault(entry->dictionary(), "mode", "OPEN_CIRCUIT"_S).nonNull()),
      tags(tagsText(entry->dictionary())), photoCount(BaseArray::count(entry->photos())),
      hasComputer(BaseDictionary::boolForKey(entry->dictionary(), "computer")) {
    // Has to happen before the text is made, so that the stored summary holds the same value as
    // the deco_duration column.
    summary->setDoubleForKey(decoDuration, "deco_duration");
    summaryText = BaseObject::toStringWithFormat(summary, TextFormat::storedJSON);
}

// Answers true only once the transaction is committed. On failure the database stays as it was,
// and the entry gets back the number and time of change it came with.
bool DiveLogDatabase::saveEntry(const NN<LogEntry>& entry, Origin origin) const {
    const BaseAutoreleasePool pool;
    const NN<BaseDictionary> messages = entry->validate();
    if (BaseDictionary::count(messages)) {
        DebugManager::log(LogLevel::Warning, "Dive %S not saved, invalid: %S", entry->uuid(),
                          BaseObject::toStringWithFormat(messages, TextFormat::storedJSON));
        return false;
    }
    const NN<BaseDictionary>& dive = entry->dictionary();
    // Numbering the dive and forgetting its deletion change the entry itself. These two values are
    // kept so that a failed save does not leave the caller with a number or time that was never
    // stored.
    const PN<BaseObject> number = BaseDictionary::objectForKey(dive, "number");
    const PN<BaseObject> modified = BaseDictionary::objectForKey(dive, "modified");
    SQLTransaction change = transaction("SaveEntry");
    // The order matters: the first two steps may change the number and the time of change, which
    // writeRow then puts into the stored text. For a dive from the store the tombstone is left
    // alone.
    const bool isWritten =
        numberEntry(entry) && (origin == Origin::Store || forgetDeletion(entry)) && writeRow(entry, origin);
    if (!isWritten)
        change.rollback();
    // The commit can fail as well, and then takes the same way out as a failed step.
    if (isWritten && change.commit())
        return true;
    dive->setObjectForKey(number, "number");
    dive->setObjectForKey(modified, "modified");
    DebugManager::log(LogLevel::Error, "Dive %S cannot be saved", entry->uuid());
    return false;
}

// Keeps the entry's own number if it has one, then tries that of the stored dive with the same
// uuid, and only then takes a new one. So an entry that lost its number does not get a second one
// when saved again.
bool DiveLogDatabase::numberEntry(const NN<LogEntry>& entry) const {
    if (entry->number())
        return true;
    int64_t number = 0;
    if (SQLWrapper::lookUp(connection_, "SELECT number FROM dives WHERE uuid=? LIMIT 1"_S, entry->uuid(),
                           &number) == Answer::Failed)
        return false;
    entry->setNumber(number);
    // Asks the entry and not the variable, so that a stored number which LogEntry takes for none
    // is replaced too.
    if (!entry->number())
        entry->setNumber(nextNumber());
    return true;
}

// A dive that is saved again after it was deleted here. Other devices may learn of both changes at once, and
// go by their times.
bool DiveLogDatabase::forgetDeletion(const NN<LogEntry>& entry) const {
    double deleted = 0;
    const Answer answer = SQLWrapper::lookUp(
        connection_, "SELECT deleted FROM tombstones WHERE uuid=? LIMIT 1"_S, entry->uuid(), &deleted);
    // No tombstone means there is nothing to forget and the save goes on. A failed lookup stops
    // it.
    if (answer != Answer::Found)
        return answer == Answer::NoRow;
    // Never moves the time back: a dive changed after the deletion keeps its own time, an older
    // one is raised to a time derived from the deletion.
    entry->setModified(std::max(entry->modified(), LogEntry::timeOfChange(deleted)));
    return SQLWrapper::executeQuery(connection_, "DELETE FROM tombstones WHERE uuid=?"_S, entry->uuid());
}

// Updates the row with this uuid or inserts a new one. It relies on the transaction of saveEntry,
// since upload rows may already be gone when a later step fails.
bool DiveLogDatabase::writeRow(const NN<LogEntry>& entry, Origin origin) const {
    const NN<BaseString> uuid = entry->uuid();
    int64_t id = 0;
    const Answer stored =
        SQLWrapper::lookUp(connection_, "SELECT id FROM dives WHERE uuid=? LIMIT 1"_S, uuid, &id);
    if (stored == Answer::Failed)
        return false;
    // When the dive was deleted before, the host may have removed its photos from the store, or be about to.
    if (stored == Answer::NoRow)
        for (const auto& file : BaseStringArray::items(photoFiles(entry)))
            if (!SQLWrapper::executeQuery(connection_, "DELETE FROM photo_uploads WHERE file=?"_S, file))
                return false;
    // Both queries take the same 23 values in the same order, with uuid last, so one call below
    // serves either. A new column has to go into both lists and into the arguments at the same
    // place.
    const NN<BaseString> query =
        stored == Answer::Found
            ? "UPDATE dives SET number=?, start=?, utc_offset=?, duration=?, max_depth=?, "
              "water_temperature=?, fingerprint=?, computer_serial=?, site=?, place=?, latitude=?, "
              "longitude=?, search_text=?, summary=?, representation=?, dirty=?, bottom_temperature=?, "
              "deco_duration=?, mode=?, tags=?, photo_count=?, has_computer=? WHERE uuid=?"_S
            : "INSERT INTO dives (number, start, utc_offset, duration, max_depth, water_temperature, "
              "fingerprint, computer_serial, site, place, latitude, longitude, search_text, summary, "
              "representation, dirty, bottom_temperature, deco_duration, mode, tags, photo_count, "
              "has_computer, uuid) VALUES(?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?)"_S;
    const Columns columns(entry);
    const PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(entry->dictionary(), "computer");
    // Site, place and position are taken from the summary, so the columns agree with what the list
    // shows.
    const auto text = [&](KeyRef key) { return BaseDictionary::stringForKey(columns.summary, key); };
    const auto number = [&](KeyRef key) { return BaseDictionary::numberForKey(columns.summary, key); };
    // The row becomes dirty only for a change made here. Saving a dive from the store clears the
    // mark, as the store has this state already.
    return SQLWrapper::executeQuery(
        connection_, query, entry->number(), entry->start(), number("utc_offset"), entry->duration(),
        entry->maxDepth(), number("water_temperature"), BaseDictionary::stringForKey(computer, "fingerprint"),
        BaseDictionary::stringForKey(computer, "serial"), text("site"), text("place"), number("latitude"),
        number("longitude"), entry->searchText(), columns.summaryText, entry->storedText(),
        origin == Origin::Here, columns.bottomTemperature, columns.decoDuration, columns.mode, columns.tags,
        columns.photoCount, columns.hasComputer, uuid);
}

bool DiveLogDatabase::deleteEntry(const NN<BaseString>& uuid, Origin origin) const {
    SQLTransaction change = transaction("DeleteEntry");
    // By the clock of another device the dive may be younger than now.
    double deleted = NAN;
    int32_t count = 0;
    // The time of change has to be read before the row goes. If the dive was modified at 1060 and
    // the clock here says 1000, the tombstone gets 1060, so the deletion is not older than the
    // dive. Without a readable time, fmax passes over the NaN and the clock counts. An unknown
    // uuid leaves count at 0, which makes the deletion fail without a tombstone. Deletions from
    // the store leave none either.
    const bool succeeds =
        SQLWrapper::executeQuery(
            connection_,
            "SELECT CASE WHEN json_valid(representation) THEN json_extract(representation, '$.modified') END "
            "FROM dives WHERE uuid=? LIMIT 1"_S,
            uuid, &deleted) &&
        SQLWrapper::executeQuery(connection_, "DELETE FROM dives WHERE uuid=?"_S, uuid,
                                 SQLCountChanges{&count}) &&
        count &&
        (origin == Origin::Store ||
         SQLWrapper::executeQuery(
             connection_, "INSERT OR REPLACE INTO tombstones (uuid, deleted, pushed) VALUES(?,?,NULL)"_S,
             uuid, std::fmax(LogEntry::currentTime(), deleted)));
    if (!succeeds)
        change.rollback();
    return succeeds && change.commit();
}

// Looking up dives

int64_t DiveLogDatabase::count() const {
    int64_t count = 0;
    SQLWrapper::executeQuery(connection_, "SELECT count(*) FROM dives"_S, &count);
    return count;
}

// One more than the highest number, without filling gaps: 1, 2 and 7 give 8. An empty log, or one
// with only negative numbers, gives 1.
int64_t DiveLogDatabase::nextNumber() const {
    int64_t number = 0;
    // What LogEntry::number takes for none is left out.
    SQLWrapper::executeQuery(connection_, "SELECT max(number) FROM dives WHERE number<9007199254740992"_S,
                             &number);
    return std::max<int64_t>(number, 0) + 1;
}

// From their index alone.
PN<BaseStringArray> DiveLogDatabase::allUuids() const {
    PN<BaseStringArray> uuids;
    // After a failure the answer is null, so a list that was cut short does not pass for the whole
    // log.
    return SQLWrapper::executeQuery(connection_, "SELECT uuid FROM dives ORDER BY uuid"_S, &uuids) ? uuids
                                                                                                   : nullptr;
}

// True only when the lookup worked and found no row. A failed lookup gives false, so false does
// not prove that the dive is there.
bool DiveLogDatabase::lacksEntry(const NN<BaseString>& uuid) const {
    int64_t id = 0;
    return SQLWrapper::lookUp(connection_, "SELECT id FROM dives WHERE uuid=? LIMIT 1"_S, uuid, &id) ==
           Answer::NoRow;
}

PN<LogEntry> DiveLogDatabase::readEntry(const PN<BaseString>& text) {
    PN<LogEntry> entry = LogEntry::entryWithText(text);
    if (!entry)
        DebugManager::log(LogLevel::Error, "A dive of the log cannot be read");
    return entry;
}

// The query has to select the representation alone, and the arguments fill its question marks in
// order. A dive that is not found and one that cannot be read both give null.
template <class... T>
PN<LogEntry> DiveLogDatabase::findEntry(const NN<BaseString>& query, const T&... arguments) const {
    PN<BaseString> text;
    return SQLWrapper::executeQuery(connection_, query, arguments..., &text) ? readEntry(text) : nullptr;
}

PN<LogEntry> DiveLogDatabase::entryByUuid(const PN<BaseString>& uuid) const {
    return findEntry("SELECT representation FROM dives WHERE uuid=? LIMIT 1"_S, uuid);
}

PN<LogEntry> DiveLogDatabase::entryByFingerprint(const PN<BaseString>& fingerprint) const {
    return findEntry("SELECT representation FROM dives WHERE fingerprint=? LIMIT 1"_S, fingerprint);
}

// Selects only the id, which spares reading and parsing the whole dive.
bool DiveLogDatabase::hasFingerprint(const PN<BaseString>& fingerprint) const {
    int64_t id = 0;
    return SQLWrapper::executeQuery(connection_, "SELECT id FROM dives WHERE fingerprint=? LIMIT 1"_S,
                                    fingerprint, &id);
}

// The second condition follows from the longest valid duration and leaves only the starts of the
// last 48 hours to check: for a time of 200,000 those from 27,200 on. Both ends of a dive belong
// to it, and of overlapping dives the one that started last wins.
PN<LogEntry> DiveLogDatabase::entryAtTime(double time) const {
    return findEntry("SELECT representation FROM dives WHERE start<=? AND start>=? AND start+duration>=? "
                     "ORDER BY start DESC LIMIT 1"_S,
                     time, time - longestDuration, time);
}

PN<LogEntry> DiveLogDatabase::lastEntry() const {
    return findEntry("SELECT representation FROM dives ORDER BY start DESC LIMIT 1"_S);
}

// The uuid leaves out the dive itself, whose stored start may be earlier than the one given: if it
// moves from 1000 to 2000, its old row would otherwise be the answer.
PN<LogEntry> DiveLogDatabase::previousEntry(double start, const NN<BaseString>& uuid) const {
    return findEntry(
        "SELECT representation FROM dives WHERE start<? AND uuid<>? ORDER BY start DESC LIMIT 1"_S, start,
        uuid);
}

// Seconds from the start of the given dive to that of the stored one, negative if the stored one
// began earlier. Clock::Watch compares local times: a dive at 10,000 with offset 0 and a stored
// one at 2,800 with offset 7,200 are 0 s apart. A stored dive without an offset is taken to be in
// the zone of the given one.
double DiveLogDatabase::delayAfter(const NN<BaseDictionary>& dive, const NN<LogEntry>& stored, Clock clock) {
    const double offset = numberOrTextIn(dive, "utc_offset", 0);
    const double shift =
        clock == Clock::Watch ? numberIn(stored->dictionary(), "utc_offset", offset) - offset : 0;
    return stored->start() + shift - numberOrTextIn(dive, "start", 0);
}

// Finds the stored dive that a record from elsewhere describes. The first pass takes starts at
// most 300 s apart, nearest first, and checks depth and overlap. Only if that finds nothing does
// the second look for the same local time with nearly equal duration and depth. The caller's
// counts can rule out dives by uuid in both.
PN<LogEntry> DiveLogDatabase::entryNearTime(const NN<BaseDictionary>& dive, Fingerprinted fingerprinted,
                                            Counts counts, Clock clock) const {
    constexpr double longestGap = 300;      // s, between two records of one start
    constexpr double typedPrecision = 60;   // s
    constexpr double longestOffset = 86400; // s; no zone is so far from UTC
    const double start = numberOrTextIn(dive, "start", 0), duration = numberOrTextIn(dive, "duration", 0),
                 depth = numberOrTextIn(dive, "max_depth", 0);
    const double offset = numberOrTextIn(dive, "utc_offset", 0), watch = start + offset;
    const auto canBeSameDive = [&](const NN<LogEntry>& stored) {
        // For a depth of 20 m, stored depths from 18 to 22 m pass. Written as a negation so that
        // NaN, which fails every comparison, is turned down.
        if (!(std::fabs(stored->maxDepth() - depth) <= 0.1 * depth))
            return false;
        const double delay = delayAfter(dive, stored, clock);
        // Without both durations an overlap cannot be worked out, and with equal starts it need
        // not be. Depth and start then decide alone.
        if (duration <= 0 || stored->duration() <= 0 || delay == 0)
            return true;
        const bool hasProfile =
            BaseArray::count(BaseDictionary::arrayForKey(stored->dictionary(), "samples")) > 0;
        // What was typed for a whole session of freediving is none of its dives.
        constexpr double greatestRatio = 5;
        // A typed hour against a dive of 600 s is turned down, as 3,600 is more than 5 times 600;
        // 3,000 s would still pass.
        if (!hasProfile &&
            std::max(duration, stored->duration()) > greatestRatio * std::min(duration, stored->duration()))
            return false;
        // The time between the end of one dive and the start of the other, negative when they
        // overlap. If the given dive lasts 120 s and the stored one starts 150 s after it, the
        // pause is 30 s: too much for a stored profile, which has to overlap, but within the
        // minute allowed for typed times.
        const double pause = std::max(-delay - stored->duration(), delay - duration);
        return pause < (hasProfile ? 0 : typedPrecision);
    };
    PN<LogEntry> match;
    // The plain range on start reaches a day to each side because stored starts are in UTC while
    // watch is local time. The abs condition then makes the real cut. Where an offset is NULL,
    // coalesce turns the difference into 0 and the bare starts are compared.
    SQLWrapper::executeQuery(
        connection_,
        "SELECT uuid, representation FROM dives WHERE (fingerprint IS NULL OR ?1) AND start>=?2 AND "
        "start<=?3 AND abs(start+coalesce(utc_offset-?4, 0)-?5)<=?6 ORDER BY "
        "abs(start+coalesce(utc_offset-?4, 0)-?5)"_S,
        fingerprinted == Fingerprinted::Include, watch - longestOffset, watch + longestOffset,
        clock == Clock::Watch ? offset : NAN /* NULL, so that no zone counts */, start, longestGap,
        [&](const PN<BaseString>& uuid, const PN<BaseString>& text) {
            // Asks counts first, so that a dive which is ruled out is not parsed.
            const PN<LogEntry> stored = counts(uuid.nonNull()) ? readEntry(text) : nullptr;
            if (stored && canBeSameDive(stored.nonNull()))
                match = stored;
            // Returning false ends the query, so the nearest dive that fits is the answer.
            return !match;
        });
    if (match)
        return match;

    // Files hold whole seconds and centimetres, and some programs count 3.28 ft to the metre.
    const double depthError = 0.0051 + 0.0003 * depth;
    // Catches records whose start is off by the time zone: here the local times have to agree
    // within half a second. As the start alone proves less, duration and depth have to agree
    // closely too; at 30 m the depth may differ by 0.0141 m.
    SQLWrapper::executeQuery(connection_,
                             "SELECT uuid, representation FROM dives WHERE (fingerprint IS NULL OR ?) AND "
                             "start>=? AND start<=? AND abs(start+coalesce(utc_offset, 0)-?)<=0.5 AND "
                             "abs(duration-?)<=0.5 AND abs(max_depth-?)<=?"_S,
                             fingerprinted == Fingerprinted::Include, watch - longestOffset,
                             watch + longestOffset, watch, duration, depth, depthError,
                             [&](const PN<BaseString>& uuid, const PN<BaseString>& text) {
                                 // A dive that cannot be read leaves match null, and the search
                                 // goes on with the next row.
                                 match = counts(uuid.nonNull()) ? readEntry(text) : nullptr;
                                 return !match;
                             });
    return match;
}

// Newest dive first. Dives without a fingerprint, such as typed ones, are left out.
NN<BaseStringArray> DiveLogDatabase::fingerprintsForComputer(const NN<BaseString>& serial) const {
    PN<BaseStringArray> fingerprints;
    SQLWrapper::executeQuery(connection_,
                             "SELECT fingerprint FROM dives WHERE computer_serial=? AND fingerprint IS NOT "
                             "NULL ORDER BY start DESC"_S,
                             serial, &fingerprints);
    return fingerprints.nonNull();
}

// Newest by the start of the dive, not by when it was saved. Null as long as the log has no dive
// with a fingerprint from this computer.
PN<BaseString> DiveLogDatabase::lastFingerprintForComputer(const NN<BaseString>& serial) const {
    PN<BaseString> fingerprint;
    SQLWrapper::executeQuery(connection_,
                             "SELECT fingerprint FROM dives WHERE computer_serial=? AND fingerprint IS NOT "
                             "NULL ORDER BY start DESC LIMIT 1"_S,
                             serial, &fingerprint);
    return fingerprint;
}

// All dives

bool DiveLogDatabase::forEachRow(const NN<SQLWrapper>& database, const NN<BaseString>& idQuery,
                                 FunctionRef<bool(int64_t id, const PN<BaseString>& text)> use,
                                 const PN<BaseString>& argument) {
    // All ids are collected before the first call of use, so no query is open while it runs and it
    // may save or delete dives. Only one text at a time is in memory, however long the log is.
    std::vector<int64_t> ids;
    const auto add = [&](int64_t id) { ids.push_back(id); };
    if (!(argument ? SQLWrapper::executeQuery(database, idQuery, argument, add)
                   : SQLWrapper::executeQuery(database, idQuery, add)))
        return false;
    for (const int64_t id : ids) {
        const BaseAutoreleasePool pool;
        PN<BaseString> text;
        const Answer answer =
            SQLWrapper::lookUp(database, "SELECT representation FROM dives WHERE id=? LIMIT 1"_S, id, &text);
        // If one row fails but the database can still be read, the walk goes on and use learns of
        // the damaged dive through its text. Only a database that fails as a whole ends it with
        // false.
        if (answer == Answer::Failed && !canBeRead(database))
            return false;
        // A dive deleted since the ids were collected is passed over. When use returns false the
        // walk ends early, which still counts as success.
        if (answer != Answer::NoRow && !use(id, text))
            break;
    }
    return true;
}

// Goes on after a dive that cannot be read, but then answers false, so the caller knows that the
// entries it got are not the whole log.
bool DiveLogDatabase::allEntries(FunctionRef<void(const NN<LogEntry>& entry)> use,
                                 const PN<BaseArray>& onlyUuids) const {
    bool isComplete = true;
    const auto useText = [&](int64_t, const PN<BaseString>& text) {
        if (const PN<LogEntry> entry = readEntry(text))
            use(entry.nonNull());
        else
            isComplete = false;
        return true;
    };
    // The uuids travel as one JSON array in a single parameter, so their number does not change
    // the query. Unknown ones are passed over without a sign, and one listed twice is visited
    // once.
    const bool isRead =
        onlyUuids
            ? forEachRow(
                  connection_,
                  "SELECT id FROM dives WHERE uuid IN (SELECT value FROM json_each(?)) ORDER BY start"_S,
                  useText, BaseObject::toStringWithFormat(onlyUuids, TextFormat::storedJSON))
            : forEachRow(connection_, "SELECT id FROM dives ORDER BY start"_S, useText);
    return isRead && isComplete;
}

bool DiveLogDatabase::entriesWithComputerData(FunctionRef<void(const NN<BaseDictionary>& dive)> use) const {
    bool isComplete = true;
    const auto useText = [&](int64_t, const PN<BaseString>& text) {
        if (const PN<LogEntry> entry = LogEntry::entryWithText(text))
            use(entry->dictionary());
        else
            isComplete = false;
        return true;
    };
    // The walk has to stand before isComplete, which gets its value only while the walk runs. A
    // row whose has_computer is NULL counts as a dive without computer data.
    return forEachRow(connection_, "SELECT id FROM dives WHERE coalesce(has_computer, 0)=1 ORDER BY start"_S,
                      useText) &&
           isComplete;
}
