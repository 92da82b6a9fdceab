/*
 * Reads and writes single files through a stdio stream and replaces whole files by way of a
 * temporary sibling. An object caches the status of its path when it is made; openStream trusts
 * that status, opens only regular files and creates nothing, so create has to come first for a
 * missing file. The reading and writing helpers share the one stream, and several of them close it
 * when they are done. Replacing goes in a fixed order: write, flush, date, sync, close, rename,
 * then sync the folder entry. A cached size of 0 means unknown, which is how opening and writing
 * make length() measure again.
 */
#include "Core/IO/BaseFile.h"

#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseSet.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"
#include "Platform/Clock.h"
#include "Platform/UniqueIdentifier.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <random>
#include <utility>

using Platform::files;
using Platform::lastErrorText;

namespace {
constexpr uint64_t chunkSize = 8192;  // bytes that are copied at a time
constexpr size_t maxNameLength = 255; // bytes of a file name
constexpr uint32_t ownerOnly = 0600;  // permissions of files that other users may not read

// Of a file that is written beside the one that it replaces: ".UUID.tmp".
constexpr size_t suffixLength = 41;
// One dot, the 36 characters of the identifier and the four of ".tmp" make suffixLength: 1 + 36 +
// 4 = 41. A change here must change that constant and isTemporarySuffix too, or leftovers are no
// longer recognised.
std::string temporarySuffix() {
    return '.' + Platform::uniqueIdentifier() + ".tmp";
}
// The first character after the leading dot that is neither a hexadecimal digit nor a hyphen must
// be the dot of ".tmp"; in 41 characters that is index 37. The length is for the caller to check.
bool isTemporarySuffix(std::string_view text) {
    return text.starts_with('.') && text.ends_with(".tmp") &&
           text.find_first_not_of("0123456789abcdef-", 1) == text.size() - 4;
}
} // namespace

// Making and opening

BaseFile::BaseFile(const NN<BaseString>& osPath) : path_(osPath), status_(files().status(osPath->bytes())) {}

// A failed close means that buffered bytes didn't reach the file. A destructor can't answer that,
// so it is only logged; whoever needs the result calls close() beforehand.
BaseFile::~BaseFile() {
    if (!close())
        DebugManager::log(LogLevel::Error, "Unable to write file '%S' : %s", path_, lastErrorText().c_str());
    if (isTemporary_)
        files().remove(path_->bytes());
}

PN<BaseFile> BaseFile::openAtPath(const PN<BaseString>& path, OpenMode mode) {
    if (!path)
        return nullptr;
    // OpenOrCreate isn't among these: it looks for the file in the form in which it is stored and
    // creates one only when that finds nothing.
    const bool isWritten = mode == CreateEmpty || mode == CreateReadWrite || mode == OpenAppend;
    auto file = makeObject<BaseFile>((isWritten ? osPathToWrite(path.nonNull()) : osPath(path.nonNull()))
                                         ->stringByRemovingTrailingSlash());
    const bool isMissing = !file->exists();
    switch (mode) {
    case OpenExisting:
        return isMissing ? nullptr : PN<BaseFile>(std::move(file));
    case OpenOrCreate:
        return isMissing && !file->create("ab") ? nullptr : PN<BaseFile>(std::move(file));
    case CreateEmpty:
        return file->create("wb") ? PN<BaseFile>(std::move(file)) : nullptr;
    case OpenRead:
        return file->openStream(Access::Read) ? PN<BaseFile>(std::move(file)) : nullptr;
    // create empties the file with "wb" and closes it; openStream then uses "rb+", which can read
    // as well and truncates nothing.
    case CreateReadWrite:
        return file->create("wb") && file->openStream(Access::ReadWrite) ? PN<BaseFile>(std::move(file))
                                                                         : nullptr;
    case OpenAppend:
        if ((isMissing && !file->create("ab")) || !file->openStream(Access::ReadWrite))
            return nullptr;
        // A stream of mode "rb+" starts at offset 0, so without this seek the first write would
        // overwrite the beginning.
        return std::fseek(file->stream_, 0, SEEK_END) == 0 ? PN<BaseFile>(std::move(file)) : nullptr;
    case NoCheck:
        break;
    }
    return file;
}

