/*
 * Checks BaseFile against real files in the fixture's folder: opening, reading, streaming,
 * replacing, naming and cleaning up. Most tests prepare the folder with `write`, call BaseFile,
 * and compare what is left through `read`, which answers "(none)" for a missing file, and `tree`,
 * which lists names with a space after each and a slash after folders. Some tests put another
 * Platform::Files in place of the usual one, to make steps fail or to change what the file system
 * reports. That object counts for the whole program, so it has to be taken out again before the
 * test ends.
 */
#include "Core/IO/FileTest.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/TestSupport.h"
#include "Platform/FailingFiles.h"

#include <csignal>

#include <sys/resource.h>
#include <sys/stat.h>

class BaseFileTest : public FileTest {};

TEST_F(BaseFileTest, opensInEveryMode) {
    struct Case {
        BaseFile::OpenMode mode;
        const char *missing, *present,
            *folder; // what is at the path afterwards; "null" when it wasn't opened
    };
    // Each row gives what is found after opening a missing file, a file that holds "old", and a
    // folder. OpenAppend, for example, makes the missing file, keeps "old" and refuses the folder.
    const Case cases[] = {
        {BaseFile::OpenExisting, "null", "old", "folder"}, {BaseFile::OpenOrCreate, "", "old", "folder"},
        {BaseFile::CreateEmpty, "", "", "null"},           {BaseFile::NoCheck, "(none)", "old", "folder"},
        {BaseFile::OpenRead, "null", "old", "null"},       {BaseFile::CreateReadWrite, "", "", "null"},
        {BaseFile::OpenAppend, "", "old", "null"},
    };
    const auto open = [this](const char* name, BaseFile::OpenMode mode) -> std::string {
        // NoCheck gives an object even when nothing is at the path, so for a missing file the
        // answer is "(none)" and not "null".
        if (!BaseFile::openAtPath(path(name), mode))
            return "null";
        return std::filesystem::is_directory(folder_ / name) ? "folder" : read(name);
    };
    std::filesystem::create_directory(folder_ / "folder");
    for (const auto& [mode, missing, present, folder] : cases) {
        // Modes such as CreateEmpty change both paths, so each row needs its starting state again.
        write("present", "old");
        std::filesystem::remove(folder_ / "missing");
        EXPECT_EQ(open("missing", mode), missing) << int(mode);
        EXPECT_EQ(open("present", mode), present) << int(mode);
        EXPECT_EQ(open("folder", mode), folder) << int(mode);
    }
    // Even the mode that accepts a missing file needs a path.
    EXPECT_FALSE(BaseFile::openAtPath(nullptr, BaseFile::NoCheck));
}

TEST_F(BaseFileTest, readsWithoutTheByteOrderMark) {
    // Only all three bytes EF BB BF count as the mark. Two of them alone are contents and must
    // come back.
    const std::pair<const char*, const char*> cases[] = {{"\xEF\xBB\xBF{}", "{}"},
                                                         {"\xEF\xBB\xBF", ""},
                                                         {"\xEF\xBB", "\xEF\xBB"},
                                                         {"", ""},
                                                         {"plain", "plain"}};
    for (const auto& [contents, expected] : cases) {
        write("file", contents);
        EXPECT_EQ(BaseFile::readStringAtPath(path("file"))->text(), expected);
        const PN<BaseFile> file = BaseFile::openAtPath(path("file"), BaseFile::OpenRead);
        std::string bytes(10, '\0');
        // Goes in as the room in the buffer and comes out as the number of bytes read: 10 becomes
        // 2 for the first row, whose file has 5 bytes.
        uint64_t count = bytes.size();
        // Reading answers false when nothing follows, also when the file holds just the mark.
        // `*expected` is the first character, which is zero for an empty text.
        EXPECT_EQ(file->read(bytes.data(), count), *expected != 0);
        EXPECT_EQ(bytes.substr(0, count), expected);
        // Going back to 0 means the real start of the file, before the mark, so the chunk of the
        // first row has all 5 bytes.
        EXPECT_TRUE(file->setOffset(0));
        const std::span<const uint8_t> chunk = file->readChunk(10);
        EXPECT_EQ(std::string(chunk.begin(), chunk.end()), contents); // the bytes as they are
    }
    // Neither a missing file nor the folder itself has contents; both give null rather than an
    // empty buffer.
    EXPECT_FALSE(BaseFile::readContentsAtPath(path("missing")));
    EXPECT_FALSE(BaseFile::readContentsAtPath(path("")));
}

