/*
 * Runs quantize() on images of a few pixels and compares palette and indexes with values worked
 * out by hand, then tries an image without pixels.
 */
#include "Graphics/ColorQuantizer.h"

#include "Graphics/ImageTest.h"

#include <gtest/gtest.h>

TEST(ColorQuantizer, choosesAPalette) {
    const BaseAutoreleasePool pool;
    struct Case {
        const char* name;
        uint32_t width, bytesPerPixel, colorCount;
        std::vector<uint8_t> pixels;
        std::vector<ColorQuantizer::Color> palette;
        std::vector<uint8_t> indexes;
    };
    // In the last case the first cut falls before 100, the median at place 3. The box of zeros
    // comes up next, can't be cut and goes to the back; then 100 110 250 is cut before 110. This
    // leaves the zeros, 100, and 110 with 250, whose mean is 180.
    for (const Case& c : std::initializer_list<Case>{
             {"Few colours stay, in the order of alpha, blue, green and red",
              3,
              4,
              16,
              {9, 0, 0, 255, 0, 0, 7, 255, 1, 1, 1, 0, 9, 0, 0, 255, 0, 8, 0, 255, 9, 0, 0, 255},
              {{1, 1, 1, 0}, {9, 0, 0, 255}, {0, 8, 0, 255}, {0, 0, 7, 255}},
              {1, 3, 0, 1, 2, 1}},
             {"Green alone varies",
              4,
              3,
              2,
              {5, 10, 5, 5, 40, 5, 5, 30, 5, 5, 21, 5},
              {{5, 16, 5}, {5, 35, 5}},
              {0, 1, 1, 0}}, // 15.5 is rounded up
             {"Red comes before an equal green",
              4,
              3,
              2,
              {0, 9, 0, 9, 0, 0, 0, 0, 0, 9, 9, 0},
              {{0, 5, 0}, {9, 5, 0}},
              {0, 1, 0, 1}},
             {"A median that is the least value goes to the first half",
              5,
              1,
              2,
              {3, 3, 3, 3, 9},
              {{3}, {9}},
              {0, 0, 0, 0, 1}},
             {"One colour is the mean", 4, 2, 1, {0, 0, 0, 4, 9, 8, 3, 12}, {{3, 6}}, {0, 0, 0, 0}},
             {"The oldest box is cut first, and a single colour waits at the end",
              6,
              1,
              3,
              {0, 0, 0, 100, 110, 250},
              {{0}, {100}, {180}},
              {0, 0, 0, 1, 2, 2}},
         }) {
        // The number of bytes has to be a multiple of a whole row, as the division drops any rest.
        const auto height = static_cast<uint32_t>(c.pixels.size()) / c.bytesPerPixel / c.width;
        ColorQuantizer quantizer(imageOf(c.width, height, std::string(c.pixels.begin(), c.pixels.end())));
        quantizer.quantize(c.colorCount);
        EXPECT_EQ(quantizer.getPalette(), c.palette) << c.name;
        EXPECT_EQ(quantizer.getIndexes(), c.indexes) << c.name;
    }
    // Made without imageOf(), which would divide by zero here. No entries means no boxes, and so
    // no cut and no mean of nothing.
    ColorQuantizer quantizer(BaseImage::createNN(0, 0, 4));
    quantizer.quantize(16);
    EXPECT_TRUE(quantizer.getPalette().empty());
}
