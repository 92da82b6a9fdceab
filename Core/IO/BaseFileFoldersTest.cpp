/*
 * Runs BaseFile's folder operations on real files in the test's folder and compares what they
 * leave with a text of names. A test fills the folder with write() or std::filesystem, calls the
 * operation and reads back with tree(), read() or list(). Several go through a table of cases: in
 * some the rows build on one another, in others the folder is made anew before a row. Where a step
 * has to fail, an object takes the place of the platform's file functions for as long as it lives,
 * so its scope decides which calls it meets.
 */
#include "Core/IO/FileTest.h"
#include "Core/IO/StoragePaths.h"
#include "Core/IO/TreeWalk.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/TestSupport.h"
#include "Platform/FailingFiles.h"

#include <ranges>

namespace fs = std::filesystem;

class BaseFileFoldersTest : public FileTest {
protected:
    // The items, each with a space behind it, without the test's folder.
    std::string list(const PN<BaseStringArray>& items) const {
        // Keeps a missing array apart from an empty one: listing a file gives "null", listing a
        // folder without subfolders gives "".
        std::string text = items ? "" : "null";
        for (const NN<BaseString>& item : BaseStringArray::items(items))
            text += std::string(item->stringByRemovingPrefix(path("")->text())->text()) + ' ';
        return text;
    }
    // SortedNames is added to the flags because a folder's entries come in no fixed order, and the
    // expected texts need one.
    std::string walk(unsigned flags, const PN<BaseString>& pattern = nullptr) const {
        const NN<BaseStringArray> paths = makeObject<BaseStringArray>();
        for (const NN<BaseFile>& entry : BaseFile::treeWalk(path(""), flags | TreeWalk::SortedNames, pattern))
            paths->addObject(entry->path());
        return list(paths);
    }
};

TEST_F(BaseFileFoldersTest, createsFolders) {
    write("file", "");
    // The rows run in this order on one folder: a/b/c/ fails without recursion while a/b is
    // missing, then succeeds with it, and succeeds again once it is there. An existing folder
    // counts as created, an existing file does not.
    const struct {
        const char* name;
        bool recursive, created;
    } cases[] = {{"a", false, true},      {"a", false, true},    {"a/b/c/", false, false},
                 {"a/b/c/", true, true},  {"a/b/c", true, true}, {"file", true, false},
                 {"file/x", true, false}, {"a:b/c", true, true}};
    const LogCapture log(LogLevel::Error);
    for (const auto& [name, recursive, created] : cases)
        EXPECT_EQ(BaseFile::createDirectoryAtPath(path(name), recursive), created) << name;
    // Checked once after all rows, so it also shows that the refused ones left nothing behind.
    EXPECT_EQ(tree(), "a/ a/b/ a/b/c/ a:b/ a:b/c/ file ");
    EXPECT_NE(log.text().find("file/x failed File exists"), std::string::npos) << log.text();
}

TEST_F(BaseFileFoldersTest, deletesWhatTheFlagsSayAndFollowsNoLink) {
    write("outside/kept", "");
    write("a/b/c/file", "");
    // Deleting a/b with its contents has to remove this link and leave outside/kept alone.
    fs::create_directory_symlink(folder_ / "outside", folder_ / "a/b/link");
    // Its target does not exist, so an existence check that follows links would overlook it and
    // a/b would never become empty.
    fs::create_symlink(folder_ / "nowhere", folder_ / "a/b/dangling");
    // Each row starts from what the one before left. DeleteEmptyParents takes a/b/c along with its
    // last file but stops at a/b, which still holds the two links. The last two rows differ in the
    // flag alone: a missing path is a failure unless MissingIsDeleted is given.
    const struct {
        const char* name;
        unsigned flags;
        bool deleted;
        const char* left;
    } cases[] = {
        {"a/b", 0, false, "a/ a/b/ a/b/c/ a/b/c/file a/b/dangling a/b/link outside/ outside/kept "},
        {"a/b/c/file", BaseFile::DeleteEmptyParents, true,
         "a/ a/b/ a/b/dangling a/b/link outside/ outside/kept "},
        {"a/b", BaseFile::DeleteContents, true, "a/ outside/ outside/kept "},
        {"a/b", 0, false, "a/ outside/ outside/kept "},
        {"a/b", BaseFile::MissingIsDeleted, true, "a/ outside/ outside/kept "},
    };
    for (const auto& [name, flags, deleted, left] : cases) {
        EXPECT_EQ(BaseFile::deleteFile(path(name), flags), deleted) << name << flags;
        EXPECT_EQ(tree(), left) << name << flags;
    }
    EXPECT_TRUE(BaseFile::deleteDirectoryContents(path("")));
    EXPECT_EQ(tree(), "");
    EXPECT_FALSE(BaseFile::deleteDirectoryContents(path("missing")));
}