// Creates the file with a mode of fopen: "ab" keeps what another process may have written meanwhile.
bool BaseFile::create(const char* mode) {
    for (int attempt = 0; attempt < 3; ++attempt) {
        if (std::FILE* stream = files().open(path_->bytes(), mode)) {
            files().close(stream);
            // The status from the constructor may still say that the file is missing, and
            // openStream would refuse it.
            status_ = files().status(path_->bytes());
            return true;
        }
        DebugManager::log(LogLevel::Error, "Unable to create file '%S' : %s", path_, lastErrorText().c_str());
    }
    return false;
}

// The file is made before its object, because the constructor reads the status. isTemporary_ then
// leaves the deletion to the destructor, so the caller must hold the object for as long as it
// needs the file.
PN<BaseFile> BaseFile::createTemporaryFile(const PN<BaseString>& extension) {
    const char* const dot = extension && !extension->hasPrefix(".") ? "." : "";
    std::random_device random;
    for (int attempt = 0; attempt < 10; ++attempt) {
        // Two draws of 32 bits fill the 16 digits: 1 and 2 give 0000000100000002. The first is
        // widened to 64 bits because a shift by 32 is undefined for a 32-bit value.
        const uint64_t high = random();
        const NN<BaseString> path = BaseString::stringWithFormat(
            "%S%P%016X%s%S", temporaryDirectory(), "BaseFile", high << 32 | random(), dot,
            extension ? extension.nonNull() : BaseString::emptyString());
        if (std::FILE* stream = files().create(path->bytes(), ownerOnly)) {
            files().close(stream);
            auto file = makeObject<BaseFile>(path);
            file->isTemporary_ = true;
            return file;
        }
    }
    DebugManager::log(LogLevel::Error, "Unable to create temporary file");
    return nullptr;
}

// A stream that is already open is kept with its access and position, and the answer is true.
bool BaseFile::openStream(Access access) {
    if (!stream_ && isRegularFile()) {
        stream_ = files().open(path_->bytes(), access == Access::Read ? "rb" : "rb+");
        status_.size = 0; // another file may have taken its place since
    }
    return stream_;
}

// Modes that begin with 'r', "r+" among them, need an existing file and look for its stored form;
// the others may create one. The caller closes the stream.
std::FILE* BaseFile::fopenShared(const NN<BaseString>& path, const char* mode) {
    return files().open((mode[0] == 'r' ? osPath(path) : osPathToWrite(path))->bytes(), mode);
}

// Questions

bool BaseFile::isHidden() const {
    return path_->lastPathComponent()->hasPrefix(".");
}

NN<BaseDate> BaseFile::creationDate() const {
    return BaseDate::simulatedDate(static_cast<double>(status_.creationTime));
}

NN<BaseDate> BaseFile::modificationDate() const {
    return BaseDate::simulatedDate(static_cast<double>(status_.modificationTime));
}

NN<BaseDictionary> BaseFile::attributes() const {
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"fa_name", genericName()},
        {"fa_size", isRegularFile() ? ValueRef(length()) : nullptr},
        {"fa_type", isRegularFile() ? "ft_reg"
                    : isDirectory() ? "ft_dir"
                                    : "ft_spc"},
        {"fa_cdate", creationDate()},
        {"fa_mdate", modificationDate()},
        {"fa_adate", BaseDate::simulatedDate(static_cast<double>(status_.accessTime))},
    });
}

namespace {
// Asks the system at each call, unlike the object's cached status, so the static questions see
// changes at once.
Platform::FileStatus statusAtPath(const PN<BaseString>& path) {
    return path ? files().status(BaseFile::osPath(path.nonNull())->bytes()) : Platform::FileStatus();
}
} // namespace

bool BaseFile::existsAtPath(const PN<BaseString>& path) {
    return existsAtPathIsDirectory(path);
}

