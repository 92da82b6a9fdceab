/*
 * Runs a download as a conversation in a fixed order: identity, list of dives, the log of each
 * dive, and the request that ends it. A step that fails returns false or nothing, which stops the
 * ones after it, and the reason is held in outcome_; without one the download counts as completed.
 * The logbook base must be read before any log, as the dives' addresses are relative to it. The
 * manifest fills dives_, which is then worked through in order, while report_ keeps track of the
 * current dive. isWhole_ collects signs of mixed-up answers and in the end decides isComplete.
 */
#include "DiveComputers/Download/ShearwaterConnection.h"

#include "DiveComputers/Download/BigEndian.h"
#include "DiveComputers/Download/ShearwaterLogDecoder.h"

#include <algorithm>
#include <charconv>
#include <set>

namespace {
Owned<BaseBuffer> fingerprintBuffer(uint32_t fingerprint) {
    // Highest byte first, as in the computer's logs: 0x6553F300 becomes 65 53 F3 00. fingerprintIn
    // reads it back the same way.
    const uint8_t bytes[] = {static_cast<uint8_t>(fingerprint >> 24), static_cast<uint8_t>(fingerprint >> 16),
                             static_cast<uint8_t>(fingerprint >> 8), static_cast<uint8_t>(fingerprint)};
    return Owned<BaseBuffer>(BaseBuffer::bufferWithBytes(bytes, sizeof bytes));
}

// None for null and for a fingerprint of another family of computers.
std::optional<uint32_t> fingerprintIn(const PN<BaseBuffer>& buffer) {
    if (!buffer || buffer->length() != 4)
        return std::nullopt;
    return bigEndian({buffer->bytes(), 4});
}

// For computers that don't tell their model.
uint32_t modelOfHardware(uint16_t revision) {
    constexpr struct {
        uint32_t model;
        std::array<uint16_t, 10> revisions;
    } models[] = {
        {3, {0x0404, 0x0505, 0x0808, 0x0838, 0x08A5, 0x0909, 0x0B0B, 0x7828, 0x7B2C, 0x8838}},
        {4, {0x0606, 0x0A0A}},
        {5, {0x0707}},
        {6, {0x0C0D, 0x425B, 0x7C2D, 0x8D6C}},
        {7, {0x0E0D, 0x7E2D}},
        {8, {0x0F0F, 0x0F10, 0x1F0A, 0x1F0F, 0x1F10, 0x1F1A}},
        {9, {0x1512, 0x1613, 0x2623, 0x63A5}},
    };
    // The shorter lists are filled up with zeros, so without the test of the revision a 0 would
    // match model 4.
    for (const auto& [model, revisions] : models)
        if (revision && std::ranges::count(revisions, revision))
            return model;
    return 0;
}
} // namespace

DownloadOutcome ShearwaterConnection::run(DownloadListener& listener) {
    listener.didProgress(0);
    if (identify(listener) && readManifest()) {
        listener.didProgress(0.05);
        if (downloadDives(listener))
            listener.didProgress(1);
    }
    constexpr uint8_t endDownload[] = {0x2E, 0x90, 0x20, 0x00}; // the computer leaves its Bluetooth screen
    // Sent after a failure too, as long as the link is up. It goes through sendRequest rather than
    // transact, since no answer is read here.
    if (link_.isConnected() && !link_.isDisconnected())
        sendRequest(endDownload);
    return outcome_.value_or(DownloadOutcome::Completed);
}

// Who it is

bool ShearwaterConnection::identify(DownloadListener& listener) {
    // Each question is asked only when the one before it has been answered, so a failure isn't
    // followed by more requests.
    const auto serial = readSerial();
    const auto firmware = serial ? readFirmware() : std::nullopt;
    const auto model = firmware ? readModelNumber() : std::nullopt;
    // The listener hears of the computer only once its logbook base is known to be supported.
    if (!model || !readLogbookBase())
        return false;
    modelNumber_ = *model;
    listener.didIdentify({*model, *serial, *firmware});
    return true;
}

std::optional<uint32_t> ShearwaterConnection::readSerial() {
    const auto data = readDataByIdentifier(0x8010);
    if (!data)
        return std::nullopt;
    const char* const begin = reinterpret_cast<const char*>(data->data());
    const char* const end = begin + data->size();
    uint32_t serial = 0;
    // The serial number comes as eight hexadecimal digits in text. Comparing the end pointer
    // refuses a partial parse: "1234567g" stops at the g.
    if (data->size() == 8 && std::from_chars(begin, end, serial, 16).ptr == end)
        return serial;
    decide(DownloadOutcome::UnreadableLog,
           BaseString::stringWithFormat("Malformed serial number (%u bytes)", data->size()));
    return std::nullopt;
}

