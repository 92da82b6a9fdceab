/*
 * Answers the host's requests to list, read, prepare, save and delete dives, and to get the
 * fingerprints of dive computers. registerAPIs ties the name of each request to a plain function,
 * and addLogAPI wraps that function so that it works on the shared log. A function takes its
 * parameters from the context and leaves an answer, a rejection or a status there. The log is
 * opened once under a mutex, but requests run without it, so saving and deleting rely on
 * transactions. Listeners are told of a change, and files are removed, only after the commit.
 */
#include "DiveLog/DiveLogTarget.h"

#include "Core/Notifications/NotificationCenter.h"
#include "DiveLog/LogEntry.h"

namespace {
using Log = NN<DiveLogDatabase>;

PN<BaseString> text(const ApiHandlerContext& context, KeyRef key) {
    return BaseDictionary::stringForKey(context.parameters, key);
}

// The dive before, with the CNS that it ended with: of several dives of a day each adds to what is left of
// the others.
PN<LogEntry> previousDive(const Log& log, const NN<LogEntry>& entry) {
    // After eight half-times 1/256 of the CNS is left, about 0.4 %, so looking back further would
    // change next to nothing.
    constexpr double memory = 12 * 3600; // s: eight half-times of CNS
    std::vector<Owned<LogEntry>> dives;  // the latest first
    // Walks back until a dive has a stored cns_end, starts more than 12 hours before the entry, or
    // has none before it. The dive where it stops is in the list too, as the start of the chain.
    for (NN<LogEntry> later = entry;; later = dives.back()) {
        const PN<LogEntry> dive = log->previousEntry(later->start(), later->uuid());
        // A start that was rounded up could make the log hand out the same dive again, and the
        // loop would not end.
        if (!dive || dive->start() >= later->start()) // the texts of dives have fewer digits than the log
            break;
        dives.emplace_back(dive);
        if (dive->start() < entry->start() - memory ||
            !std::isnan(BaseDictionary::numberForKey(dive->dictionary(), "cns_end")))
            break;
    }
    if (dives.empty())
        return nullptr;
    // Goes from the oldest dive to the latest, since each needs the cns_end of the one before.
    // With dives {C, B, A}, i is 1 and then 0: B is computed from A, then C from B. A stays as it
    // was read, and a single dive is returned unchanged. The values are set in the loaded entries
    // and not saved here.
    for (size_t i = dives.size() - 1; i-- > 0;)
        dives[i]->dictionary()->setObjectForKey(dives[i]->endCNS(dives[i + 1]), "cns_end");
    return dives.front();
}

void answerWithComputedValues(const Log& log, const NN<LogEntry>& entry, ApiHandlerContext& context) {
    context.answer->setObjectsForKeys(
        {{"dive", entry->dictionary()}, {"computed", entry->computedValues(previousDive(log, entry))}});
}

// Lists

void list(const Log& log, ApiHandlerContext& context) {
    const PN<BaseDictionary> filters = BaseDictionary::dictionaryForKey(context.parameters, "filters");
    context.logOthersThan({"search", "offset", "limit", "filters"}, context.parameters);
    context.logOthersThan(
        {"from", "to", "min_depth", "max_depth", "tags", "modes", "computer", "photos", "sort"}, filters);
    // A negative offset or limit counts as 0, and without a limit at most 100 dives are asked for.
    const auto number = [&](KeyRef key, int64_t defaultValue) {
        return std::max<int64_t>(0, BaseDictionary::int64ForKey(context.parameters, key, defaultValue));
    };
    const PN<BaseArray> dives =
        log->search(text(context, "search"), number("offset", 0), number("limit", 100), filters);
    // Null is a search that failed. The host has to be able to tell it from a search that found
    // nothing.
    if (!dives)
        return (void)(context.status = HeadlessInterfaceStatus::ExceptionWhenComputingValue);
    // The count is asked without the search text and the filters, so it can be larger than the
    // number of dives answered.
    context.answer->setObjectsForKeys(
        {{"dives", dives}, {"count", log->count()}, {"next_number", log->nextNumber()}});
}

void getStatistics(const Log& log, ApiHandlerContext& context) {
    context.result = log->statistics();
}

void getTags(const Log& log, ApiHandlerContext& context) {
    context.answer->setObjectsForKeys({{"groups", LogEntry::tagGroups()}, {"used", log->tags()}});
}

// One dive

void getDive(const Log& log, ApiHandlerContext& context) {
    const PN<LogEntry> entry = log->entryByUuid(text(context, "uuid"));
    if (!entry)
        return context.rejectParameters({"uuid"});
    answerWithComputedValues(log, entry.nonNull(), context);
}

// Copies what tends to stay the same from one dive to the next. Keys that aren't listed, such as
// the start or the notes, are left to the new dive.
void copyHabits(const NN<BaseDictionary>& last, const NN<BaseDictionary>& dive) {
    constexpr KeyRef keys[] = {
        "site",        "place",  "country", "entry",        "water",         "altitude", "mode",
        "deco_model",  "gf_low", "gf_high", "setpoint_low", "setpoint_high", "buddies",  "guide",
        "dive_centre", "suit",   "weights", "equipment",    "tags",
    };
    for (const KeyRef key : keys)
        dive->setObjectForKey(BaseDictionary::objectForKey(last, key), key);
    // The fingerprint is that of one dive: with it, the new one would pass for the last.
    if (const PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(last, "computer")) {
        computer->removeObjectForKey("fingerprint");
        dive->setObjectForKey(computer, "computer");
    }
    const auto cylinders = makeObject<BaseArray>();
    for (const auto& cylinder : BaseDictionary::dictionariesForKey(last, "cylinders")) {
        // The pressures were measured on the last dive; the rest of the cylinder is carried over.
        cylinder->removeObjectForKey("begin_pressure");
        cylinder->removeObjectForKey("end_pressure");
        cylinders->addObject(cylinder);
    }
    dive->setObjectForKey(cylinders, "cylinders");
}

// Prepares a dive for the host to complete and stores nothing. When "from" is missing or unknown,
// or is "last" while there is no last dive, the answer has just a number and a start.
void makeDive(const Log& log, ApiHandlerContext& context) {
    constexpr double sinceStart = 3600; // s: dives are typed soon after they have ended
    context.logOthersThan({"from", "plan", "run_time"}, context.parameters);
    const auto entry = makeObject<LogEntry>();
    entry->setNumber(log->nextNumber());
    entry->setStart(LogEntry::currentTime() - sinceStart);
    const TextView from = text(context, "from");
    if (from == TextView("last")) {
        if (const PN<LogEntry> last = log->lastEntry())
            copyHabits(last->dictionary(), entry->dictionary());
    } else if (from == TextView("plan")) {
        // A missing run_time reaches divePlan as NAN, so that it can't be taken for a plan of zero
        // length.
        const double runTime = BaseDictionary::numberForKey(context.parameters, "run_time", NAN,
                                                            BaseObject::NumberTexts::Accept);
        const PN<BaseDictionary> planned =
            LogEntry::divePlan(BaseDictionary::dictionaryForKey(context.parameters, "plan"), runTime);
        if (!planned)
            return context.rejectParameters({"plan"});
        entry->dictionary()->addEntriesFromDictionary(planned);
    }
    context.answer->setObjectForKey(entry->dictionary(), "dive");
}

bool storeChange(const Log& log, const NN<LogEntry>& entry) {
    SQLTransaction change = log->transaction("SaveDive");
    // The stored dive is read inside the transaction that replaces it, so that no other change
    // gets lost between reading and writing. When saveEntry fails, commit isn't called.
    entry->markChanged(log->entryByUuid(entry->uuid()));
    return log->saveEntry(entry) && change.commit();
}

void saveEntry(const Log& log, ApiHandlerContext& context) {
    const PN<LogEntry> entry =
        LogEntry::entryWithDictionary(BaseDictionary::dictionaryForKey(context.parameters, "dive"));
    if (!entry)
        return context.rejectParameters({"dive"});
    // A start in 2024 is about 1.7e9 in seconds and 1.7e12 in milliseconds, so the limit lies well
    // between the two.
    constexpr double latestStart = 1e11; // s since 1970; some hosts count milliseconds
    const NN<BaseDictionary> messages = entry->validate();
    if (entry->start() > latestStart)
        messages->setObjectForKey("out_of_range"_S, "start");
    // Storing is tried only when there is no message yet. Its failure is answered like an invalid
    // field, under "uuid", and not by a status.
    if (BaseDictionary::count(messages) == 0 && !storeChange(log, entry.nonNull()))
        messages->setObjectForKey("not_saved"_S, "uuid");
    if (BaseDictionary::count(messages))
        return (void)context.answer->setObjectForKey(messages, "errors");
    DiveLogTarget::notifyDidChange(BaseArray::arrayWithObjects({entry->uuid()}));
    answerWithComputedValues(log, entry.nonNull(), context);
}

// Deletes all the dives asked for or none. Identifiers that the log doesn't have are passed over
// and not counted.
void deleteDives(const Log& log, ApiHandlerContext& context) {
    const bool isAll = BaseDictionary::boolForKey(context.parameters, "all");
    const PN<BaseArray> uuids =
        isAll ? log->allUuids() : BaseDictionary::arrayForKey(context.parameters, "uuids");
    if (!uuids && !isAll)
        return context.rejectParameters({"uuids"});
    const auto deleted = makeObject<BaseArray>();
    const auto fingerprints = makeObject<BaseStringArray>();
    // Without "uuids" only a request for "all" gets here. Then null is a log whose identifiers
    // couldn't be read, which must not pass for an empty one.
    bool hasFailed = !uuids;
    SQLTransaction change = log->transaction("DeleteDives");
    for (const Owned<BaseString>& uuid : BaseArray::strings(uuids)) {
        // Frees what was loaded for one dive before the next, since "all" may go through the whole
        // log.
        const BaseAutoreleasePool pool;
        const PN<LogEntry> entry = log->entryByUuid(uuid);
        // The files are retired first, while the entry can still name them. If either step fails,
        // what counts is whether the dive is still there: if so, the whole request fails after the
        // loop.
        if ((entry && !log->retirePhotoFiles(DiveLogDatabase::photoFiles(entry.nonNull()))) ||
            !log->deleteEntry(uuid)) {
            hasFailed |= !log->lacksEntry(uuid);
            continue;
        }
        deleted->addObject(uuid);
        if (entry)
            fingerprints->addObject(BaseDictionary::stringForKey(
                BaseDictionary::dictionaryForKey(entry->dictionary(), "computer"), "fingerprint"));
    }
    if (hasFailed || !change.commit()) {
        // No file has been removed at this point, because a rollback couldn't bring it back.
        change.rollback();
        return (void)(context.status = HeadlessInterfaceStatus::ExceptionWhenComputingValue);
    }
    // All at once, since the whole log is asked whether another dive shows a photo.
    log->removeRetiredPhotoFiles();
    for (const auto& fingerprint : BaseStringArray::items(fingerprints))
        log->removeComputerDownload(fingerprint);
    DiveLogTarget::notifyDidChange(deleted);
    context.answer->setObjectForKey(BaseArray::count(deleted), "deleted");
}

// Dive computers

void getFingerprints(const Log& log, ApiHandlerContext& context) {
    if (const PN<BaseString> serial = text(context, "serial"))
        context.answer->setObjectForKey(log->fingerprintsForComputer(serial.nonNull()), "fingerprints");
    else
        context.rejectParameters({"serial"});
}

void getLastFingerprint(const Log& log, ApiHandlerContext& context) {
    if (const PN<BaseString> serial = text(context, "serial"))
        context.answer->setObjectForKey(log->lastFingerprintForComputer(serial.nonNull()), "fingerprint");
    else
        context.rejectParameters({"serial"});
}
} // namespace

