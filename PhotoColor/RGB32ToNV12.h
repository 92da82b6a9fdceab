#pragma once

#include "PhotoColor/UWImageView.h"

// How encoders take the frames of films: a plane of brightness, and behind it U and V in turn for each square
// of four pixels, as high-definition television counts them (BT.709, limited range).
struct NV12Conversion {
    UWImageView frame; // blue first, 4 channels; width and height are even
    uint8_t* brightness;
    uint8_t* colors;
};

// Converts rows [first, end); the first one is even.
void convertRGB32ToNV12Rows(const NV12Conversion& conversion, uint32_t first, uint32_t end);

// Converts the whole frame, on all processors. False when that didn't succeed everywhere.
[[nodiscard]] bool runRowsInParallel(const NV12Conversion& conversion);
