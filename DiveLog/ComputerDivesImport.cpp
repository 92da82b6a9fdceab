#include "DiveLog/DiveLogTarget.h"
#include "DiveLog/LogEntry.h"

namespace {
enum class Outcome : uint8_t { Created, Merged, Updated, Skipped };

struct Import {
    Outcome outcome = Outcome::Skipped;
    PN<BaseString> uuid;
};

// From the search for a dive that may be the same until the result is stored nobody else changes the log.
Import importDive(const NN<DiveLogDatabase>& log, const NN<BaseDictionary>& dive, bool updatesKnownDives) {
    const PN<BaseString> fingerprint =
        BaseDictionary::stringForKey(BaseDictionary::dictionaryForKey(dive, "computer"), "fingerprint");
    SQLTransaction change = log->transaction("ImportDive");
    const bool isKnown = fingerprint && log->hasFingerprint(fingerprint);
    if (isKnown && !updatesKnownDives)
        return {};
    const PN<LogEntry> stored = isKnown ? log->entryByFingerprint(fingerprint)
                                        : log->entryNearTime(dive, DiveLogDatabase::Fingerprinted::Skip);
    if (isKnown && !stored)
        return {};
    const NN<LogEntry> entry = stored ? stored.nonNull() : NN<LogEntry>(makeObject<LogEntry>());
    entry->dictionary()->addEntriesFromDictionary(
        stored ? LogEntry::mergeComputerData(stored->dictionary(), dive) : dive);
    entry->markChanged(stored);
    if (!log->saveEntry(entry) || !change.commit())
        return {};
    return {isKnown ? Outcome::Updated : stored ? Outcome::Merged : Outcome::Created, entry->uuid()};
}
} // namespace

void importComputerDives(const NN<DiveLogDatabase>& log, ApiHandlerContext& context) {
    const PN<BaseArray> records = BaseDictionary::arrayForKey(context.parameters, "dives");
    const PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(context.parameters, "computer");
    if (!records || !computer)
        return context.rejectParameters();
    const double offset = BaseDictionary::numberForKey(context.parameters, "device_utc_offset", 0,
                                                       BaseObject::NumberTexts::Accept);
    std::vector<Owned<BaseDictionary>> dives;
    for (const Owned<BaseDictionary>& record : BaseArray::dictionaries(records)) {
        const BaseAutoreleasePool pool;
        if (const PN<BaseDictionary> dive = LogEntry::fromComputerDive(record, computer, offset)) {
            log->keepComputerDownload(record, computer.nonNull());
            dives.emplace_back(dive);
        }
    }
    // Oldest first, so that they are numbered in this order.
    std::stable_sort(dives.begin(), dives.end(), [](const auto& a, const auto& b) {
        return BaseDictionary::numberForKey(a, "start") < BaseDictionary::numberForKey(b, "start");
    });

    const Owned<BaseArray> imported[] = {makeObject<BaseArray>(), makeObject<BaseArray>(),
                                         makeObject<BaseArray>()};
    const bool updatesKnownDives = BaseDictionary::boolForKey(context.parameters, "update_existing");
    uint32_t skipped = BaseArray::count(records);
    for (const Owned<BaseDictionary>& dive : dives) {
        const BaseAutoreleasePool pool;
        const auto [outcome, uuid] = importDive(log, dive, updatesKnownDives);
        if (outcome == Outcome::Skipped)
            continue;
        imported[static_cast<size_t>(outcome)]->addObject(uuid);
        --skipped;
    }
    const auto changed = makeObject<BaseArray>();
    for (const Owned<BaseArray>& uuids : imported)
        changed->addObjectsFromArray(uuids);
    DiveLogTarget::notifyDidChange(changed);
    const auto& [created, merged, updated] = imported;
    context.answer->setObjectsForKeys(
        {{"created", created}, {"merged", merged}, {"updated", updated}, {"skipped", skipped}});
}