// Such as "V84 Classic". A download can do without.
std::optional<uint32_t> ShearwaterConnection::readFirmware() {
    const auto data = readDataByIdentifier(0x8011);
    if (!data)
        return std::nullopt;
    // Nine digits are at most 999999999, which fits 32 bits; a tenth could overflow.
    constexpr ptrdiff_t maxDigits = 9;
    const auto isDigit = [](uint8_t byte) { return byte >= '0' && byte <= '9'; };
    // Takes the first run of digits: in "V84 Classic" it begins at the 8 and ends at the space,
    // which gives 84. Without digits both iterators are at the end and the version stays 0.
    const auto first = std::ranges::find_if(*data, isDigit);
    const auto last = std::find_if_not(first, first + std::min(data->end() - first, maxDigits), isDigit);
    uint32_t version = 0;
    for (auto digit = first; digit != last; ++digit)
        version = version * 10 + (*digit - '0');
    // Not a failure: the answer's bytes are noted in the report and 0, for unknown, is returned as
    // a value, so identify goes on.
    if (version == 0) {
        const auto digits = makeObject<BaseMutableString>();
        for (const uint8_t byte : *data)
            digits->appendFormat("%02X", byte);
        const NN<BaseString> message = BaseString::stringWithFormat(
            "No version in the firmware answer (%u bytes: %S)", data->size(), digits);
        addMessage(message);
        logWarning(message);
    }
    return version;
}

std::optional<uint32_t> ShearwaterConnection::readModelNumber() {
    const auto revision = readDataByIdentifier(0x8050);
    if (!revision)
        return std::nullopt;
    // Tested before the model is asked for, because the revision may be needed in its place.
    if (revision->size() > 4) {
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("Malformed hardware revision (%u bytes)", revision->size()));
        return std::nullopt;
    }
    bool isRefused = false;
    const auto model = readDataByIdentifier(0x8060, &isRefused);
    // Falls back on the low 16 bits of the revision: the bytes 07 07 give 0x0707 and so model 5. A
    // revision that isn't listed gives 0, which is still a value and lets the download go on.
    if (isRefused)
        return modelOfHardware(static_cast<uint16_t>(bigEndian(*revision)));
    if (!model)
        return std::nullopt;
    if (model->size() != 1) {
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("Malformed model number (%u bytes)", model->size()));
        return std::nullopt;
    }
    return model->front();
}

bool ShearwaterConnection::readLogbookBase() {
    const auto type = readDataByIdentifier(0x8021);
    if (!type)
        return false;
    if (type->size() != 9) {
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("Malformed logbook type (%u bytes)", type->size()));
        return false;
    }
    // The address is in bytes 1 to 4 of the nine.
    switch (const uint32_t address = numberAt(*type, 1)) {
    case 0x80000000:
        logbookBase_ = address;
        return true;
    // These three share one base for reading the logs, whichever of them the computer names.
    case 0x90000000:
    case 0xC0000000:
    case 0xDD000000:
        logbookBase_ = 0xC0000000;
        return true;
    default:
        decide(DownloadOutcome::UnknownModel,
               BaseString::stringWithFormat("Logbook base address %08X not supported", address));
        return false;
    }
}

// Its dives

bool ShearwaterConnection::readManifest() {
    constexpr uint32_t manifestAddress = 0xE0000000, pageSize = 1536;
    std::unordered_set<uint32_t> known;
    for (const auto& fingerprint : BaseArray::items<BaseBuffer>(before_.fingerprints))
        if (const auto number = fingerprintIn(fingerprint))
            known.insert(*number);

    uint32_t pageCount = 0, knownCount = 0;
    const char* end = nullptr;
    // Every page read so far is kept, so that a repeated one is noticed. An ordered set will do,
    // as vectors can be compared but have no standard hash.
    for (std::set<ByteList> pages; !end;) {
        // Each time the computer answers with its next page.
        auto page = readMemory(manifestAddress, pageSize, Packing::None);
        // A list with a gap isn't used: no dive is downloaded when a page fails.
        if (!page) {
            addMessage(BaseString::stringWithFormat("Manifest: page %u not read, after %u dives listed",
                                                    pageCount + 1, report_.listedDives));
            return false;
        }
        ++pageCount;
        const auto [newPage, isNew] = pages.insert(std::move(*page));
        end = isNew ? readManifestPage(*newPage, known, knownCount) : "last page"; // else it never ends
        isWhole_ &= isNew;
    }
    report_.divesToDownload = static_cast<uint32_t>(dives_.size());
    addMessage(
        BaseString::stringWithFormat("Manifest: %u pages, %u dives listed, %u known, %u to download (%s)",
                                     pageCount, report_.listedDives, knownCount, dives_.size(), end));
    return true;
}

