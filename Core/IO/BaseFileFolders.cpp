/*
 * Makes, deletes, copies, moves and lists files and folders by path. Most public operations first
 * turn a path into the form stored on disk, without a trailing slash; the helpers then work on
 * plain strings and hand them to the system as they are. A move tries a rename, and when that
 * fails it copies and then deletes the source, so it depends on the copying and deleting here.
 * Deleting and listing ask for each entry whether the thread is to stop, which may leave them by
 * an exception with the work half done.
 */
#include "Core/IO/StoragePaths.h"
#include "Core/IO/TreeWalk.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/DebugManager.h"
#include "Platform/TextEncoding.h"
#include "Platform/UniqueIdentifier.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>

using Platform::files;
using Platform::lastErrorText;

namespace {
// Without the trailing slash, '/' and a name can be appended, the last component begins after the
// last '/', and a link is taken as itself instead of the folder it leads to.
std::string pathOnDisk(const NN<BaseString>& path) {
    return std::string(BaseFile::osPath(path)->stringByRemovingTrailingSlash()->text());
}
std::string pathToWrite(const NN<BaseString>& path) {
    return std::string(BaseFile::osPathToWrite(path)->stringByRemovingTrailingSlash()->text());
}

// Also true for a link to a folder; code that must not follow links asks isLink as well.
bool isFolder(const std::string& path) {
    return files().status(path.c_str()).isDirectory();
}

// Whether the path lies in the folder or is that folder, whatever links lead there.
bool isInside(const std::string& path, const std::string& folder) {
    // Links and ".." are resolved in the part that exists and the rest is kept, so a destination
    // still to be made can be checked. Components are compared, not characters: "/a/b/c" lies in
    // "/a/b", "/a/bc" doesn't.
    std::error_code error;
    const std::filesystem::path inner = std::filesystem::weakly_canonical(path, error);
    const std::filesystem::path outer = std::filesystem::weakly_canonical(folder, error);
    return std::ranges::mismatch(outer, inner).in1 == outer.end();
}
} // namespace

// Creating

namespace {
// A folder that is already there counts as made and keeps its permissions. A new one counts only
// once its entry is synced.
bool makeFolder(const std::string& path, uint32_t permissions = Platform::Files::usualFolder) {
    if (files().makeFolder(path.c_str(), permissions))
        return files().syncEntry(path.c_str());
    // isFolder asks the system and may change errno, which callers read for their log, so the
    // error of the failed call is put back.
    const int error = errno;
    const bool isThere = isFolder(path);
    errno = error;
    return isThere;
}
} // namespace

bool BaseFile::createDirectoryAtPath(const PN<BaseString>& path, bool recursive, uint32_t permissions) {
    if (!path)
        return false;
    const std::string folder = pathToWrite(path.nonNull());
    // Enough when the parents exist. Without `recursive` a failure here is final: the loop is
    // skipped and the last line answers false.
    if (makeFolder(folder, permissions))
        return true;
    // For "/a/b/c" this makes "/a", "/a/b" and, once find gives npos, the whole path. Searching
    // from end + 1 skips the leading '/'. Parents get the same permissions as the folder itself.
    for (size_t end = 0; recursive && end != std::string::npos;) {
        end = folder.find('/', end + 1);
        if (!makeFolder(folder.substr(0, end), permissions)) {
            DebugManager::log(LogLevel::Error, "%S failed %s", path, lastErrorText().c_str());
            return false;
        }
    }
    return recursive;
}

PN<BaseString> BaseFile::createPrivateTemporaryFolder() {
    const NN<BaseString> folder = temporaryDirectory()->stringByAppendingPathComponent(
        BaseString::stringWithText(Platform::uniqueIdentifier()));
    // Asks the platform directly, since makeFolder above would accept a folder that is already
    // there, with whatever permissions and contents it has.
    if (files().makeFolder(folder->bytes(), Platform::Files::privateFolder))
        return folder;
    DebugManager::log(LogLevel::Error, "Unable to create the folder %S : %s", folder,
                      lastErrorText().c_str());
    return nullptr;
}