// The flag is set in every case, to false for a missing path. Devices and sockets count as not
// existing.
bool BaseFile::existsAtPathIsDirectory(const PN<BaseString>& path, bool* isDirectory) {
    const Platform::FileStatus status = statusAtPath(path);
    if (isDirectory)
        *isDirectory = status.isDirectory();
    return status.isDirectory() || status.isRegularFile();
}

bool BaseFile::isFileAtPath(const PN<BaseString>& path) {
    return statusAtPath(path).isRegularFile();
}
bool BaseFile::isMissingAtPath(const PN<BaseString>& path) {
    return !path || statusAtPath(path).isMissing;
}
uint32_t BaseFile::statModeAtPath(const PN<BaseString>& path) {
    return statusAtPath(path).mode;
}

// A mode of 0 stands for nothing there, so an empty file answers 0 and a missing one -1.
int64_t BaseFile::fileSizeAtPath(const PN<BaseString>& path) {
    const Platform::FileStatus status = statusAtPath(path);
    return status.mode ? status.size : -1;
}

// Reading

PN<BaseMutableBuffer> BaseFile::readContents() {
    if (!openStream(Access::Read))
        return nullptr;
    // The size of the whole file, which is enough for whatever is left in the stream. read()
    // lowers the count to what came: 10 bytes that start with a byte order mark give 7.
    auto count = static_cast<uint64_t>(length());
    auto buffer = makeObject<BaseMutableBuffer>(count);
    read(buffer->appendSpace(count), count);
    buffer->setLength(count);
    // The result of read() can't decide this: it is false for an empty file too, which is to give
    // an empty buffer. The error state belongs to the stream, so it is asked for before close().
    const bool isComplete = !std::ferror(stream_);
    close();
    return isComplete ? PN<BaseMutableBuffer>(std::move(buffer)) : nullptr;
}

// Fills the shared readBuffer_, so each chunk overwrites the one before. A byte order mark is
// handed on, unlike in read(), which keeps copies exact.
std::span<const uint8_t> BaseFile::readChunk(uint64_t count) {
    if (!stream_)
        return {};
    if (!readBuffer_)
        readBuffer_ = makeObject<BaseMutableBuffer>(chunkSize);
    readBuffer_->setLength(count);
    return {readBuffer_->bytes(), std::fread(readBuffer_->mutableBytes(), 1, count, stream_)};
}

// A file of 20000 bytes arrives as 8192, 8192 and 3616 bytes, and a fourth, empty chunk ends the
// loop. When `use` refuses, the loop stops with a chunk that isn't empty, which tells a refusal
// from the end of the file.
bool BaseFile::forEachChunk(FunctionRef<bool(std::span<const uint8_t> chunk)> use) {
    if (!stream_)
        return false;
    std::span<const uint8_t> chunk;
    while (!(chunk = readChunk(chunkSize)).empty() && use(chunk)) {
    }
    const bool failed = std::ferror(stream_);
    if (failed)
        DebugManager::log(LogLevel::Warning, "File error");
    else if (chunk.empty())
        DebugManager::log(LogLevel::Debug, "End of file");
    close();
    return !failed && chunk.empty();
}

PN<BaseMutableBuffer> BaseFile::readContentsAtPath(const PN<BaseString>& path) {
    const PN<BaseFile> file = openAtPath(path, OpenRead);
    return file ? file->readContents() : nullptr;
}

PN<BaseString> BaseFile::readStringAtPath(const PN<BaseString>& path) {
    const PN<BaseMutableBuffer> contents = readContentsAtPath(path);
    return contents ? PN<BaseString>(BaseString::stringWithBuffer(contents)) : nullptr;
}

// Writing

// Dates the file and closes it once all of it outlives a power cut; until then small files wait in the
// stream.
bool BaseFile::finishWriting(const PN<BaseDate>& date) {
    // Bytes still in the stream would set a new modification time when they are written, so they
    // go out before the date is set.
    if (!flush())
        return false;
    if (date)
        setFileTimes(date->timestamp(), date->timestamp());
    // Syncing needs the open stream. When it fails, the stream stays open and the caller closes
    // it.
    return files().sync(stream_) && close();
}

