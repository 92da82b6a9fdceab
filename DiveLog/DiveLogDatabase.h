#pragma once

#include "Core/SQL/SQLTransaction.h"

class LogEntry;

// The diver's log: a database with a row for each dive, and in the same folder the files that belong to the
// dives, which are photos and what dive computers delivered. Safe from any thread. The log is never in memory
// as a whole.
//
// Whoever decides by what is stored holds a transaction from the reading on, and touches files and tells
// others only after its end:
//
//   SQLTransaction change = log->transaction("UpdateDive");
//   const PN<LogEntry> stored = log->entryByUuid(uuid);
//   ...
//   if (!log->saveEntry(changed) || !change.commit())
//       return false;
class DiveLogDatabase final : public BaseObject {
public:
    static NN<BaseString> defaultPath(); // where the user's log is
    // Creates or upgrades the log as needed; writes nothing when it is up to date. Null when it can't be
    // used, or not at the moment, as while another program writes it: the next attempt may succeed.
    static PN<DiveLogDatabase> open(const NN<BaseString>& path);

    // Whether it can be read at the moment. When another program keeps it, all that follows is empty.
    bool canBeRead() const { return canBeRead(connection_); }

    // Around several operations, which are then kept together or not at all. Each has a transaction of its
    // own, so that inside another one its success holds only if that is committed in the end. Other threads
    // wait for the end with all that they want from the log, other programs with what they want to change.
    SQLTransaction transaction(LiteralString name) const {
        return SQLTransaction(connection_, name, SQLTransaction::Lock::AtOnce);
    }

    // Changing dives
    enum class Origin : uint8_t {
        Here,  // a change that the other devices have to learn
        Store, // the version, or the deletion, that the remote store has
    };
    // Stores a new dive or replaces the one with its identifier. A dive without a number keeps the stored one
    // or gets the next, and one that was deleted here a later "modified"; both are then set in the entry.
    // False and logged when the dive is invalid or can't be stored: nothing has changed, in the entry
    // neither. "modified" is the caller's business (LogEntry::markChanged).
    bool saveEntry(const NN<LogEntry>& entry, Origin origin = Origin::Here) const;
    // False when there is no such dive, and when it can't be deleted. Its files stay: retire the photos in
    // the same transaction (retirePhotoFiles).
    bool deleteEntry(const NN<BaseString>& uuid, Origin origin = Origin::Here) const;

    // Looking up dives. Null, 0 or an empty list for none, and after a failure, which is logged. Rows that
    // can't be read are logged and left out.
    int64_t count() const;
    int64_t nextNumber() const;
    // Also those of dives that can't be read; null when they can't be found out.
    PN<BaseStringArray> allUuids() const;
    // Whether there is surely no such dive.
    bool lacksEntry(const NN<BaseString>& uuid) const;
    PN<LogEntry> entryByUuid(const PN<BaseString>& uuid) const;
    PN<LogEntry> entryByFingerprint(const PN<BaseString>& fingerprint) const;
    bool hasFingerprint(const PN<BaseString>& fingerprint) const;
    PN<LogEntry> entryAtTime(double time) const; // in progress at the time; the latest of several
    PN<LogEntry> lastEntry() const;
    PN<LogEntry> previousEntry(double start, const NN<BaseString>& uuid) const; // before the one given
    // The stored dive that a dive from elsewhere is, told by its "start", "duration" and "max_depth": it
    // starts within five minutes, the nearest first, and is as deep but for a tenth. When both durations are
    // known they must also overlap in time, or the next of two short dives would pass for the first. One
    // without a profile was typed, so that a minute more or less doesn't count. Otherwise it is one with the
    // same local clock, duration and depth: not all files tell the zone, or the right one.
    enum class Fingerprinted : uint8_t { Skip, Include };         // dives that have a computer's fingerprint
    using Counts = FunctionRef<bool(const NN<BaseString>& uuid)>; // which of the stored dives count
    // What tells how far two starts are apart.
    enum class Clock : uint8_t {
        UTC,
        Watch, // "start" + "utc_offset"; still UTC for a stored dive without "utc_offset"
    };
    PN<LogEntry> entryNearTime(
        const NN<BaseDictionary>& dive, Fingerprinted fingerprinted,
        Counts counts = [](const NN<BaseString>&) { return true; }, Clock clock = Clock::UTC) const;
    // How many seconds after such a dive a stored one starts.
    static double delayAfter(const NN<BaseDictionary>& dive, const NN<LogEntry>& stored, Clock clock);
    // Those of the dives that a computer recorded, newest first.
    NN<BaseStringArray> fingerprintsForComputer(const NN<BaseString>& serial) const;
    PN<BaseString> lastFingerprintForComputer(const NN<BaseString>& serial) const;

    // Every dive, or those with the identifiers, oldest first, one at a time. Between them other threads get
    // their turn, so a dive may have changed or gone since the call began. False when not all could be read.
    bool allEntries(FunctionRef<void(const NN<LogEntry>& entry)> use,
                    const PN<BaseArray>& onlyUuids = nullptr) const;
    // The same for the dictionaries of the dives that have a "computer".
    bool entriesWithComputerData(FunctionRef<void(const NN<BaseDictionary>& dive)> use) const;

