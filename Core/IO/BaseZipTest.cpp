/*
 * Sends archives both ways: what BaseZip writes is unpacked by BaseUnzip, and archiveOf builds
 * archives byte by byte that BaseUnzip has to read or refuse. opened and extract put such bytes
 * into the file "archive" of the test's folder, where each call replaces the archive before it.
 * Extraction goes to "out" beside it, so tree() shows the archive as well as what came out of it.
 * A test that extracts several archives and compares the tree has to remove "out" in between when
 * earlier files would show.
 */
#include "Core/IO/BaseZip.h"

#include "Core/IO/BaseUnzip.h"
#include "Core/IO/FileTest.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/TestSupport.h"
#include "Platform/FailingFiles.h"

#include <zlib.h>

// Both classes, with a writer of archives that say what no honest program would.
class BaseZipTest : public FileTest {
protected:
    // One entry to build. The claimed size goes into both records of the entry as its uncompressed
    // size, while the compressed size stays true, so the two can contradict each other.
    struct Entry {
        std::string name;
        std::string contents = "";
        int64_t claimedSize = -1; // in place of the true one
        bool hasWrongCRC = false;
    };
    // The fields of the last record that archiveOf writes: 4 + 4 * 2 + 2 * 4 + 2 bytes.
    static constexpr size_t endRecordSize = 22;
    // Stored entries of 2024-05-01 10:32:20.
    static std::string archiveOf(const std::vector<Entry>& entries) {
        // The directory grows beside the entries and is appended once they are complete, because
        // an archive has it behind them.
        const auto archive = makeObject<BaseMutableBuffer>(), directory = makeObject<BaseMutableBuffer>();
        for (const Entry& entry : entries) {
            const uint32_t crc = static_cast<uint32_t>(
                crc32_z(0, reinterpret_cast<const Bytef*>(entry.contents.data()), entry.contents.size()));
            // Both records of an entry contain these fields in the same order, so a false sum or
            // size stands in both. Seconds count in steps of two, hence 10 for 20 seconds, and
            // years from 1980, hence 44 for 2024.
            const auto writeFields = [&](BaseMutableBuffer& target) {
                target.writeStructure(
                    ">U16 U16 U16 U16 U16 U32 U32 U32 U16 U16", 10, 0, 0, 10 << 11 | 32 << 5 | 10,
                    44 << 9 | 5 << 5 | 1, entry.hasWrongCRC ? ~crc : crc, entry.contents.size(),
                    entry.claimedSize < 0 ? entry.contents.size() : static_cast<uint64_t>(entry.claimedSize),
                    entry.name.size(), 0);
            };
            // This has to come before the entry itself is written, while the length of the archive
            // is still the offset of its header. A header takes 30 bytes, so after an entry "a/"
            // without contents the next offset is 30 + 2 = 32.
            directory->writeStructure(">U32 U16", 0x02014b50, 10);
            writeFields(*directory);
            directory->writeStructure(">U16 U16 U16 U32 U32", 0, 0, 0, 0, archive->length());
            directory->writeString(entry.name);
            archive->writeStructure(">U32", 0x04034b50);
            writeFields(*archive);
            archive->writeString(entry.name + entry.contents);
        }
        // Taken before the directory is appended, since the last record tells where the directory
        // begins.
        const int64_t offset = archive->length();
        archive->appendBuffer(directory);
        archive->writeStructure(">U32 U16 U16 U16 U16 U32 U32 U16", 0x06054b50, 0, 0, entries.size(),
                                entries.size(), directory->length(), offset, 0);
        return std::string(archive->text());
    }

    NN<BaseUnzip> opened(const std::string& archive) const {
        write("archive", archive);
        return makeObject<BaseUnzip>(path("archive"));
    }
    bool extract(const std::string& archive) const {
        write("archive", archive);
        return BaseUnzip::unzipToDirectory(path("archive"), path("out"));
    }
};