TEST_F(BaseFileFoldersTest, copiesTreesButNotIntoThemselves) {
    write("a/file", "1");
    write("a/b/file", "2");
    write("b/file", "old");
    // The target is relative to the link's own folder, so this leads to a/b. The copy must be a
    // link too: the tree below shows b/link without a slash and with nothing beneath it.
    fs::create_directory_symlink("b", folder_ / "a/link");
    EXPECT_TRUE(BaseFile::copyFile(path("a"), path("b")));
    EXPECT_EQ(tree(), "a/ a/b/ a/b/file a/file a/link b/ b/b/ b/b/file b/file b/link ");
    // "1" has replaced "old" in b/file, and "2" has arrived in the new folder b/b.
    EXPECT_EQ(read("b/file") + read("b/b/file"), "12");
    const std::string before = tree();
    // Copying a folder into itself could go on finding its own copies. The last path leads through
    // the link to a/b, up to a and so to a/new, inside the source again.
    for (const char* inside : {"a", "a/", "a/new", "a/link/../new"})
        EXPECT_FALSE(BaseFile::copyDirectoryContents(path("a"), path(inside))) << inside;
    // The refusal has to come before anything is made, or a/new would show up here.
    EXPECT_EQ(tree(), before);
    write("c", "");
    // A copied folder does not replace a file, whereas movePath does so in the next test.
    EXPECT_FALSE(BaseFile::copyFile(path("a"), path("c")) || BaseFile::copyFile(path("missing"), path("d")));
}

TEST_F(BaseFileFoldersTest, movesOverWhatIsThere) {
    // A file replaces an empty folder but not a full one. A path moved onto itself succeeds and
    // changes nothing. Moving a folder into itself or over its own parent is refused, since
    // clearing the target would take the source with it.
    const struct {
        const char *source, *destination;
        bool moved;
        const char* left;
    } cases[] = {
        {"file", "new", true, "empty/ folder/ folder/inner folder/sub/ folder/sub/inner new "},
        {"file", "empty", true, "empty folder/ folder/inner folder/sub/ folder/sub/inner "},
        {"file", "file", true, "empty/ file folder/ folder/inner folder/sub/ folder/sub/inner "},
        {"file", "folder", false, "empty/ file folder/ folder/inner folder/sub/ folder/sub/inner "},
        {"folder", "empty", true, "empty/ empty/inner empty/sub/ empty/sub/inner file "},
        {"folder", "file", true, "empty/ file/ file/inner file/sub/ file/sub/inner "},
        {"folder", "folder", true, "empty/ file folder/ folder/inner folder/sub/ folder/sub/inner "},
        {"folder", "folder/inner", false, "empty/ file folder/ folder/inner folder/sub/ folder/sub/inner "},
        {"folder/sub", "folder", false, "empty/ file folder/ folder/inner folder/sub/ folder/sub/inner "},
        {"missing", "file", false, "empty/ file folder/ folder/inner folder/sub/ folder/sub/inner "},
    };
    for (const auto& [source, destination, moved, left] : cases) {
        fs::remove_all(folder_);
        fs::create_directories(folder_ / "empty");
        for (const char* name : {"file", "folder/inner", "folder/sub/inner"})
            write(name, name);
        EXPECT_EQ(BaseFile::movePath(path(source), path(destination)), moved)
            << source << " -> " << destination;
        EXPECT_EQ(tree(), left) << source << " -> " << destination;
    }
}

