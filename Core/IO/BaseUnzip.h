#pragma once

#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDate.h"

#include <iterator>
#include <span>

// Reads a zip archive, which may come from anybody. It has one current entry, which a loop and a look-up by
// name both move, and belongs to one thread at a time.
class BaseUnzip final : public BaseObject {
public:
    // Without an adapter the dates of entries, which tell no zone, count as UTC. Encrypted entries need the
    // password.
    explicit BaseUnzip(const NN<BaseString>& path, const PN<LocalTimeAdapter>& timeAdapter = nullptr,
                       const PN<BaseString>& password = nullptr);
    ~BaseUnzip() override;

    bool isOpen() const { return archive_; }

    // One entry. Its contents can be read while it is the archive's current entry.
    class File final : public BaseObject {
    public:
        File(const NN<BaseUnzip>& archive, const NN<BaseString>& name, const NN<BaseDate>& date,
             uint64_t uncompressedSize, uint64_t compressedSize, uint32_t crc)
            : archive_(archive), name_(name), date_(date), uncompressedSize_(uncompressedSize),
              compressedSize_(compressedSize), crc_(crc) {}

        const NN<BaseString>& name() const { return name_; } // as stored: not to be trusted as a path
        const NN<BaseDate>& date() const { return date_; }
        // What the archive claims; reading checks the size and the CRC-32 of the contents.
        uint64_t uncompressedSize() const { return uncompressedSize_; }
        uint64_t compressedSize() const { return compressedSize_; }
        uint32_t crc() const { return crc_; }

        // Null for a damaged entry, and for one of 2 GiB or more.
        PN<BaseBuffer> readContents() const;
        // Replaces the file at the path in one step and gives it the entry's date. False for a damaged entry,
        // and when the file can't be written.
        bool extractToPath(const NN<BaseString>& path) const;
        bool isIntact() const; // tells the two apart

    private:
        // False for a damaged entry, or once the function answers false.
        bool forEachPiece(FunctionRef<bool(std::span<const uint8_t> piece)> use) const;

        const Owned<BaseUnzip> archive_;
        const Owned<BaseString> name_;
        const Owned<BaseDate> date_;
        const uint64_t uncompressedSize_;
        const uint64_t compressedSize_;
        const uint32_t crc_;
    };

    // A loop over all entries but folders, in the archive's order: `for (const NN<BaseUnzip::File>& entry :
    // archive->entries())`. Afterwards hasReachedEnd is false when damage has ended it early.
    class Entries;
    Entries entries();
    bool hasReachedEnd() const { return hasReachedEnd_; }
    // The contents of the entry with exactly that name; null when there is none or it is damaged.
    PN<BaseBuffer> bufferForEntry(const NN<BaseString>& name);

    // Writes all entries below a folder. False, leaving the files that are already written, for a damaged
    // entry and for one that would lie outside the folder.
    bool extractAll(const NN<BaseString>& directory);
    static bool unzipToDirectory(const NN<BaseString>& path, const NN<BaseString>& directory,
                                 const PN<BaseString>& password = nullptr);

    // BaseObject
    LiteralString getClass() const override { return "BaseUnzip"; }

private:
    PN<File> currentEntry();
    PN<File> firstFile();
    PN<File> nextFile();
    PN<File> fileFrom(int moveResult); // the current entry or the next that is no folder

    void* const archive_; // of minizip; null when there is no archive at the path
    const Owned<LocalTimeAdapter> timeAdapter_;
    const Owned<BaseString> password_;
    bool hasReachedEnd_ = false;
};

class BaseUnzip::Entries {
public:
    class Iterator {
    public:
        explicit Iterator(BaseUnzip& archive) : archive_(archive), file_(archive.firstFile()) {}
        const NN<File>& operator*() const { return file_; }
        Iterator& operator++() {
            file_ = archive_.nextFile();
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return !file_; }

    private:
        BaseUnzip& archive_;
        Owned<File> file_; // null at the end
    };

    explicit Entries(BaseUnzip& archive) : archive_(&archive) {}
    Iterator begin() const { return Iterator(*archive_); }
    std::default_sentinel_t end() const { return {}; }

private:
    const Owned<BaseUnzip> archive_;
};

inline BaseUnzip::Entries BaseUnzip::entries() {
    return Entries(*this);
}
