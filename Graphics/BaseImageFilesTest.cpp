/*
 * Checks reading and writing of PNG and JPEG with files made in memory, since many of the cases
 * need headers or scans that are chosen by hand. PNGFile and jpegFile build such input, and
 * picture() is the common image for round trips. Results are mostly compared as strings of pixel
 * bytes from bytesOf, where "(none)" stands for no image. The later tests damage files, inflate
 * their sizes or let writing fail, and expect either a proper result or none, with the old file
 * intact. LogCapture has to exist before the call whose messages are checked.
 */
#include "Core/IO/FileTest.h"
#include "Core/Utility/ParallelFor.h"
#include "Core/Utility/TestSupport.h"
#include "Graphics/ImageTest.h"
#include "Platform/FailingFiles.h"

#include <cstdio>
#include <functional>

#include <jpeglib.h>
#include <zlib.h>

using BaseImageFilesTest = FileTest;
using namespace std::string_literals;

namespace {
NN<BaseBuffer> bufferOf(const std::string& bytes) {
    return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size());
}

// The low 32 bits with the highest byte first, as PNG stores its numbers: 13 becomes 00 00 00 0D.
std::string bigEndian(uint64_t value) {
    return {static_cast<char>(value >> 24), static_cast<char>(value >> 16), static_cast<char>(value >> 8),
            static_cast<char>(value)};
}
// Takes the four letters of the type directly followed by the data, so at least 4 bytes. The
// length counts the data alone, but the checksum covers the type too: "IEND" gives a length of 0
// and 12 bytes in all.
std::string chunk(const std::string& nameAndData) {
    const auto* const bytes = reinterpret_cast<const Bytef*>(nameAndData.data());
    return bigEndian(nameAndData.size() - 4) + nameAndData +
           bigEndian(crc32(0, bytes, static_cast<uInt>(nameAndData.size())));
}

// A PNG file with any header. Each row of `pixels` begins with a 0, for no filter.
struct PNGFile {
    uint32_t width, height;
    // Written to the header as single bytes, without a check, so that a case can also hold values
    // which PNG doesn't define.
    char depth, colorType;
    std::string pixels;
    // Complete chunks, which go between the header and the pixels, where a palette and its
    // transparency have to stand.
    std::string otherChunks = "";
    char interlacing = 0;

    NN<BaseBuffer> data() const {
        // Tiny input grows when it is packed, hence the extra 100 bytes. `size` passes the room to
        // zlib and comes back as the length used, to which the string is cut below.
        std::string packed(pixels.size() + 100, 0);
        uLongf size = packed.size();
        compress(reinterpret_cast<Bytef*>(packed.data()), &size,
                 reinterpret_cast<const Bytef*>(pixels.data()), pixels.size());
        return bufferOf("\x89PNG\r\n\x1A\n" +
                        chunk("IHDR" + bigEndian(width) + bigEndian(height) +
                              std::string{depth, colorType, 0, 0, interlacing}) +
                        otherChunks + chunk("IDAT" + packed.substr(0, size)) + chunk("IEND"));
    }
};

// A JPEG file with one row of pixels in any of libjpeg's colour spaces.
NN<BaseBuffer> jpegFile(J_COLOR_SPACE colorSpace, int channelCount, std::string row,
                        const std::function<void(jpeg_compress_struct& codec)>& prepare = {}) {
    jpeg_compress_struct codec;
    jpeg_error_mgr errors;
    codec.err = jpeg_std_error(&errors);
    jpeg_create_compress(&codec);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&codec, &bytes, &size);
    // The row's length decides the width: 3 bytes in 3 channels are one pixel.
    codec.image_width = static_cast<JDIMENSION>(row.size()) / static_cast<JDIMENSION>(channelCount);
    codec.image_height = 1;
    codec.input_components = channelCount;
    codec.in_color_space = colorSpace;
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, 100, TRUE);
    codec.comp_info[0].h_samp_factor = codec.comp_info[0].v_samp_factor = 1; // all channels are of one size
    // After the defaults, which would overwrite the changes, and before the start, which reads
    // them.
    if (prepare)
        prepare(codec);
    jpeg_start_compress(&codec, TRUE);
    auto* rowBytes = reinterpret_cast<unsigned char*>(row.data());
    jpeg_write_scanlines(&codec, &rowBytes, 1);
    jpeg_finish_compress(&codec);
    jpeg_destroy_compress(&codec);
    const NN<BaseBuffer> file = BaseBuffer::bufferWithBytes(bytes, size);
    std::free(bytes);
    return file;
}

