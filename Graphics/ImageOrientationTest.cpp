/*
 * Tests both parts of the orientation code: turning a picture of six letters by each number, and
 * reading the number from JPEG files that are put together here byte by byte. The files hold only
 * segments, no picture, since reading stops before one.
 */
#include "Graphics/ImageOrientation.h"

#include "Graphics/ImageTest.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(ImageOrientation, turnsPicturesUpright) {
    BaseAutoreleasePool pool;
    // abc
    // def
    const char* const upright[] = {"abcdef", "cbafed", "fedcba", "defabc",
                                   "adbecf", "daebfc", "fcebda", "cfbead"};
    // For 6 the stored rows abc and def become da, eb and fc, a quarter turn clockwise, with a
    // width of 2.
    for (int orientation = 1; orientation <= 8; ++orientation) {
        SCOPED_TRACE(orientation);
        const std::string expected = upright[orientation - 1];
        const PN<BaseImage> grey = uprightImage(imageOf(3, 2, "abcdef"), orientation);
        EXPECT_EQ(bytesOf(grey), expected);
        EXPECT_EQ(grey->width(), orientation < 5 ? 3 : 2);
        // Makes four different-looking bytes of each letter, so that a pixel copied only in part
        // or from a wrong byte shows up.
        const auto inColor = [](const std::string& bytes) {
            std::string pixels;
            for (const char c : bytes)
                pixels += {c, '-', '+', c};
            return pixels;
        };
        EXPECT_EQ(bytesOf(uprightImage(imageOf(3, 2, inColor("abcdef")), orientation)), inColor(expected));
    }
    const NN<BaseImage> image = imageOf(1, 1, "a");
    // Compares pointers, as the same image has to come back and not a copy.
    for (const int unknown : {-1, 0, 9})
        EXPECT_EQ(uprightImage(image, unknown).get(), image.get());
    EXPECT_FALSE(uprightImage(nullptr, 6));
}

TEST(ImageOrientation, readsWhatTheCameraWrote) {
    BaseAutoreleasePool pool;
    // The length is written high byte first and includes its own two bytes, hence the 2.
    const auto segment = [](char marker, const std::string& contents) {
        const size_t length = contents.size() + 2;
        return "\xFF"s + marker + static_cast<char>(length >> 8) + static_cast<char>(length) + contents;
    };
    const auto exif = [&](const std::string& tiff) { return segment('\xE1', "Exif\0\0"s + tiff); };
    const std::string start = "\xFF\xD8", jfif = segment('\xE0', "JFIF\0\1\1\0\0\1\0\1\0\0"s),
                      xmp = segment('\xE1', "http://ns.adobe.com/xap/1.0/\0<x/>"s), scan = "\xFF\xDA\0\2"s;
    // Two whole entries of 12 bytes: the first has another tag, 0x010F, and has to be skipped; the
    // second has 0x0112 and the value 6.
    const std::string make = "\x01\x0F\0\2\0\0\0\1X\0\0\0"s, turned = "\x01\x12\0\3\0\0\0\1\0\6\0\0"s;
    // The offset 8 places the directory right behind this header, so a case goes on with the
    // number of entries.
    const std::string bigEndian = "MM\0*\0\0\0\x08"s;
    // Two cases miss their end by a single byte: the cut-off entry has 11 of 12 bytes, and the
    // segment longer than the file has 31 of 32.
    const struct {
        const char* name;
        std::string file;
        int orientation;
    } rows[] = {
        {"big-endian, after other segments and entries",
         start + jfif + xmp + exif(bigEndian + "\0\2"s + make + turned), 6},
        {"little-endian, the entries further on",
         start + exif("II*\0\x0A\0\0\0..\1\0\x12\1\3\0\1\0\0\0\x08\0\0\0"s), 8},
        {"no such number", start + exif(bigEndian + "\0\1\x01\x12\0\3\0\0\0\1\0\x09\0\0"s), 1},
        {"no such entry", start + exif(bigEndian + "\0\1"s + make), 1},
        {"an entry that is cut off", start + exif(bigEndian + "\0\2"s + make + turned.substr(0, 11)), 1},
        {"entries that begin 4 GiB further on", start + exif("MM\0*\xFF\xFF\xFF\xFE\0\1"s + turned), 1},
        {"no byte order", start + exif("XX\0*\0\0\0\x08\0\1"s + turned), 1},
        {"too short for an offset", start + exif("MM\0*"), 1},
        {"a segment longer than the file", start + exif(bigEndian + "\0\1"s + turned).substr(0, 31), 1},
        {"behind the beginning of the picture", start + scan + exif(bigEndian + "\0\1"s + turned), 1},
        {"another kind of file", "GIF" + exif(bigEndian + "\0\1"s + turned), 1},
        {"nothing", "", 1},
    };
    // The size is passed along because the files contain zeros.
    for (const auto& [name, file, orientation] : rows)
        EXPECT_EQ(readJPEGOrientation(BaseBuffer::bufferWithBytes(file.data(), file.size())), orientation)
            << name;
    EXPECT_EQ(readJPEGOrientation(nullptr), 1);
}
