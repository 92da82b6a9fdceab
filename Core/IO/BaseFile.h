#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/IOAbstract.h"
#include "Platform/Files.h"

#include <span>

class BaseDate;
class TreeWalk;

// A path of the file system, what the system told about it when the object was made, and, once opened, a
// buffered stream. One thread uses it at a time. The static operations are the engine's tools for files and
// folders.
//
// Paths are UTF-8 with '/' between their components. Every operation that takes one also finds files whose
// name is stored in another form (osPath).
class BaseFile final : public BaseObject, public IOAbstract {
public:
    enum OpenMode : uint8_t {
        OpenExisting,    // what is there: a file or a folder
        OpenOrCreate,    // the same, or a new file
        CreateEmpty,     // an empty file, whatever it held
        NoCheck,         // whatever is there, or nothing
        OpenRead,        // a file, with a stream that reads
        CreateReadWrite, // an empty file, whatever it held, with a stream
        OpenAppend,      // a file, created when missing, with a stream at its end
    };
    // Null when the path isn't as the mode wants it, or can't be made so.
    static PN<BaseFile> openAtPath(const PN<BaseString>& path, OpenMode mode);
    // An empty file in the temporary folder, which is deleted with the object.
    static PN<BaseFile> createTemporaryFile(const PN<BaseString>& extension = nullptr);

    explicit BaseFile(const NN<BaseString>& osPath);
    ~BaseFile() override;

    // The object's file. Its kind, times and size are those of the moment when the object was made.
    NN<BaseString> path() const { return path_; } // as stored
    bool exists() const { return isDirectory() || isRegularFile(); }
    bool isDirectory() const { return status_.isDirectory(); }
    bool isRegularFile() const { return status_.isRegularFile(); }
    bool isLink() const { return status_.isLink; } // symbolic; what else is asked concerns what it leads to
    bool isHidden() const;                         // the name begins with '.'
    NN<BaseDate> creationDate() const;
    NN<BaseDate> modificationDate() const;
    // "fa_name", "fa_type" ("ft_reg", "ft_dir" or "ft_spc" for anything else), "fa_size" of a file, and the
    // dates "fa_cdate", "fa_mdate" and "fa_adate".
    NN<BaseDictionary> attributes() const;

    // Opens a stream unless there is one; only for a regular file.
    enum class Access : uint8_t { Read, ReadWrite };
    bool openStream(Access access);

    // The rest of the stream, opened if need be, without a leading byte order mark; then closes it. Null when
    // it can't be read to its end.
    PN<BaseMutableBuffer> readContents();
    // Up to `count` bytes as they are, valid until the next call; none at the end, without a stream or after
    // an error.
    std::span<const uint8_t> readChunk(uint64_t count);
    // Hands on the rest of the stream piece by piece, then closes it. False when it can't be read to its end,
    // or once the function answers false.
    bool forEachChunk(FunctionRef<bool(std::span<const uint8_t> chunk)> use);
    // Writes at the stream's position without shortening the file, dates the file and closes it.
    bool writeContents(const PN<BaseBuffer>& buffer, const PN<BaseDate>& date = nullptr);
    // Appends the source's bytes from the offset on, then closes the source.
    bool writeContentsOfFile(BaseFile& source, int64_t offset);
    // Replaces the destination by a copy of this file, as writeBufferAtomically does.
    bool copyToPath(const NN<BaseString>& destination);
    void setFileTimes(double modificationSeconds, double accessSeconds);
    bool setLengthAtPath(int64_t length); // refused while the stream is open

    // Questions about a path. Null has no file.
    static bool existsAtPath(const PN<BaseString>& path); // a file or a folder
    static bool existsAtPathIsDirectory(const PN<BaseString>& path, bool* isDirectory = nullptr);
    static bool isFileAtPath(const PN<BaseString>& path);
    // False also when the system can't tell: what can't be read is not missing.
    static bool isMissingAtPath(const PN<BaseString>& path);
    static uint32_t statModeAtPath(const PN<BaseString>& path); // 0 when there is nothing
    static int64_t fileSizeAtPath(const PN<BaseString>& path);  // -1 when there is nothing

    // Whole files, without a leading byte order mark; null when they can't be read.
    static PN<BaseMutableBuffer> readContentsAtPath(const PN<BaseString>& path);
    static PN<BaseString> readStringAtPath(const PN<BaseString>& path);
    // Replace a file's contents in one step: after a crash, a full disk or a power cut the path holds the old
    // file or the new one, whole. True once the new one outlives a power cut. The file gets the date, or now.
    // Null isn't written.
    static bool writeStringAtomically(const PN<BaseString>& path, TextView text,
                                      const PN<BaseDate>& date = nullptr);
    static bool writeBufferAtomically(const PN<BaseString>& path, const PN<BaseBuffer>& buffer,
                                      const PN<BaseDate>& date = nullptr);
    // With what the function writes; nothing is replaced when it answers false.
    static bool replaceContents(const NN<BaseString>& path, const PN<BaseDate>& date,
                                FunctionRef<bool(BaseFile& temporary)> write);
    // Has a file that another program wrote outlive a power cut.
    static bool syncFileAtPath(const PN<BaseString>& path);
    // A plain stream with a mode of fopen; null when the file can't be opened.
    static std::FILE* fopenShared(const NN<BaseString>& path, const char* mode);