TEST_F(BaseFileTest, readsAFileWholeThatWasReplacedMeanwhile) {
    write("file", "old");
    const PN<BaseFile> file = BaseFile::openAtPath(path("file"), BaseFile::OpenExisting);
    // The length is asked before the file is replaced, so that the 3 can't limit the later read:
    // the result has to be all 6 bytes of "longer", neither "lon" nor "old".
    EXPECT_EQ(file->length(), 3);
    EXPECT_TRUE(BaseFile::writeStringAtomically(path("file"), "longer"));
    EXPECT_EQ(file->readContents()->text(), "longer");
}

namespace {
// A door to the file system that opens files, but none of them can be read.
class BrokenDisk final : public Platform::Files {
public:
    BrokenDisk() { Platform::useFiles(this); }
    ~BrokenDisk() override { Platform::useFiles(nullptr); }
    // Mode "ab" opens the file without emptying it, but for writing only. Opening therefore
    // succeeds and the first read fails, whatever mode the caller wanted.
    std::FILE* open(const char* path, const char*) override { return Files::open(path, "ab"); }
};
} // namespace

TEST_F(BaseFileTest, aFileThatCannotBeReadToItsEndIsNotThere) {
    write("file", "text");
    const BrokenDisk disk;
    // A failed read must give null: an empty or shortened buffer would look like the real
    // contents.
    EXPECT_FALSE(BaseFile::readContentsAtPath(path("file")));
    const PN<BaseFile> file = BaseFile::openAtPath(path("file"), BaseFile::OpenRead);
    ASSERT_TRUE(file);
    // The function asks for more each time, so the false can only come from the failed read.
    EXPECT_FALSE(file->forEachChunk([](std::span<const uint8_t>) { return true; }));
}

TEST_F(BaseFileTest, isAStream) {
    const PN<BaseFile> file = BaseFile::openAtPath(path("file"), BaseFile::CreateReadWrite);
    EXPECT_EQ(file->length(), 0);
    // Takes 9 bytes: 4 for the number, 4 for "text" and 1 for the zero byte that ends it.
    EXPECT_TRUE(file->writeStructure("<U32 Z $", 1, "text"));
    EXPECT_EQ(file->length(), 9);
    // Refused while the file is open; the same call works below, after closing.
    EXPECT_FALSE(file->setLengthAtPath(4));
    int number = 0;
    // Writing has left the position at the end, and "^" takes it back to the start, where the
    // number is.
    EXPECT_TRUE(file->readStructure("^ <U32", &number));
    // The number ends at 4, the skip passes the 't', and reading the 'e' moves the position from 5
    // to 6.
    EXPECT_TRUE(number == 1 && file->skip(1) && file->readNextByte() == 'e' && file->tell() == 6);
    EXPECT_TRUE(file->close() && file->setLengthAtPath(4));
    // What remains is the number alone, with its highest byte first.
    EXPECT_EQ(read("file"), std::string_view("\0\0\0\1", 4));
    // All three have to fail on a closed file; a single true would fail the check.
    EXPECT_FALSE(file->writeString("x") || file->flush() || file->setOffset(0));
    EXPECT_TRUE(BaseBuffer::writeToFile(BaseFile::readContentsAtPath(path("file")), path("copy")));
    EXPECT_EQ(read("copy"), read("file"));
    // A null buffer writes an empty file over the copy. It is no error, unlike the missing folder
    // in the next check.
    EXPECT_TRUE(BaseBuffer::writeToFile(nullptr, path("copy")) && read("copy").empty());
    EXPECT_FALSE(BaseBuffer::writeToFile(nullptr, path("missing/copy")));

    const PN<BaseFile> appended = BaseFile::openAtPath(path("file"), BaseFile::OpenAppend);
    EXPECT_TRUE(appended->writeString("!") && appended->close());
    EXPECT_EQ(read("file"), std::string_view("\0\0\0\1!", 5));
}