TEST_F(BaseFileFoldersTest, aFailedMoveLosesNothing) {
    // Repeats the move with a growing step until one run reports no failure, so the test need not
    // know how many steps a move takes. hasFailed is declared in the loop's head to outlive the
    // inner block.
    for (bool hasFailed = true; int step : std::views::iota(0)) {
        fs::remove_all(folder_);
        fs::create_directory(folder_);
        write("folder/inner", "new");
        write("file", "old");
        bool isMoved = false;
        {
            // The block ends this object before the checks, which would otherwise read through it.
            // That is also why hasFailed is fetched inside.
            const FailingFiles files(step);
            isMoved = BaseFile::movePath(path("folder"), path("file"));
            hasFailed = files.hasFailed();
        }
        const bool isReplaced = fs::exists(folder_ / "file/inner");
        // Holds in one direction: a reported move must have taken place, but a move that fails
        // late may return false with the new folder already there.
        EXPECT_TRUE(isReplaced || !isMoved) << step;
        EXPECT_EQ(read(isReplaced ? "file/inner" : "folder/inner"), "new") << step;
        // While the folder has not taken its place, the old file must still be there under its own
        // name.
        EXPECT_TRUE(isReplaced || read("file") == "old") << step << ": " << tree();
        if (!hasFailed)
            break;
    }
}

TEST_F(BaseFileFoldersTest, privateFoldersAreTheUsersOwn) {
    const PN<BaseString> folder = BaseFile::createPrivateTemporaryFolder();
    ASSERT_TRUE(folder);
    // The mask drops the bits for the file type: a folder's 040700 becomes 0700.
    EXPECT_EQ(BaseFile::statModeAtPath(folder) & 0777, 0700u);
    BaseFile::deleteFile(folder);
    StoragePaths::setPathForKey(path("private/deep"), "test_private"_S);
    // The parent made on the way is checked as well. With a common umask of 022, a plain mkdir
    // with 0777 would leave it at 0755, open to other users.
    EXPECT_EQ(BaseFile::statModeAtPath(path("private")) & 0777, 0700u);
    EXPECT_EQ(BaseFile::statModeAtPath(path("private/deep")) & 0777, 0700u);
}

TEST_F(BaseFileFoldersTest, movesByCopyingWhereItCannotRename) {
    // Two file systems: nothing is renamed but a new file over its target.
    struct TwoFileSystems final : Platform::Files {
        TwoFileSystems() { Platform::useFiles(this); }
        ~TwoFileSystems() override { Platform::useFiles(nullptr); }
        bool rename(const char* source, const char* destination) override {
            // The error rename() gives between two file systems, set beforehand so that a refused
            // call returns with it.
            errno = EXDEV;
            return std::string_view(source).ends_with(".tmp") && Files::rename(source, destination);
        }
    } const files;
    write("a/b/file", "text");
    write("a/.hidden", "");
    const LogCapture log(LogLevel::Info);
    EXPECT_TRUE(BaseFile::moveDirectoryContents(path("a"), path("new/c")));
    // The contents have moved, the hidden file included, while the folder a itself stays behind
    // empty.
    EXPECT_EQ(tree(), "a/ new/ new/c/ new/c/.hidden new/c/b/ new/c/b/file ");
    EXPECT_EQ(read("new/c/b/file"), "text");
    EXPECT_NE(log.text().find("Will try to copy instead"), std::string::npos) << log.text();
    // By now a holds nothing, and a move without contents reports false.
    EXPECT_FALSE(BaseFile::moveDirectoryContents(path("a"), path("new")));
}

