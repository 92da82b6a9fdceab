#include "Core/IO/BaseFile.h"
#include "DiveLog/Exchange/DiveLogArchive.h"
#include "DiveLog/Exchange/DiveLogExchange.h"
#include "DiveLog/LogEntry.h"
#include "Platform/HeapMemory.h"

#include <algorithm>
#include <set>
#include <string>

namespace {
using Log = NN<DiveLogDatabase>;

enum class FileFormat : uint8_t { Unknown, UDDF, SubsurfaceXML, Archive };

FileFormat detectDiveLogFormat(const PN<BaseString>& path) {
    constexpr uint64_t headLength = 1024;
    const Owned<BaseFile> file = BaseFile::openAtPath(path, BaseFile::OpenRead);
    if (!file)
        return FileFormat::Unknown;
    const std::span<const uint8_t> bytes = file->readChunk(headLength);
    const std::string_view head(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (head.starts_with("PK\3\4"))
        return FileFormat::Archive;
    if (head.find("<uddf") != std::string_view::npos)
        return FileFormat::UDDF;
    return head.find("<divelog") != std::string_view::npos ? FileFormat::SubsurfaceXML : FileFormat::Unknown;
}

std::optional<ImportedDives> readFile(const Log& log, const PN<BaseString>& path, FileFormat format,
                                      double deviceUTCOffset) {
    const auto contents = [&] { return BaseFile::readContentsAtPath(path).nonNull(); };
    switch (format) {
    case FileFormat::UDDF:
        return importUDDF(contents(), deviceUTCOffset);
    case FileFormat::SubsurfaceXML:
        return importSubsurfaceXML(contents(), deviceUTCOffset);
    case FileFormat::Archive:
        return importDiveLogArchive(path.nonNull(), log);
    case FileFormat::Unknown:
        break;
    }
    return std::nullopt;
}

// Puts the dives of one file into the log. A dive with the identity of a stored one, as in an archive, is
// merged with it when it is later. The others are told apart by what they say; those that are there already
// are skipped. An odd value costs no dive: it is left out.
class Import {
public:
    Import(const Log& log, FileFormat format) : log_(log), isArchive_(format == FileFormat::Archive) {}

    // Commits the dives together, since a commit for each would take longer than all the rest.
    void save(std::span<const ImportedDives::Dive> dives);

    const std::vector<Owned<BaseString>>& created() const { return created_; }
    const std::vector<Owned<BaseString>>& updated() const { return updated_; }
    bool hasFailed() const { return hasFailed_; } // to write the log

private:
    enum class Outcome : uint8_t { Created, Updated, Skipped };
    struct Span {
        explicit Span(const LogEntry& entry)
            : start(entry.start()), end(start + entry.duration()), depth(entry.maxDepth()),
              typedNumber(BaseDictionary::arrayForKey(entry.dictionary(), "samples") ? 0 : entry.number()) {}
        double start, end, depth;
        int64_t typedNumber; // of a dive without a profile; 0 for none
    };

    Outcome saveDive(const NN<LogEntry>& imported);
    bool isNewInFile(const Span& dive) const;

    const Log& log_;
    const bool isArchive_;
    bool hasFailed_ = false;
    int64_t nextNumber_ = 1;
    std::vector<Owned<BaseString>> created_, updated_; // identifiers
    std::set<std::string, std::less<>> newIds_;        // of the dives that the log didn't hold before
    std::vector<Span> newSpans_;                       // the same ones, oldest first
};

// Short dives follow each other within minutes, so two of a file are one only when they overlap: a dive that
// two computers recorded. Typed dives that the file counts apart are never one: of old ones it often knows
// only the day, and they all begin at midnight.
bool Import::isNewInFile(const Span& dive) const {
    constexpr double longestGap = 300; // s
    for (auto other = newSpans_.rbegin();
         other != newSpans_.rend() && dive.start - other->start <= longestGap; ++other) {
        const bool isCountedApart =
            dive.typedNumber && other->typedNumber && dive.typedNumber != other->typedNumber;
        if (!isCountedApart && std::fabs(other->depth - dive.depth) <= 0.1 * dive.depth &&
            (dive.start == other->start || dive.start < other->end))
            return false;
    }
    return true;
}

Import::Outcome Import::saveDive(const NN<LogEntry>& imported) {
    NN<LogEntry> entry = imported;
    Outcome outcome = Outcome::Created;
    if (isArchive_) {
        if (const PN<LogEntry> stored = log_->entryByUuid(entry->uuid())) {
            if (entry->modified() <= stored->modified())
                return Outcome::Skipped;
            entry = LogEntry::merge(stored.nonNull(), entry);
            outcome = Outcome::Updated;
        }
    } else {
        entry->dropInvalidValues();
        const auto isOlder = [&](const NN<BaseString>& uuid) { return !newIds_.contains(uuid->text()); };
        if (!isNewInFile(Span(*entry)) ||
            log_->entryNearTime(entry->dictionary(), DiveLogDatabase::Fingerprinted::Include, isOlder))
            return Outcome::Skipped;
        entry->setModified(LogEntry::currentTime());
    }
    const Span span(*entry); // with the number that the file gives it
    if (outcome == Outcome::Created && !entry->number())
        entry->setNumber(nextNumber_); // the log would look for it among all its dives
    if (!log_->saveEntry(entry)) {
        hasFailed_ |= BaseDictionary::count(entry->validate()) == 0;
        return Outcome::Skipped;
    }
    nextNumber_ = std::max(nextNumber_, entry->number() + 1);
    if (outcome == Outcome::Created) {
        newIds_.emplace(entry->uuid()->text());
        newSpans_.push_back(span);
    }
    return outcome;
}

void Import::save(std::span<const ImportedDives::Dive> dives) {
    std::vector<Owned<BaseString>> created, updated;
    SQLTransaction change = log_->transaction("ImportDives");
    nextNumber_ = log_->nextNumber();
    for (const ImportedDives::Dive& dive : dives) {
        const BaseAutoreleasePool pool;
        const PN<LogEntry> entry = LogEntry::entryWithText(dive.text);
        const Outcome outcome = entry ? saveDive(entry.nonNull()) : Outcome::Skipped;
        if (outcome != Outcome::Skipped)
            (outcome == Outcome::Created ? created : updated).emplace_back(entry->uuid());
    }
    if (!change.commit()) {
        hasFailed_ = true;
        return;
    }
    std::ranges::move(created, std::back_inserter(created_));
    std::ranges::move(updated, std::back_inserter(updated_));
}
} // namespace

void importDives(const NN<DiveLogDatabase>& log, ApiHandlerContext& context) {
    constexpr size_t divesPerCommit = 100; // meanwhile other threads wait for the log
    const PN<BaseString> path = BaseDictionary::stringForKey(context.parameters, "path");
    const double deviceUTCOffset = BaseDictionary::numberForKey(context.parameters, "device_utc_offset", 0,
                                                                BaseObject::NumberTexts::Accept);
    context.logOthersThan({"path", "device_utc_offset"}, context.parameters);
    const auto uuids = makeObject<BaseArray>();
    {
        const BaseAutoreleasePool pool;
        const FileFormat format = detectDiveLogFormat(path);
        std::optional<ImportedDives> file = readFile(log, path, format, deviceUTCOffset);
        if (!file)
            return context.rejectParameters({"path"});
        std::ranges::stable_sort(file->dives, {}, &ImportedDives::Dive::start);
        Import import(log, format);
        const std::span<const ImportedDives::Dive> dives = file->dives;
        for (size_t i = 0; i < dives.size(); i += divesPerCommit)
            import.save(dives.subspan(i, std::min(divesPerCommit, dives.size() - i)));
        // Those of dives that the log didn't take.
        if (file->photoFiles)
            log->deletePhotoFiles(file->photoFiles);
        for (const auto* const list : {&import.created(), &import.updated()})
            for (const Owned<BaseString>& uuid : *list)
                uuids->addObject(uuid);
        if (import.hasFailed() || file->lacksPhotos)
            context.status = HeadlessInterfaceStatus::ExceptionWhenComputingValue;
        else
            context.answer->setObjectsForKeys(
                {{"created", import.created().size()},
                 {"updated", import.updated().size()},
                 {"skipped", dives.size() + file->unusableCount - BaseArray::count(uuids)},
                 {"uuids", uuids}});
    }
    Platform::returnFreedMemory();
    DiveLogTarget::notifyDidChange(uuids);
}

void addExchangeAPIs(DiveLogTarget& target) {
    target.addLogAPI("import"_S, importDives);
    target.addLogAPI("export"_S, exportDives);
    target.addLogAPI("computer_data"_S, getComputerData);
    target.addLogAPI("computer_data_export"_S, exportComputerData);
}
