/*
 * Decodes PNG data into RGBA images and encodes images as PNG data, with their own colours or with
 * a palette, through libpng. A reader takes in the header when constructed; convertToRGBA must
 * follow before pixels are read, since the image has four bytes per pixel. A writer gets its
 * palette, if there is one, before `write`. Errors leave libpng by longjmp into `succeeds`, and
 * the callers turn them into null results or an empty size.
 */
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FunctionRef.h"
#include "Graphics/BaseImage.h"
#include "Graphics/ColorQuantizer.h"

#include <png.h>

#include <csetjmp>
#include <cstring>

namespace {
// libpng requires that an error handler doesn't return; this one ends in the latest `succeeds` of
// the same `png`.
[[noreturn]] void giveUp(png_structp png, png_const_charp message) {
    DebugManager::log(LogLevel::Error, "libPNG: %s", message);
    png_longjmp(png, 1);
}
void warn(png_structp, png_const_charp message) {
    DebugManager::log(LogLevel::Warning, "libPNG: %s", message);
}

// Makes calls of libpng; false when it gives up. It leaves them by longjmp, which skips destructors: nothing
// that the calls make may have one.
bool succeeds(png_structp png, FunctionRef<void()> calls) {
    // `png` is null when libpng couldn't be set up. The jump target is stale once this function
    // returns, so libpng calls that can fail belong inside of it.
    if (!png || setjmp(png_jmpbuf(png)))
        return false;
    calls();
    return true;
}

// Reads the data's header; libpng goes on from there.
class PNGReader {
public:
    // Keeps a view of `data`, which must outlive the reader.
    explicit PNGReader(const NN<BaseBuffer>& data) : rest_(data->text()) {
        hasHeader_ = succeeds(png_, [this] {
            png_set_read_fn(png_, &rest_, read);
            png_read_info(png_, info_);
        });
    }
    ~PNGReader() { png_destroy_read_struct(&png_, &info_, nullptr); }
    PNGReader(const PNGReader&) = delete;
    PNGReader& operator=(const PNGReader&) = delete;

    png_structp png() const { return png_; }
    BaseImage::Size size() const {
        if (!hasHeader_)
            return {};
        return {png_get_image_width(png_, info_), png_get_image_height(png_, info_)};
    }
    // Has every kind of pixel arrive as RGBA; false for those that can't.
    bool convertToRGBA();

private:
    // libpng expects exactly `count` bytes. On truncated data png_error jumps away, so memcpy
    // doesn't read past the end.
    static void read(png_structp png, png_bytep bytes, size_t count) {
        std::string_view& rest = *static_cast<std::string_view*>(png_get_io_ptr(png));
        if (count > rest.size())
            png_error(png, "Cannot read from PNG input buffer");
        std::memcpy(bytes, rest.data(), count);
        rest.remove_prefix(count);
    }

    std::string_view rest_;
    // Declared before `info_`, whose initializer uses it.
    png_structp png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, giveUp, warn);
    png_infop info_ = png_create_info_struct(png_);
    bool hasHeader_ = false;
};

// Sets up transformations that take effect when png_read_image runs. A 2-bit gray image, for
// example, is expanded to 8 bits, then to three equal channels, and gets alpha 255 unless it has a
// tRNS chunk.
bool PNGReader::convertToRGBA() {
    if (!hasHeader_ || png_get_bit_depth(png_, info_) == 16)
        return false;
    const int colorType = png_get_color_type(png_, info_);
    return succeeds(png_, [&] {
        if (colorType == PNG_COLOR_TYPE_PALETTE)
            png_set_palette_to_rgb(png_);
        if (colorType == PNG_COLOR_TYPE_GRAY)
            png_set_expand_gray_1_2_4_to_8(png_);
        if (!(colorType & PNG_COLOR_MASK_COLOR))
            png_set_gray_to_rgb(png_);
        // The single transparent colour of an RGB image isn't used.
        if (colorType != PNG_COLOR_TYPE_RGB && png_get_valid(png_, info_, PNG_INFO_tRNS))
            png_set_tRNS_to_alpha(png_);
        else if (!(colorType & PNG_COLOR_MASK_ALPHA))
            png_set_filler(png_, 255, PNG_FILLER_AFTER);
        // Has to come before png_read_update_info, which settles the transformations;
        // png_read_image then goes over an interlaced file in several passes.
        png_set_interlace_handling(png_);
        png_read_update_info(png_, info_);
        // By now this is the size of a converted row. A larger one would make png_read_image write
        // past the rows of the image.
        if (png_get_rowbytes(png_, info_) != size_t{4} * png_get_image_width(png_, info_))
            png_error(png_, "Unexpected kind of pixels");
    });
}

// Other data is turned away before libpng is set up, so it leaves no error in the log.
bool isPNG(const NN<BaseBuffer>& data) {
    return data->hasPrefix("\x89PNG\r\n\x1A\n");
}
} // namespace

