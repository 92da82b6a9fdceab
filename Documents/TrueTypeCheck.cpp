/*
 * Decides whether a TrueType font's numbers hold together before libharu gets to use them.
 * isSoundTrueType looks up its tables by name, takes the counts of glyphs and widths from them,
 * and hands these to the checks of the single tables. A number beyond the end reads as 0 and a
 * missing table as an empty one, so the lookups can run before the directory itself has been
 * checked.
 */
#include "Documents/TrueTypeCheck.h"

#include <cstddef>
#include <string_view>

namespace {
// A part of the file. Numbers have their most significant byte first; beyond the end they are 0.
class Table {
public:
    explicit Table(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    size_t size() const { return bytes_.size(); }
    uint32_t number(size_t offset, size_t byteCount) const {
        uint32_t value = 0;
        for (size_t i = offset; i < offset + byteCount; ++i)
            value = value << 8 | (i < size() ? bytes_[i] : 0U);
        return value;
    }
    uint32_t u16(size_t offset) const { return number(offset, 2); }
    uint32_t u32(size_t offset) const { return number(offset, 4); }
    bool contains(size_t offset, size_t length) const {
        // Offset and length aren't added, since the sum could wrap; the first test keeps the
        // subtraction from going below zero.
        return offset <= size() && length <= size() - offset;
    }
    Table part(size_t offset, size_t length) const {
        return contains(offset, length) ? Table(bytes_.subspan(offset, length)) : Table({});
    }

private:
    std::span<const uint8_t> bytes_;
};

bool areTablesSound(const Table& file) {
    const size_t count = file.u16(4);
    if (!file.contains(12, 16 * count))
        return false;
    for (size_t entry = 12; entry < 12 + 16 * count; entry += 16)
        if (!file.contains(file.u32(entry + 8), file.u32(entry + 12)))
            return false;
    return true;
}

// Empty when it is missing.
Table tableNamed(const Table& file, std::string_view tag) {
    // The tag's letters are read as one number, like those in the file: "head" becomes 0x68656164.
    // The first entry that matches wins.
    const uint32_t name = Table({reinterpret_cast<const uint8_t*>(tag.data()), tag.size()}).u32(0);
    const size_t count = file.u16(4);
    for (size_t entry = 12; entry < 12 + 16 * count; entry += 16)
        if (file.u32(entry) == name)
            return file.part(file.u32(entry + 8), file.u32(entry + 12));
    return Table({});
}

bool areNamesSound(const Table& names) {
    const size_t count = names.u16(2);
    const size_t texts = names.u16(4);
    if (!names.contains(6, 12 * count))
        return false;
    for (size_t record = 6; record < 6 + 12 * count; record += 12)
        if (!names.contains(texts + names.u16(record + 10), names.u16(record + 8)))
            return false;
    return true;
}

// Where the outlines of each glyph begin, and where the last ones end.
bool areOutlinesSound(const Table& offsets, bool isLong, size_t glyphCount, const Table& outlines) {
    const size_t size = isLong ? 4 : 2;
    // Short offsets are stored halved, so a last one of 500 means 1000 bytes. As the offsets must
    // not fall, comparing the last one with the length of the outlines covers them all.
    const size_t unit = isLong ? 1 : 2;
    if (!offsets.contains(0, size * (glyphCount + 1)))
        return false;
    for (size_t i = 0; i < glyphCount; ++i)
        if (offsets.number(size * i, size) > offsets.number(size * (i + 1), size))
            return false;
    return unit * offsets.number(size * glyphCount, size) <= outlines.size();
}

// From characters to glyphs, in segments: four lists of their last characters, first characters, differences
// and places in the list of glyphs that follows.
bool isSegmentMapSound(const Table& map, size_t glyphCount) {
    const size_t length = map.u16(2);
    const size_t listSize = map.u16(6);
    const size_t count = listSize / 2;
    // These come first because an empty list would put the reading of its last entry before the
    // list, and a short length would make the subtraction for listedCount wrap.
    if (count == 0 || listSize % 2 != 0 || length < 16 + 4 * listSize || !map.contains(0, length))
        return false;
    // With two segments listSize is 4, and the lists begin at 14, 20, 24 and 28, with two bytes
    // left out behind the first. The listed glyphs begin at 32.
    const size_t lasts = 14, firsts = 16 + listSize, differences = firsts + listSize,
                 places = differences + listSize;
    // A search for the first segment that ends at or behind a character needs this end to stop
    // within the list.
    if (map.u16(lasts + listSize - 2) != 0xFFFF)
        return false;
    const auto listedCount = static_cast<uint32_t>((length - 16 - 4 * listSize) / 2);
    for (size_t i = 0; i < count; ++i) {
        const uint32_t first = map.u16(firsts + 2 * i);
        const uint32_t last = map.u16(lasts + 2 * i);
        // A place counts bytes from its own position. With two segments, a place of 8 in the first
        // one skips four numbers, two of which are places, and so means listed glyph 2.
        const uint32_t place = map.u16(places + 2 * i);
        if (first > last)
            continue;
        // libharu takes one glyph too many for listed.
        const uint32_t firstListed = place / 2 - static_cast<uint32_t>(count - i);
        // With 10 listed glyphs and firstListed 8, the characters 65 to 66 need glyphs 8 and 9 and
        // pass; 65 to 67 would reach 10, one behind the last.
        if (place != 0 && listedCount - firstListed <= last - first)
            return false;
        // It looks up the outlines of two letters.
        for (const uint32_t letter : {'H', 'x'}) {
            if (letter < first || letter > last)
                continue;
            const uint32_t listed = firstListed + letter - first;
            const uint32_t glyph = place == 0              ? letter
                                   : listed <= listedCount ? map.u16(places + listSize + 2 * listed)
                                                           : 0;
            // The sum wraps at 16 bits: 'H' is 72, and a difference of 65493 makes 65565, which is
            // glyph 29.
            if (((glyph + map.u16(differences + 2 * i)) & 0xFFFF) >= glyphCount)
                return false;
        }
    }
    return true;
}

bool isCharacterMapSound(const Table& maps, size_t glyphCount) {
    const size_t count = maps.u16(2);
    for (size_t entry = 4; entry < 4 + 8 * count; entry += 8) {
        const size_t offset = maps.u32(entry + 4);
        if (!maps.contains(offset, 2))
            return false;
        if (maps.u32(entry) == 0x00030001 && maps.u16(offset) == 4) // the one that libharu uses
            return isSegmentMapSound(maps.part(offset, maps.size() - offset), glyphCount);
    }
    return false;
}
} // namespace

bool isSoundTrueType(std::span<const uint8_t> bytes) {
    const Table file(bytes);
    const Table head = tableNamed(file, "head"), glyphs = tableNamed(file, "maxp"),
                lines = tableNamed(file, "hhea"), metrics = tableNamed(file, "hmtx"),
                system = tableNamed(file, "OS/2");
    const size_t unitsPerEm = head.u16(18);
    const size_t glyphCount = glyphs.u16(4);
    const size_t metricCount = lines.u16(34);
    // A full entry of widths takes 4 bytes, and a glyph without one 2: for 100 glyphs and 60
    // entries, 240 + 80 = 320, which is 2 * (100 + 60).
    return areTablesSound(file) && head.contains(0, 54) && unitsPerEm > 0 && glyphCount > 0 &&
           metricCount <= glyphCount && metrics.contains(0, 2 * (glyphCount + metricCount)) &&
           system.contains(0, system.u16(0) > 0 ? 86 : 78) && areNamesSound(tableNamed(file, "name")) &&
           areOutlinesSound(tableNamed(file, "loca"), head.u16(50) != 0, glyphCount,
                            tableNamed(file, "glyf")) &&
           isCharacterMapSound(tableNamed(file, "cmap"), glyphCount);
}
