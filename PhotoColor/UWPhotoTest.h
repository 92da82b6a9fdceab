/*
 * Computes test pictures from pixel positions alone, so that equal sizes give equal bytes, and
 * lends views of them to the code under test.
 */
#pragma once

#include "Graphics/ImageTest.h"
#include "PhotoColor/UWImageView.h"

// The image's own pixels.
inline UWImageView viewOf(const NN<BaseImage>& image) {
    // The view only points into the image, which has to outlive it.
    return {.pixels = image->getPixelBuffer(),
            .width = image->width(),
            .height = image->height(),
            .stride = image->stride(),
            .channels = image->bytesPerPixel()};
}

// A colourful picture whose pixels can be told apart, and a white corner.
inline NN<BaseImage> pictureForTests(uint32_t width = 64, uint32_t height = 48, uint32_t channels = 3) {
    const NN<BaseImage> image = BaseImage::createNN(width, height, channels);
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            // Needs a width of at least 57; narrower pictures have no white corner.
            const bool isWhite = x >= 56 && y < 8;
            // Red stays below 90, green below 180 and blue below 210, so all fit a byte. Four
            // values allow for at most 4 channels.
            const uint32_t colors[] = {(x * 3 + y * 5 + x * y % 17 * 2) % 90, 60 + (x * 7 + y * 2) % 120,
                                       80 + (x + 3 * y + x * x % 13) % 130, 200};
            for (uint32_t i = 0; i < channels; ++i)
                image->row(y)[channels * x + i] = static_cast<uint8_t>(isWhite ? 255 : colors[i]);
        }
    return image;
}