NN<BaseImage> picture() {
    // Red goes from 0 to 228 with x and alpha from 0 to 224 with y; blue stays 0. So the 117
    // pixels all differ, the colours are the same in every row, the top row is fully transparent,
    // and no pixel is opaque.
    const NN<BaseImage> image = BaseImage::createNN(13, 9, 4);
    for (uint32_t y = 0; y < 9; ++y)
        for (uint32_t x = 0; x < 13; ++x)
            image->row(y)[4 * x] = static_cast<uint8_t>(19 * x), image->row(y)[4 * x + 1] = 200,
                              image->row(y)[4 * x + 3] = static_cast<uint8_t>(28 * y);
    return image;
}
} // namespace

TEST_F(BaseImageFilesTest, readsEveryKindOfPNG) {
    const std::string palette = chunk("PLTE\x10\x20\x30\x40\x50\x60");
    // The suffix s keeps the zero bytes; a plain literal would end at the first one.
    const std::string whiteAndBlack = "\xFF\xFF\xFF\xFF\0\0\0\xFF"s;
    struct Case {
        const char* name;
        PNGFile file;
        std::string pixels;
    };
    // A row's bytes follow its filter byte: at 1 bit, 0x80 starts with the bits 1 and 0, white and
    // black, and 0x40 with 0 and 1, the two palette entries in order. The interlaced picture comes
    // in three passes with a filter byte each: a, then b, then the lower row cd.
    for (const Case& c : std::initializer_list<Case>{
             {"1 bit", {2, 1, 1, 0, "\0\x80"s}, whiteAndBlack},
             {"grey", {2, 1, 8, 0, "\0\xFF\0"s}, whiteAndBlack},
             {"grey, black is transparent",
              {2, 1, 8, 0, "\0\xFF\0"s, chunk("tRNS\0\0"s)},
              "\xFF\xFF\xFF\xFF\0\0\0\0"s},
             {"RGB, black would be transparent",
              {2, 1, 8, 2, "\0\xFF\xFF\xFF\0\0\0"s, chunk("tRNS\0\0\0\0\0\0"s)},
              whiteAndBlack},
             {"palette", {2, 1, 1, 3, "\0\x40"s, palette}, "\x10\x20\x30\xFF\x40\x50\x60\xFF"},
             {"palette with alpha",
              {2, 1, 1, 3, "\0\x40"s, palette + chunk("tRNS\x7F")},
              "\x10\x20\x30\x7F\x40\x50\x60\xFF"},
             {"grey and alpha", {1, 1, 8, 4, "\0\x10\x20"s}, "\x10\x10\x10\x20"},
             {"RGBA", {1, 1, 8, 6, "\0\x10\x20\x30\x40"s}, "\x10\x20\x30\x40"},
             {"interlaced",
              {2, 2, 8, 0, "\0a\0b\0cd"s, "", 1},
              "aaa\xFF"
              "bbb\xFF"
              "ccc\xFF"
              "ddd\xFF"},
             {"16 bits", {1, 1, 16, 0, "\0\0\0"s}, "(none)"},
             {"unknown colours", {1, 1, 8, 5, "\0\0\0"s}, "(none)"},
             {"too large", {100000, 100000, 8, 0, "\0"s}, "(none)"},
         }) {
        EXPECT_EQ(bytesOf(BaseImage::decodePNG(c.file.data())), c.pixels) << c.name;
        const BaseImage::Size size = BaseImage::probeSize(c.file.data());
        // The header's size is also reported for pictures that aren't decoded, such as the one of
        // 100000 x 100000, whose 10^10 pixels exceed the limit of 2^28. Only the unknown colour
        // type leaves it empty.
        EXPECT_EQ(size.width, c.file.colorType == 5 ? 0 : c.file.width) << c.name;
    }
}

TEST_F(BaseImageFilesTest, readsEveryKindOfJPEG) {
    // 0x80 is the middle of JPEG's range, where all coefficients are 0. It therefore comes back
    // exactly, although the format is lossy.
    EXPECT_EQ(bytesOf(BaseImage::decodeJPEG(jpegFile(JCS_GRAYSCALE, 1, "\x80\x80"))),
              "\x80\x80\x80\xFF\x80\x80\x80\xFF");
    EXPECT_EQ(bytesOf(BaseImage::decodeJPEG(jpegFile(JCS_RGB, 3, "\x80\x80\x80"))), "\x80\x80\x80\xFF");
    const LogCapture log;
    EXPECT_FALSE(BaseImage::decodeJPEG(jpegFile(JCS_CMYK, 4, "\x80\x80\x80\x80")));
    EXPECT_EQ(log.text(), "Warning: JPEG codec error: Unsupported color conversion request\n");
}

