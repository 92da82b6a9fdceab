/*
 * Compares made and judged names row by row, then lets threads compete for one file name in the
 * test's folder.
 */
#include "Core/IO/FileNames.h"

#include "Core/IO/FileTest.h"

#include <thread>

class FileNamesTest : public FileTest {};

TEST_F(FileNamesTest, makesAndRecognisesSafeNames) {
    // The two columns are independent: "what?" is changed but safe as it stands, and ".hidden" is
    // unchanged but not safe. 255 letters are still safe, though a made name ends at 240. The text
    // with a null byte needs its length, or it would end at "a".
    const struct {
        std::string text, name;
        bool isSafe; // the text itself, as a name from outside
    } rows[] = {
        {"Reef", "Reef", true},
        {"Récif 2", "Récif 2", true},
        {"Wreck: 40/20", "Wreck- 40-20", false},
        {"../outside", "..-outside", false},
        {"a\\b", "a-b", false},
        {"a\nb", "a-b", false},
        {"M\xFCller", "M\xFCller", false},
        {std::string("a\0b", 3), "a-b", false},
        {"what?", "what-", true},
        {".hidden", ".hidden", false},
        {"", "", false},
        {std::string(255, 'x'), std::string(240, 'x'), true},
        {std::string(239, 'x') + "é" + std::string(20, 'x'), std::string(239, 'x'), false},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(safeFileName(BaseString::stringWithText(row.text))->text(), row.name);
        EXPECT_EQ(isSafeFileName(row.text), row.isSafe) << row.text;
    }
}

TEST_F(FileNamesTest, writesUnderAFreeNameThatTheHostFinds) {
    // Runs on the main thread and on others, and checks that the answered path leads to an
    // existing file.
    const auto writeOne = [this](const char* name) {
        BaseAutoreleasePool pool;
        const PN<BaseString> written = writeFileWithFreeName(
            path(""), BaseString::stringWithBytes(name), "pdf"_S, " ",
            [](const NN<BaseString>& free) { return BaseFile::writeStringAtomically(free, "x"); });
        EXPECT_TRUE(written && std::filesystem::exists(written->bytes())) << name;
    };
    // Windows reserves this name for a device, so the path given to the host matters here.
    writeOne("Con");
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back(writeOne, "Reef");
    for (std::thread& thread : threads)
        thread.join();
    const auto files = std::filesystem::directory_iterator(folder_);
    // One file for "Con" and eight for "Reef". Two threads with the same name would leave fewer.
    EXPECT_EQ(std::distance(begin(files), end(files)), 9);
    // A function that fails must give null instead of the path it was offered.
    EXPECT_FALSE(
        writeFileWithFreeName(path(""), "Reef"_S, "pdf"_S, " ", [](const NN<BaseString>&) { return false; }));
}