const char* ShearwaterConnection::readManifestPage(Bytes page, const std::unordered_set<uint32_t>& known,
                                                   uint32_t& knownCount) {
    constexpr size_t recordSize = 32;
    constexpr uint32_t dive = 0xA5C4, deletedDive = 0x5A23;
    // The stop counts only when no usable fingerprint is known. A list whose entries all have a
    // wrong length leaves the set empty, and then the stop applies.
    const auto stop = known.empty() ? fingerprintIn(before_.newest) : std::nullopt;
    // A page of 1536 bytes holds 48 records. When all of them are dives, the end hasn't been seen
    // and the next page is needed.
    for (size_t offset = 0; offset < page.size(); offset += recordSize) {
        const Bytes record = page.subspan(offset, recordSize);
        const uint32_t type = wordAt(record, 0);
        // Skipped, not taken for the end, since older dives may follow.
        if (type == deletedDive)
            continue;
        if (type != dive)
            return "last page";
        const uint32_t fingerprint = numberAt(record, 4);
        // Set before the stop is tested, so the report names the newest dive even when there is
        // nothing new to download.
        if (!report_.newestFingerprint)
            report_.newestFingerprint = fingerprintBuffer(fingerprint);
        // An empty optional equals no number, so without a stop this never holds.
        if (stop == fingerprint)
            return "log marker";
        const ListedDive listed{fingerprint, numberAt(record, 20)};
        // The same dive at the same address was listed before, so this page overlaps an earlier
        // one.
        if (std::ranges::count(dives_, listed)) {
            isWhole_ = false;
            continue;
        }
        ++report_.listedDives;
        if (known.contains(fingerprint))
            ++knownCount;
        else
            dives_.push_back(listed);
    }
    return nullptr;
}

bool ShearwaterConnection::downloadDives(DownloadListener& listener) {
    for (const ListedDive& dive : dives_) {
        const BaseAutoreleasePool pool;
        ++report_.currentDive;
        report_.currentFingerprint = fingerprintBuffer(dive.fingerprint);
        // False comes from a failure and from a stop by the listener, but only a failure has set
        // outcome_. Either way the report keeps the current dive and isn't marked complete.
        if (!downloadDive(dive, listener))
            return !outcome_;
    }
    report_.currentDive = 0;
    report_.currentFingerprint = nullptr;
    report_.isComplete = isWhole_;
    return true;
}

// False when the download ends with this dive. One that can't be decoded is left out, and it goes on.
bool ShearwaterConnection::downloadDive(const ListedDive& dive, DownloadListener& listener) {
    constexpr uint32_t largestLog = 0xFFFFFF; // its size isn't known before
    const uint32_t number = report_.currentDive, count = report_.divesToDownload;
    // With the size unknown, the request names the largest one that its three size bytes can hold.
    const auto log = readMemory(logbookBase_ + dive.address, largestLog, Packing::Packed);
    if (!log) {
        addMessage(BaseString::stringWithFormat("Dive %u of %u (offset %08X) not read", number, count,
                                                dive.address));
        return false;
    }
    // A log carries its fingerprint in bytes 12 to 15. If it differs from the listed one, the
    // computer has sent another dive. A shorter log has none to compare.
    isWhole_ &= log->size() < 16 || numberAt(*log, 12) == dive.fingerprint;
    ShearwaterLogDecoder decoder(*log, modelNumber_);
    std::optional<DownloadedDive> decoded = decoder.decodeDive();
    // The list has taken the first 5 percent and the dives share the rest: the first of four gives
    // 0.2875. It comes before the test, so a dive that is left out moves the progress too. The
    // count can't be zero while a dive is being read.
    listener.didProgress(number * 0.95 / count + 0.05);
    if (!decoded) {
        const NN<BaseString> reason =
            BaseString::stringWithFormat("Dive %u of %u: %S", number, count, decoder.error());
        report_.leftOut->addObject(reason);
        addMessage(BaseString::stringWithFormat("Left out: %S", reason));
        logWarning(BaseString::stringWithFormat("dive left out, %S", reason));
        // isWhole_ stays as it is: a dive left out with its reason doesn't make the download
        // incomplete.
        return true;
    }
    // Taken from the log, not from the list, so that the record names the dive it really holds
    // even if the computer sent the wrong one.
    decoded->fingerprint = BaseBuffer::bufferWithBytes(log->data() + 12, 4);
    decoded->raw = BaseBuffer::bufferWithBytes(log->data(), log->size());
    if (listener.didDownloadDive(*decoded))
        return true;
    addMessage(BaseString::stringWithFormat("Stopped by the listener after dive %u of %u", number, count));
    return false;
}
