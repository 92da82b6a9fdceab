#pragma once

#include "Tides/TideModelGrid.h"

#include <cstring>
#include <functional>

// The file of a small ocean model: four rows of a quarter of a degree around the equator, from 180° W and
// 0.5° S.
struct GridFile {
    static constexpr uint32_t columns = 1440, rows = 4, bytesPerRow = columns / 8;

    const char* magic = "TIDEGRD1";
    uint32_t constituents = 2;
    float metresPerUnit = 0.001F;
    const char* attribution = "©"; // of two bytes; the numbers behind it lie anywhere
    uint32_t levels = 1;
    double longitude = -180, step = 0.25;
    uint32_t columnsInHead = columns;
    int32_t cellsMissing = 0; // in the count of the last row
    std::function<bool(uint32_t column, uint32_t row)> isOcean = [](uint32_t, uint32_t) { return true; };
    // Of M2, in units. The other constituent is unknown to the engine.
    std::function<std::pair<uint16_t, uint16_t>(uint32_t column, uint32_t row)> constants =
        [](uint32_t, uint32_t) { return std::pair<uint16_t, uint16_t>(1000, 0); };

    NN<BaseBuffer> buffer() const {
        const NN<BaseMutableBuffer> file = BaseMutableBuffer::buffer(), cells = BaseMutableBuffer::buffer();
        const auto text = [&](const char* characters, uint64_t size) {
            file->appendBytes(characters, strlen(characters));
            file->appendRepeatedByte(size - strlen(characters), 0);
        };
        const auto number = [&](auto value) { file->appendBytes(&value, sizeof(value)); };
        text(magic, 8);
        number(uint32_t{0}); // where the cells begin, written at the end
        text("TEST", 16);
        number(constituents);
        text("X9", 8);
        text("M2", 8);
        number(metresPerUnit);
        number(static_cast<uint32_t>(strlen(attribution)));
        text(attribution, strlen(attribution));
        number(levels);
        number(longitude);
        number(-0.5);
        number(step);
        number(columnsInHead);
        number(rows);
        const auto start = static_cast<uint32_t>(file->length() + 4 + 4 * (rows + 1) + bytesPerRow * rows);
        number(start);

        std::vector<uint8_t> mask(bytesPerRow * rows);
        uint32_t count = 0;
        number(count);
        for (uint32_t row = 0; row < rows; ++row) {
            for (uint32_t column = 0; column < columns; ++column)
                if (isOcean(column, row)) {
                    mask[row * bytesPerRow + column / 8] |= static_cast<uint8_t>(1 << column % 8);
                    const auto [amplitude, phase] = constants(column, row);
                    for (const uint16_t value : {uint16_t{9}, uint16_t{9}, amplitude, phase})
                        cells->appendBytes(&value, sizeof(value));
                    ++count;
                }
            number(row + 1 == rows ? count - static_cast<uint32_t>(cellsMissing) : count);
        }
        file->appendBytes(mask.data(), mask.size());
        file->appendBuffer(cells);
        std::memcpy(file->mutableBytes() + 8, &start, sizeof(start));
        return file;
    }
    PN<TideModelGrid> grid() const { return TideModelGrid::parse(buffer()); }
};