TEST_F(BaseImageFilesTest, writesWhatItReads) {
    const NN<BaseImage> image = picture();
    const PN<BaseBuffer> png = BaseImage::encode(image, BaseImage::Format::PNG);
    // Equal in every byte, so the colours under the transparent top row have to survive too.
    EXPECT_EQ(bytesOf(BaseImage::decodeFromBuffer(png)), bytesOf(image));
    EXPECT_EQ(bytesOf(BaseImage::decodeFromBuffer(png, BaseImage::RowOrder::BottomUp)),
              bytesOf(BaseImage::flippedVertically(image)));
    const NN<BaseImage> rgb = BaseImage::withoutAlpha(image).nonNull();
    EXPECT_EQ(BaseImage::rgbData(BaseImage::decodeFromBuffer(BaseImage::encodePNG(rgb)))->text(),
              bytesOf(rgb));
    // One byte per pixel makes a grey image, which comes back as RGBA.
    EXPECT_EQ(bytesOf(BaseImage::decodeFromBuffer(BaseImage::encodePNG(imageOf(2, 1, "az")))),
              "aaa\xFFzzz\xFF");

    // A JPEG is only similar, and drops alpha without blending.
    for (const NN<BaseImage>& source : {image, rgb})
        for (const auto order : {BaseImage::RowOrder::TopDown, BaseImage::RowOrder::BottomUp}) {
            const PN<BaseImage> read = BaseImage::decodeFromBuffer(BaseImage::encodeJPEG(source, 100), order);
            // The colours of picture() don't depend on the row, so both row orders can be held
            // against the same bytes.
            const std::string colors = bytesOf(BaseImage::withoutAlpha(read));
            for (size_t i = 0; i < colors.size(); ++i)
                ASSERT_NEAR(static_cast<uint8_t>(colors[i]), static_cast<uint8_t>(bytesOf(rgb)[i]), 12) << i;
            // The last pixel had an alpha of 224 in `image`; a JPEG has none, so it is read as
            // opaque.
            EXPECT_EQ(read->row(8)[4 * 12 + 3], 255);
        }
    EXPECT_LT(BaseImage::encodeJPEG(image, 10)->length(), BaseImage::encodeJPEG(image, 95)->length());
}

TEST(BaseImageThreads, encodesWhatIsStillBeingDrawn) {
    const BaseAutoreleasePool pool;
    const NN<BaseImage> drawn = BaseImage::createNN(50, 1000, 3);
    for (uint32_t y = 0; y < drawn->height(); ++y)
        std::fill_n(drawn->row(y), drawn->stride(), static_cast<uint8_t>(y / 4));
    // The view has no bytes of its own, so the encoded buffer has to last until the end of the
    // test.
    const std::string_view expected = BaseImage::encodeJPEG(drawn, 90)->text();
    // Draws by copying finished rows and throws in the block that holds `failingRow`. As `end` is
    // exclusive and the last row is 999, a value of 1000 never throws.
    const auto encode = [&](uint32_t failingRow) {
        const NN<BaseImage> image = BaseImage::createNN(50, 1000, 3);
        const auto draw = [&](uint32_t begin, uint32_t end) {
            if (begin <= failingRow && failingRow < end)
                throw BaseException("no paint"_S);
            std::copy(drawn->row(begin), drawn->row(end), image->row(begin));
        };
        const PN<BaseBuffer> file = BaseImage::encodeJPEGWhileDrawn(image, 90, draw);
        return file ? std::string(file->text()) : "";
    };
    EXPECT_EQ(encode(1000), expected);
    const LogCapture log;
    // The failure is in the last row, when rows above it may already be encoded. There must still
    // be no file.
    EXPECT_EQ(encode(999), "");
    // Inside another loop no thread draws ahead.
    std::atomic<int> equal = 0;
    // Several threads may add at once, hence the atomic counter.
    EXPECT_EQ(ParallelFor::run(20, [&](unsigned) { equal += encode(1000) == expected; }).failures, 0);
    EXPECT_EQ(equal, 20);
}