PN<BaseImage> BaseImage::decodePNG(const NN<BaseBuffer>& data, RowOrder order) {
    if (!isPNG(data))
        return nullptr;
    PNGReader reader(data);
    if (!reader.convertToRGBA())
        return nullptr;
    const PN<BaseImage> image = create(reader.size().width, reader.size().height, 4);
    if (!image)
        return nullptr;
    // Made outside of `succeeds`, as a longjmp would skip the vector's destructor.
    std::vector<uint8_t*> rows = image->rows(order);
    const bool isRead = succeeds(reader.png(), [&] { png_read_image(reader.png(), rows.data()); });
    return isRead ? image : nullptr;
}

BaseImage::Size BaseImage::sizeOfPNG(const NN<BaseBuffer>& data) {
    return isPNG(data) ? PNGReader(data).size() : Size();
}

// Writing

namespace {
class PNGWriter {
public:
    PNGWriter() = default;
    ~PNGWriter() { png_destroy_write_struct(&png_, &info_); }
    PNGWriter(const PNGWriter&) = delete;
    PNGWriter& operator=(const PNGWriter&) = delete;

    // Null when libpng gives up.
    PN<BaseBuffer> write(BaseImage::Size size, int colorType, std::vector<uint8_t*> rows) {
        const bool isWritten = succeeds(png_, [&] {
            png_set_write_fn(png_, result_.get(), append, nullptr);
            png_set_IHDR(png_, info_, size.width, size.height, 8, colorType, PNG_INTERLACE_NONE,
                         PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
            // png_write_info writes the palette and its alphas, so both are set before it. An
            // opaque palette goes without a tRNS chunk.
            if (!palette_.empty())
                png_set_PLTE(png_, info_, palette_.data(), static_cast<int>(palette_.size()));
            if (isTransparent_)
                png_set_tRNS(png_, info_, alphas_.data(), static_cast<int>(alphas_.size()), nullptr);
            png_write_info(png_, info_);
            png_write_image(png_, rows.data());
            png_write_end(png_, info_);
        });
        return isWritten ? PN<BaseBuffer>(result_) : nullptr;
    }
    // Keeps both lists in step: the alpha at an index belongs to the colour at that index.
    void addColor(png_color color, uint8_t alpha) {
        palette_.push_back(color);
        alphas_.push_back(alpha);
        isTransparent_ |= alpha < 255;
    }

private:
    static void append(png_structp png, png_bytep bytes, size_t count) {
        static_cast<BaseMutableBuffer*>(png_get_io_ptr(png))->appendBytes(bytes, count);
    }

    const Owned<BaseMutableBuffer> result_ = makeObject<BaseMutableBuffer>();
    std::vector<png_color> palette_;
    std::vector<uint8_t> alphas_; // of the palette
    bool isTransparent_ = false;
    png_structp png_ = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, giveUp, warn);
    png_infop info_ = png_create_info_struct(png_);
};
} // namespace

// A `paletteSize` of 0 keeps the image's own colours. Otherwise they are reduced to a palette, and
// the pixels are written as indexes into it.
PN<BaseBuffer> BaseImage::encodePNG(const PN<BaseImage>& image, uint32_t paletteSize) {
    if (!image)
        return nullptr;
    if (!image->getPixelBuffer()) {
        DebugManager::log(LogLevel::Error, "Unable to encode image, raw pixels are NULL");
        return nullptr;
    }
    PNGWriter writer;
    if (paletteSize) {
        ColorQuantizer quantizer(image.nonNull());
        quantizer.quantize(paletteSize);
        const bool isColored = image->bytesPerPixel() > 2;
        const bool hasAlpha = image->bytesPerPixel() % 2 == 0;
        // With one or two bytes per pixel, the first component is the gray value and the second
        // the alpha, if there is one: (90, 40) becomes the colour (90, 90, 90) with alpha 40.
        for (const auto& [first, second, third, fourth] : quantizer.getPalette())
            writer.addColor(isColored ? png_color{first, second, third} : png_color{first, first, first},
                            !hasAlpha   ? 255
                            : isColored ? fourth
                                        : second);
        std::vector<uint8_t> indexes = quantizer.getIndexes();
        std::vector<uint8_t*> rows(image->height());
        // The indexes have no padding between rows: row 2 of an image 5 wide begins at index 10.
        // The product is made in 64 bits so that it can't overflow.
        for (uint32_t y = 0; y < image->height(); ++y)
            rows[y] = indexes.data() + uint64_t{y} * image->width();
        return writer.write(image->size_, PNG_COLOR_TYPE_PALETTE, std::move(rows));
    }
    // Gray with alpha gets into a file through the palette branch above, but not directly.
    if (image->bytesPerPixel() == 2) {
        DebugManager::log(LogLevel::Error, "Unable to encode image, wrong format in input image");
        return nullptr;
    }
    const int colorType = image->bytesPerPixel() == 1   ? PNG_COLOR_TYPE_GRAY
                          : image->bytesPerPixel() == 3 ? PNG_COLOR_TYPE_RGB
                                                        : PNG_COLOR_TYPE_RGB_ALPHA;
    return writer.write(image->size_, colorType, image->rows());
}