    // Lists
    //
    // Summaries (LogEntry::listSummary) of the dives that hold the text, whatever its case and accents. The
    // filters: "from" and "to" (start), "min_depth" and "max_depth", "tags" and "modes" (any of them),
    // "computer" and "photos" (whether there are some), and "sort": "date", "duration", "depth", "coldest",
    // "warmest" or "deco". Null when the log can't be read.
    PN<BaseArray> search(const PN<BaseString>& text, int64_t offset, int64_t limit,
                         const PN<BaseDictionary>& filters = nullptr) const;
    // "dives", "total_time", "years", "sites", "average_max_depth", "deepest", "longest" and "coldest".
    NN<BaseDictionary> statistics() const;
    NN<BaseArray> tags() const; // [{"tag", "dives"}], the most used first

    // Photos, by the "file" of a dive's photo. The folders are created when they are missing.
    NN<BaseString> photosDirectory() const;
    NN<BaseString> thumbnailsDirectory() const;
    // Whether a name, which may come from another device, is that of a file in the folder of photos.
    static bool isValidPhotoFileName(const PN<BaseString>& name);
    // Deletes the files and thumbnails that no dive shows any more. They stay when that can't be found out.
    // Only after the change that made them superfluous has been committed.
    void deletePhotoFiles(const NN<BaseStringArray>& files) const;
    // How long the marks of deleted dives count, from the day on which the store was told.
    static constexpr double deletionLifetime = 90 * 24 * 3600; // s
    // The photos of a deleted dive: noted in the transaction that deletes it, they go with one of the next
    // removals, even if the engine is killed in between. In a log that is synchronised they stay as long as
    // the marks: another device may have changed the dive, which then comes back, and the store may have lost
    // them.
    bool retirePhotoFiles(const NN<BaseStringArray>& files) const;
    void removeRetiredPhotoFiles() const;
    static NN<BaseStringArray> photoFiles(const NN<LogEntry>& entry); // that the dive shows

    // What dive computers delivered, {"computer", "dive"} as it came, by the fingerprint of the dive.
    //
    // An earlier download of the same dive is replaced, that of another computer is not. False when nothing
    // was kept.
    bool keepComputerDownload(const NN<BaseDictionary>& record, const NN<BaseDictionary>& computer) const;
    PN<BaseDictionary> keptComputerDownload(const PN<BaseString>& fingerprint) const;
    // Unless a dive has the fingerprint, or that can't be found out. As for photos: after the commit.
    void removeComputerDownload(const PN<BaseString>& fingerprint) const;

    // BaseObject
    LiteralString getClass() const override;

private:
    friend class DiveLogSync;
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);

    DiveLogDatabase(const NN<SQLWrapper>& connection, const NN<BaseString>& path)
        : connection_(connection), path_(path) {}

    // What a row says of its dive, so that lists and searches needn't read all of it. NaN for unknown.
    struct Columns {
        explicit Columns(const NN<LogEntry>& entry);

        Owned<BaseDictionary> summary; // with "deco_duration"
        Owned<BaseString> summaryText;
        double bottomTemperature;
        double decoDuration;
        Owned<BaseString> mode;
        Owned<BaseString> tags; // such as "|wreck|deep|"; empty for none
        int64_t photoCount;
        bool hasComputer;
    };

    static bool canBeRead(const PN<SQLWrapper>& database);

    // Opening (DiveLogDatabaseSchema.cpp)
    static bool createSchema(const NN<SQLWrapper>& database);
    static bool migrate(const NN<SQLWrapper>& database);
    static bool upgrade(const NN<SQLWrapper>& database, int64_t version, int64_t target);
    static bool recomputeSummaries(const NN<SQLWrapper>& database);

    bool writeRow(const NN<LogEntry>& entry, Origin origin) const;
    bool numberEntry(const NN<LogEntry>& entry) const;
    bool forgetDeletion(const NN<LogEntry>& entry) const;

    // The JSON text of each dive whose number the query answers, one at a time and without keeping others
    // from the log in between, as long as `use` wants more. Null for a dive in a damaged part of the file.
    // False when the log can't be read.
    static bool forEachRow(const NN<SQLWrapper>& database, const NN<BaseString>& idQuery,
                           FunctionRef<bool(int64_t id, const PN<BaseString>& text)> use,
                           const PN<BaseString>& argument = nullptr);
    static PN<LogEntry> readEntry(const PN<BaseString>& text); // null, and logged, when it is no dive
    template <class... T>
    PN<LogEntry> findEntry(const NN<BaseString>& query, const T&... arguments) const;
    // Every photo file that a dive shows, those of the latest dives first. False when not all could be read.
    bool
    forEachPhotoFile(FunctionRef<void(const NN<BaseString>& file, const PN<BaseString>& uuid)> use) const;
    PN<BaseString> computerDownloadPath(const PN<BaseString>& fingerprint) const; // null for none

    const Owned<SQLWrapper> connection_;
    const Owned<BaseString> path_;
};