// Deleting

namespace {
// Goes on after a failure, so that as much as possible is deleted. The folder itself stays.
bool deleteContents(const std::string& folder) {
    const auto names = files().namesInFolder(folder.c_str());
    bool succeeded = names.has_value();
    for (const std::string& name : names.value_or(std::vector<std::string>())) {
        BaseThread::checkCancellation();
        const std::string path = folder + '/' + name;
        const Platform::FileStatus status = files().status(path.c_str());
        // A link to a folder is removed itself; going into it would delete files outside the tree.
        // The inner result isn't needed, because removing a folder that still holds something
        // fails just below.
        if (status.isDirectory() && !status.isLink)
            deleteContents(path);
        succeeded &= files().remove(path.c_str());
    }
    return succeeded;
}

bool deletePath(const std::string& path, unsigned flags) {
    const Platform::FileStatus status = files().status(path.c_str());
    // A link that leads nowhere has no mode but is still an entry to delete.
    if (!status.mode && !status.isLink)
        return flags & BaseFile::MissingIsDeleted;
    if (flags & BaseFile::DeleteContents && status.isDirectory() && !status.isLink)
        deleteContents(path);
    if (!files().remove(path.c_str()) ||
        (flags & BaseFile::DeleteForGood && !files().syncEntry(path.c_str())))
        return false;
    // Removing a folder that isn't empty fails, and that ends the climb: after "/a/b/c.txt", b
    // goes if it is empty now, then a. A parent that is a link ends it too. None of this changes
    // the answer.
    if (flags & BaseFile::DeleteEmptyParents)
        for (std::filesystem::path parent = std::filesystem::path(path).parent_path();
             !files().status(parent.c_str()).isLink && files().remove(parent.c_str());)
            parent = parent.parent_path();
    return true;
}
} // namespace

bool BaseFile::deleteFile(const PN<BaseString>& path, unsigned flags) {
    if (!path)
        return false;
    const std::string found = pathOnDisk(path.nonNull());
    const size_t nameBegin = found.rfind('/') + 1;
    // The same name in its earlier stored form. Both files may exist, and if only the first went,
    // osPath would find the other one and the file would seem to be back.
    const std::string earlier =
        found.substr(0, nameBegin) +
        std::string(genericFileNameToOS(BaseString::stringWithText(found.substr(nameBegin)))->text());
    // The second file may well be missing, which must not count as a failure.
    return deletePath(found, flags) && (earlier == found || deletePath(earlier, flags | MissingIsDeleted));
}

// Deletes exactly the stored path, without looking for another form. The cached status stays, so
// exists() answers as before.
bool BaseFile::deleteWithFlags(unsigned flags) {
    close();
    return deletePath(std::string(path_->text()), flags);
}

bool BaseFile::deleteDirectoryContents(const PN<BaseString>& folder) {
    return folder && deleteContents(pathOnDisk(folder.nonNull()));
}

// Copying and moving

bool BaseFile::copyFile(const PN<BaseString>& source, const PN<BaseString>& destination) {
    // Compares only the texts. A folder that would be copied into itself by way of another path is
    // caught in copyDirectoryContents.
    if (!source || !destination || source->isEqual(*destination))
        return false;
    const PN<BaseFile> file = openAtPath(source, OpenExisting);
    if (!file)
        return false;
    return file->isDirectory() ? copyDirectoryContents(source, destination)
                               : file->copyToPath(destination.nonNull());
}