TEST_F(BaseFileFoldersTest, aFailedMoveToAnotherFileSystemLosesNothing) {
    // Also the type of the exception thrown below, so the catch takes nothing but this test's own
    // stop.
    enum class End { DiskFull, ThreadStopped };
    // Only a new file over its target, and what steps aside, can be renamed; copying ends after some writes.
    struct OtherFileSystem final : Platform::Files {
        OtherFileSystem(int writeCount, End copyEnd) : writesLeft(writeCount), end(copyEnd) {
            Platform::useFiles(this);
        }
        ~OtherFileSystem() override { Platform::useFiles(nullptr); }
        bool rename(const char* source, const char* destination) override {
            errno = EXDEV;
            // A target that steps aside is renamed to a name in .tmp, a finished new file from
            // one. Moving the folder itself is neither, so it has to be copied.
            const bool isWithinOne =
                std::string_view(source).ends_with(".tmp") || std::string_view(destination).ends_with(".tmp");
            return isWithinOne && Files::rename(source, destination);
        }
        bool write(std::FILE* stream, const void* bytes, size_t count) override {
            // With writesLeft at 1 the first write passes and the second fails. The count then
            // goes on below zero, so later writes fail too.
            if (writesLeft-- > 0)
                return Files::write(stream, bytes, count);
            if (end == End::ThreadStopped)
                throw end;
            errno = ENOSPC;
            return false;
        }
        int writesLeft;
        const End end;
    };
    // With no write allowed the copy ends at once, with one it ends after a first write has gone
    // through, so that something half copied has to be cleared away.
    for (const End end : {End::DiskFull, End::ThreadStopped})
        for (int writes = 0; writes < 2; ++writes) {
            fs::remove_all(folder_);
            fs::create_directory(folder_);
            write("folder/a", "new");
            write("folder/b", "new");
            write("file", "old");
            bool isStopped = false;
            try {
                // Lives inside the try block, so an exception destroys it before the checks read
                // the folder.
                const OtherFileSystem files(writes, end);
                EXPECT_FALSE(BaseFile::movePath(path("folder"), path("file")));
            } catch (End) {
                isStopped = true;
            }
            // The exception must come out of movePath rather than be swallowed or turned into
            // false.
            EXPECT_EQ(isStopped, end == End::ThreadStopped);
            // No name in .tmp may be left, neither a partial copy nor the old file set aside.
            EXPECT_EQ(tree(), "file folder/ folder/a folder/b ") << writes;
            EXPECT_EQ(read("file"), "old") << writes;
        }
}

TEST_F(BaseFileFoldersTest, lists) {
    using enum BaseFile::ListOptions;
    int64_t age = 0;
    for (const char* name : {"b.JSON", "a.json", ".c.json", "d.txt", "e\uF03A.json"}) {
        write(name, "");
        // Gives the files the modification times 1 to 5 in the order of the list, which ListByDate
        // below has to reproduce, oldest first.
        Platform::files().setTimes(path(name)->bytes(), 0, ++age);
    }
    for (const char* name : {"folder", ".git", "x.dir"})
        fs::create_directory(folder_ / name);
    const NN<BaseStringArray> extensions = makeObject<BaseStringArray>();
    extensions->addObject("Json"_S);
    // For calls that promise no order. A null result passes through unsorted and shows as "null".
    const auto sorted = [this](const PN<BaseStringArray>& items) {
        if (items)
            items->sort();
        return list(items);
    };
    EXPECT_EQ(sorted(BaseFile::listDirectory(path(""))), ".git folder x.dir ");
    EXPECT_EQ(sorted(BaseFile::listDirectory(path(""), ListWithoutHidden | ListFullPaths)), "folder x.dir ");
    EXPECT_EQ(list(BaseFile::listDirectory(path("a.json"))), "null");
    // Case counts without ListIgnoringCase, so b.JSON is left out. The stored U+F03A comes back as
    // ':', 0x3A.
    EXPECT_EQ(sorted(BaseFile::listFilesWithExtension(path(""), "json"_S)), ".c.json a.json e:.json ");
    EXPECT_EQ(list(BaseFile::listFilesWithExtensions(path(""), extensions, ListIgnoringCase | ListByDate)),
              "b.JSON a.json .c.json e:.json ");
    // Without given extensions, whatever has one is listed: x.dir too, though it is a folder, but
    // not the one named folder.
    EXPECT_EQ(sorted(BaseFile::listFilesWithExtensions(path(""), nullptr, ListWithoutHidden)),
              "a.json b.JSON d.txt e:.json x.dir ");
    // Patterns ignore case. The '?' stands for one character, which rules out .c.json and e:.json.
    EXPECT_EQ(sorted(BaseFile::findFilesWithPattern(path("?.JS*"))), "a.json b.JSON ");
    // The folders were made just now and are far newer than 5, so the result shows that only files
    // count. A tree without files gives 0.
    EXPECT_EQ(BaseFile::latestModificationDateInTree(path("")), 5);
    EXPECT_EQ(BaseFile::latestModificationDateInTree(path("folder")), 0);

    // A name that would turn into a way out of the folder stays as it is.
    write("\uF02E\uF02E", "");
    // U+F02E is the earlier form of '.', 0x2E, so turning this name back would give "..", the
    // parent folder.
    EXPECT_EQ(list(BaseFile::findFilesWithPattern(path("\uF02E*"))), "\uF02E\uF02E ");
}