// Replacing a file. Each row writes the text "new" to a path.

using Write = bool (*)(const NN<BaseString>& path);
// Plain function pointers, so these functions can't capture anything and get the path as their
// argument. The names appear in the messages of failed checks.
constexpr std::pair<const char*, Write> replacements[] = {
    {"string", [](const NN<BaseString>& path) { return BaseFile::writeStringAtomically(path, "new"); }},
    {"buffer",
     [](const NN<BaseString>& path) {
         return BaseFile::writeBufferAtomically(path, BaseBuffer::bufferWithBytes("new", 3), BaseDate::now());
     }},
    {"copy",
     [](const NN<BaseString>& path) {
         // The source is written by the C++ library and not through Platform::Files, so it neither
         // counts as a step nor fails. The stream is a temporary that closes at the end of its
         // statement, before the copy begins.
         const NN<BaseString> source = path->stringByAppendingString(".source");
         std::ofstream(source->bytes()) << "new";
         return BaseFile::copyFile(source, path);
     }},
    {"move",
     [](const NN<BaseString>& path) {
         const NN<BaseString> source = path->stringByAppendingString(".source");
         std::ofstream(source->bytes()) << "new";
         return BaseFile::movePath(source, path);
     }},
};

// Runs each replacement again and again, with the failure one step later each time, until a run
// gets through without meeting it. That covers each step without the test knowing how many there
// are.
TEST_F(BaseFileTest, keepsTheOldFileOrTheNewOneWhateverFails) {
    for (const auto& [name, replace] : replacements)
        for (const auto fault : {FailingFiles::Fault::DiskFull, FailingFiles::Fault::PowerCut})
            for (const char* old : {"old", "(none)"}) {
                bool hasFailed = true;
                for (int step = 0; hasFailed; ++step) {
                    // The run before may have left the new text or a temporary file, so each step
                    // begins with an empty folder.
                    std::filesystem::remove_all(folder_);
                    std::filesystem::create_directory(folder_);
                    // For "(none)" no file is made. As `read` answers the same word for a missing
                    // file, `left == old` fits both cases.
                    if (old[0] == 'o')
                        write("file", old);
                    bool succeeded = false;
                    {
                        // Lives in a block of its own, so that the usual file system is back
                        // before the outcome is read. hasFailed has to be asked before the block
                        // ends.
                        FailingFiles files(step, fault);
                        succeeded = replace(path("file"));
                        hasFailed = files.hasFailed();
                    }
                    const std::string left = read("file");
                    const std::string place =
                        std::string(name) + " over " + old + ", step " + std::to_string(step);
                    // The new text may be there although failure was reported, for instance when
                    // the failing step comes after the rename. The old text is allowed only
                    // together with a reported failure, and a mixture never.
                    EXPECT_TRUE(left == "new" || (left == old && !succeeded)) << place << ": " << left;
                    EXPECT_TRUE(succeeded || hasFailed) << place;
                    // After a power cut no success may be reported. With a full disk it may, since
                    // a step can fail that the result doesn't depend on.
                    EXPECT_FALSE(succeeded && hasFailed && fault == FailingFiles::Fault::PowerCut) << place;
                    // Nothing can tidy up after a power cut, so a temporary file may stay then.
                    // After a full disk the program goes on and has to remove it.
                    const bool isLittered = tree().find(".tmp") != std::string::npos;
                    EXPECT_FALSE(isLittered && fault == FailingFiles::Fault::DiskFull)
                        << place << ": " << tree();
                }
            }
}

// The exception must reach the caller, but only after the temporary file is gone; the old file
// stays as it was.
TEST_F(BaseFileTest, leavesNothingBehindWhenItsFunctionThrows) {
    write("file", "old");
    EXPECT_THROW(
        BaseFile::replaceContents(path("file"), nullptr, [](BaseFile&) -> bool { throw IOException(); }),
        IOException);
    EXPECT_EQ(tree(), "file ");
    EXPECT_EQ(read("file"), "old");
}