TEST_F(BaseImageFilesTest, writesPalettes) {
    const PN<BaseBuffer> opaque = BaseImage::encodePNG(BaseImage::withoutAlpha(picture()), 4);
    // The length before the name counts 3 bytes per colour: 12 for all 4 that were allowed.
    EXPECT_NE(opaque->text().find("\0\0\0\x0CPLTE"s), std::string::npos);
    EXPECT_EQ(opaque->text().find("tRNS"), std::string::npos);
    // Few colours come back as they were; grey and alpha can be written in this way alone.
    const PN<BaseBuffer> gray = BaseImage::encodePNG(imageOf(3, 1,
                                                             "a\x10z\xFF"
                                                             "a\x10"),
                                                     1000);
    EXPECT_EQ(bytesOf(BaseImage::decodeFromBuffer(gray)), "aaa\x10zzz\xFF"
                                                          "aaa\x10");
    // At most 256 colours are used, whatever is asked for. The picture has 117, so none is lost.
    EXPECT_EQ(bytesOf(BaseImage::decodeFromBuffer(BaseImage::encodePNG(picture(), 1000))),
              bytesOf(picture()));
}

TEST_F(BaseImageFilesTest, refusesWhatItCannotWrite) {
    const LogCapture log;
    const NN<BaseImage> empty = BaseImage::createNN(0, 0, 4), grayAlpha = imageOf(1, 1, "ab");
    EXPECT_FALSE(BaseImage::encodePNG(nullptr));
    EXPECT_FALSE(BaseImage::encodePNG(empty));
    EXPECT_FALSE(BaseImage::encodePNG(grayAlpha));
    EXPECT_EQ(log.text(), "Error: Unable to encode image, raw pixels are NULL\n"
                          "Error: Unable to encode image, wrong format in input image\n");
    EXPECT_FALSE(BaseImage::encodeJPEG(nullptr, 85));
    EXPECT_FALSE(BaseImage::encodeJPEG(empty, 85));
    EXPECT_FALSE(BaseImage::encodeJPEG(grayAlpha, 85));
    EXPECT_FALSE(BaseImage::encodeJPEG(BaseImage::createNN(70000, 1, 4), 85)); // JPEG ends at 65500
    EXPECT_FALSE(BaseImage::writeToFile(grayAlpha, path("new.png"), BaseImage::Format::PNG));
    // A refused write leaves nothing behind, not even an empty file.
    EXPECT_EQ(tree(), "");
}

// Whatever is wrong with a file, it gives no image or one of the size that its header claims.
TEST_F(BaseImageFilesTest, survivesDamagedFiles) {
    for (const auto format : {BaseImage::Format::PNG, BaseImage::Format::JPEG}) {
        const std::string file(BaseImage::encode(picture(), format)->text());
        const auto check = [](const std::string& damaged) {
            const BaseAutoreleasePool pool;
            const PN<BaseImage> image = BaseImage::decodeFromBuffer(bufferOf(damaged));
            const BaseImage::Size size = BaseImage::probeSize(bufferOf(damaged));
            // Damage may also hit the size in the header. The image then has to follow the changed
            // size, not that of picture().
            if (image) {
                EXPECT_EQ(size, (BaseImage::Size{image->width(), image->height()}));
            }
            return !!image;
        };
        EXPECT_TRUE(check(file));
        for (size_t length = 0; length < file.size(); ++length) {
            const bool isRead = check(file.substr(0, length));
            if (format == BaseImage::Format::PNG) { // only the closing chunk of 12 bytes may be missing
                // For a file of n bytes, the lengths from n - 12 to n - 1 have to be readable and
                // all shorter ones not. For a shortened JPEG, either outcome is allowed.
                EXPECT_EQ(isRead, length + 12 >= file.size()) << length;
            }
            // Flips the lowest bit, the highest bit or all bits of one byte.
            for (const char change : {'\x01', '\x80', '\xFF'}) {
                std::string damaged = file;
                damaged[length] = static_cast<char>(damaged[length] ^ change);
                // The answer is ignored, since some damage leaves a file readable; the expectation
                // inside `check` still applies.
                check(damaged);
            }
        }
    }
}

