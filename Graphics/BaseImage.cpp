/*
 * Keeps pixels in rows, either on the heap or in a mapped temporary file, and copies, resizes,
 * reads and writes them. `setLayout` checks a size and derives the memory layout from it;
 * `allocate` and `reopenRawFile` both go through it before they obtain storage. A raw file carries
 * its layout in its name, so it can be mapped again without a header. Rows may be longer in memory
 * than the picture is wide, so the code moves from row to row with `row` and copies only the
 * visible part.
 */
#include "Graphics/BaseImage.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/BaseMemoryMap.h"
#include "Core/Utility/BaseException.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

namespace {
constexpr uint64_t maximumPixelCount = uint64_t{1} << 28; // 1 GiB of RGBA pixels
constexpr uint32_t fullWeight = 65536;
} // namespace

const char BaseImage::className[] = "BaseImage";

// Storage

BaseImage::BaseImage(uint16_t options) : options_(options) {}
BaseImage::~BaseImage() = default;

// A width or height of 0 isn't a failure: it gives an image without pixels. Null means that a real
// size was refused or got no storage.
PN<BaseImage> BaseImage::create(uint32_t width, uint32_t height, uint32_t bytesPerPixel, uint16_t options) {
    auto image = makeObject<BaseImage>(options);
    if (width && height && !image->allocate(width, height, bytesPerPixel))
        return nullptr;
    return image;
}

NN<BaseImage> BaseImage::createNN(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                  const std::source_location& location) {
    const PN<BaseImage> image = create(width, height, bytesPerPixel);
    if (!image)
        throw BaseException(
            BaseString::stringWithFormat("Cannot create image %dx%dx%d", width, height, bytesPerPixel),
            "BaseException", location);
    return image.nonNull();
}

// Reads the layout back from the end of a name made by `allocate`, such as `_640x480x4-` with the
// options as a number and `.raw`. The size there is already doubled if the options ask for it, so
// this calls `setLayout` and not `allocate`, which would double it again.
PN<BaseImage> BaseImage::reopenRawFile(const PN<BaseString>& path) {
    const std::string_view name = path ? path->text() : std::string_view();
    // Without an underscore `rfind` gives the largest number, which becomes the end of the name,
    // and the first `readNumber` fails.
    const char* next = name.data() + std::min(name.rfind('_'), name.size());
    const char* const end = name.data() + name.size();
    // Each call goes on where the last one stopped, so the order of the calls is that of the name.
    // Missing digits and numbers too large for their type count as failure.
    const auto readNumber = [&](char sign, auto& number) {
        if (next == end || *next != sign)
            return false;
        const auto [behind, error] = std::from_chars(next + 1, end, number);
        next = behind;
        return error == std::errc();
    };
    Size size;
    uint32_t bytesPerPixel = 0;
    uint16_t options = 0;
    if (!readNumber('_', size.width) || !readNumber('x', size.height) || !readNumber('x', bytesPerPixel) ||
        !readNumber('-', options) || std::string_view(next, end) != ".raw" || !(options & InRawFile))
        return nullptr;
    auto image = makeObject<BaseImage>(options);
    if (!image->setLayout(size.width, size.height, bytesPerPixel) || !image->mapFile(path.nonNull()))
        return nullptr;
    return image;
}

bool BaseImage::allocate(uint32_t width, uint32_t height, uint32_t bytesPerPixel) {
    pixels_ = nullptr;
    heap_ = nullptr;
    map_ = nullptr;
    file_ = nullptr;
    // In 64 bits, so that a doubled size can't wrap around before `setLayout` checks it.
    const uint64_t scale = options_ & DoubledSize ? 2 : 1;
    if (!setLayout(scale * width, scale * height, bytesPerPixel))
        return false;
    if (options_ & InRawFile) {
        file_ = BaseFile::createTemporaryFile(BaseString::stringWithFormat(
            "_%ux%ux%u-%d.raw", size_.width, size_.height, bytesPerPixel_, options_));
        // The file must have its full length before it is mapped, since `mapFile` refuses a map
        // that is shorter than the rows.
        if (file_ && file_->setLengthAtPath(int64_t{allocatedRows_} * stride_))
            mapFile(file_->path());
    } else {
        heap_.reset(static_cast<uint8_t*>(std::calloc(allocatedRows_, stride_)));
        pixels_ = heap_.get();
    }
    // An image that got no storage must not claim a size, or loops over its rows would follow a
    // null pointer.
    if (!pixels_)
        size_ = {};
    return pixels_;
}