TEST_F(BaseFileFoldersTest, describesFiles) {
    write("a:b", "text");
    // Access and modification time differ, so attributes that swapped the two would be noticed
    // below.
    Platform::files().setTimes(path("a:b")->bytes(), 5, 7);
    const NN<BaseDictionary> file = BaseFile::openAtPath(path("a:b"), BaseFile::OpenExisting)->attributes();
    EXPECT_EQ(BaseDictionary::stringForKey(file, "fa_name")->text(), "a:b");
    EXPECT_EQ(BaseDictionary::stringForKey(file, "fa_type")->text(), "ft_reg");
    EXPECT_EQ(BaseDictionary::intForKey(file, "fa_size"), 4);
    EXPECT_TRUE(BaseDictionary::objectForKey(file, "fa_adate")->isEqual(*makeObject<BaseDate>(5.0)));
    EXPECT_TRUE(BaseDictionary::objectForKey(file, "fa_mdate")->isEqual(*makeObject<BaseDate>(7.0)));
    // NoCheck gives an object even for a missing file. Its attributes then have the type ft_spc
    // and no size.
    const NN<BaseDictionary> missing = BaseFile::openAtPath(path("none"), BaseFile::NoCheck)->attributes();
    EXPECT_EQ(BaseDictionary::stringForKey(missing, "fa_type")->text(), "ft_spc");
    EXPECT_FALSE(BaseDictionary::objectForKey(missing, "fa_size"));
}

TEST_F(BaseFileFoldersTest, walksThroughTrees) {
    for (const char* name : {"x/y.txt", "x/z/deep.txt", ".git/config", "a.txt"})
        write(name, "");
    // Leads back to the top, so a walk that followed it would go round in circles. The link is
    // reported, with nothing beneath it.
    fs::create_directory_symlink(folder_, folder_ / "x/loop");
    fs::create_symlink("nowhere", folder_ / "x/dangling");
    // Flags and pattern decide what is reported, not where the walk goes: .git/config appears
    // though folders are skipped, and x/z though x does not match. SkipHidden is different and
    // leaves out .git with all it holds. The dangling link counts among the others, the link to a
    // folder does not.
    const struct {
        unsigned flags;
        const char *pattern, *paths;
    } cases[] = {
        {0, nullptr, ".git .git/config a.txt x x/dangling x/loop x/y.txt x/z x/z/deep.txt "},
        {TreeWalk::SkipHidden | TreeWalk::SkipOthers, nullptr, "a.txt x x/loop x/y.txt x/z x/z/deep.txt "},
        {TreeWalk::SkipFolders | TreeWalk::SkipOthers, "(txt|fig)$",
         ".git/config a.txt x/y.txt x/z/deep.txt "},
        {TreeWalk::SkipFiles, "z", "x/z "},
    };
    for (const auto& [flags, pattern, paths] : cases)
        EXPECT_EQ(walk(flags, pattern ? PN<BaseString>(BaseString::stringWithBytes(pattern)) : nullptr),
                  paths);

    // The consumer may stop halfway, and hold pools of its own meanwhile.
    for (const NN<BaseFile>& entry :
         BaseFile::treeWalk(path(""), TreeWalk::SkipFolders | TreeWalk::SortedNames)) {
        // Opened and closed within one turn while the walk is suspended, so the walk must not rely
        // on its own pool being the innermost.
        const BaseAutoreleasePool pool;
        if (entry->path()->hasSuffix("deep.txt"))
            break;
    }
    EXPECT_EQ(list(BaseFile::listDirectory(path("x/z"))), "");
}
