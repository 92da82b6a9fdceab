/*
 * Keeps dive plans as JSON files and lists, changes, compares, exports and imports them. Plans are
 * read through readPlanFile and stored through writePlanFile, and parameters from a host are
 * decoded once as a check before they are written. Methods that load a stored plan and then
 * replace or delete it hold mutex_ from the reading to the writing, so that two changes can't
 * overwrite each other. New plans need no lock, since they get an identifier of their own.
 */
#include "Planning/PlansLibrary.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "Model/ComputationParameters.h"
#include "Model/DiveParameters.h"
#include "Model/LogNames.h"
#include "Platform/UniqueIdentifier.h"

#include <algorithm>

namespace {
NN<BaseString> newIdentifier() {
    return BaseString::stringWithText(Platform::uniqueIdentifier());
}

// A plan without a date counts as 0, which puts it behind the dated ones in the list.
double modifiedOf(const PN<BaseDictionary>& plan) {
    return BaseDictionary::doubleForKey(plan, "modified", 0);
}

bool isEmpty(const PN<BaseString>& text) {
    return !text || text->length() == 0;
}

NN<BaseString> jsonText(const NN<BaseDictionary>& dictionary) {
    return BaseObject::toStringWithFormat(dictionary, TextFormat::JSON);
}

PlansLibrary::Parameters parametersOf(const PN<BaseDictionary>& plan) {
    return {BaseDictionary::dictionaryForKey(plan, "computation_parameters"),
            BaseDictionary::dictionaryForKey(plan, "dive_parameters")};
}

// Later than the stored version, even when the device that wrote that one had its clock ahead.
double timeOfChange(const PN<BaseDictionary>& storedPlan) {
    // With a stored time of 2000 and a clock at 1990 the clock loses, and the result lies just
    // above 2000. Without this a change could look older than the version it replaces, and the
    // sync compares these times.
    return std::max(BaseDate::getTimestamp(), BaseDate::laterInText(modifiedOf(storedPlan), 0.001));
}

NN<BaseDictionary> makePlan(const NN<BaseString>& identifier, const NN<BaseString>& name,
                            const PN<BaseString>& folder, const PlansLibrary::Parameters& parameters,
                            double created, double modified) {
    // An empty folder is passed on as null, as in renamePlan, so that a plan without a folder has
    // one form.
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"format", "diveplan"},
        {"id", identifier},
        {"name", name},
        {"folder", isEmpty(folder) ? nullptr : folder},
        {"version", 1},
        {"created", created},
        {"modified", modified},
        {"computation_parameters", parameters.computation},
        {"dive_parameters", parameters.dive},
    });
}

// The parameters as the engine itself writes them, so that the order and the defaults of a host's texts don't
// count. Null when they can't be read.
PN<BaseString> planFingerprint(const PlansLibrary::Parameters& parameters) {
    const auto computation = makeObject<ComputationParameters>();
    const auto dive = makeObject<DiveParameters>();
    // Both objects have to be decoded; one that fails leaves the plan without a fingerprint, which
    // isValidPlan and isModified rely on.
    if (!computation->decodeFromDictionary(parameters.computation) ||
        !dive->decodeFromDictionary(parameters.dive))
        return nullptr;
    dive->repairInstructions(); // a day adds the surface at both ends
    // Through a text and back, since numbers in files have fewer digits.
    const auto normalized = [](const DiveModelObjectAbstract& object) {
        const NN<BaseString> text = jsonText(object.encodeToDictionary().nonNull());
        return BaseObject::toStringWithFormat(JSONParser::parseString(text), TextFormat::storedJSON);
    };
    return BaseString::stringWithFormat("%S\n%S", normalized(*computation), normalized(*dive));
}

bool isValidPlan(const PlansLibrary::Parameters& parameters) {
    // A plan is valid when the engine can decode both parameter objects. The fingerprint is built
    // in full and thrown away, so this costs as much as one side of a comparison.
    return planFingerprint(parameters).get() != nullptr;
}
} // namespace

// Plans

bool PlansLibrary::isUsableIdentifier(const PN<BaseString>& identifier) {
    // The identifier becomes part of a file name in pathForPlan, as it stands. One that
    // safeFileName would alter is refused instead of altered, since the plan couldn't be found
    // again under the identifier that the caller knows.
    return identifier && isSafeFileName(identifier->text()) &&
           safeFileName(identifier.nonNull())->text() == identifier->text();
}

bool PlansLibrary::isPlan(const PN<BaseDictionary>& plan) {
    const PN<BaseString> format = BaseDictionary::stringForKey(plan, "format");
    // Looks only at the format and at the presence of the two texts. A plan that passes may still
    // have parameters that can't be decoded, so code that needs them has to check them itself.
    return format && format->text() == "diveplan" && BaseDictionary::stringForKey(plan, "id") &&
           BaseDictionary::stringForKey(plan, "name");
}