// Both levels must give the same files back, and the appended entry must leave the earlier ones in
// place.
TEST_F(BaseZipTest, readsWhatItWrote) {
    // Some 194,000 bytes, more than one buffer of usual size holds. The numbers repeat after 9973
    // steps, which leaves something to compress.
    std::string large;
    for (int i = 0; i < 50000; ++i)
        large += std::to_string(i * 31 % 9973);
    write("log.json", large);
    write("empty.jpg", "");
    // An even number of seconds, so that the two-second steps of the format keep it exactly.
    makeObject<BaseFile>(path("log.json"))->setFileTimes(1714559540, 0); // 2024-05-01 10:32:20
    makeObject<BaseFile>(path("empty.jpg"))->setFileTimes(0, 0);
    // The second round replaces the archive of the first, so the one extracted below is that of
    // level 6.
    for (const unsigned level : {0, 6}) {
        const auto zip = makeObject<BaseZip>(path("archive"), level);
        EXPECT_TRUE(zip->addFileAtPath(path("log.json")));
        EXPECT_TRUE(zip->addFileAtPath(path("empty.jpg"), "photos/1"_S));
        // A missing file and a folder are refused, but neither damages the archive: close still
        // succeeds.
        EXPECT_FALSE(zip->addFileAtPath(path("missing")));
        EXPECT_FALSE(zip->addFileAtPath(path(".")));
        EXPECT_TRUE(zip->close());
        // Once closed, the archive takes nothing more and can't be closed again.
        EXPECT_FALSE(zip->close());
        EXPECT_FALSE(zip->addFileAtPath(path("log.json")));
    }
    {
        // No call of close here: the destructor completes the archive at the end of the block,
        // which has to come before the extraction.
        const auto zip = makeObject<BaseZip>(path("archive"), 6, BaseZip::Existing::Append);
        EXPECT_TRUE(zip->addFileAtPath(path("empty.jpg"), "photos/2"_S));
    }
    EXPECT_TRUE(BaseUnzip::unzipToDirectory(path("archive"), path("out")));
    EXPECT_EQ(read("out/log.json"), large);
    // A missing file would read as "(none)", so the sum is empty only when both files exist.
    EXPECT_EQ(read("out/photos/1/empty.jpg") + read("out/photos/2/empty.jpg"), "");
    EXPECT_EQ(makeObject<BaseFile>(path("out/log.json"))->modificationDate()->timestamp(), 1714559540);
    // Archives begin with 1980.
    EXPECT_EQ(makeObject<BaseFile>(path("out/photos/1/empty.jpg"))->modificationDate()->timestamp(),
              315532800);
}

// The folder entry "a/" is not among those yielded, and the name of 1500 bytes is cut to ten for
// the comparison.
TEST_F(BaseZipTest, yieldsFilesAndFindsThemByName) {
    const NN<BaseUnzip> archive =
        opened(archiveOf({{"a/"}, {"a/b.txt", "depth"}, {std::string(1500, 'x'), "long"}, {"A.json", "{}"}}));
    std::string found;
    for (const NN<BaseUnzip::File>& entry : archive->entries())
        found += std::string(entry->name()->text().substr(0, 10)) + '=' +
                 std::string(entry->readContents()->text()) + ' ';
    EXPECT_EQ(found, "a/b.txt=depth xxxxxxxxxx=long A.json={} ");
    EXPECT_TRUE(archive->hasReachedEnd());
    EXPECT_EQ(archive->bufferForEntry("A.json"_S)->text(), "{}");
    // Upper and lower case differ here: "A.json" is in the archive, "a.json" is not.
    EXPECT_FALSE(archive->bufferForEntry("a.json"_S));
    EXPECT_EQ((*archive->entries().begin())->date()->timestamp(), 1714559540);
}

