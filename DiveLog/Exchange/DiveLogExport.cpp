/*
 * Answers the exports and the data of a single dive. An export passes the log's dives through a
 * callback to a writer, piece by piece, into a file of a new folder. The count and whether all
 * dives could be read are therefore known only after the writer has returned, and both are checked
 * or used just then. A failure on the way leaves no folder behind and sets a status in place of an
 * answer. The data of a single dive needs no file and goes straight into the answer.
 */
#include "Core/IO/BaseFile.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveReplay.h"
#include "DiveLog/Exchange/DiveLogArchive.h"
#include "DiveLog/Exchange/DiveLogExchange.h"
#include "DiveLog/LogEntry.h"
#include "Platform/HeapMemory.h"

namespace {
// A null write marks the format that isn't plain text: it needs the log itself for its photos, so
// exportDives() takes another path for it.
struct TextFormatOfDives {
    std::string_view name;
    const char* extension;
    bool (*write)(DiveSource dives, WritePiece write);
};
constexpr TextFormatOfDives textFormats[] = {
    {"uddf", "uddf", exportUDDF},
    {"subsurface", "ssrf", exportSubsurfaceXML},
    {"csv", "csv", exportCSV},
    {"divelog", "divelog", nullptr}, // the archive
};

// The download isn't part of the dive: it is found by the fingerprint that the dive keeps under
// "computer".
PN<BaseDictionary> keptDownload(const NN<DiveLogDatabase>& log, const NN<BaseDictionary>& dive) {
    return log->keptComputerDownload(asBaseString(
        BaseDictionary::objectForKey(BaseDictionary::dictionaryForKey(dive, "computer"), "fingerprint")));
}

// Answers the file that `write` makes in a new folder, null for none, and the number of dives in it.
void answerWithFile(ApiHandlerContext& context, const uint32_t& count,
                    FunctionRef<PN<BaseString>(const NN<BaseString>& folder)> write) {
    // Without a folder nothing is written, the path stays null and the call ends like a failed
    // export.
    const PN<BaseString> folder = BaseFile::createPrivateTemporaryFolder();
    PN<BaseString> path;
    if (folder) {
        const BaseAutoreleasePool pool;
        path = write(folder.nonNull());
    }
    // Only after the pool has ended, when the objects of the export have been released.
    Platform::returnFreedMemory();
    // The count is a reference because write() raises it: a copy made at the call would still be 0
    // here.
    if (path)
        return (void)context.answer->setObjectsForKeys({{"path", path}, {"count", count}});
    // Takes a partly written file along, and doesn't mind a folder that is already gone.
    BaseFile::deleteFile(folder, BaseFile::DeleteContents | BaseFile::MissingIsDeleted);
    context.status = HeadlessInterfaceStatus::ExceptionWhenComputingValue;
}

// Every piece reports whether it could be written, so a writer can stop at the first failure.
bool writeFile(const NN<BaseString>& path, FunctionRef<bool(WritePiece write)> writeContents) {
    return BaseFile::replaceContents(path, nullptr, [&](BaseFile& file) {
        return writeContents([&](TextView piece) { return file.writeString(piece); });
    });
}

// Marked with where its gradient factors come from; null when the dive has no profile.
PN<BaseDictionary> replay(const NN<BaseDictionary>& dive) {
    constexpr double lowestFactor = 0.1; // less is no gradient factor of a dive
    constexpr double usualLow = 0.3, usualHigh = 0.7;
    const double low = BaseDictionary::numberForKey(dive, "gf_low");
    const double high = BaseDictionary::numberForKey(dive, "gf_high");
    const char* source = "dive";
    PN<BaseDictionary> result;
    // Both must be usable: 0.3 and 0.8 are taken as they are, while 0.05 and 0.8 lead to the fit,
    // as does a missing value.
    if (low > lowestFactor && high > lowestFactor) {
        result = replayComputerDiveFull(dive, low, high);
    } else {
        source = "fitted";
        // Null when the dive gives nothing to fit to; the usual factors are the last resort.
        result = fitGradientFactors(dive);
        if (!result) {
            source = "default";
            result = replayComputerDiveFull(dive, usualLow, usualHigh);
        }
    }
    if (result)
        result->setObjectForKey(source, "gf_source");
    return result;
}
} // namespace