TEST_F(BaseImageFilesTest, doesNotBelieveHugeSizes) {
    const std::string row = "\x80\x80\x80";
    for (const bool isProgressive : {false, true}) {
        std::string file(jpegFile(JCS_RGB, 3, row, [&](jpeg_compress_struct& codec) {
                             if (isProgressive)
                                 jpeg_simple_progression(&codec);
                         })->text());
        // The unchanged file has to be readable, so that the refusal below can only come from the
        // new size.
        EXPECT_TRUE(BaseImage::decodeFromBuffer(bufferOf(file)));
        // A progressive file takes more memory than its pixels.
        const std::string side = isProgressive ? "\x40\0"s : "\xFF\xDC"s;
        // Finds height 1, width 1 and the 3 channels in the frame header, and replaces the four
        // bytes of the sides. 65500 x 65500 is beyond the limit of 2^28 pixels, but 16384 x 16384
        // is exactly 2^28: the progressive file has to be refused for its memory, not for its
        // pixel count.
        file.replace(file.find("\0\x01\0\x01\x03"s), 4, side + side);
        EXPECT_EQ(BaseImage::probeSize(bufferOf(file)).height, isProgressive ? 16384U : 65500U);
        EXPECT_FALSE(BaseImage::decodeFromBuffer(bufferOf(file)));
    }
}

// Each scan costs as much as the whole picture, and a few bytes of the file.
TEST_F(BaseImageFilesTest, givesUpAfterAHundredScans) {
    for (const int scanCount : {100, 101}) {
        // All scans but the first hold one of the 63 waves, first without their last bit and then that bit.
        std::vector<jpeg_scan_info> scans = {{1, {0}, 0, 0, 0, 0}};
        // For i from 0 to 62 the waves 1 to 63 are sent without their last bit, and from 63 on
        // that bit follows, again from wave 1. With 101 scans i ends at 99, the last bit of wave
        // 37. This scheme has room for 127 scans; beyond that the bit position would be negative.
        for (int i = 0; i < scanCount - 1; ++i)
            scans.push_back({1, {0}, i % 63 + 1, i % 63 + 1, i / 63, 1 - i / 63});
        const NN<BaseBuffer> file = jpegFile(JCS_GRAYSCALE, 1, "\x80", [&](jpeg_compress_struct& codec) {
            // libjpeg keeps only the pointer, so `scans` has to outlive the encoding, which ends
            // within jpegFile.
            codec.scan_info = scans.data();
            codec.num_scans = scanCount;
        });
        const LogCapture log;
        EXPECT_EQ(bytesOf(BaseImage::decodeJPEG(file)), scanCount == 100 ? "\x80\x80\x80\xFF" : "(none)");
        EXPECT_EQ(log.text(), scanCount == 100 ? "" : "Warning: JPEG codec error: too many scans\n");
    }
}

TEST_F(BaseImageFilesTest, readsFilesByTheirContents) {
    // A PNG under a name that doesn't say so: the contents alone decide how it is read.
    EXPECT_TRUE(BaseImage::writeToFile(picture(), path("photo.raw"), BaseImage::Format::PNG));
    EXPECT_EQ(bytesOf(BaseImage::decodeFromFile(path("photo.raw"))), bytesOf(picture()));
    EXPECT_FALSE(BaseImage::decodeFromFile(path("missing.png")));
    EXPECT_FALSE(BaseImage::decodeFromFile(nullptr));
    write("notes.png", "not a picture");
    const LogCapture log;
    EXPECT_FALSE(BaseImage::decodeFromFile(path("notes.png")));
    // Data that isn't recognised as PNG ends up at the JPEG codec, which names the first two
    // bytes, the "no" of "not".
    EXPECT_EQ(log.text(), "Warning: JPEG codec error: Not a JPEG file: starts with 0x6e 0x6f\n");
}

TEST_F(BaseImageFilesTest, keepsTheOldFileWhenTheDiskIsFull) {
    const std::string newFile(BaseImage::encode(picture(), BaseImage::Format::JPEG)->text());
    // Each round passes a higher step to FailingFiles, until one runs through without a failure.
    // That last round is also the one that has to succeed.
    for (int step = 0, hasFailed = true; hasFailed; ++step) {
        write("photo.jpg", "old");
        bool isWritten = false;
        {
            // Lives only in this block, so that the file is read back below without failures.
            const FailingFiles files(step);
            isWritten = BaseImage::writeToFile(picture(), path("photo.jpg"), BaseImage::Format::JPEG);
            hasFailed = files.hasFailed();
        }
        const std::string found = read("photo.jpg");
        // The file is whole in either case, old or new. The old one is accepted only if the write
        // reported failure, while a reported failure may still leave the new one.
        EXPECT_TRUE(found == newFile || (!isWritten && found == "old")) << step;
        EXPECT_TRUE(isWritten || hasFailed);
    }
}
