/*
 * Decodes JPEG data into RGBA images and encodes images as JPEG data, both through libjpeg. A
 * reader takes in the header when constructed, so the size is known before an image is allocated
 * for the rows. A writer asks for a row just before reading it, which lets a caller draw the
 * picture while it is being encoded. Both run libjpeg inside `ErrorManager::succeeds`, where an
 * error jumps back and ends as an empty size or a null result.
 */
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ParallelFor.h"
#include "Graphics/BaseImage.h"

#include <cstdio>

#include <jpeglib.h>

#include <algorithm>
#include <csetjmp>

namespace {
// What libjpeg does with its messages, and how it is left after an error.
class ErrorManager : public jpeg_error_mgr {
public:
    ErrorManager() {
        // Fills in the default handlers, so the two replacements have to come after it.
        jpeg_std_error(this);
        output_message = log;
        error_exit = giveUp;
    }

    // Makes calls of libjpeg; false when it gives up. It leaves them by longjmp, which skips destructors:
    // nothing that the calls make may have one.
    bool succeeds(FunctionRef<void()> calls) {
        // setjmp returns 0 at first and 1 when giveUp jumps back here. The target is stale once
        // this method returns, so libjpeg calls that can fail belong inside of it.
        if (setjmp(recovery_))
            return false;
        calls();
        return true;
    }

    [[noreturn]] static void giveUp(j_common_ptr codec, const char* reason) {
        DebugManager::log(LogLevel::Warning, "JPEG codec error: %s", reason);
        std::longjmp(static_cast<ErrorManager*>(codec->err)->recovery_, 1);
    }

private:
    static void log(j_common_ptr codec) {
        char message[JMSG_LENGTH_MAX];
        codec->err->format_message(codec, message);
        DebugManager::log(LogLevel::Warning, "JPEG codec error: %s", message);
    }
    [[noreturn]] static void giveUp(j_common_ptr codec) {
        log(codec);
        std::longjmp(static_cast<ErrorManager*>(codec->err)->recovery_, 1);
    }

    std::jmp_buf recovery_;
};

// libjpeg unpacks a progressive file as a whole, however large its header claims it to be.
constexpr long maximumWorkingMemory = 1 << 30; // bytes, beside the image

// Each scan of a progressive file goes over the whole picture again, but needs only a few bytes of the file.
// Cameras write about ten.
constexpr int maximumScanCount = 100;

// Reads the data's header; libjpeg goes on from there.
class JPEGReader {
public:
    // libjpeg reads the bytes in place, so `data` has to outlive the reader.
    explicit JPEGReader(const NN<BaseBuffer>& data) {
        codec_.err = &errors_;
        progress_.progress_monitor = [](j_common_ptr codec) {
            if (reinterpret_cast<j_decompress_ptr>(codec)->input_scan_number > maximumScanCount)
                ErrorManager::giveUp(codec, "too many scans");
        };
        hasHeader_ = errors_.succeeds([&] {
            // Clears the struct except for `err` and `client_data`: a memory limit or progress
            // monitor set earlier would be lost.
            jpeg_create_decompress(&codec_);
            codec_.mem->max_memory_to_use = maximumWorkingMemory;
            codec_.progress = &progress_;
            jpeg_mem_src(&codec_, data->bytes(), static_cast<unsigned long>(data->length()));
            jpeg_read_header(&codec_, TRUE);
        });
    }
    // Also works when creation failed, since `codec_` then has no memory manager to release.
    ~JPEGReader() { jpeg_destroy_decompress(&codec_); }
    JPEGReader(const JPEGReader&) = delete;
    JPEGReader& operator=(const JPEGReader&) = delete;

    BaseImage::Size size() const {
        return hasHeader_ ? BaseImage::Size{codec_.image_width, codec_.image_height} : BaseImage::Size();
    }
    // Needs a header that was read, and a pointer in `rows` for each row. libjpeg may hand over
    // fewer rows than asked for, so the loop goes on from `output_scanline`.
    bool readRows(uint8_t** rows) {
        return errors_.succeeds([&] {
            // jpeg_read_header picks a default colour space, so this has to come after it, and
            // before decompression starts.
            codec_.out_color_space = JCS_EXT_RGBA; // alpha becomes 255
            jpeg_start_decompress(&codec_);
            while (codec_.output_scanline < codec_.output_height)
                jpeg_read_scanlines(&codec_, rows + codec_.output_scanline,
                                    codec_.output_height - codec_.output_scanline);
            jpeg_finish_decompress(&codec_);
        });
    }

private:
    ErrorManager errors_;
    jpeg_progress_mgr progress_{};
    jpeg_decompress_struct codec_{};
    bool hasHeader_ = false;
};
} // namespace

// Without a header the size is empty and readRows isn't reached. If decoding fails midway, the
// partly filled image is dropped.
PN<BaseImage> BaseImage::decodeJPEG(const NN<BaseBuffer>& data, RowOrder order) {
    JPEGReader reader(data);
    const Size size = reader.size();
    const PN<BaseImage> image = size.isEmpty() ? nullptr : create(size.width, size.height, 4);
    return image && reader.readRows(image->rows(order).data()) ? image : nullptr;
}