// A rename onto a pipe would succeed and leave an ordinary file in its place, so the write has to
// be refused.
TEST_F(BaseFileTest, replacesNoDevice) {
    ASSERT_EQ(mkfifo(path("pipe")->bytes(), 0600), 0);
    EXPECT_FALSE(BaseFile::writeStringAtomically(path("pipe"), "new"));
    EXPECT_TRUE(std::filesystem::is_fifo(folder_ / "pipe"));
}

TEST_F(BaseFileTest, reportsSuccessOnlyOnceTheFileOutlivesAPowerCut) {
    // The failure is set to a step far beyond the last one, so nothing fails and the object only
    // records the steps.
    FailingFiles files(1000);
    EXPECT_TRUE(BaseFile::writeBufferAtomically(path("file"), BaseBuffer::bufferWithBytes("new", 3),
                                                BaseDate::now()));
    // The order is the point. Contents and date are synced before the rename, or the name could
    // lead to an incomplete file after a power cut. The folder's entry is synced after it, or the
    // rename itself could be lost.
    EXPECT_EQ(files.steps(), "create write flush setTimes sync close rename syncEntry ");
}

TEST_F(BaseFileTest, noticesADiskThatIsReallyFull) {
    write("file", "old");
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit becomes 0. The hard one stays, because an ordinary process can't raise
    // it again afterwards.
    const rlimit none{0, usual.rlim_max};
    // Writing past the limit raises SIGXFSZ, which ends the process by default. When it is
    // ignored, the write fails with an error instead.
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &none);
    const bool succeeded = BaseFile::writeStringAtomically(path("file"), "new");
    // The limit holds for the whole process, also for test output that goes to a file, so it is
    // lifted before the first check.
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, previous);
    EXPECT_FALSE(succeeded);
    EXPECT_EQ(read("file"), "old");
    EXPECT_EQ(tree(), "file ");
}

TEST_F(BaseFileTest, replacedFilesKeepTheirPermissionsAndTakeTheDate) {
    namespace fs = std::filesystem;
    write("file", "old");
    fs::permissions(folder_ / "file", fs::perms(0640));
    const std::ifstream reader(folder_ / "file"); // a reader doesn't hinder
    // The date has a fraction to show that the file gets whole seconds: 1000000000.7 is read back
    // as 1000000000.
    EXPECT_TRUE(BaseFile::writeStringAtomically(path("file"), "new", makeObject<BaseDate>(1e9 + 0.7)));
    EXPECT_EQ(fs::status(folder_ / "file").permissions(), fs::perms(0640));
    EXPECT_EQ(BaseFile::openAtPath(path("file"), BaseFile::OpenExisting)->modificationDate()->timestamp(),
              1e9);
    // Null contents are refused and leave the file alone; they don't empty it.
    EXPECT_FALSE(BaseFile::writeStringAtomically(path("file"), nullptr));
    EXPECT_FALSE(BaseFile::writeBufferAtomically(path("file"), nullptr));
    EXPECT_EQ(read("file"), "new");
    const std::string longName(255, 'n'); // as long as the file system allows
    // A temporary name made by adding to this one would be too long, so it has to be formed in
    // another way.
    EXPECT_TRUE(BaseFile::writeStringAtomically(path(longName), "new"));
    EXPECT_EQ(read(longName), "new");
}

TEST_F(BaseFileTest, makesTemporaryAndUniqueFiles) {
    NN<BaseString> temporary = BaseString::emptyString();
    {
        // The file lasts as long as this object. The path is kept outside the block to see that
        // the file is gone afterwards.
        const auto file = Owned<BaseFile>(BaseFile::createTemporaryFile("txt"_S));
        temporary = file->path();
        EXPECT_TRUE(file->writeContents(BaseBuffer::bufferWithBytes("x", 1)));
        EXPECT_TRUE(temporary->hasSuffix(".txt") && BaseFile::isFileAtPath(temporary));
        // The mask drops the bits for the kind of file and leaves the permissions: the owner's
        // alone.
        EXPECT_EQ(BaseFile::statModeAtPath(temporary) & 0777, 0600u);
    }
    EXPECT_FALSE(BaseFile::existsAtPath(temporary));

    for (const char* name : {"Plan.pdf", "Plan 1.pdf", "Plan 7.pdf", "Plan 07.pdf", "7.pdf"})
        write(name, "");
    // A free name stays as it is. A taken one that ends in the separator and a number counts on
    // from there: "Plan 7" becomes "Plan 8". A number with a leading zero, or one with nothing
    // before it, belongs to the name, so "Plan 07" and "7" get " 1" added.
    const std::pair<const char*, const char*> cases[] = {
        {"Plan", "Plan 2.pdf"}, {"Plan 7", "Plan 8.pdf"}, {"Plan 07", "Plan 07 1.pdf"},
        {"7", "7 1.pdf"},       {"New", "New.pdf"},       {"Plan 1234567890", "Plan 1234567890.pdf"}};
    for (const auto& [name, unique] : cases)
        EXPECT_EQ(BaseFile::uniqueFilePath(path(""), BaseString::stringWithBytes(name), "pdf"_S, " ")->text(),
                  path(unique)->text());
}

