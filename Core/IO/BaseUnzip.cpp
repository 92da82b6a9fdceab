/*
 * Walks a zip archive with minizip, whose handle stands at one current entry. firstFile and
 * nextFile move it, fileFrom passes over folders, and currentEntry describes where it stands. A
 * File reads through the handle of its archive, so it has to be read before the handle moves on.
 * All reading of contents goes through forEachPiece, which knows only after the last piece whether
 * size and CRC are right: until it has answered true, the pieces prove nothing.
 */
#include "Core/IO/BaseUnzip.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/EncryptedEntry.h"
#include "Core/Utility/DebugManager.h"

#include <algorithm>
#include <limits>
#include <string>

#include <minizip/unzip.h>

// A failure to open leaves archive_ null and isn't reported here; callers ask isOpen.
BaseUnzip::BaseUnzip(const NN<BaseString>& path, const PN<LocalTimeAdapter>& timeAdapter,
                     const PN<BaseString>& password)
    : archive_(unzOpen64(BaseFile::osPath(path)->bytes())), timeAdapter_(timeAdapter), password_(password) {}

BaseUnzip::~BaseUnzip() {
    unzClose(archive_);
}

// Entries

PN<BaseUnzip::File> BaseUnzip::currentEntry() {
    unz_file_info64 entry;
    // The first call tells the length of the name, the second fetches the name into a buffer of
    // that size.
    if (unzGetCurrentFileInfo64(archive_, &entry, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK)
        return nullptr;
    // minizip ends the name with a zero byte only where there is room for it.
    std::string name(entry.size_filename + 1, '\0');
    if (unzGetCurrentFileInfo64(archive_, nullptr, name.data(), name.size(), nullptr, 0, nullptr, 0) !=
        UNZ_OK)
        return nullptr;
    const auto number = [](uInt field) { return static_cast<int>(field); };
    const tm_unz& time = entry.tmu_date; // its months begin with 0
    return makeObject<File>(borrowNonNull(this), BaseString::stringWithBytes(name.c_str()),
                            BaseDate::dateWithComponents(
                                number(time.tm_year), number(time.tm_mon + 1), number(time.tm_mday),
                                number(time.tm_hour), number(time.tm_min), number(time.tm_sec), timeAdapter_),
                            entry.uncompressed_size, entry.compressed_size, static_cast<uint32_t>(entry.crc));
}

// Takes the result of the move that was just made and goes on from there. With the entries "a/"
// and "a/b", it passes over the first and returns the second.
PN<BaseUnzip::File> BaseUnzip::fileFrom(int moveResult) {
    for (; moveResult == UNZ_OK; moveResult = unzGoToNextFile(archive_)) {
        PN<File> entry = currentEntry();
        if (!entry) {
            DebugManager::log(LogLevel::Error, "Cannot get file information in ZIP");
            // hasReachedEnd_ is still false from firstFile, so the caller can tell this null from
            // the end of the archive.
            return nullptr;
        }
        if (!entry->name()->hasSuffix("/"))
            return entry;
    }
    // Moving fails at the end as well; only this code means that all entries were seen.
    hasReachedEnd_ = moveResult == UNZ_END_OF_LIST_OF_FILE;
    if (!hasReachedEnd_)
        DebugManager::log(LogLevel::Error, "Error %d occured from ZIP", moveResult);
    return nullptr;
}

PN<BaseUnzip::File> BaseUnzip::firstFile() {
    // A second loop must not inherit the true of an earlier one.
    hasReachedEnd_ = false;
    if (!archive_)
        DebugManager::log(LogLevel::Error, "ZIP file is not open");
    else if (unzGoToFirstFile(archive_) != UNZ_OK)
        DebugManager::log(LogLevel::Error, "Cannot go to first file in ZIP");
    else
        return fileFrom(UNZ_OK);
    return nullptr;
}

PN<BaseUnzip::File> BaseUnzip::nextFile() {
    return fileFrom(unzGoToNextFile(archive_));
}

// minizip's own look-up reads past its buffer when an entry has a long name.
PN<BaseBuffer> BaseUnzip::bufferForEntry(const NN<BaseString>& name) {
    if (!archive_)
        return nullptr;
    // Searches from the first entry and moves the current one, so a loop over entries() that calls
    // this goes on from wherever the search stopped.
    for (int result = unzGoToFirstFile(archive_); result == UNZ_OK; result = unzGoToNextFile(archive_)) {
        // Frees the temporary objects of each step, so that they don't pile up in a long archive.
        BaseAutoreleasePool pool;
        const PN<File> entry = currentEntry();
        if (!entry)
            break;
        // The contents are read at once, while the entry is current. Of several entries with the
        // same name the first counts, even when it is damaged.
        if (entry->name()->text() == name->text())
            return entry->readContents();
    }
    return nullptr;
}

// Contents

bool BaseUnzip::File::forEachPiece(FunctionRef<bool(std::span<const uint8_t> piece)> use) const {
    void* const archive = archive_->archive_;
    // An archive may mix both kinds, so a password alone doesn't decide: plain entries take the
    // ordinary way below.
    if (archive_->password_ && isCurrentEntryEncrypted(archive))
        return forEachDecryptedPiece(archive, archive_->password_->bytes(), use);
    if (unzOpenCurrentFile(archive) != UNZ_OK)
        return false;
    uint8_t bytes[16384];
    uint64_t total = 0;
    int count = 0;
    bool isWanted = true;
    // Ends when the function wants no more, with 0 at the end of the entry, or with a negative
    // count for an error. Only the second can be a success, and only if the total is the size that
    // the archive claims.
    while (isWanted && (count = unzReadCurrentFile(archive, bytes, sizeof(bytes))) > 0) {
        total += static_cast<uint64_t>(count);
        isWanted = use({bytes, static_cast<size_t>(count)});
    }
    // Closing compares the CRC once everything has been read.
    return unzCloseCurrentFile(archive) == UNZ_OK && isWanted && count == 0 && total == uncompressedSize_;
}

PN<BaseBuffer> BaseUnzip::File::readContents() const {
    // The largest size allowed is 2147483647 bytes, one less than 2 GiB.
    if (uncompressedSize_ > std::numeric_limits<int32_t>::max())
        return nullptr;
    // The size is only a claim: what is larger than this grows with what is there.
    constexpr uint64_t maxFirstCapacity = 1 << 20;
    // An entry that claims 300 bytes gets room for 300; one that claims 1 GiB gets 1 MiB at first.
    auto contents = makeObject<BaseMutableBuffer>(std::min(uncompressedSize_, maxFirstCapacity));
    const bool isIntact = forEachPiece([&](std::span<const uint8_t> piece) {
        contents->appendBytes(piece.data(), piece.size());
        return true;
    });
    return isIntact ? PN<BaseBuffer>(std::move(contents)) : nullptr;
}

bool BaseUnzip::File::extractToPath(const NN<BaseString>& path) const {
    // The answer of forEachPiece becomes the function's own, so damage found after the last piece
    // makes the whole replacement fail. A failed write ends the reading in the same way.
    return BaseFile::replaceContents(path, date_, [&](BaseFile& file) {
        return forEachPiece(
            [&](std::span<const uint8_t> piece) { return file.write(piece.data(), piece.size()); });
    });
}

bool BaseUnzip::File::isIntact() const {
    return forEachPiece([](std::span<const uint8_t>) { return true; });
}

bool BaseUnzip::extractAll(const NN<BaseString>& directory) {
    for (const NN<File>& entry : entries()) {
        BaseAutoreleasePool pool;
        // Some archives separate folders with backslashes. Changing them first lets the check
        // below see each part of the name.
        const NN<BaseString> name = BaseString::replacingCharacterOf(entry->name(), '\\', '/');
        // The added slashes make ".." a whole part at the start and the end too: "../x" is found
        // in "/../x/", while "a..b" passes.
        if (('/' + std::string(name->text()) + '/').find("/../") != std::string::npos) {
            DebugManager::log(LogLevel::Error, "ZIP entry %S points outside the destination directory",
                              entry->name());
            return false;
        }
        const NN<BaseString> path = directory->stringByAppendingPathComponent(name);
        // Folder entries are left out of the loop, so the folders that files need are made here.
        BaseFile::createDirectoryAtPath(path->stringByDeletingLastPathComponent(), true);
        if (!entry->extractToPath(path))
            return false;
    }
    // The loop also ends when an entry can't be read; that must not count as success.
    return hasReachedEnd_;
}

bool BaseUnzip::unzipToDirectory(const NN<BaseString>& path, const NN<BaseString>& directory,
                                 const PN<BaseString>& password) {
    const auto archive = makeObject<BaseUnzip>(path, nullptr, password);
    return archive->isOpen() && archive->extractAll(directory);
}