bool PlansLibrary::isValidPlanRecord(const NN<BaseDictionary>& plan) {
    return isPlan(plan) && isUsableIdentifier(BaseDictionary::stringForKey(plan, "id")) &&
           isValidPlan(parametersOf(plan));
}

PN<BaseDictionary> PlansLibrary::readPlanFile(const NN<BaseString>& path) {
    constexpr uint64_t refillSize = 65536;
    const PN<BaseDictionary> plan = asBaseDictionary(JSONParser::parseFile(path, refillSize));
    // A file that holds valid JSON of another kind ends up as null as well, so callers needn't
    // tell the cases apart.
    return isPlan(plan) ? plan : nullptr;
}

// Files

NN<BaseString> PlansLibrary::plansDirectory() {
    return StoragePaths::privateDirectory()->stringByAppendingPathComponent("Dive plans");
}

NN<BaseString> PlansLibrary::pathForPlan(const NN<BaseString>& identifier) const {
    return directory_->stringByAppendingPathComponent(
        BaseString::stringWithFormat("%S.diveplan", identifier));
}

bool PlansLibrary::writePlanFile(const NN<BaseDictionary>& plan) const {
    // The plan's own "id" decides which file is replaced. It must be present, and callers have to
    // make sure that it can be used as a file name.
    const NN<BaseString> path = pathForPlan(BaseDictionary::stringForKey(plan, "id").nonNull());
    // Done at each write, as the folder may not exist yet when the first plan is saved.
    BaseFile::createDirectoryAtPath(directory_, true);
    if (BaseFile::writeStringAtomically(path, jsonText(plan)))
        return true;
    DebugManager::log(LogLevel::Error, "Unable to write the dive plan %S", path);
    return false;
}

PN<BaseDictionary> PlansLibrary::loadPlan(const PN<BaseString>& identifier) const {
    // The check comes before a path is built, so callers may pass null or any text from a host.
    // The methods that change plans count on this.
    return isUsableIdentifier(identifier) ? readPlanFile(pathForPlan(identifier.nonNull())) : nullptr;
}

// The list

namespace {
void describeDive(const PN<BaseDictionary>& values, const NN<BaseDictionary>& summary) {
    const auto dive = makeObject<DiveParameters>();
    // A plan whose parameters can't be decoded stays in the list, only without these entries. The
    // same goes for describeComputation.
    if (!dive->decodeFromDictionary(values))
        return;
    // The sum over all levels in seconds, the unit of getDuration; it is not converted to minutes
    // here.
    double bottomTime = 0;
    for (const auto& level : DiveParameters::Instructions::items(dive->getLevels()))
        bottomTime += level->getDuration();
    const PN<DiveInstruction> deepest = dive->getDeepestInstruction();
    const auto gases = makeObject<BaseArray>();
    for (const auto& gas : GasBlends::items(dive->getGasBlendsAvailable()))
        gases->addObject(gas->getName());
    // Without any level there is no deepest one, and the depth is 0.
    summary->setObjectsForKeys({{"max_depth", deepest ? deepest->getDepth() : 0.0},
                                {"bottom_time", bottomTime},
                                {"gases", gases},
                                {"dive_mode", logNameOf(dive->getDiveMode())}});
}

void describeComputation(const PN<BaseDictionary>& values, const NN<BaseDictionary>& summary) {
    const auto parameters = makeObject<ComputationParameters>();
    if (!parameters->decodeFromDictionary(values))
        return;
    const auto [low, high] = parameters->getGradientFactors();
    // Factors are fractions: 0.3 and 0.85 become "30/85". Rounding matters, because 0.29 * 100 is
    // slightly below 29 in floating point and would be cut to 28.
    summary->setObjectsForKeys(
        {{"previous_dives", BaseArray::count(parameters->getDives())},
         {"gradient_factors",
          BaseString::stringWithFormat("%d/%d", std::lround(low * 100), std::lround(high * 100))}});
}
} // namespace