bool BaseFile::writeContents(const PN<BaseBuffer>& buffer, const PN<BaseDate>& date) {
    if (!buffer || !openStream(Access::ReadWrite))
        return false;
    const bool succeeded = writeBuffer(buffer) && finishWriting(date);
    // Closes what a failed write or sync left open; after success there is no stream and nothing
    // happens.
    close();
    return succeeded;
}

// This object needs a stream open for writing and keeps it open, for the caller to finish.
bool BaseFile::writeContentsOfFile(BaseFile& source, int64_t offset) {
    if (!source.exists()) {
        DebugManager::log(LogLevel::Error, "other file do not exists");
        return false;
    }
    if (!source.openStream(Access::Read)) {
        DebugManager::log(LogLevel::Error, "Can't open file");
        return false;
    }
    // The seek also moves a source that was already open and partly read. An offset beyond the end
    // copies nothing and still answers true. A failed write stops the reading and makes the result
    // false.
    return source.setOffset(offset) && source.forEachChunk([this](std::span<const uint8_t> chunk) {
        return write(chunk.data(), chunk.size());
    });
}

// The path with a suffix that no other file has; a name that the suffix would make too long is shortened.
NN<BaseString> BaseFile::temporarySibling(const NN<BaseString>& path) {
    // With a suffix of 41 bytes, at most 214 of the name stay: 214 + 41 = 255. Without a '/',
    // rfind gives npos and adding 1 wraps to 0. The sibling lies in the same folder because a
    // rename is one step only within a file system.
    const std::string suffix = temporarySuffix();
    const size_t nameBegin = path->text().rfind('/') + 1;
    const std::string_view kept = path->text().substr(0, nameBegin + maxNameLength - suffix.size());
    return BaseString::stringWithText(std::string(kept) + suffix);
}

namespace {
constinit LazyStaticPointer<BaseSet> tidyFolders([] { return makeObject<BaseSet>(); });

// Removes temporary siblings that power cuts have left in the file's folder. Only once for each folder, which
// may hold thousands of files.
void removeForgottenSiblings(const NN<BaseString>& path) {
    const NN<BaseString> folder = path->stringByDeletingLastPathComponent();
    // The folder is noted before it is searched, so one that can't be listed isn't tried again.
    if (!tidyFolders.get()->addObject(folder))
        return;
    constexpr double oneDay = 86400; // s; others may still write younger ones
    const auto names = files().namesInFolder(folder->bytes());
    for (const std::string& name : names.value_or(std::vector<std::string>())) {
        // The length is tested first: for a shorter name the subtraction would wrap and substr
        // would throw.
        if (name.size() < suffixLength ||
            !isTemporarySuffix(std::string_view(name).substr(name.size() - suffixLength)))
            continue;
        const NN<BaseString> file = folder->stringByAppendingPathComponent(name);
        // Goes by the creation time, since finishWriting may have given a young sibling a
        // modification date that is long past.
        if (static_cast<double>(files().status(file->bytes()).creationTime) <
            Platform::wallClockSeconds() - oneDay)
            files().remove(file->bytes());
    }
}
} // namespace

