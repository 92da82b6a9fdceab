/*
 * Checks StoragePaths on folders below the one that FileTest gives each test. The paths live as
 * long as the process, so tests that point an engine key elsewhere have to put it back: the
 * fixture does it for the resources, a test for the temporary folder. The last test needs a
 * program file with an archive at its end and starts such a copy of itself.
 */
#include "Core/IO/StoragePaths.h"

#include "Core/IO/BaseZip.h"
#include "Core/IO/FileTest.h"
#include "Core/IO/ResourceBuffer.h"
#include "Core/Utility/TestSupport.h"
#include "Platform/Environment.h"
#include "Platform/FailingFiles.h"

#include <gmock/gmock.h>

#include <cstdlib>

// Keys of its own, since other tests use the engine's.
class StoragePathsTest : public FileTest {
protected:
    // Remembered before a test can change it, for the destructor to restore.
    StoragePathsTest() : resources_(StoragePaths::resourcesDirectory()) {
        StoragePaths::setPathForKey(path("Documents"), "test_documents"_S);
        // The home folder holds the Documents folder of the other key, so paths in Documents fit
        // both keys and the longer one has to win.
        StoragePaths::setPathForKey(path(""), "test_home"_S);
    }
    ~StoragePathsTest() override { StoragePaths::setPathForKey(resources_, "sp_path_key_resources"_S); }

    const Owned<BaseString> resources_;
};

TEST_F(StoragePathsTest, createsTheFoldersThatItIsTold) {
    // The extension makes it a file's path, so only "new" is created; "Documents" comes from the
    // constructor.
    StoragePaths::setPathForKey(path("new/library.so"), "test_library"_S);
    EXPECT_EQ(tree(), "Documents/ new/ ");
    EXPECT_EQ(StoragePaths::getPathForKey("test_library"_S)->text(), path("new/library.so")->text());
    EXPECT_TRUE(StoragePaths::temporaryDirectory()->hasSuffix("/"));
    // Two questions but one warning, since the first answer is stored. This needs a process in
    // which nobody has set "root_dir" or asked for this key before.
    const LogCapture log;
    EXPECT_EQ(StoragePaths::getPathForKey("test_unknown"_S)->text(), "");
    EXPECT_EQ(StoragePaths::getPathForKey("test_unknown"_S)->text(), "");
    EXPECT_EQ(log.text(), "Warning: Path was not set for \"test_unknown\"\n");
}

TEST_F(StoragePathsTest, shortensPathsToTheFolderThatHoldsThem) {
    // "Documents-old" begins with the text of the Documents path without lying in it, so it has to
    // fall to test_home.
    const std::pair<const char*, const char*> cases[] = {
        {"Documents/plans/a.json", "test_documents/plans/a.json"},
        {"Documents", "test_documents"},
        {"Documents-old/a", "test_home/Documents-old/a"},
        {"A.json", "test_home/A.json"},
    };
    for (const auto& [name, shortcut] : cases)
        EXPECT_EQ(StoragePaths::shortcutForPath(path(name))->text(), shortcut);
    EXPECT_FALSE(StoragePaths::shortcutForPath("/nowhere/a"_S));
    write("Documents/a", "");
    const PN<BaseStringArray> folders = BaseFile::listDirectory(path(""), BaseFile::ListShortcuts);
    EXPECT_EQ(BaseStringArray::objectAtIndex(folders, 0)->text(), "test_documents");
    const NN<BaseDictionary> files = StoragePaths::listRelativeTreeFiles(path(""));
    // The tree has a folder and a file in it, and the folder isn't listed, which leaves one entry.
    EXPECT_TRUE(BaseDictionary::count(files) == 1 && BaseDictionary::dictionaryForKey(files, "Documents/a"));
}

TEST_F(StoragePathsTest, findsResourcesByName) {
    StoragePaths::setPathForKey(path("resources"), "sp_path_key_resources"_S);
    write("resources/Tides.json", "\xEF\xBB\xBF{}");
    // EF BB BF is the UTF-8 byte order mark. Built-in bytes are given out as they are, mark
    // included, while Tides.json is read through BaseFile and loses its mark.
    const std::pair<const char*, const char*> cases[] = {
        {"dive_sites.txt", "\xEF\xBB\xBF"
                           "Blue Hole\n"}, // built into the tests
        {"Dive Sites.TXT", "\xEF\xBB\xBF"
                           "Blue Hole\n"},
        {"Tides.json", "{}"},
        {"tides.JSON", "{}"},
    };
    for (const auto& [name, text] : cases)
        EXPECT_EQ(StoragePaths::stringFromResource(BaseString::stringWithBytes(name))->text(), text) << name;
    EXPECT_FALSE(StoragePaths::bufferFromResource("missing"_S));

    // The engine names its own library: files lie beside it, and layouts in a folder there.
    write("lib/engine.so", "");
    write("lib/Sites.json", "[1]");
    write("lib/Templates/Table.json", "[2]");
    // The path must name an existing file at the time of the lookups; only then does
    // resourceFolders search the folder around it and "Templates" in that.
    StoragePaths::setPathForKey(path("lib/engine.so"), "sp_path_key_resources"_S);
    EXPECT_EQ(StoragePaths::stringFromResource("SITES.JSON"_S)->text(), "[1]");
    EXPECT_EQ(StoragePaths::stringFromResource("TABLE.JSON"_S)->text(), "[2]");
    // This file does exist, next to "lib", so it is the refusal of ".." that gives null.
    EXPECT_FALSE(StoragePaths::bufferFromResource("../resources/Tides.json"_S));

    const LogCapture log;
    EXPECT_FALSE(StoragePaths::filePathFromResource(""_S) || StoragePaths::filePathFromResource(nullptr));
    EXPECT_NE(log.text().find("Empty resource name."), std::string::npos);
}

