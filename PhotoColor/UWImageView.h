#pragma once

#include <cstdint>

// Somebody else's pixels, as every operation on photos and film frames takes them. Each operation says which
// views it accepts.
struct UWImageView {
    uint8_t* pixels = nullptr; // the top row's first; null for no image
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t stride = 0;          // bytes from one row to the next
    uint32_t channels = 0;        // 3, or 4 with alpha or a byte without meaning at the end
    uint32_t bytesPerChannel = 1; // or 2, in the machine's byte order
    bool blueFirst = false;       // blue, green, red, as film frames have them

    bool isValid() const {
        return pixels && width && height && (channels == 3 || channels == 4) &&
               (bytesPerChannel == 1 || bytesPerChannel == 2) &&
               stride >= uint64_t{width} * channels * bytesPerChannel;
    }
    bool isValidWithBytes() const { return isValid() && bytesPerChannel == 1; }
    uint8_t* row(uint32_t y) const { return pixels + uint64_t{y} * stride; }
    uint32_t redIndex() const { return blueFirst ? 2 : 0; }
    uint32_t blueIndex() const { return blueFirst ? 0 : 2; }
};