bool BaseFile::copyDirectoryContents(const PN<BaseString>& source, const PN<BaseString>& destination) {
    if (!source || !destination)
        return false;
    const std::string from = pathOnDisk(source.nonNull());
    const std::string to = pathToWrite(destination.nonNull());
    // Checked before anything is made: in a destination inside the source, the walk could meet its
    // own copies. An existing destination is merged into, as makeFolder below accepts folders that
    // are there.
    if (!isFolder(from) || isInside(to, from) || !createDirectoryAtPath(destination, true))
        return false;
    bool succeeded = true;
    for (const NN<BaseFile>& entry : treeWalk(source.nonNull(), TreeWalk::SkipOthers)) {
        // From "/a/src" to "/b", the entry "/a/src/x/y" goes to "/b/x/y". This needs `from`
        // without a trailing slash, and a walk that gives a folder before what it holds.
        const std::string copy = to + std::string(entry->path()->text().substr(from.size()));
        // Asked before isLink, so a link to a file becomes a file with the same contents, while a
        // link to a folder is copied as a link.
        if (entry->isRegularFile()) {
            succeeded &= entry->copyToPath(BaseString::stringWithText(copy));
        } else if (entry->isLink()) {
            // The overload with an error code doesn't throw for a failed system call, so one bad
            // link doesn't end the copying.
            std::error_code error;
            std::filesystem::copy_symlink(entry->path()->text(), copy, error);
            succeeded &= !error;
        } else {
            // The copy gets the usual permissions, not those of the source folder.
            succeeded &= makeFolder(copy);
        }
    }
    return succeeded;
}

bool BaseFile::movePathOnDisk(const NN<BaseString>& source, const NN<BaseString>& destination) {
    const std::string from(source->text()), to(destination->text());
    // isOver means that the destination lies in the source or is the same, isUnder that the source
    // lies in the destination. Either rules out copying, which would put a folder into itself or
    // write over the tree that holds the source.
    const bool isOver = isInside(to, from), isUnder = isInside(from, to);
    // A folder and a file don't replace each other in one step: what is in the way steps aside, and comes
    // back when the move fails.
    PN<BaseString> aside;
    const Platform::FileStatus replaced = files().status(to.c_str());
    if (replaced.mode && isFolder(from) != replaced.isDirectory() && !isOver) {
        // Only an empty folder may step aside; one that holds something, or can't be listed, makes
        // the move fail with nothing changed. For a file the list is empty and passes.
        const auto names =
            replaced.isDirectory() ? files().namesInFolder(to.c_str()) : std::vector<std::string>();
        aside = temporarySibling(destination);
        if (!names || !names->empty() || !files().rename(to.c_str(), aside->bytes()))
            return false;
    }

    // A failed copy may have left a part at the destination. It is renamed out of the way first,
    // so the old entry is back after two quick steps, and the slow deletion comes last. Without
    // such a part the first rename merely fails.
    const auto putBack = [&] {
        const NN<BaseString> partialCopy = temporarySibling(destination);
        files().rename(to.c_str(), partialCopy->bytes());
        files().rename(aside->bytes(), to.c_str());
        deletePath(std::string(partialCopy->text()), DeleteContents);
    };

    const bool isRenamed = files().rename(from.c_str(), to.c_str());
    bool isReplaced = isRenamed;
    if (!isRenamed) {
        // Kept at once, before a later call can change it.
        const int error = errno;
        DebugManager::log(LogLevel::Info,
                          "Error %s (%d) while trying to move path %S. Will try to copy instead",
                          lastErrorText().c_str(), error, source);
        try {
            // A rename fails between file systems, for instance, where copying still works.
            isReplaced = !isOver && !isUnder && copyFile(source, destination);
        } catch (...) { // the thread is being stopped
            if (aside)
                putBack();
            throw;
        }
    }
    // The new entry has to outlive a power cut before the source is deleted; otherwise both could
    // be lost.
    const bool isSafe = isReplaced && files().syncEntry(to.c_str());
    // What stepped aside is no full folder, so a plain remove is enough.
    if (aside && isReplaced)
        files().remove(aside->bytes());
    else if (aside)
        putBack();
    // After a rename the source is already gone. After a copy it is deleted only once the copy is
    // synced; if that deletion fails, the answer is false although the copy is complete.
    return isSafe && (isRenamed || deleteFile(source, DeleteContents));
}

bool BaseFile::movePath(const PN<BaseString>& source, const PN<BaseString>& destination) {
    if (!existsAtPath(source) || !destination)
        return false;
    if (movePathOnDisk(BaseString::stringWithText(pathOnDisk(source.nonNull())),
                       BaseString::stringWithText(pathToWrite(destination.nonNull()))))
        return true;
    DebugManager::log(LogLevel::Error, "%S -> %S: %s", source, destination, lastErrorText().c_str());
    return false;
}