void exportDives(const NN<DiveLogDatabase>& log, ApiHandlerContext& context) {
    const PN<BaseString> formatName = BaseDictionary::stringForKey(context.parameters, "format");
    // Looks for the exact name, so an extension such as "ssrf" is rejected like a missing format.
    const auto* const format = std::ranges::find(textFormats, TextView(formatName), &TextFormatOfDives::name);
    if (format == std::end(textFormats))
        return context.rejectParameters({"format"});
    const PN<BaseArray> uuids = BaseDictionary::arrayForKey(context.parameters, "uuids");
    context.logOthersThan({"format", "uuids"}, context.parameters);
    uint32_t count = 0;
    bool isComplete = true;
    // The writers call this when they are ready for the dives. It sets the count and isComplete as
    // a side effect, so neither means anything before a writer has run.
    const auto dives = [&](FunctionRef<void(const NN<BaseDictionary>&)> use) {
        const auto useEntry = [&](const NN<LogEntry>& entry) {
            use(format->write ? entry->dictionary() : entry->version());
            ++count;
        };
        isComplete = log->allEntries(useEntry, uuids);
    };
    answerWithFile(context, count, [&](const NN<BaseString>& folder) -> PN<BaseString> {
        const NN<BaseString> path = folder->stringByAppendingPathComponent(
            BaseString::stringWithFormat("Dive log.%s", format->extension));
        const auto writeDives = [&](WritePiece write) { return format->write(dives, write); };
        const bool isWritten =
            format->write ? writeFile(path, writeDives) : exportDiveLogArchive(dives, log, path);
        // A file can be written without an error and still lack a dive that couldn't be read. It
        // then counts as failed, and answerWithFile() deletes it.
        return isWritten && isComplete ? PN<BaseString>(path) : nullptr;
    });
}

void getComputerData(const NN<DiveLogDatabase>& log, ApiHandlerContext& context) {
    const PN<LogEntry> entry = log->entryByUuid(BaseDictionary::stringForKey(context.parameters, "uuid"));
    if (!entry)
        return context.rejectParameters({"uuid"});
    const NN<BaseDictionary>& dive = entry->dictionary();
    // A dive without a profile has no replay, and the key is then absent from the answer.
    context.answer->setObjectsForKeys(
        {{"dive", dive}, {"downloaded", keptDownload(log, dive)}, {"replay", replay(dive)}});
}

void exportComputerData(const NN<DiveLogDatabase>& log, ApiHandlerContext& context) {
    uint32_t count = 0;
    const auto writeDives = [&](WritePiece write) {
        bool isWritten = write("{\"dives\":[");
        const bool isComplete = log->entriesWithComputerData([&](const NN<BaseDictionary>& dive) {
            const NN<BaseDictionary> item = BaseDictionary::dictionaryWithKeysAndValues(
                {{"dive", dive}, {"downloaded", keptDownload(log, dive)}});
            // The count is also the separator's condition: 0 puts nothing before the first dive,
            // and each later one gets a comma.
            isWritten = isWritten && write(count++ ? "," : "") &&
                        write(BaseObject::toStringWithFormat(item, TextFormat::hostJSON));
        });
        // The end is written only when all dives were read and written; otherwise the file is
        // given up.
        return isComplete && isWritten && write("]}");
    };
    answerWithFile(context, count, [&](const NN<BaseString>& folder) -> PN<BaseString> {
        // How many there are shows only in the end.
        const NN<BaseString> unnamed = folder->stringByAppendingPathComponent("dive_computer_data.json");
        if (!writeFile(unnamed, writeDives))
            return nullptr;
        // The count is final only now that the file is written: one dive gives
        // "dive_computer_data_1.json".
        const NN<BaseString> path = folder->stringByAppendingPathComponent(
            BaseString::stringWithFormat("dive_computer_data_%u.json", count));
        // If the renaming fails, the finished file is deleted with its folder, as no path is
        // answered.
        return BaseFile::movePath(unnamed, path) ? PN<BaseString>(path) : nullptr;
    });
}
