#pragma once

#include "Graphics/BaseImage.h"

#include <array>
#include <deque>
#include <vector>

// Finds a few colours that stand for all colours of an image, by median cut and without dithering.
//
// All pixels lie in one box at first. The oldest box is cut in two, at the median of the channel that varies
// most in it, until there are enough boxes; each of them gives its mean colour. An image that has no more
// colours than asked for keeps them as they are, in the order of their last channel, then of the one before.
class ColorQuantizer {
public:
    using Color = std::array<uint8_t, 4>; // the image's channels, then zeros
    static constexpr uint32_t maximumColorCount = 256;

    explicit ColorQuantizer(const NN<BaseImage>& image) : image_(image) {}

    void quantize(uint32_t colorCount);

    std::vector<Color> getPalette() const;
    std::vector<uint8_t> getIndexes() const; // into the palette, for every pixel, row by row without gaps

private:
    struct Entry {
        uint32_t color; // the first channel in the lowest byte
        uint32_t pixel; // x + y * width
        uint8_t channel(unsigned number) const { return static_cast<uint8_t>(color >> 8 * number); }
    };
    struct Box { // a run of entries
        uint64_t begin;
        uint64_t end;
    };

    void takePixels();
    bool takeColorsAsBoxes(uint32_t maximumCount); // false when there are more
    uint64_t cut(const Box& box);                  // answers where its second half begins; 0 for one colour

    const Owned<BaseImage> image_;
    std::vector<Entry> entries_;
    std::deque<Box> boxes_; // the oldest first
};