bool BaseFile::moveDirectoryContents(const PN<BaseString>& source, const PN<BaseString>& destination) {
    const PN<BaseFile> folder = openAtPath(source, OpenExisting);
    // Also answers false for a null destination, which is what permits nonNull below.
    if (!folder || !createDirectoryAtPath(destination, true))
        return false;
    const std::string target = pathOnDisk(destination.nonNull());
    // Listed before the first move, hidden entries included. The source folder itself stays.
    const std::vector<Owned<BaseFile>> entries = folder->entries(HiddenEntries::Include);
    // An empty source folder, or a source that is a file, gives false.
    bool succeeded = !entries.empty();
    for (const Owned<BaseFile>& entry : entries)
        succeeded &=
            movePath(entry->path(), BaseString::stringWithText(target)->stringByAppendingPathComponent(
                                        entry->path()->lastPathComponent()));
    return succeeded;
}

// Listings

// A name that would not have been stored in the earlier form, such as one that turns into "..", stays as it
// is on disk.
NN<BaseString> BaseFile::genericName() const {
    NN<BaseString> stored = path_->lastPathComponent();
    // Faulty bytes are replaced, so the name in a listing is always valid UTF-8; osPath finds the
    // file again by that listed name.
    if (!Platform::isUTF8(stored->text()))
        stored = BaseString::stringWithText(Platform::withoutFaults(stored->text()));
    const NN<BaseString> generic = osFileNameToGeneric(stored);
    return genericFileNameToOS(generic)->isEqual(*stored) ? generic : stored;
}

// A file, or a folder that can't be read, gives an empty list just as an empty folder does.
std::vector<Owned<BaseFile>> BaseFile::entries(HiddenEntries hidden) const {
    std::vector<Owned<BaseFile>> entries;
    if (!isDirectory())
        return entries;
    // value_or returns the names by value, so the loop keeps them alive although the optional is
    // gone.
    for (const std::string& name :
         files().namesInFolder(path_->bytes()).value_or(std::vector<std::string>())) {
        BaseThread::checkCancellation();
        // One pool for each entry, so that temporary strings don't pile up in a large folder.
        BaseAutoreleasePool pool;
        if (hidden == HiddenEntries::Include || !name.starts_with('.'))
            entries.push_back(makeObject<BaseFile>(path_->stringByAppendingPathComponent(name)));
    }
    return entries;
}

NN<BaseStringArray> BaseFile::listNames(HiddenEntries hidden) const {
    NN<BaseStringArray> names = makeObject<BaseStringArray>();
    for (const Owned<BaseFile>& entry : entries(hidden))
        names->addObject(entry->genericName());
    return names;
}

NN<BaseArray> BaseFile::listAttributes(HiddenEntries hidden) const {
    NN<BaseArray> attributes = makeObject<BaseArray>();
    for (const Owned<BaseFile>& entry : entries(hidden))
        attributes->addObject(entry->attributes());
    return attributes;
}

namespace {
BaseFile::HiddenEntries hiddenEntriesFor(unsigned options) {
    return options & BaseFile::ListWithoutHidden ? BaseFile::HiddenEntries::Skip
                                                 : BaseFile::HiddenEntries::Include;
}

// Adds an entry in the form that the options ask for.
void addEntry(const NN<BaseStringArray>& list, const NN<BaseString>& folder, const NN<BaseString>& name,
              unsigned options) {
    if (!(options & (BaseFile::ListFullPaths | BaseFile::ListShortcuts)))
        return list->addObject(name);
    const NN<BaseString> path = folder->stringByAppendingPathComponent(name);
    // Full paths win when both options are set.
    list->addObject(options & BaseFile::ListFullPaths ? PN<BaseString>(path)
                                                      : StoragePaths::shortcutForPath(path));
}

// With ListIgnoringCase, "JPG" matches "jpg"; without it the texts must be equal.
bool isOneOf(const NN<BaseString>& extension, const PN<BaseStringArray>& extensions, unsigned options) {
    for (const NN<BaseString>& wanted : BaseStringArray::items(extensions))
        if (options & BaseFile::ListIgnoringCase
                ? wanted->lowercaseString()->isEqual(*extension->lowercaseString())
                : wanted->isEqual(*extension))
            return true;
    return false;
}
} // namespace