NN<BaseArray> PlansLibrary::scanPlanFiles() const {
    auto summaries = makeObject<BaseArray>();
    // Works without the lock: files are replaced whole, so a read gets either the old or the new
    // version. A file deleted after the listing just fails to be read and is left out.
    for (const auto& path : BaseStringArray::items(
             BaseFile::listFilesWithExtension(directory_, "diveplan"_S, BaseFile::ListFullPaths))) {
        // Releases the temporary objects of each plan at once, instead of piling up those of the
        // whole folder.
        BaseAutoreleasePool pool;
        const PN<BaseDictionary> plan = readPlanFile(path);
        if (!plan) {
            DebugManager::log(LogLevel::Warning, "Ignoring the unreadable dive plan %S", path);
            continue;
        }
        const auto summary = makeObject<BaseDictionary>();
        for (const char* name : {"id", "name", "folder", "created", "modified"}) {
            const NN<BaseString> key = BaseString::stringWithBytes(name);
            summary->setObjectForKey(BaseDictionary::objectForKey(plan, key), key);
        }
        const Parameters parameters = parametersOf(plan);
        describeDive(parameters.dive, summary);
        describeComputation(parameters.computation, summary);
        summaries->addObject(summary);
    }
    // Newest means last changed, not last created. The comparison is strict, as a sort needs it:
    // for equal times neither comes first.
    summaries->sortUsingComparator([](const NN<BaseObject>& a, const NN<BaseObject>& b) {
        return modifiedOf(asBaseDictionary(a)) > modifiedOf(asBaseDictionary(b));
    });
    return summaries;
}

NN<BaseDictionary> PlansLibrary::folderCounts(const NN<BaseArray>& summaries) {
    // Works on the result of scanPlanFiles, so that one scan serves the list, the folders and the
    // counts.
    auto counts = makeObject<BaseDictionary>();
    for (const auto& summary : BaseArray::items(summaries)) {
        const PN<BaseString> folder = BaseDictionary::stringForKey(asBaseDictionary(summary), "folder");
        // Two plans in "Reef" and one without a folder give {"Reef": 2}. Folders aren't stored
        // anywhere else, so one disappears with the last plan that names it.
        if (!isEmpty(folder))
            counts->setObjectForKey(BaseDictionary::intForKey(counts, folder) + 1, folder);
    }
    return counts;
}

NN<BaseStringArray> PlansLibrary::folders(const NN<BaseArray>& summaries) {
    // The keys of the counts name each folder once, however many plans are in it.
    return BaseDictionary::allKeyStrings(folderCounts(summaries), KeyOrder::Sorted);
}

// Changes

PN<BaseString> PlansLibrary::savePlan(const PN<BaseString>& identifier, const PN<BaseString>& name,
                                      const PN<BaseString>& folder, const Parameters& parameters) {
    // Only null makes a new plan. An identifier without a stored plan is refused further down and
    // creates nothing.
    if (!identifier)
        return saveNewPlan(name, folder, parameters);
    // Checked before the lock is taken, so that decoding doesn't hold up other threads.
    if (isEmpty(name) || !isValidPlan(parameters))
        return nullptr;
    const Lock lock(mutex_);
    const PN<BaseDictionary> stored = loadPlan(identifier);
    if (!stored)
        return nullptr;
    const double now = timeOfChange(stored);
    // The whole plan is replaced except for its creation time, which falls back to now if the file
    // has none. A null folder takes the plan out of its folder here, whereas renamePlan would
    // leave it there.
    const bool isWritten = writePlanFile(makePlan(identifier.nonNull(), name.nonNull(), folder, parameters,
                                                  BaseDictionary::doubleForKey(stored, "created", now), now));
    return isWritten ? identifier : nullptr;
}

PN<BaseString> PlansLibrary::saveNewPlan(const PN<BaseString>& name, const PN<BaseString>& folder,
                                         const Parameters& parameters) {
    if (isEmpty(name) || !isValidPlan(parameters))
        return nullptr;
    // A single reading of the clock, so that a new plan has equal times of creation and change.
    const double now = BaseDate::getTimestamp();
    const NN<BaseString> identifier = newIdentifier();
    return writePlanFile(makePlan(identifier, name.nonNull(), folder, parameters, now, now))
               ? PN<BaseString>(identifier)
               : nullptr;
}

bool PlansLibrary::renamePlan(const PN<BaseString>& identifier, const PN<BaseString>& name,
                              const PN<BaseString>& folder) {
    const Lock lock(mutex_);
    const PN<BaseDictionary> plan = loadPlan(identifier);
    // A null name passes, as it means no change; an empty one is refused, since savePlan doesn't
    // allow it either.
    if (!plan || (name && isEmpty(name)))
        return false;
    if (name)
        plan->setObjectForKey(name, "name");
    if (folder)
        plan->setObjectForKey(isEmpty(folder) ? nullptr : folder, "folder");
    // Comes from the time still in the plan, and is set even if neither name nor folder was given.
    // The new time is what makes the sync send the plan again.
    plan->setObjectForKey(timeOfChange(plan), "modified");
    return writePlanFile(plan.nonNull());
}

