/*
 * Reads the orientation from the bytes of a JPEG file and applies such a number to decoded pixels.
 * For reading, forEachJPEGSegment() walks the file until readJPEGOrientation() recognizes the Exif
 * segment, whose contents orientationInTIFF() searches. For turning, uprightImage() goes through
 * the new image and asks storedPosition() where each row begins in the old one. The two parts
 * share nothing but the number, which the caller passes on.
 */
#include "Graphics/ImageOrientation.h"

#include <algorithm>
#include <string_view>

void forEachJPEGSegment(const PN<BaseBuffer>& data,
                        FunctionRef<bool(std::span<const uint8_t> segment)> function) {
    if (!data || !data->hasPrefix("\xFF\xD8"))
        return;
    std::span<const uint8_t> rest(data->bytes() + 2, data->text().size() - 2);
    while (rest.size() >= 4 && rest[0] == 0xFF) {
        const uint8_t marker = rest[1];
        const bool hasLength = marker < 0xD8 || marker > 0xDA; // start and end of the image, start of a scan
        // The length counts its own two bytes, so less than 2 is damaged. Bytes 00 10 mean 16, and
        // a segment of 18 with its marker.
        const size_t length = size_t{rest[2]} << 8 | rest[3];  // without the marker
        if (!hasLength || length < 2 || length + 2 > rest.size() || !function(rest.first(length + 2)))
            return;
        rest = rest.subspan(length + 2);
    }
}

namespace {
// The orientation in a TIFF block, whose offsets count from its beginning.
int orientationInTIFF(std::span<const uint8_t> block) {
    const std::string_view byteOrder(reinterpret_cast<const char*>(block.data()), 2);
    if (byteOrder != "II" && byteOrder != "MM")
        return 1;
    // Doesn't check the offset: each caller has to know that the bytes lie in the block. The first
    // 8 are ensured by readJPEGOrientation().
    const auto number = [&](uint64_t offset, int size) {
        uint64_t value = 0;
        for (int i = 0; i < size; ++i)
            value = value << 8 | block[offset + (byteOrder == "MM" ? i : size - 1 - i)];
        return value;
    };
    // In 64 bits the sums below can't wrap. In 32 bits, an offset of 0xFFFFFFFE plus 2 would be 0
    // and pass the check.
    const uint64_t directory = number(4, 4);
    if (directory + 2 > block.size())
        return 1;
    const uint64_t entryCount = number(directory, 2);
    for (uint64_t i = 0; i < entryCount; ++i) {
        const uint64_t entry = directory + 2 + 12 * i;
        if (entry + 12 > block.size())
            return 1;
        constexpr uint64_t orientationTag = 0x0112;
        if (number(entry, 2) == orientationTag) {
            // An entry holds tag, type, count and value in 2, 4 - 2, 4 and 4 bytes; a 16-bit value
            // fills the first two of the last four in either byte order.
            const uint64_t value = number(entry + 8, 2);
            return value >= 1 && value <= 8 ? static_cast<int>(value) : 1;
        }
    }
    return 1;
}
} // namespace

int readJPEGOrientation(const PN<BaseBuffer>& data) {
    using namespace std::string_view_literals;
    constexpr uint8_t applicationSegment1 = 0xE1;
    constexpr size_t headerSize = 10; // marker, length and name
    int orientation = 1;
    forEachJPEGSegment(data, [&](std::span<const uint8_t> segment) {
        const std::string_view text(reinterpret_cast<const char*>(segment.data()), segment.size());
        // Other data, such as XMP, uses the same marker, so the name decides too. The suffix sv
        // keeps the two zeros in the comparison.
        if (segment[1] != applicationSegment1 || segment.size() < headerSize + 8 ||
            text.substr(4, 6) != "Exif\0\0"sv)
            return true;
        orientation = orientationInTIFF(segment.subspan(headerSize));
        return false;
    });
    return orientation;
}

PixelPosition storedPosition(PixelPosition upright, const BaseImage::Size& storedSize, int orientation) {
    // Swapping comes first, so that the mirroring below works in stored coordinates. With
    // orientation 6 and a stored size of 3 x 2, upright (0, 0) becomes (0, 1), the lower left
    // pixel.
    PixelPosition stored = upright;
    if (isOnItsSide(orientation))
        std::swap(stored.x, stored.y);
    if (orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8)
        stored.x = int64_t{storedSize.width} - 1 - stored.x;
    if (orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7)
        stored.y = int64_t{storedSize.height} - 1 - stored.y;
    return stored;
}

PN<BaseImage> uprightImage(const PN<BaseImage>& image, int orientation) {
    if (!image || !image->getPixelBuffer() || orientation < 2 || orientation > 8)
        return image;
    const uint32_t pixelSize = image->bytesPerPixel();
    const PN<BaseImage> upright = isOnItsSide(orientation)
                                      ? BaseImage::create(image->height(), image->width(), pixelSize)
                                      : BaseImage::create(image->width(), image->height(), pixelSize);
    if (!upright)
        return nullptr;
    // A step to the right in the upright picture is the same step everywhere in the stored one.
    const auto offsetOf = [&](PixelPosition position) {
        const PixelPosition stored = storedPosition(position, image->size(), orientation);
        return stored.y * image->stride() + stored.x * pixelSize;
    };
    // May be negative: for orientation 6 it leads one stored row up. In an image one pixel wide it
    // is computed but leads to no pixel that is read.
    const int64_t step = offsetOf({1, 0}) - offsetOf({0, 0});
    for (uint32_t y = 0; y < upright->height(); ++y) {
        int64_t source = offsetOf({0, y});
        uint8_t* pixel = upright->row(y);
        for (uint32_t x = 0; x < upright->width(); ++x, source += step, pixel += pixelSize)
            std::copy_n(image->getPixelBuffer() + source, pixelSize, pixel);
    }
    return upright;
}