TEST_F(StoragePathsTest, copiesResourcesIntoTheTemporaryFolderOnce) {
    // Kept to be restored at the end, since the fixture restores only the resources.
    const NN<BaseString> usual = StoragePaths::temporaryDirectory();
    StoragePaths::setPathForKey(path("temporary"), "sp_path_key_temp"_S);
    const NN<BaseString> copy = StoragePaths::filePathFromResource("dive_sites.txt"_S).nonNull();
    // Made of the name, the MD5 of the bytes and the extension, so other bytes would get a file of
    // their own.
    EXPECT_EQ(copy->text(), path("temporary/dive_sites_2d34b691b9c9501dbf0bdceedef46aa5.txt")->text());
    EXPECT_EQ(BaseFile::readStringAtPath(copy)->text(), "Blue Hole\n");
    {
        const FailingFiles files(0);
        EXPECT_EQ(StoragePaths::filePathFromResource("dive_sites.txt"_S)->text(), copy->text());
        // No recorded file operation: the copy has the right owner and size, so it is returned
        // without being written again.
        EXPECT_EQ(files.steps(), "");
    }
    // 3 bytes in place of 13, the mark's 3 and 10 of "Blue Hole\n". The size doesn't match, so
    // temporaryCopy puts a new file there.
    write("temporary/" + std::string(copy->lastPathComponent()->text()), "cut");
    EXPECT_EQ(BaseFile::fileSizeAtPath(StoragePaths::filePathFromResource("dive_sites.txt"_S)), 13);
    // A link that somebody else may have put there isn't written through.
    std::filesystem::remove(copy->bytes());
    // The link's target doesn't exist, so writing through the link would create it. Seeing the
    // link, temporaryCopy takes a second name that also holds the user's number.
    std::filesystem::create_symlink(folder_ / "target", copy->bytes());
    const NN<BaseString> other = StoragePaths::filePathFromResource("dive_sites.txt"_S).nonNull();
    EXPECT_TRUE(other->text() != copy->text() && BaseFile::fileSizeAtPath(other) == 13);
    EXPECT_EQ(read("target"), "(none)");
    StoragePaths::setPathForKey(usual, "sp_path_key_temp"_S);
}

// The test runs itself once more, in a copy of the program that ends with an archive.
TEST_F(StoragePathsTest, anArchiveInTheProgramComesFirst) {
    constexpr char isCopy[] = "HALCYRA_TEST_PROGRAM_HAS_ARCHIVE";
    // Set only for the copy. Its branch must return before the code that starts a program, or each
    // copy would start another.
    if (Platform::environmentVariable(isCopy)) {
        StoragePaths::setPathForKey(path("temporary"), "sp_path_key_temp"_S);
        const NN<BaseString> name = "dive_sites.txt"_S; // is also built into the tests
        EXPECT_EQ(StoragePaths::stringFromResource(name)->text(), "Wreck\n");
        // Both entries have the same last component and bytes, so they lead to the same temporary
        // file.
        for (const NN<BaseString>& entry : {name, "maps/dive_sites.txt"_S})
            EXPECT_EQ(BaseFile::readStringAtPath(StoragePaths::filePathFromResource(entry))->text(),
                      "Wreck\n");
        // Entries of the archive are found by their exact name only. This spelling misses them and
        // reaches the built-in file, whose text begins with a mark, hence the search for a part.
        EXPECT_THAT(StoragePaths::stringFromResource("Dive_Sites.txt"_S)->bytes(),
                    testing::HasSubstr("Blue Hole"));
        return;
    }
    EXPECT_FALSE(StoragePaths::archiveResourceBuffer("dive_sites.txt"_S));
    write("dive_sites.txt", "Wreck\n");
    const auto archive = makeObject<BaseZip>(path("archive"));
    // The archive holds the file twice, at its top and in "maps". It must be closed before its
    // bytes are read below.
    EXPECT_TRUE(archive->addFileAtPath(path("dive_sites.txt")) &&
                archive->addFileAtPath(path("dive_sites.txt"), "maps"_S) && archive->close());
    std::filesystem::copy_file(Platform::programPath(), folder_ / "program");
    // Zip readers look for the directory from the end of the file, so the archive can follow the
    // program. The stream is a temporary and closes with this statement, before the copy is
    // started.
    std::ofstream(folder_ / "program", std::ios::binary | std::ios::app) << read("archive");
    // The copy has one test to run, also where this program runs only a part of them.
    const std::string command = "env -u GTEST_TOTAL_SHARDS -u GTEST_SHARD_INDEX " + std::string(isCopy) +
                                "=1 " + path("program")->bytes() +
                                " --gtest_filter=StoragePathsTest.anArchiveInTheProgramComesFirst > " +
                                path("output")->bytes();
    EXPECT_EQ(std::system(command.c_str()), 0);
    // The exit code alone isn't enough: a filter that matches no test also ends with 0.
    EXPECT_THAT(read("output"), testing::HasSubstr("[  PASSED  ] 1 test."));
}
