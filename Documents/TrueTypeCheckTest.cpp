/*
 * Gives isSoundTrueType an installed font, which has to pass, and then damaged copies, which have
 * to fail: some cut off at multiples of 997 bytes, others with a single number overwritten. The
 * places to change are found through the font's own directory, so no position in it is fixed here.
 */
#include "Documents/TrueTypeCheck.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

namespace {
bool isSound(const std::string& file) {
    return isSoundTrueType({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
}

size_t numberAt(const std::string& file, size_t offset) {
    size_t number = 0;
    for (size_t i = offset; i < offset + 4; ++i)
        number = number << 8 | static_cast<uint8_t>(file.at(i));
    return number;
}
} // namespace

TEST(TrueTypeCheck, findsNumbersThatCannotBe) {
    std::ifstream stream("/usr/share/fonts/truetype/open-sans/OpenSans-Regular.ttf", std::ios::binary);
    const std::string font(std::istreambuf_iterator<char>(stream), {});
    EXPECT_TRUE(isSound(font));
    for (size_t length = 0; length < font.size(); length += 997)
        EXPECT_FALSE(isSound(font.substr(0, length))) << length;

    // Zeros are built with a count, because a literal of them would end at the first one and give
    // an empty string.
    const struct {
        const char* table;
        size_t offset;
        std::string bytes;
    } rows[] = {
        {"head", 18, std::string(2, '\0')}, // units, which divide
        {"maxp", 4, std::string(2, '\0')},  // no glyphs
        {"maxp", 4, "\xFF\xFF"},            // more than have outlines
        {"hhea", 34, "\xFF\xFF"},           // more widths than glyphs
        {"loca", 4, "\xFF\xFF\xFF\xFF"},    // an outline behind the next one
        {"name", 2, "\xFF\xFF"},            // more names than the table holds
        {"cmap", 2, std::string(2, '\0')},  // no characters
    };
    for (const auto& [table, offset, bytes] : rows) {
        std::string changed = font;
        // The tag's first occurrence is taken for its directory entry, where the table's offset
        // stands 8 bytes on. The new bytes replace as many old ones, so nothing else moves.
        changed.replace(numberAt(font, font.find(table) + 8) + offset, bytes.size(), bytes);
        EXPECT_FALSE(isSound(changed)) << table << " " << offset;
    }
    std::string changed = font;
    changed.replace(font.find("prep") + 12, 4, "\xFF\xFF\xFF\xFF"); // a table of 4 GB
    EXPECT_FALSE(isSound(changed));
}