BaseImage::Size BaseImage::sizeOfJPEG(const NN<BaseBuffer>& data) {
    return JPEGReader(data).size();
}

// Writing

namespace {
// Encodes one image: `write` is meant to be called once, as it creates the codec anew and goes on
// in the same buffer.
class JPEGWriter {
public:
    JPEGWriter() {
        codec_.err = &errors_;
        destination_.init_destination = [](j_compress_ptr) {};
        // Called when a block is full; libjpeg goes on at the pointer and count that addBlock
        // sets. FALSE would make it suspend.
        destination_.empty_output_buffer = [](j_compress_ptr codec) -> boolean {
            static_cast<Destination*>(codec->dest)->addBlock();
            return TRUE;
        };
        destination_.term_destination = [](j_compress_ptr) {};
    }
    ~JPEGWriter() { jpeg_destroy_compress(&codec_); }
    JPEGWriter(const JPEGWriter&) = delete;
    JPEGWriter& operator=(const JPEGWriter&) = delete;

    // Null when libjpeg gives up. Calls `awaitRow` before it reads a row.
    PN<BaseBuffer> write(const BaseImage& image, uint8_t** rows, int quality, BaseImage::JPEGTables tables,
                         FunctionRef<void(uint32_t y)> awaitRow) {
        destination_.addBlock();
        const bool isWritten = errors_.succeeds([&] {
            jpeg_create_compress(&codec_);
            codec_.dest = &destination_;
            codec_.image_width = image.width();
            codec_.image_height = image.height();
            codec_.input_components = static_cast<int>(image.bytesPerPixel());
            codec_.in_color_space = image.bytesPerPixel() == 3 ? JCS_RGB : JCS_EXT_RGBX;
            // Depends on `in_color_space`, which must be set first, and sets a default quality,
            // which the next call replaces.
            jpeg_set_defaults(&codec_);
            jpeg_set_quality(&codec_, quality, tables == BaseImage::JPEGTables::Baseline);
            jpeg_start_compress(&codec_, TRUE);
            while (codec_.next_scanline < codec_.image_height) {
                awaitRow(codec_.next_scanline);
                jpeg_write_scanlines(&codec_, rows + codec_.next_scanline, 1);
            }
            jpeg_finish_compress(&codec_);
        });
        return isWritten ? destination_.result() : nullptr;
    }

private:
    // Has libjpeg write right into a buffer.
    struct Destination : jpeg_destination_mgr {
        void addBlock() {
            free_in_buffer = 0x10000;
            next_output_byte = buffer->appendSpace(free_in_buffer);
        }
        // Cuts off the unused end of the last block: two blocks with 31072 bytes free give 131072
        // - 31072 = 100000 bytes.
        PN<BaseBuffer> result() const {
            buffer->setLength(static_cast<uint64_t>(buffer->length()) - free_in_buffer);
            return buffer;
        }
        const Owned<BaseMutableBuffer> buffer = makeObject<BaseMutableBuffer>();
    };

    ErrorManager errors_;
    Destination destination_;
    jpeg_compress_struct codec_{};
};
} // namespace

PN<BaseBuffer> BaseImage::encodeJPEG(const PN<BaseImage>& image, int quality, JPEGTables tables) {
    if (!image || !image->getPixelBuffer() || image->bytesPerPixel() < 3)
        return nullptr;
    return JPEGWriter().write(*image, image->rows().data(), quality, tables, [](uint32_t) {});
}

// A height of 100 gives (100 + 31) / 32 = 4 blocks, the last one being rows 96 to 99. Before each
// row the encoder asks for its block, and draws it itself if no other thread has begun it.
PN<BaseBuffer> BaseImage::encodeJPEGWhileDrawn(const NN<BaseImage>& image, int quality, RowsFunction draw) {
    constexpr uint32_t blockRows = 32;
    const uint32_t blockCount = (image->height() + blockRows - 1) / blockRows;
    std::vector<std::once_flag> blocks(blockCount);
    std::atomic<bool> isWhole = true;
    const auto drawBlock = [&](uint32_t block) {
        const uint32_t begin = block * blockRows;
        draw(begin, std::min(begin + blockRows, image->height()));
    };
    // Returns when the block is drawn, by this thread or by another one that had begun it.
    const auto drawOnce = [&](uint32_t block) {
        // A failed draw is noted in `isWhole` and the block counts as done. An exception leaving
        // call_once would let the next caller run the block again.
        std::call_once(blocks[block], [&] {
            if (!ParallelFor::runLambdaWithCatch(drawBlock, block))
                isWhole = false;
        });
    };
    PN<BaseBuffer> file;
    const auto write = [&] {
        file = JPEGWriter().write(*image, image->rows().data(), quality, JPEGTables::Baseline,
                                  [&](uint32_t y) { drawOnce(y / blockRows); });
    };
    const ParallelFor::Result result = ParallelFor::runBeside(write, blockCount, drawOnce);
    // One failed block spoils the file, even if libjpeg has finished it.
    return isWhole && result.failures == 0 ? file : nullptr;
}