    static NN<BaseString> temporaryDirectory();
    // The first of folder/name.extension, folder/name, separator, 1, ".extension" and so on that doesn't
    // exist. A name that ends with the separator and a number counts on from there.
    static NN<BaseString> uniqueFilePath(const NN<BaseString>& directory, const NN<BaseString>& name,
                                         const PN<BaseString>& extension, TextView separator);

    // Folders. Missing parents are made too when asked for; a folder that is there counts as made.
    static bool createDirectoryAtPath(const PN<BaseString>& path, bool recursive = false,
                                      uint32_t permissions = Platform::Files::usualFolder);
    // A new, empty folder in the temporary folder that only this user can enter, for what the host is to
    // fetch; null when there is no room.
    static PN<BaseString> createPrivateTemporaryFolder();
    enum DeleteFlags : uint8_t {
        DeleteContents = 1,     // a folder with all that it holds; else only an empty one goes
        DeleteEmptyParents = 2, // then the folders above, as long as they are empty
        DeleteReadOnly = 4,     // changes nothing here, where a file's own permissions don't keep it
        MissingIsDeleted = 8,
        DeleteForGood = 16, // the file doesn't come back after a power cut; else it may
    };
    // Links are deleted, never followed.
    static bool deleteFile(const PN<BaseString>& path, unsigned flags = 0);
    bool deleteWithFlags(unsigned flags = 0);
    static bool deleteDirectoryContents(const PN<BaseString>& folder);

    // Copying goes on after a failure and answers whether all went well. A folder isn't copied into itself.
    static bool copyFile(const PN<BaseString>& source, const PN<BaseString>& destination); // or a folder
    static bool copyDirectoryContents(const PN<BaseString>& source, const PN<BaseString>& destination);
    // Moves a file or a folder over what is at the destination, in one step within a file system.
    static bool movePath(const PN<BaseString>& source, const PN<BaseString>& destination);
    static bool moveDirectoryContents(const PN<BaseString>& source, const PN<BaseString>& destination);

    // Listings, in the system's order. Names are generic.
    enum class HiddenEntries : uint8_t { Skip, Include }; // "." and ".." are never listed
    NN<BaseStringArray> listNames(HiddenEntries hidden) const;
    NN<BaseArray> listAttributes(HiddenEntries hidden) const;
    enum ListOptions : uint8_t {
        ListFullPaths = 1,
        ListShortcuts = 2, // short forms of StoragePaths; entries without one are left out
        ListIgnoringCase = 4,
        ListByDate = 8, // oldest first
        ListWithoutHidden = 16,
    };
    // The folders in a folder; null when it isn't one.
    static PN<BaseStringArray> listDirectory(const PN<BaseString>& path, unsigned options = 0);
    // The files in a folder with one of the extensions, all of them for null.
    static NN<BaseStringArray> listFilesWithExtensions(const PN<BaseString>& directory,
                                                       const PN<BaseStringArray>& extensions,
                                                       unsigned options = 0);
    static NN<BaseStringArray> listFilesWithExtension(const PN<BaseString>& directory,
                                                      const NN<BaseString>& extension, unsigned options = 0);
    // The paths whose last component matches that of the pattern, in which '*' and '?' stand for other text.
    static NN<BaseStringArray> findFilesWithPattern(const NN<BaseString>& pattern);
    // For a loop over all that a folder holds, at any depth (TreeWalk.h).
    static TreeWalk treeWalk(const NN<BaseString>& root, unsigned flags,
                             const PN<BaseString>& pattern = nullptr);
    // Of the files that aren't hidden, in seconds since 1970; 0 when there are none.
    static double latestModificationDateInTree(const NN<BaseString>& path);

    // Names. Some systems forbid characters such as ':' and names such as "aux". Earlier versions stored
    // these with characters of a private range in their place. Each answers its argument when nothing
    // changes.
    static NN<BaseString> genericFileNameToOS(const NN<BaseString>& name);
    static NN<BaseString> genericPathToOS(const NN<BaseString>& path);
    static NN<BaseString> osFileNameToGeneric(const NN<BaseString>& nameOrPath);
    // The path under which a file is to be opened: as given, unless there is only one in the earlier form, or
    // only one whose name is no UTF-8 and is listed as given, with U+FFFD. Whatever opens a file by its path
    // uses this.
    static NN<BaseString> osPath(const NN<BaseString>& path);
    // The same to make a file or folder. It gets the name as given, and so does what is there in another
    // form.
    static NN<BaseString> osPathToWrite(const NN<BaseString>& path);

    // IOAbstract. Reading skips a byte order mark at the start of the file.
    bool read(void* buffer, uint64_t& count) override;
    bool write(const void* bytes, uint64_t count) override;
    bool flush() override;
    bool skip(uint64_t count) override;
    bool close() override;
    int64_t tell() const override;
    bool setOffset(int64_t offset) override;
    int64_t length() const override;

    // BaseObject
    LiteralString getClass() const override;
    NN<BaseObject> representation() const override;

private:
    NN<BaseString> genericName() const;
    std::vector<Owned<BaseFile>> entries(HiddenEntries hidden) const;
    static NN<BaseString> temporarySibling(const NN<BaseString>& path);
    static bool movePathOnDisk(const NN<BaseString>& source, const NN<BaseString>& destination);
    bool create(const char* streamMode);
    bool finishWriting(const PN<BaseDate>& date);

    const Owned<BaseString> path_;
    mutable Platform::FileStatus status_; // a size of 0 is measured again when it is asked for
    std::FILE* stream_ = nullptr;
    Owned<BaseMutableBuffer> readBuffer_; // made at the first chunk
    bool isTemporary_ = false;
};