PN<BaseString> PlansLibrary::duplicatePlan(const PN<BaseString>& identifier, const PN<BaseString>& name) {
    // A missing plan isn't caught here but left to the checks in saveNewPlan. The copy gets its
    // own identifier and times.
    const PN<BaseDictionary> plan = loadPlan(identifier);
    return saveNewPlan(isEmpty(name) ? BaseDictionary::stringForKey(plan, "name") : name,
                       BaseDictionary::stringForKey(plan, "folder"), parametersOf(plan));
}

bool PlansLibrary::deletePlan(const PN<BaseString>& identifier) {
    const Lock lock(mutex_);
    const PN<BaseDictionary> plan = loadPlan(identifier);
    const std::optional<SyncState> state = readState();
    // Asks for the file and not for a readable plan, so that a damaged one can be deleted too; its
    // time then counts as 0 and the clock decides.
    if (!state || !isUsableIdentifier(identifier) ||
        !BaseFile::isFileAtPath(pathForPlan(identifier.nonNull())))
        return false;
    // The deletion is recorded before the file goes: else the other devices would bring the plan back.
    const double pushed = BaseDictionary::doubleForKey(state->pushed(), identifier);
    state->pushed()->removeObjectForKey(identifier);
    // Not before the plan's last change, which other devices would keep.
    state->deleted()->setObjectForKey(std::max(BaseDate::getTimestamp(), modifiedOf(plan)), identifier);
    // Without a stored record the file stays, and nothing has changed on disk.
    if (!state->write())
        return false;
    if (BaseFile::deleteFile(pathForPlan(identifier.nonNull()), BaseFile::DeleteForGood))
        return true;
    // The record is taken back only while the file is still there; if it has gone all the same,
    // the deletion stands.
    if (BaseFile::isFileAtPath(pathForPlan(identifier.nonNull()))) {
        state->pushed()->setDoubleForKey(pushed, identifier);
        state->deleted()->removeObjectForKey(identifier);
        std::ignore = state->write(); // pendingChanges leaves out deletions of plans that are there
    }
    return false;
}

std::optional<bool> PlansLibrary::isModified(const PN<BaseString>& identifier,
                                             const Parameters& parameters) const {
    // Only the parameters are compared; a different name or folder doesn't count as a
    // modification.
    const PN<BaseString> stored = planFingerprint(parametersOf(loadPlan(identifier)));
    const PN<BaseString> given = planFingerprint(parameters);
    if (!stored || !given)
        return std::nullopt;
    return stored->text() != given->text();
}

// Export and import

namespace {
// In a folder of its own, so that the file can have the plan's name.
PN<BaseString> exportToTemporaryFolder(const NN<BaseDictionary>& plan) {
    const PN<BaseString> folder = BaseFile::createPrivateTemporaryFolder();
    if (!folder)
        return nullptr;
    // A plan's name is free text and may hold characters that a file name can't, hence
    // safeFileName. The name inside the file stays as it is.
    const NN<BaseString> path =
        BaseFile::osPath(folder->stringByAppendingPathComponent(BaseString::stringWithFormat(
            "%S.diveplan", safeFileName(BaseDictionary::stringForKey(plan, "name").nonNull()))));
    if (BaseFile::writeStringAtomically(path, jsonText(plan)))
        return path;
    DebugManager::log(LogLevel::Error, "Unable to export the dive plan to %S", path);
    return nullptr;
}
} // namespace

PN<BaseString> PlansLibrary::exportPlan(const PN<BaseString>& identifier) const {
    const PN<BaseDictionary> plan = loadPlan(identifier);
    // The stored plan goes out whole, with its identifier, folder and times.
    return plan ? exportToTemporaryFolder(plan.nonNull()) : nullptr;
}

PN<BaseString> PlansLibrary::exportCurrentPlan(const PN<BaseString>& name, const Parameters& parameters) {
    if (isEmpty(name) || !isValidPlan(parameters))
        return nullptr;
    const double now = BaseDate::getTimestamp();
    // Nothing is added to the library. The new identifier is there because isPlan demands one when
    // the file is read again; importPlan doesn't keep it.
    return exportToTemporaryFolder(makePlan(newIdentifier(), name.nonNull(), nullptr, parameters, now, now));
}

PN<BaseString> PlansLibrary::importPlan(const NN<BaseString>& path) {
    const PN<BaseDictionary> plan = readPlanFile(path);
    // Takes over only the name, the folder and the parameters. Since the plan gets a new
    // identifier, importing a file twice gives two plans and replaces none.
    return saveNewPlan(BaseDictionary::stringForKey(plan, "name"),
                       BaseDictionary::stringForKey(plan, "folder"), parametersOf(plan));
}