PN<BaseStringArray> BaseFile::listDirectory(const PN<BaseString>& path, unsigned options) {
    const PN<BaseFile> folder = openAtPath(path, OpenExisting);
    if (!folder || !folder->isDirectory())
        return nullptr;
    NN<BaseStringArray> list = makeObject<BaseStringArray>();
    // A link to a folder is listed too, as isDirectory asks what it leads to.
    for (const Owned<BaseFile>& entry : folder->entries(hiddenEntriesFor(options)))
        if (entry->isDirectory())
            addEntry(list, path.nonNull(), entry->genericName(), options);
    return list;
}

NN<BaseStringArray> BaseFile::listFilesWithExtensions(const PN<BaseString>& directory,
                                                      const PN<BaseStringArray>& extensions,
                                                      unsigned options) {
    NN<BaseStringArray> list = makeObject<BaseStringArray>();
    const PN<BaseFile> folder = openAtPath(directory, OpenExisting);
    if (!folder)
        return list;
    std::vector<Owned<BaseFile>> entries = folder->entries(hiddenEntriesFor(options));
    // Files with the same time keep the system's order, as the sort is stable. The times were read
    // when the entries were made, so they can't change while it runs.
    if (options & ListByDate)
        std::ranges::stable_sort(entries, {},
                                 [](const auto& entry) { return entry->status_.modificationTime; });
    for (const Owned<BaseFile>& entry : entries) {
        const NN<BaseString> name = entry->genericName();
        // A folder whose name ends with "dir" is listed like a file and has to pass the extension
        // test as well. A null list lets every name through, an empty one none.
        if ((entry->isRegularFile() || name->hasSuffix("dir")) &&
            (!extensions || isOneOf(name->pathExtension(), extensions, options)))
            addEntry(list, directory.nonNull(), name, options);
    }
    return list;
}

NN<BaseStringArray> BaseFile::listFilesWithExtension(const PN<BaseString>& directory,
                                                     const NN<BaseString>& extension, unsigned options) {
    NN<BaseStringArray> extensions = makeObject<BaseStringArray>();
    extensions->addObject(extension);
    return listFilesWithExtensions(directory, extensions, options);
}

NN<BaseStringArray> BaseFile::findFilesWithPattern(const NN<BaseString>& pattern) {
    NN<BaseStringArray> found = makeObject<BaseStringArray>();
    const NN<BaseString> folder = pattern->stringByDeletingLastPathComponent();
    const std::string namePattern(pattern->lastPathComponent()->text());
    // A pattern without a folder, such as "*.txt", searches the current one, but the results are
    // built on the folder as given, not on ".".
    const PN<BaseFile> directory = openAtPath(folder->length() ? folder : "."_S, OpenExisting);
    // The pattern is compared with the stored name, while the result holds the generic one.
    // Wildcards in the folder part aren't expanded.
    if (directory)
        for (const Owned<BaseFile>& entry : directory->entries(HiddenEntries::Include))
            if (Platform::matchesWildcards(entry->path()->lastPathComponent()->bytes(), namePattern))
                addEntry(found, folder, entry->genericName(), ListFullPaths);
    return found;
}

double BaseFile::latestModificationDateInTree(const NN<BaseString>& path) {
    // Dates before 1970 are negative and can't exceed this start, so they count as none.
    double latest = 0;
    for (const NN<BaseFile>& file :
         treeWalk(path, TreeWalk::SkipHidden | TreeWalk::SkipFolders | TreeWalk::SkipOthers))
        latest = std::max(latest, file->modificationDate()->timestamp());
    return latest;
}