// The archive comes from another program. One of its entries is compressed, one only stored.
TEST_F(BaseZipTest, encryptedEntriesNeedTheirPassword) {
    write("archive", std::string(StoragePaths::bufferFromResource("encrypted.zip"_S)->text()));
    const NN<BaseString> archive = path("archive");
    // No password and a wrong one must fail alike, for the compressed entry as for the stored one,
    // whose bytes could otherwise pass for contents.
    for (const auto& password : {PN<BaseString>(), PN<BaseString>("wrong"_S)}) {
        const auto unzip = makeObject<BaseUnzip>(archive, nullptr, password);
        for (const auto& name : {"log.txt"_S, "short.txt"_S})
            EXPECT_FALSE(unzip->bufferForEntry(name)) << name->text();
        EXPECT_FALSE(BaseUnzip::unzipToDirectory(archive, path("out"), password));
    }
    // The same text that the archive was made from: "0 m", "31 m", "62 m", "93 m", then 124 % 97,
    // "27 m", and so on.
    std::string log;
    for (int i = 0; i < 20000; ++i)
        log += std::to_string(i * 31 % 97) + " m\n";
    EXPECT_TRUE(BaseUnzip::unzipToDirectory(archive, path("out"), "secret"_S));
    EXPECT_EQ(read("out/log.txt"), log);
    EXPECT_EQ(read("out/short.txt"), "40 m\n");
}

// Backslashes separate like slashes, and a leading slash is dropped. A name that climbs out is
// refused, and so is "a/..", which leads back to the folder itself, but "..b" is an ordinary name.
TEST_F(BaseZipTest, extractsOnlyBelowTheFolder) {
    const struct {
        const char* name;
        const char* tree; // what is there afterwards
    } cases[] = {
        {"a\\b.txt", "archive out/ out/1 out/2 out/a/ out/a/b.txt "},
        {"/etc/b.txt", "archive out/ out/1 out/2 out/etc/ out/etc/b.txt "},
        {"..b", "archive out/ out/..b out/1 out/2 "},
        {"../x.txt", "archive out/ out/1 "},
        {"a\\..\\..\\x.txt", "archive out/ out/1 "},
        {"a/..", "archive out/ out/1 "},
    };
    for (const auto& [name, expectedTree] : cases) {
        // The log is captured before the extraction, which writes the error.
        const LogCapture log;
        // The bad entry stands between "1" and "2", and extraction ends at it. A tree that ends
        // with "1" therefore belongs to a refused archive, while the others end with "2" or
        // "b.txt".
        const bool isRefused = std::string(expectedTree).ends_with("/1 ");
        EXPECT_EQ(extract(archiveOf({{"1"}, {name, "text"}, {"2"}})), !isRefused) << name;
        EXPECT_EQ(tree(), expectedTree);
        EXPECT_EQ(log.text(), isRefused ? "Error: ZIP entry " + std::string(name) +
                                              " points outside the destination directory\n"
                                        : "");
        // Otherwise the files of this case would appear in the tree of the next.
        std::filesystem::remove_all(folder_ / "out");
    }
}

TEST_F(BaseZipTest, refusesDamage) {
    // The contents have 4 bytes, whatever the size says. 0x80000000 is the first size beyond a
    // signed 32-bit number, and 0xFFFFFFFE the last that needs no wider record, as 0xFFFFFFFF
    // refers to one.
    const Entry entries[] = {
        {"wrong sum", "text", -1, true},
        {"too short", "text", 5},
        {"2 GiB", "text", 0x80000000},
        {"almost 4 GiB", "text", 0xFFFFFFFE},
    };
    for (const Entry& entry : entries) {
        EXPECT_FALSE(opened(archiveOf({entry}))->bufferForEntry(BaseString::stringWithText(entry.name)))
            << entry.name;
        EXPECT_FALSE(extract(archiveOf({entry}))) << entry.name;
        // The folder is made, but no incomplete file may remain in it.
        EXPECT_EQ(tree(), "archive out/ ") << entry.name;
    }
    // An empty file is no archive, and an archive without entries counts as a failure too.
    EXPECT_FALSE(extract(""));
    EXPECT_FALSE(extract(archiveOf({})));

    // 245 bytes: entries of 42 and 81, directory records of 53 and 47, and the last record of 22.
    const std::string archive = archiveOf({{"a/b.txt", "depth"}, {"c", std::string(50, 'c')}});
    for (size_t length = 0; length < archive.size(); ++length) {
        std::filesystem::remove_all(folder_ / "out");
        // Of the last bytes some tell nothing that is needed to read every entry.
        if (extract(archive.substr(0, length))) {
            // The first 223 bytes hold both entries and the whole directory but nothing of the
            // last record, so success needs at least one byte more.
            EXPECT_GT(length, archive.size() - endRecordSize);
            EXPECT_EQ(read("out/a/b.txt") + read("out/c"), "depth" + std::string(50, 'c')) << length;
        }
    }
    // Each byte is damaged in three ways: its lowest bit, its highest, and all of them.
    for (size_t i = 0; i < archive.size(); ++i)
        for (const int mask : {0x01, 0x80, 0xFF}) {
            std::string damaged = archive;
            damaged[i] = static_cast<char>(damaged[i] ^ mask);
            const NN<BaseUnzip> unzip = opened(damaged);
            const PN<BaseBuffer> contents = unzip->bufferForEntry("c"_S);
            // Damage elsewhere may leave "c" readable. Then its contents must be right to the last
            // byte; anything else has to be null.
            EXPECT_TRUE(!contents || contents->text() == std::string(50, 'c')) << i;
            // The answer is left open, since it depends on the byte that was hit. The call has to
            // come back without a crash.
            unzip->extractAll(path("out"));
        }
}

