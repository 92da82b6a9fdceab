#pragma once

#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseColor.h"
#include "Core/Utility/FunctionRef.h"

#include <cstdlib>
#include <source_location>
#include <vector>

class BaseFile;
class BaseMemoryMap;

// A raster image: rows of pixels with one to four channels of 8 bits, which are grey, grey and alpha, RGB or
// RGBA. Every decoded image is RGBA. Its pixels belong to one thread at a time.
//
// Pictures come from anywhere, and their headers can claim any size: an image has at most 2^28 pixels.
class BaseImage final : public BaseObject {
public:
    static const char className[];

    struct Size {
        uint32_t width = 0; // pixels
        uint32_t height = 0;
        bool isEmpty() const { return width == 0 || height == 0; }
        bool operator==(const Size&) const = default;
    };
    // How an image keeps its pixels. The numbers are part of the names of raw files.
    enum Options : uint16_t {
        PowerOfTwoRowLength = 0x001,
        PowerOfTwoRowCount = 0x004,
        InRawFile = 0x010, // a temporary file mapped into memory; the others are on the heap
        PremultipliedAlpha = 0x100,
        DoubledSize = 0x400, // twice the width and height that were asked for
    };

    // A transparent black image; one of width 0 has no pixels. `create` answers null and `createNN` throws
    // when there is no room, or too many pixels.
    static PN<BaseImage> create(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                uint16_t options = 0);
    static NN<BaseImage> createNN(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                  const std::source_location& location = std::source_location::current());
    // The pixels of a raw file, whose name ends in such as "_640x480x4-16.raw": width, height, bytes per
    // pixel and options. What is drawn goes to the file. Null when the name doesn't fit, or the file is too
    // short.
    static PN<BaseImage> reopenRawFile(const PN<BaseString>& path);

    explicit BaseImage(uint16_t options = 0);
    ~BaseImage() override;
    // New storage in place of the old; without pixels when it fails.
    bool allocate(uint32_t width, uint32_t height, uint32_t bytesPerPixel);

    const Size& size() const { return size_; }
    uint32_t width() const { return size_.width; }
    uint32_t height() const { return size_.height; }
    uint32_t bytesPerPixel() const { return bytesPerPixel_; }
    uint32_t stride() const { return stride_; } // bytes from one row to the next
    uint32_t rowLength() const { return bytesPerPixel_ ? stride_ / bytesPerPixel_ : 0; } // whole pixels
    uint32_t allocatedRows() const { return allocatedRows_; }
    uint8_t* getPixelBuffer() { return pixels_; } // null without pixels
    const uint8_t* getPixelBuffer() const { return pixels_; }
    uint8_t* row(uint32_t y) { return pixels_ + uint64_t{y} * stride_; }
    const uint8_t* row(uint32_t y) const { return pixels_ + uint64_t{y} * stride_; }

    // Other forms of an image. Null stands for one that has no such form.
    static NN<BaseImage> flippedVertically(const NN<BaseImage>& image);
    // Only of RGBA images and with sides of 2 pixels or more. The image itself when it has the size.
    static PN<BaseImage> resizedBilinear(const PN<BaseImage>& image, uint32_t width, uint32_t height);
    // An RGB image; one that is RGB already is answered itself. Fully transparent pixels take the background,
    // the others keep their own colour.
    static PN<BaseImage> withoutAlpha(const PN<BaseImage>& image, const PN<BaseColor>& background = nullptr);
    // Red, green and blue of every pixel, without gaps between the rows; of RGB and RGBA images.
    static PN<BaseMutableBuffer> rgbData(const PN<BaseImage>& image);

    // Drawing, on RGBA images.
    void fill(float red, float green, float blue, float alpha); // from 0 to 1
    // Both images are centred on each other. An image without pixels becomes large enough for any angle.
    void drawRotated(double degrees, const NN<BaseImage>& source);

    // Reading PNG and JPEG. Damaged or unknown data gives null.
    enum class RowOrder : uint8_t { TopDown, BottomUp };
    static PN<BaseImage> decodeFromBuffer(const PN<BaseBuffer>& data, RowOrder order = RowOrder::TopDown);
    static PN<BaseImage> decodeFromFile(const PN<BaseString>& path, RowOrder order = RowOrder::TopDown);
    static PN<BaseImage> decodePNG(const NN<BaseBuffer>& data, RowOrder order = RowOrder::TopDown);
    static PN<BaseImage> decodeJPEG(const NN<BaseBuffer>& data, RowOrder order = RowOrder::TopDown);
    // The size that the data's header claims; empty when it has none.
    static Size probeSize(const PN<BaseBuffer>& data);

    // Writing. Null when the image has no pixels or the format doesn't take its channels.
    enum class Format : uint8_t { PNG, JPEG };
    static PN<BaseBuffer> encode(const PN<BaseImage>& image, Format format);
    // With a palette of at most that many colours, 256 of them at the most; 0 keeps the pixels as they are.
    static PN<BaseBuffer> encodePNG(const PN<BaseImage>& image, uint32_t paletteSize = 0);
    // Quality goes from 0 to 100. Alpha is dropped. Tables that aren't baseline make smaller files below a
    // quality of 25, but not every reader takes them.
    enum class JPEGTables : uint8_t { Baseline, Any };
    static PN<BaseBuffer> encodeJPEG(const PN<BaseImage>& image, int quality,
                                     JPEGTables tables = JPEGTables::Baseline);
    // The same while the image is still being drawn: `draw` is called for each block of rows, on all threads,
    // and the upper ones are encoded meanwhile. Null also when it throws.
    using RowsFunction = FunctionRef<void(uint32_t begin, uint32_t end)>;
    static PN<BaseBuffer> encodeJPEGWhileDrawn(const NN<BaseImage>& image, int quality, RowsFunction draw);
    // Replaces the file in one step; when that fails, the old one is still there.
    static bool writeToFile(const PN<BaseImage>& image, const PN<BaseString>& path, Format format);

    // BaseObject
    LiteralString getClass() const override { return className; }
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    struct FreeMemory {
        void operator()(uint8_t* memory) const { std::free(memory); }
    };

    bool setLayout(uint64_t width, uint64_t height, uint32_t bytesPerPixel);
    bool mapFile(const NN<BaseString>& path);
    std::vector<uint8_t*> rows(RowOrder order = RowOrder::TopDown); // where each one begins
    static Size sizeOfPNG(const NN<BaseBuffer>& data);
    static Size sizeOfJPEG(const NN<BaseBuffer>& data);

    const uint16_t options_;
    Size size_;
    uint32_t bytesPerPixel_ = 0;
    uint32_t stride_ = 0;
    uint32_t allocatedRows_ = 0;
    uint8_t* pixels_ = nullptr; // in one of the following
    std::unique_ptr<uint8_t[], FreeMemory> heap_;
    Owned<BaseFile> file_; // outlives its map
    Owned<BaseMemoryMap> map_;
};
