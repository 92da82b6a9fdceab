/*
 * Converts frames of four bytes a pixel into the two planes of NV12. Each pixel gives a
 * brightness, and each square of four gives one U and one V from its mean colour.
 * runRowsInParallel() cuts the frame into blocks of rows that start at even rows, so no two
 * threads write the same bytes.
 */
#include "PhotoColor/RGB32ToNV12.h"

#include "Core/Utility/ParallelFor.h"

#include <algorithm>
#include <thread>

namespace {
// Cuts off the fraction, so callers add 0.5 to round.
uint8_t toByte(float value) {
    return static_cast<uint8_t>(std::clamp(value, 0.0F, 255.0F));
}
} // namespace

void convertRGB32ToNV12Rows(const NV12Conversion& conversion, uint32_t first, uint32_t end) {
    const uint32_t width = conversion.frame.width;
    for (uint32_t y = first; y < end; ++y) {
        const uint8_t* pixel = conversion.frame.row(y);
        uint8_t* const brightness = conversion.brightness + uint64_t{y} * width;
        // Black gives 16. White gives 16 + 0.8588 * 255 + 0.5 = 235.49, so 235.
        for (uint32_t x = 0; x < width; ++x, pixel += 4)
            brightness[x] = toByte(16 + 0.1826F * pixel[2] + 0.6142F * pixel[1] + 0.062F * pixel[0] + 0.5F);
    }
    for (uint32_t y = first; y + 1 < end; y += 2) {
        const uint8_t* upper = conversion.frame.row(y);
        const uint8_t* lower = conversion.frame.row(y + 1);
        // Two rows of pixels share one row of colours, which is as wide in bytes as the frame is
        // in pixels.
        uint8_t* const colors = conversion.colors + uint64_t{y / 2} * width;
        for (uint32_t x = 0; x + 1 < width; x += 2, upper += 8, lower += 8) {
            const auto mean = [&](int channel) {
                return 0.25F * static_cast<float>(upper[channel] + upper[channel + 4] + lower[channel] +
                                                  lower[channel + 4]);
            };
            const float red = mean(2), green = mean(1), blue = mean(0);
            // The factors of each line add up to 0, so any grey gives 128 in both.
            colors[x] = toByte(128 - 0.1006F * red - 0.3386F * green + 0.4392F * blue + 0.5F);
            colors[x + 1] = toByte(128 + 0.4392F * red - 0.3989F * green - 0.0403F * blue + 0.5F);
        }
    }
}

bool runRowsInParallel(const NV12Conversion& conversion) {
    constexpr uint32_t fewestRows = 16; // that are worth a thread
    const uint32_t rows = conversion.frame.height;
    // At least 1, since few rows give 0 and hardware_concurrency() may do so too.
    const uint32_t parts = std::max(std::min(rows / fewestRows, std::thread::hardware_concurrency()), 1U);
    // Rounded to an even length, which can leave a rest: 100 rows in 6 parts give blocks of 16, so
    // 7 blocks run and the last has 4 rows.
    const uint32_t length = (rows / parts + 1) & ~1U; // two rows share their colours
    const auto convert = [&](unsigned part) {
        convertRGB32ToNV12Rows(conversion, part * length, std::min((part + 1) * length, rows));
    };
    return ParallelFor::run((rows + length - 1) / length, convert).failures == 0;
}