// Leaves everything at 0 when it refuses a size. `size_` keeps the visible size, while the stride
// and `allocatedRows_` describe the memory: with both power-of-two options, 100x60 pixels of 4
// bytes take 64 rows of 512 bytes.
bool BaseImage::setLayout(uint64_t width, uint64_t height, uint32_t bytesPerPixel) {
    size_ = {};
    bytesPerPixel_ = stride_ = allocatedRows_ = 0;
    // The limit for each side comes before the product: neither side exceeds 2^28, even when
    // rounded up to a power of two, so multiplying them can't overflow 64 bits.
    if (bytesPerPixel < 1 || bytesPerPixel > 4 || std::max(width, height) > maximumPixelCount)
        return false;
    const uint64_t rowLength = options_ & PowerOfTwoRowLength ? std::bit_ceil(width) : width;
    const uint64_t rowCount = options_ & PowerOfTwoRowCount ? std::bit_ceil(height) : height;
    if (rowLength * rowCount == 0 || rowLength * rowCount > maximumPixelCount)
        return false;
    size_ = {static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
    bytesPerPixel_ = bytesPerPixel;
    stride_ = static_cast<uint32_t>(rowLength) * bytesPerPixel;
    // Rounds a row up to a multiple of 4 bytes: 5 pixels of 3 bytes take 16 instead of 15. Rows
    // with a power-of-two length stay without padding.
    if (!(options_ & PowerOfTwoRowLength))
        stride_ = (stride_ + 3) & ~3U;
    allocatedRows_ = static_cast<uint32_t>(rowCount);
    return true;
}

// `pixels_` must be null before the call, because it is also the answer: a map that is too small
// leaves it as it was.
bool BaseImage::mapFile(const NN<BaseString>& path) {
    map_ = makeObject<BaseMemoryMap>(path, BaseMemoryMap::Access::ReadWrite);
    if (map_->size() >= uint64_t{allocatedRows_} * stride_)
        pixels_ = map_->data();
    return pixels_;
}

// The pointers lead into this image's own memory and end with it. From the bottom up, an image of
// 3 rows has its row 0 at index 2.
std::vector<uint8_t*> BaseImage::rows(RowOrder order) {
    std::vector<uint8_t*> rows(height());
    for (uint32_t y = 0; y < height(); ++y)
        rows[order == RowOrder::TopDown ? y : height() - 1 - y] = row(y);
    return rows;
}

// Whole images

Owned<BaseObject> BaseImage::copy(CopyMode) const {
    // This image's options aren't passed on, so the stride may differ and the rows are copied one
    // by one.
    Owned<BaseImage> copy = createNN(width(), height(), bytesPerPixel());
    for (uint32_t y = 0; y < height(); ++y)
        std::copy_n(row(y), width() * bytesPerPixel(), copy->row(y));
    return copy;
}

NN<BaseImage> BaseImage::flippedVertically(const NN<BaseImage>& image) {
    const NN<BaseImage> flipped = createNN(image->width(), image->height(), image->bytesPerPixel());
    for (uint32_t y = 0; y < image->height(); ++y)
        std::copy_n(image->row(y), image->width() * image->bytesPerPixel(),
                    flipped->row(image->height() - 1 - y));
    return flipped;
}

// Null and images of 3 bytes per pixel come back as they are, not as copies; 1 or 2 bytes per
// pixel give null. Nothing is blended: only a pixel with an alpha of exactly 0 takes the
// background, and one with an alpha of 1 keeps its own colour.
PN<BaseImage> BaseImage::withoutAlpha(const PN<BaseImage>& image, const PN<BaseColor>& background) {
    if (!image || image->bytesPerPixel() == 3)
        return image;
    const PN<BaseImage> result =
        image->bytesPerPixel() == 4 ? create(image->width(), image->height(), 3) : nullptr;
    if (!result)
        return nullptr;
    const auto behind =
        background ? background->getRGBABytes(BaseColor::Premultiply::No) : std::array<uint8_t, 4>();
    for (uint32_t y = 0; y < image->height(); ++y) {
        const uint8_t* pixel = image->row(y);
        uint8_t* color = result->row(y);
        for (uint32_t x = 0; x < image->width(); ++x, pixel += 4, color += 3)
            std::copy_n(background && pixel[3] == 0 ? behind.data() : pixel, 3, color);
    }
    return result;
}

// Packs the rows without padding and drops a fourth byte: a row of 5 pixels becomes 15 bytes,
// whatever its stride.
PN<BaseMutableBuffer> BaseImage::rgbData(const PN<BaseImage>& image) {
    if (!image || !image->pixels_ || image->bytesPerPixel() < 3)
        return nullptr;
    const uint32_t bytesPerPixel = image->bytesPerPixel();
    const auto data = makeObject<BaseMutableBuffer>(uint64_t{image->width()} * image->height() * 3);
    for (uint32_t y = 0; y < image->height(); ++y) {
        const uint8_t* pixel = image->row(y);
        uint8_t* color = data->appendSpace(uint64_t{image->width()} * 3);
        for (uint32_t x = 0; x < image->width(); ++x, pixel += bytesPerPixel, color += 3)
            std::copy_n(pixel, 3, color);
    }
    return data;
}

void BaseImage::fill(float red, float green, float blue, float alpha) {
    if (!pixels_ || bytesPerPixel_ != 4)
        return;
    const uint32_t color = BaseColor::colorWithRGBA(red, green, blue, alpha)->packedRGBA();
    // Covers the allocated rows below the visible ones too.
    std::fill_n(reinterpret_cast<uint32_t*>(pixels_), uint64_t{allocatedRows_} * rowLength(), color);
}

// Resizing

namespace {
// A new pixel along an axis lies between two old ones.
struct Sample {
    uint32_t index;  // of the first
    uint32_t weight; // its share of fullWeight; the second one has the rest

    uint8_t mix(uint8_t first, uint8_t second) const {
        // Adding half of `fullWeight` rounds to the nearest: 10 and 21 with equal weights make
        // 15.5, which becomes 16. The largest sum, 255 * 65536 + 32768, fits in 32 bits.
        return static_cast<uint8_t>((second * (fullWeight - weight) + fullWeight / 2 + first * weight) >> 16);
    }
};

// Both lengths must be at least 2, as `resizedBilinear` ensures: the step divides by `newLength -
// 1`, and a sample needs two old pixels. No index exceeds `oldLength - 2`, so callers may read the
// pixel after it.
std::vector<Sample> samplesAlongAxis(uint64_t oldLength, uint64_t newLength) {
    std::vector<Sample> samples(newLength);
    const bool isHalf = 2 * newLength == oldLength;
    const bool isReduced = newLength + 1 < oldLength;
    // Old pixels from one new pixel to the next, in fixed point.
    const uint64_t one = isReduced ? 1024 : 16384;
    const uint64_t step = (oldLength - 1) * one / (newLength - 1);
    for (uint64_t i = 0; i < newLength; ++i) {
        uint64_t index = i * step / one;
        uint64_t share = one - i * step % one; // of `one`
        if (isHalf) {
            // At exactly half the length, each new pixel is the mean of its own pair: 0 and 1,
            // then 2 and 3.
            index = 2 * i;
            share = one / 2;
        } else if (isReduced) {
            // These lie up to one new pixel to the left of even spacing.
            index = i ? (i - 1) * step / one + 1 : 0;
            // From 6 pixels to 4 the step is 5 * 1024 / 3 = 1706. For i = 2 the index is 1706 /
            // 1024 + 1 = 2 and the share 1024 - 682 = 342: a third of pixel 2 and two thirds of
            // pixel 3.
            share = (i ? one - (i - 1) * step % one : step) % one;
        } else if (index + 1 >= oldLength) {
            // The last old pixel has none after it, so it becomes the second of its pair with the
            // whole weight. From 3 to 5 the step is half a pixel, and i = 4 would start at index
            // 2; it takes index 1 with a share of 0.
            index = oldLength - 2;
            share = 0;
        }
        samples[i] = {static_cast<uint32_t>(index),
                      static_cast<uint32_t>(std::min<uint64_t>(share * fullWeight / one, fullWeight - 1))};
    }
    return samples;
}

PN<BaseImage> withWidth(const PN<BaseImage>& image, uint32_t width) {
    const PN<BaseImage> result = BaseImage::create(width, image->height(), 4);
    if (!result)
        return nullptr;
    const std::vector<Sample> samples = samplesAlongAxis(image->width(), width);
    for (uint32_t y = 0; y < image->height(); ++y) {
        const uint8_t* const row = image->row(y);
        uint8_t* next = result->row(y);
        for (const Sample& sample : samples) {
            const uint8_t* const pixel = row + 4 * uint64_t{sample.index};
            for (int channel = 0; channel < 4; ++channel)
                *next++ = sample.mix(pixel[channel], pixel[channel + 4]);
        }
    }
    return result;
}

PN<BaseImage> withHeight(const PN<BaseImage>& image, uint32_t height) {
    const PN<BaseImage> result = BaseImage::create(image->width(), height, 4);
    if (!result)
        return nullptr;
    const std::vector<Sample> samples = samplesAlongAxis(image->height(), height);
    for (uint32_t y = 0; y < height; ++y) {
        const Sample sample = samples[y];
        const uint8_t* const above = image->row(sample.index);
        const uint8_t* const below = image->row(sample.index + 1);
        uint8_t* const row = result->row(y);
        // All bytes of a row share one weight, so pixels and channels needn't be told apart.
        for (uint32_t i = 0; i < 4 * image->width(); ++i)
            row[i] = sample.mix(above[i], below[i]);
    }
    return result;
}
} // namespace

// Works on 4 bytes per pixel and sides of at least 2, and gives null for others. An image that
// already has the size is returned itself, so changing the result would change the original.
PN<BaseImage> BaseImage::resizedBilinear(const PN<BaseImage>& image, uint32_t width, uint32_t height) {
    if (!image || image->bytesPerPixel() != 4 ||
        std::min({width, height, image->width(), image->height()}) < 2)
        return nullptr;
    PN<BaseImage> result = image;
    if (width != image->width())
        result = withWidth(result, width);
    if (result && height != image->height())
        result = withHeight(result, height);
    return result;
}

// Reading and writing files

PN<BaseImage> BaseImage::decodeFromBuffer(const PN<BaseBuffer>& data, RowOrder order) {
    if (!data)
        return nullptr;
    const PN<BaseImage> image = decodePNG(data.nonNull(), order);
    return image ? image : decodeJPEG(data.nonNull(), order);
}

PN<BaseImage> BaseImage::decodeFromFile(const PN<BaseString>& path, RowOrder order) {
    // A raw file is mapped rather than decoded, and `order` has no effect on it. If its name tells
    // no usable layout, its contents are tried as PNG and JPEG like those of other files.
    if (path && path->pathExtension()->text() == "raw")
        if (const PN<BaseImage> image = reopenRawFile(path))
            return image;
    return decodeFromBuffer(BaseFile::readContentsAtPath(path), order);
}

BaseImage::Size BaseImage::probeSize(const PN<BaseBuffer>& data) {
    if (!data)
        return {};
    // JPEG data begins with these two bytes; whatever else comes is left to the PNG reader.
    return data->hasPrefix("\xFF\xD8") ? sizeOfJPEG(data.nonNull()) : sizeOfPNG(data.nonNull());
}

PN<BaseBuffer> BaseImage::encode(const PN<BaseImage>& image, Format format) {
    constexpr int usualQuality = 85;
    switch (format) {
    case Format::PNG:
        return encodePNG(image);
    case Format::JPEG:
        return encodeJPEG(image, usualQuality);
    }
    return nullptr;
}

bool BaseImage::writeToFile(const PN<BaseImage>& image, const PN<BaseString>& path, Format format) {
    return BaseFile::writeBufferAtomically(path, encode(image, format));
}