// The function must leave the temporary file's stream open, as finishWriting fails without one.
// False may also come after the rename, when only syncing the folder entry failed; the path then
// already holds the new file.
bool BaseFile::replaceContents(const NN<BaseString>& path, const PN<BaseDate>& date,
                               FunctionRef<bool(BaseFile& temporary)> write) {
    BaseAutoreleasePool pool;
    const NN<BaseString> target = osPathToWrite(path);
    removeForgottenSiblings(target);
    const auto temporary = makeObject<BaseFile>(temporarySibling(target));
    const char* const temporaryPath = temporary->path_->bytes();
    const Platform::FileStatus replaced = files().status(target->bytes());
    // A folder or a device is refused before anything is created. A link passes, and the rename
    // puts the new file in its place.
    if (replaced.mode && !replaced.isRegularFile() && !replaced.isLink) {
        DebugManager::log(LogLevel::Error, "'%S' is no file to replace", target);
        return false;
    }
    // Set directly, since the object's status was read before the file existed and openStream
    // would refuse it. The new file takes over the permissions of the one it replaces, which the
    // rename would otherwise lose.
    temporary->stream_ =
        files().create(temporaryPath, replaced.mode ? std::optional(replaced.permissions()) : std::nullopt);
    const auto discard = [&] {
        temporary->close();
        files().remove(temporaryPath);
    };
    try {
        // The contents are synced before the rename. The other way round, a power cut could leave
        // the path with a new file whose contents are missing.
        if (temporary->stream_ && write(*temporary) && temporary->finishWriting(date) &&
            files().rename(temporaryPath, target->bytes()))
            return files().syncEntry(target->bytes());
    } catch (...) {
        // What the function throws goes on to the caller, but first the temporary file is removed.
        discard();
        throw;
    }
    // Logged before discard, whose own system calls may change the last error.
    DebugManager::log(LogLevel::Error, "Unable to write file '%S' : %s", target, lastErrorText().c_str());
    discard();
    return false;
}

// Each of the three tries begins with a new temporary file. An empty text isn't null and goes on
// to be written.
bool BaseFile::writeStringAtomically(const PN<BaseString>& path, TextView text, const PN<BaseDate>& date) {
    if (!path || text.isNull())
        return false;
    for (int attempt = 0; attempt < 3; ++attempt)
        if (replaceContents(path.nonNull(), date, [&](BaseFile& file) { return file.writeString(text); }))
            return true;
    return false;
}

bool BaseFile::writeBufferAtomically(const PN<BaseString>& path, const PN<BaseBuffer>& buffer,
                                     const PN<BaseDate>& date) {
    return path && buffer &&
           replaceContents(path.nonNull(), date, [&](BaseFile& file) { return file.writeBuffer(buffer); });
}

// The data is synced before the folder entry that leads to it. The stream closes with the object.
bool BaseFile::syncFileAtPath(const PN<BaseString>& path) {
    const Owned<BaseFile> file = openAtPath(path, OpenRead);
    return file && files().sync(file->stream_) && files().syncEntry(file->path_->bytes());
}

// The copy gets the present time, not that of the original. This object's stream is closed by a
// successful copy, even one that was open before.
bool BaseFile::copyToPath(const NN<BaseString>& destination) {
    return isRegularFile() && replaceContents(destination, nullptr, [&](BaseFile& file) {
               return file.writeContentsOfFile(*this, 0);
           });
}

// Rounds down, also before 1970: -0.5 becomes -1, where the cast alone would give 0. The
// platform's setTimes takes the access time first, the reverse of the order here.
void BaseFile::setFileTimes(double modificationSeconds, double accessSeconds) {
    if (!files().setTimes(path_->bytes(), static_cast<int64_t>(std::floor(accessSeconds)),
                          static_cast<int64_t>(std::floor(modificationSeconds))))
        DebugManager::log(LogLevel::Warning, "Unable to change file times of '%S'", path_);
}

bool BaseFile::setLengthAtPath(int64_t length) {
    // Bytes waiting in the stream could be written after the change and lengthen the file again.
    if (stream_) {
        DebugManager::log(LogLevel::Error, "unable to set length of an open file.");
        return false;
    }
    return files().setLength(path_->bytes(), length);
}

// IOAbstract

bool BaseFile::read(void* buffer, uint64_t& count) {
    if (!stream_) {
        count = 0;
        return false;
    }
    // Only at the very start of the file. If the first three bytes are no mark, or there are
    // fewer, rewind goes back and also clears the end-of-file state that a short file has set.
    if (tell() == 0) {
        char mark[3];
        if (std::fread(mark, 1, sizeof(mark), stream_) != sizeof(mark) ||
            std::memcmp(mark, "\xEF\xBB\xBF", 3) != 0)
            std::rewind(stream_);
    }
    count = std::fread(buffer, 1, count, stream_);
    // True when at least one byte came; a count below the one asked for is no failure.
    return count;
}

