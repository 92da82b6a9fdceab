#pragma once

#include "Graphics/BaseImage.h"

#include <string>

// Small images for tests, written as their bytes: pixel after pixel, row after row.

inline NN<BaseImage> imageOf(uint32_t width, uint32_t height, const std::string& bytes) {
    const auto bytesPerPixel = static_cast<uint32_t>(bytes.size() / (width * height));
    const NN<BaseImage> image = BaseImage::createNN(width, height, bytesPerPixel);
    for (uint32_t y = 0; y < height; ++y)
        bytes.copy(reinterpret_cast<char*>(image->row(y)), width * bytesPerPixel, y * width * bytesPerPixel);
    return image;
}

// The same of an image; "(none)" without one.
inline std::string bytesOf(const PN<BaseImage>& image) {
    std::string bytes;
    for (uint32_t y = 0; image && y < image->height(); ++y)
        bytes.append(reinterpret_cast<char*>(image->row(y)), image->width() * image->bytesPerPixel());
    return image ? bytes : "(none)";
}