// Opening the log at once also clears files left over from an earlier run, before any request
// comes. A failure isn't reported here.
DiveLogTarget::DiveLogTarget(const PN<BaseString>& path)
    : HeadlessInterfaceTarget("DiveLog"_S), path_(path ? path.nonNull() : DiveLogDatabase::defaultPath()) {
    openLog();
}

// A log that was busy is tried again by each request.
PN<DiveLogDatabase> DiveLogTarget::openLog() {
    // Without the lock, two requests that come first together could both open the log. It is
    // released on return, so it doesn't cover the work on the log.
    const std::lock_guard guard(mutex_);
    if (!log_ && (log_ = DiveLogDatabase::open(path_)))
        log_->removeRetiredPhotoFiles(); // of dives that were deleted when the engine was killed
    return log_;
}

void DiveLogTarget::addLogAPI(const NN<BaseString>& name, Operation operation) {
    // The log is fetched at each call and not when the operation is added, as it may be busy then.
    // An open log is asked again whether it can be read, because another program may have locked
    // it since.
    addAPI(name, [this, operation](ApiHandlerContext& context) {
        if (const PN<DiveLogDatabase> log = openLog(); log && log->canBeRead())
            operation(log.nonNull(), context);
        else
            context.status = HeadlessInterfaceStatus::ExceptionWhenComputingValue;
    });
}

void DiveLogTarget::notifyDidChange(const PN<BaseArray>& uuids, Reason reason) {
    if (BaseArray::count(uuids))
        NotificationCenter::sharedInstance()->notify(
            "DIVE_LOG_DID_CHANGE"_S,
            BaseDictionary::dictionaryWithKeysAndValues(
                {{"uuids", uuids}, {"reason", reason == Reason::Local ? "local" : "sync"}}));
}

void DiveLogTarget::registerAPIs() {
    addLogAPI("list"_S, list);
    addLogAPI("statistics"_S, getStatistics);
    addLogAPI("tags"_S, getTags);
    addLogAPI("get"_S, getDive);
    addLogAPI("new"_S, makeDive);
    addLogAPI("save"_S, saveEntry);
    addLogAPI("delete"_S, deleteDives);
    addPhotoAPIs();
    addLogAPI("import_computer_dives"_S, importComputerDives);
    addLogAPI("computer_fingerprints"_S, getFingerprints);
    addLogAPI("computer_fingerprint"_S, getLastFingerprint);
    addSyncAPIs(sync_, [] {}); // it tells others itself, which dives have changed
}