bool BaseFile::write(const void* bytes, uint64_t count) {
    if (!stream_ || !files().write(stream_, bytes, count))
        return false;
    status_.size = 0;
    return true;
}

bool BaseFile::flush() {
    return stream_ && files().flush(stream_);
}

// fseek accepts a position beyond the end, so true doesn't mean that so many bytes were there.
bool BaseFile::skip(uint64_t count) {
    return stream_ && std::fseek(stream_, static_cast<long>(count), SEEK_CUR) == 0;
}

bool BaseFile::close() {
    // stream_ becomes null before the file closes, so the destructor doesn't repeat a failed close
    // on a stream that is no longer usable. Without a stream the answer is true, which lets
    // callers close twice.
    return !stream_ || files().close(std::exchange(stream_, nullptr));
}
int64_t BaseFile::tell() const {
    return stream_ ? std::ftell(stream_) : 0;
}

bool BaseFile::setOffset(int64_t offset) {
    if (!stream_)
        return false;
    if (std::fseek(stream_, offset, SEEK_SET) == 0)
        return true;
    DebugManager::log(LogLevel::Error, "setOffset failed %s", lastErrorText().c_str());
    return false;
}

// An empty file is measured at each call, as its size looks like an unknown one. Without a stream
// the whole status is read anew, kind and times included.
int64_t BaseFile::length() const {
    if (!isRegularFile())
        return 0;
    if (status_.size)
        return status_.size;
    if (!stream_) {
        status_ = files().status(path_->bytes());
        return status_.size;
    }
    // Seeking to the end also writes out buffered bytes and so counts them. At offset 40 of 100
    // bytes this finds 100 and goes back to 40.
    const long offset = std::ftell(stream_);
    std::fseek(stream_, 0, SEEK_END);
    status_.size = std::ftell(stream_);
    std::fseek(stream_, offset, SEEK_SET);
    return status_.size;
}

// BaseObject

LiteralString BaseFile::getClass() const {
    return "BaseFile";
}
NN<BaseObject> BaseFile::representation() const {
    return attributes();
}

// Names in the temporary folder and beside others

NN<BaseString> BaseFile::temporaryDirectory() {
    return StoragePaths::temporaryDirectory();
}

// With the separator "-", "photo" is tried as "photo", "photo-1", "photo-2", while "photo-7"
// starts at "photo-7" and goes on to "photo-8". Nothing is created, so another process may take
// the path before the caller does.
NN<BaseString> BaseFile::uniqueFilePath(const NN<BaseString>& directory, const NN<BaseString>& name,
                                        const PN<BaseString>& extension, TextView separator) {
    std::string_view base = name->text();
    uint32_t number = 0;
    // Index of the first trailing digit: 6 in "photo-7", and 0 in a name of digits only, where
    // npos + 1 wraps.
    const size_t digits = base.find_last_not_of("0123456789") + 1;
    const size_t digitCount = base.size() - digits;
    // Nine digits always fit the 32-bit number. "a-07" isn't counted on, since its number would be
    // printed without the zero; it is followed by "a-07-1". Something must stand before the
    // separator, so "-7" is kept whole.
    if (!separator.empty() && digitCount >= 1 && digitCount <= 9 && base[digits] != '0' &&
        digits > separator.size() && base.substr(0, digits).ends_with(separator)) {
        std::from_chars(base.data() + digits, base.data() + base.size(), number);
        base.remove_suffix(digitCount + separator.size());
    }
    for (;; ++number) {
        FormatBuffer path;
        path.appendString(directory);
        path.appendPathComponent(base);
        if (number) {
            path.appendString(separator);
            path.appendFormat("%u", number);
        }
        if (extension)
            path.appendFormat(".%S", extension);
        const NN<BaseString> candidate = path.makeString();
        if (!existsAtPath(candidate))
            return candidate;
    }
}
