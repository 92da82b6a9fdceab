#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveLogTarget.h"
#include "DiveLog/LogEntry.h"

#include <algorithm>
#include <map>
#include <set>

namespace {
using Clock = DiveLogDatabase::Clock;
using Dives = std::vector<Owned<BaseDictionary>>;
// Which dive of a download each dive is that the diver has typed, by its identifier.
using Matches = std::map<std::string, size_t, std::less<>>;

enum class Outcome : uint8_t {
    Created,
    Merged,
    Updated,
    Skipped, // it is there already, or it can't be a dive
    Failed,  // the log can't be written
};

struct Import {
    Outcome outcome = Outcome::Skipped;
    PN<BaseString> uuid;
};

// Short dives follow each other within minutes, and each of them may pass for several: those that are nearest
// in time belong together.
Matches matchTypedDives(const NN<DiveLogDatabase>& log, const Dives& dives, Clock clock) {
    struct Pair {
        double distance; // s, between the starts
        std::string typed;
        size_t dive;
    };
    std::vector<Pair> pairs;
    for (size_t i = 0; i < dives.size(); ++i) {
        const BaseAutoreleasePool pool;
        if (log->hasFingerprint(LogEntry::fingerprintOf(dives[i])))
            continue; // it is in the log already, perhaps beside the typed one
        std::set<std::string, std::less<>> found;
        const auto isOther = [&](const NN<BaseString>& uuid) { return !found.contains(uuid->text()); };
        while (const PN<LogEntry> typed =
                   log->entryNearTime(dives[i], DiveLogDatabase::Fingerprinted::Skip, isOther, clock))
            pairs.push_back(
                {.distance = std::fabs(DiveLogDatabase::delayAfter(dives[i], typed.nonNull(), clock)),
                 .typed = *found.emplace(typed->uuid()->text()).first,
                 .dive = i});
    }
    std::ranges::stable_sort(pairs, {}, &Pair::distance);
    Matches matches;
    std::vector<bool> isMatched(dives.size());
    for (const Pair& pair : pairs)
        if (!isMatched[pair.dive] && matches.emplace(pair.typed, pair.dive).second)
            isMatched[pair.dive] = true;
    return matches;
}

// The diver's two computers can have the same fingerprint, which is the second in which a dive began.
bool isOfOtherComputer(const NN<LogEntry>& stored, const PN<BaseDictionary>& computer) {
    const PN<BaseString> known = BaseDictionary::stringForKey(
        BaseDictionary::dictionaryForKey(stored->dictionary(), "computer"), "serial");
    const PN<BaseString> serial = BaseDictionary::stringForKey(computer, "serial");
    return known && serial && !BaseObject::isEqualObjects(known, serial);
}

// From the search for a dive that may be the same until the result is stored nobody else changes the log.
// Only those of the typed dives count that `canBe` permits.
Import importDive(const NN<DiveLogDatabase>& log, const NN<BaseDictionary>& dive, bool updatesKnownDives,
                  DiveLogDatabase::Counts canBe, Clock clock) {
    const PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(dive, "computer");
    const PN<BaseString> fingerprint = LogEntry::fingerprintOf(dive);
    SQLTransaction change = log->transaction("ImportDive");
    const bool isKnown = fingerprint && log->hasFingerprint(fingerprint);
    if (isKnown && !updatesKnownDives)
        return {};
    const PN<LogEntry> stored =
        isKnown ? log->entryByFingerprint(fingerprint)
                : log->entryNearTime(dive, DiveLogDatabase::Fingerprinted::Skip, canBe, clock);
    if (isKnown && (!stored || isOfOtherComputer(stored.nonNull(), computer)))
        return {};
    const auto found = makeObject<LogEntry>();
    found->dictionary()->addEntriesFromDictionary(dive);
    found->dropInvalidValues(); // before an odd reading replaces what the diver has entered
    const NN<LogEntry> entry =
        stored ? LogEntry::entryWithDictionary(
                     LogEntry::mergeComputerData(stored->dictionary(), found->dictionary()))
                     .nonNull()
               : NN<LogEntry>(found);
    const Import result = {isKnown  ? Outcome::Updated
                           : stored ? Outcome::Merged
                                    : Outcome::Created,
                           entry->uuid()};
    if (stored) {
        entry->dropInvalidValues(); // of an old dive
        // As a later version it would replace what another device has entered meanwhile. The texts are
        // compared, since a record has more digits than the log.
        const auto textOf = [](const NN<LogEntry>& version) {
            return BaseObject::toStringWithFormat(version->dictionary(), TextFormat::storedJSON);
        };
        if (BaseObject::isEqualObjects(textOf(entry), textOf(stored.nonNull())))
            return result;
        entry->markChanged(stored);
    }
    if (!log->saveEntry(entry))
        return {BaseDictionary::count(entry->validate()) ? Outcome::Skipped : Outcome::Failed, nullptr};
    return change.commit() ? result : Import{Outcome::Failed, nullptr};
}
} // namespace

void importComputerDives(const NN<DiveLogDatabase>& log, ApiHandlerContext& context) {
    const PN<BaseArray> records = BaseDictionary::arrayForKey(context.parameters, "dives");
    const PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(context.parameters, "computer");
    if (!records || !computer)
        return context.rejectParameters({"dives", "computer"});
    context.logOthersThan({"dives", "computer", "device_utc_offset", "update_existing"}, context.parameters);
    const double offset = BaseDictionary::numberForKey(context.parameters, "device_utc_offset", 0,
                                                       BaseObject::NumberTexts::Accept);
    Dives dives;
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
    // On a journey the computer shows the time of the place or still that of home, and nothing tells which:
    // it is the one by which more typed dives are found.
    const Matches byUTC = matchTypedDives(log, dives, Clock::UTC);
    const Matches byWatch = matchTypedDives(log, dives, Clock::Watch);
    const Clock clock = byWatch.size() > byUTC.size() ? Clock::Watch : Clock::UTC;
    const Matches& matches = clock == Clock::Watch ? byWatch : byUTC;
    uint32_t skipped = BaseArray::count(records);
    bool hasFailed = false;
    for (size_t i = 0; i < dives.size(); ++i) {
        const BaseAutoreleasePool pool;
        const auto canBe = [&](const NN<BaseString>& typed) {
            const auto match = matches.find(typed->text());
            return match == matches.end() || match->second <= i; // an earlier one has its profile by now
        };
        const auto [outcome, uuid] = importDive(log, dives[i], updatesKnownDives, canBe, clock);
        hasFailed |= outcome == Outcome::Failed;
        if (outcome == Outcome::Skipped || outcome == Outcome::Failed)
            continue;
        imported[static_cast<size_t>(outcome)]->addObject(uuid);
        --skipped;
    }
    const auto changed = makeObject<BaseArray>();
    for (const Owned<BaseArray>& uuids : imported)
        changed->addObjectsFromArray(uuids);
    DiveLogTarget::notifyDidChange(changed);
    // Otherwise the diver would take the others for known ones, and a live dive is nowhere else.
    if (hasFailed)
        return (void)(context.status = HeadlessInterfaceStatus::ExceptionWhenComputingValue);
    const auto& [created, merged, updated] = imported;
    context.answer->setObjectsForKeys(
        {{"created", created}, {"merged", merged}, {"updated", updated}, {"skipped", skipped}});
}