TEST_F(BaseFileTest, knowsTheEarlierFormOfNames) {
    // A forbidden character is stored as U+F000 plus its code: ':' is 3A and becomes U+F03A. In a
    // device name such as CON, or COM with a digit, the third letter is changed likewise, whatever
    // the extension. "auxiliary" and "lpt" without a digit are no device names, and ".." must keep
    // its meaning.
    const std::pair<std::string, std::string> cases[] = {
        {"a:b", "a\uF03Ab"},
        {"CON.txt", "CO\uF04E.txt"},
        {"aux.json", "au\uF078.json"},
        {"auxiliary.json", "auxiliary.json"},
        {"com5", "co\uF06D5"},
        {"lpt", "lpt"},
        {"end ", "end\uF020"},
        {"end.", "end\uF02E"},
        {"..", ".."},
        {"a|b?", "a\uF07Cb\uF03F"},
        {"é\t", "é\uF009"},
    };
    for (const auto& [generic, stored] : cases) {
        const NN<BaseString> name = BaseString::stringWithText(generic);
        EXPECT_EQ(BaseFile::genericFileNameToOS(name)->text(), stored);
        EXPECT_EQ(BaseFile::osFileNameToGeneric(BaseFile::genericFileNameToOS(name))->text(), generic);
    }
    const NN<BaseString> plain = "C:/plain//x/"_S;
    // Compares the objects, not their texts: a path that needs no change comes back itself. The
    // colon of a drive and doubled slashes are no reason for a change.
    EXPECT_EQ(BaseFile::genericPathToOS(plain).get(), plain.get());
    // Backslashes become slashes first, then each part is converted for itself, so "nul" is found
    // in the middle of a path.
    EXPECT_EQ(BaseFile::genericPathToOS("a\\b:c/nul/"_S)->text(), "a/b\uF03Ac/nu\uF06C/");
}

TEST_F(BaseFileTest, findsFilesThatHaveForbiddenNames) {
    write("10:32/dive:1.uddf", "given");
    EXPECT_EQ(BaseFile::readStringAtPath(path("10:32/dive:1.uddf"))->text(), "given");
    EXPECT_TRUE(BaseFile::writeStringAtomically(path("10:32/dive:2.uddf"), "new"));
    // Both the file from outside and the new one keep their colons on disk; new files aren't
    // stored in the earlier form.
    EXPECT_EQ(tree(), "10:32/ 10:32/dive:1.uddf 10:32/dive:2.uddf ");
    EXPECT_EQ(BaseFile::readStringAtPath(path("10:32/dive:2.uddf"))->text(), "new");
    EXPECT_EQ(BaseFile::fileSizeAtPath(path("10:32/dive:2.uddf")), 3);
    // A missing file has size -1, which sets it apart from an empty one.
    EXPECT_EQ(BaseFile::fileSizeAtPath(path("10:32/dive:3.uddf")), -1);
}