TEST_F(BaseZipTest, takesEntriesFromMemory) {
    const auto zip = makeObject<BaseZip>(path("archive"));
    EXPECT_TRUE(zip->addEntry("sites/1/site.json"_S, "{}"));
    // Many small pieces must join without gaps, and an empty piece in between must neither fail
    // nor end the entry.
    EXPECT_TRUE(zip->addEntry("log.json"_S, [](BaseZip::Write write) {
        for (int i = 0; i < 50000; ++i)
            if (!write(std::to_string(i)) || !write(""))
                return false;
        return true;
    }));
    // The piece is written before the function answers false. The entry stays in the archive, as
    // "out/half" shows below, and the archive can still be completed.
    EXPECT_FALSE(zip->addEntry("half"_S, [](BaseZip::Write write) { return write("1") && false; }));
    EXPECT_TRUE(zip->addEntry("empty"_S, ""));
    EXPECT_TRUE(zip->close());
    EXPECT_FALSE(zip->addEntry("late"_S, ""));

    std::string numbers;
    for (int i = 0; i < 50000; ++i)
        numbers += std::to_string(i);
    EXPECT_TRUE(BaseUnzip::unzipToDirectory(path("archive"), path("out")));
    EXPECT_EQ(tree(), "archive out/ out/empty out/half out/log.json out/sites/ out/sites/1/ "
                      "out/sites/1/site.json ");
    EXPECT_EQ(read("out/log.json"), numbers);
    EXPECT_EQ(read("out/sites/1/site.json"), "{}");
    // The entry is dated when it is added, so a minute leaves room for a slow run and for the
    // two-second steps.
    EXPECT_NEAR(makeObject<BaseFile>(path("out/log.json"))->modificationDate()->timestamp(),
                BaseDate::getTimestamp(), 60);
}

// Only when every step has succeeded is the archive said to be complete.
TEST_F(BaseZipTest, tellsWhenTheDiskIsFull) {
    write("log.json", std::string(100000, 'x'));
    // Each round lets a later step fail, until one passes without a failure. The number of steps
    // thus needn't be known here.
    for (int step = 0, hasFailed = true; hasFailed; ++step) {
        bool isComplete = false;
        {
            // Declared before the archive and so destroyed after it: the destructor of the archive
            // still runs under the failing files.
            FailingFiles files(step);
            const auto zip = makeObject<BaseZip>(path("archive"), 0);
            isComplete = zip->addFileAtPath(path("log.json")) && zip->addEntry("sites.json"_S, "[]");
            // close stands first so that it runs even when an addition has failed; the other order
            // would skip it.
            isComplete = zip->close() && isComplete;
            hasFailed = files.hasFailed();
        }
        EXPECT_EQ(isComplete, !hasFailed) << step;
        if (isComplete) {
            // The failing files are gone by now, so the extraction works with the real ones.
            EXPECT_TRUE(BaseUnzip::unzipToDirectory(path("archive"), path("out")));
        }
    }
}
