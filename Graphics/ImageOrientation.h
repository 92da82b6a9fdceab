#pragma once

#include "Core/Utility/FunctionRef.h"
#include "Graphics/BaseImage.h"

#include <span>

// How a camera was held. It stores its pictures as its sensor sees them, and a number from 1 to 8 in the JPEG
// file that tells how viewers have to turn or mirror them; 1 is upright already, 6 a quarter turn clockwise.

// The number in the EXIF data of a JPEG file; 1 for data without one, and for anything else or damaged.
int readJPEGOrientation(const PN<BaseBuffer>& data);

// The picture as it is to be seen, a new image with the same channels; the image itself when it is upright or
// the number is none from 1 to 8. Null without an image or without room for one.
PN<BaseImage> uprightImage(const PN<BaseImage>& image, int orientation);

// Where the pixel of an upright picture lies in the stored one.
struct PixelPosition {
    int64_t x = 0;
    int64_t y = 0;
};
PixelPosition storedPosition(PixelPosition upright, const BaseImage::Size& storedSize, int orientation);
inline bool isOnItsSide(int orientation) { // width and height change places
    return orientation >= 5 && orientation <= 8;
}

// Hands over each segment before a JPEG file's picture, whole, with its marker and length: its second byte
// tells its kind. Ends at the first damaged one, or when the function answers false.
void forEachJPEGSegment(const PN<BaseBuffer>& data,
                        FunctionRef<bool(std::span<const uint8_t> segment)> function);