TEST_F(BaseFileTest, whatIsStoredInTheEarlierFormGetsItsNameWhenItIsWritten) {
    for (const char* name : {"2024-05-01 10:30.jpg", "what?", "end.", "end ", "con", "aux.json"}) {
        SCOPED_TRACE(name);
        const std::string earlier(BaseFile::genericFileNameToOS(BaseString::stringWithBytes(name))->text());
        write(earlier, "old");
        EXPECT_EQ(BaseFile::readStringAtPath(path(name))->text(), "old");
        // Reading finds the earlier form but doesn't rename it. Only the write below does, and it
        // leaves one file, not two.
        EXPECT_EQ(tree(), earlier + " ");
        EXPECT_TRUE(BaseFile::writeStringAtomically(path(name), "new"));
        EXPECT_EQ(tree(), std::string(name) + " ");
        EXPECT_EQ(read(name), "new");
        write(earlier, "old");
        // Deleting by the real name has to reach the earlier form too, or the file would seem to
        // come back.
        EXPECT_TRUE(BaseFile::deleteFile(path(name)));
        EXPECT_EQ(tree(), "");
    }
    // A host that misses its folder makes it, and starts the engine there.
    write("My\uF03A log/log.sqlite", "dives");
    // Now the folder exists under both names, and the one with the real name is empty. Making a
    // folder inside it has to bring the log over as well.
    std::filesystem::create_directory(folder_ / "My: log");
    EXPECT_TRUE(BaseFile::createDirectoryAtPath(path("My: log/photos"), true));
    EXPECT_EQ(tree(), "My: log/ My: log/log.sqlite My: log/photos/ ");
}

TEST_F(BaseFileTest, findsFilesWhoseNamesAreNoUTF8) {
    // The literal is split because a hexadecimal escape takes all the hex digits that follow: the
    // 'd' would become part of it.
    write("S\xFC"
          "d/M\xFCller.json",
          "x");
    // A byte that is no UTF-8 appears as U+FFFD in names, and a path with that character has to
    // lead back to the file.
    const NN<BaseString> folder = path("S\uFFFDd");
    const NN<BaseStringArray> names = BaseFile::listFilesWithExtension(folder, "json"_S);
    EXPECT_EQ(BaseStringArray::objectAtIndex(names, 0)->text(), "M\uFFFDller.json");
    const NN<BaseString> file = folder->stringByAppendingPathComponent("M\uFFFDller.json");
    EXPECT_EQ(BaseFile::readStringAtPath(file)->text(), "x");
    // Nothing else is in the test's folder, so removing empty parents takes that folder as well.
    EXPECT_TRUE(BaseFile::deleteFile(file, BaseFile::DeleteEmptyParents));
    EXPECT_FALSE(std::filesystem::exists(folder_));

    // Either could be meant, so neither is read or replaced.
    write("M\xFCller.jpg", "u");
    write("M\xE4ller.jpg", "a");
    EXPECT_FALSE(BaseFile::readStringAtPath(path("M\uFFFDller.jpg")));
    EXPECT_TRUE(BaseFile::writeStringAtomically(path("M\uFFFDller.jpg"), "new"));
    // The write made a third file that really has U+FFFD in its name, beside the two untouched
    // ones.
    EXPECT_EQ(read("M\xFCller.jpg") + read("M\xE4ller.jpg") + read("M\uFFFDller.jpg"), "uanew");
}

TEST_F(BaseFileTest, removesWhatPowerCutsLeft) {
    struct Door final : Platform::Files {
        // Makes each path that contains "old" look two days older than it is, since a test can't
        // set the creation time of a file.
        Platform::FileStatus status(const char* path) override {
            Platform::FileStatus status = Files::status(path);
            if (std::string_view(path).find("old") != std::string_view::npos)
                status.creationTime -= 2 * 86400;
            return status;
        }
    } door;
    Platform::useFiles(&door);
    // Only names with an identifier before ".tmp" count as leftovers. "old.notes.tmp" is old
    // enough but has none, so it must stay.
    const std::string suffix = "." + Platform::uniqueIdentifier() + ".tmp";
    for (const std::string& name : {"old" + suffix, "young" + suffix, std::string("old.notes.tmp")})
        write(name, "x");
    // Writing any file in the folder starts the cleaning. The young file stays, since a write that
    // is still going on could own it.
    EXPECT_TRUE(BaseFile::writeStringAtomically(path("plan"), "x"));
    EXPECT_EQ(tree(), "old.notes.tmp plan young" + suffix + " ");
    // The door is a local object and must not stay in use after the test.
    Platform::useFiles(nullptr);
}
