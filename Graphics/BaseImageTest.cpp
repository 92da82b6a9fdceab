/*
 * Tests how images are laid out, refused, copied, converted, filled, resized, kept in raw files
 * and rotated. They work on tiny images whose expected bytes can be worked out by hand, and
 * compare them as strings. Larger images appear where a limit or the size itself is the point.
 */
#include "Core/IO/FileTest.h"
#include "Core/Utility/BaseException.h"
#include "Graphics/ImageTest.h"

#include <numeric>

using BaseImageTest = FileTest;

namespace {
// Counts from 1, so in short ramps no byte equals the zeros of untouched storage.
std::string ramp(size_t count) {
    std::string bytes(count, 0);
    std::iota(bytes.begin(), bytes.end(), 1);
    return bytes;
}
} // namespace

TEST_F(BaseImageTest, laysOutRowsAsItsOptionsSay) {
    struct Case {
        uint32_t width, height, bytesPerPixel;
        uint16_t options;
        uint32_t stride, rowLength, allocatedRows;
    };
    // Rows of 5 pixels with 3 bytes take 15 bytes, padded to 16. A row length rounded up to 8
    // pixels gives 8 * 3 = 24, and a doubled one 10 * 4 = 40.
    for (const Case& c : std::initializer_list<Case>{
             {5, 3, 3, 0, 16, 5, 3},
             {4, 2, 4, 0, 16, 4, 2},
             {5, 5, 3, BaseImage::PowerOfTwoRowLength, 24, 8, 5},
             {5, 5, 3, BaseImage::PowerOfTwoRowCount, 16, 5, 8},
             {5, 5, 4, BaseImage::DoubledSize, 40, 10, 10},
         }) {
        const PN<BaseImage> image = BaseImage::create(c.width, c.height, c.bytesPerPixel, c.options);
        EXPECT_EQ(image->stride(), c.stride);
        EXPECT_EQ(image->rowLength(), c.rowLength);
        EXPECT_EQ(image->allocatedRows(), c.allocatedRows);
        // The last byte of the last allocated row: storage reaches that far and starts out zeroed.
        EXPECT_EQ(image->getPixelBuffer()[c.stride * c.allocatedRows - 1], 0);
    }
}

TEST_F(BaseImageTest, refusesWhatHasNoRoom) {
    // An empty size isn't an error: the image exists, but has no pixels.
    EXPECT_FALSE(BaseImage::createNN(0, 7, 4)->getPixelBuffer());
    EXPECT_FALSE(BaseImage::create(3, 3, 5));
    EXPECT_FALSE(BaseImage::create(16385, 16384, 4)); // above 1 GiB
    // Doubled in 32 bits, each side would wrap to 0 and pass for a tiny image.
    EXPECT_FALSE(BaseImage::create(0x80000000, 0x80000000, 4, BaseImage::DoubledSize));
    try {
        // Where `create` returns null, `createNN` has to throw, since its result can't be null.
        BaseImage::createNN(65500, 65500, 4);
        FAIL();
    } catch (const BaseException& exception) {
        EXPECT_EQ(BaseObject::stringValue(exception.payload())->text(), "Cannot create image 65500x65500x4");
    }
}

TEST_F(BaseImageTest, copiesFlipsAndConverts) {
    const std::string colors = ramp(2 * 3 * 3); // rows of 6 bytes, which storage pads to 8
    const NN<BaseImage> image = imageOf(2, 3, colors);
    EXPECT_EQ(bytesOf(copyOf(*image)), colors);
    // The three rows of 6 bytes in reverse order; the last one begins at byte 12.
    EXPECT_EQ(bytesOf(BaseImage::flippedVertically(image)),
              colors.substr(12) + colors.substr(6, 6) + colors.substr(0, 6));
    EXPECT_EQ(BaseImage::rgbData(image)->text(), colors);
    // With no alpha to remove, the same object comes back instead of a copy.
    EXPECT_EQ(BaseImage::withoutAlpha(image).get(), image.get());

    // The alphas are 0, 1 and 255. Without a background they are just dropped; with white, the
    // pixel of alpha 0 turns white while the one of alpha 1 keeps its colour.
    const NN<BaseImage> transparent = imageOf(3, 1, {1, 2, 3, 0, 4, 5, 6, 1, 7, 8, 9, -1});
    EXPECT_EQ(BaseImage::rgbData(transparent)->text(), ramp(9));
    EXPECT_EQ(bytesOf(BaseImage::withoutAlpha(transparent)), ramp(9));
    EXPECT_EQ(bytesOf(BaseImage::withoutAlpha(transparent, BaseColor::whiteColor())),
              "\xFF\xFF\xFF" + ramp(9).substr(3));

    const NN<BaseImage> gray = imageOf(2, 1, "ab");
    EXPECT_FALSE(BaseImage::rgbData(gray));
    EXPECT_FALSE(BaseImage::withoutAlpha(gray));
    EXPECT_FALSE(BaseImage::rgbData(nullptr));
    EXPECT_FALSE(BaseImage::withoutAlpha(nullptr));
}

TEST_F(BaseImageTest, fillsRGBAImages) {
    const NN<BaseImage> image = BaseImage::createNN(2, 2, 4), gray = BaseImage::createNN(1, 1, 1);
    image->fill(1, 0.2F, 0, 1);
    // 0.2 * 255 = 51, which is 0x33. The length is given because the bytes contain zeros, which
    // would end the string early.
    EXPECT_EQ(bytesOf(image), std::string("\xFF\x33\0\xFF\xFF\x33\0\xFF\xFF\x33\0\xFF\xFF\x33\0\xFF", 16));
    // Filling an image of one byte per pixel leaves it as it was.
    gray->fill(1, 1, 1, 1);
    EXPECT_EQ(bytesOf(gray), std::string(1, 0));
}

TEST_F(BaseImageTest, resizesAlongBothSides) {
    struct Case {
        std::vector<uint8_t> before, after;
    };
    // Halving averages pairs: (100 + 255) / 2 = 177.5 gives 178. From 4 to 10 pixels the ends stay
    // and the steps are 3 / 9 of a pixel. From 10 to 9 they are 9 / 8, so the second value is 80 +
    // 0.125 * 80 = 90.
    for (const Case& c : std::initializer_list<Case>{
             {{0, 10, 20, 40, 60, 80, 100, 255}, {5, 30, 70, 178}},
             {{0, 30, 60, 90}, {0, 10, 20, 30, 40, 50, 60, 70, 80, 90}},
             {{0, 80, 160, 240, 0, 80, 160, 240, 0, 80}, {0, 90, 180, 150, 40, 130, 220, 30, 80}},
             {{0, 30, 60, 90, 120, 150, 180, 210, 240}, {10, 60, 110, 190}}, // left of even spacing
         }) {
        const auto length = static_cast<uint32_t>(c.before.size());
        const auto newLength = static_cast<uint32_t>(c.after.size());
        // The second channel and the second line hold other values, which must not get mixed in.
        const NN<BaseImage> row = BaseImage::createNN(length, 2, 4),
                            column = BaseImage::createNN(2, length, 4);
        for (uint32_t i = 0; i < length; ++i)
            row->row(0)[4 * i] = column->row(i)[0] = c.before[i], row->row(0)[4 * i + 1] = 200;
        const PN<BaseImage> newRow = BaseImage::resizedBilinear(row, newLength, 2);
        const PN<BaseImage> newColumn = BaseImage::resizedBilinear(column, 2, newLength);
        for (uint32_t i = 0; i < newLength; ++i) {
            EXPECT_EQ(newRow->row(0)[4 * i], c.after[i]) << i;
            EXPECT_EQ(newRow->row(0)[4 * i + 1], 200);
            EXPECT_EQ(newRow->row(1)[4 * i], 0);
            EXPECT_EQ(newColumn->row(i)[0], c.after[i]);
        }
    }
    const NN<BaseImage> image = BaseImage::createNN(70000, 2, 4); // too long for 16 bits
    image->fill(0.2F, 0.4F, 0.6F, 1);
    const PN<BaseImage> small = BaseImage::resizedBilinear(image, 3, 5);
    EXPECT_EQ(small->height(), 5U);
    // The last of 3 * 5 = 15 pixels begins at byte 14 * 4 = 56.
    EXPECT_EQ(bytesOf(small).substr(56), "\x33\x66\x99\xFF");
    // An unchanged size returns the image itself.
    EXPECT_EQ(BaseImage::resizedBilinear(image, 70000, 2).get(), image.get());
    // A side of 1 is refused, and so are images without four bytes per pixel.
    EXPECT_FALSE(BaseImage::resizedBilinear(image, 1, 2));
    EXPECT_FALSE(BaseImage::resizedBilinear(BaseImage::createNN(4, 4, 3), 2, 2));
}

TEST_F(BaseImageTest, keepsPixelsInRawFiles) {
    const PN<BaseImage> temporary = BaseImage::create(640, 480, 4, BaseImage::InRawFile);
    temporary->fill(1, 1, 1, 1);
    EXPECT_EQ(temporary->row(479)[4 * 640 - 1], 255);

    // The name carries width, height and bytes per pixel, and 4 * 2 * 4 = 32 is the length of the
    // file.
    write("site_4x2x4-16.raw", ramp(32));
    {
        const BaseAutoreleasePool pool;
        const PN<BaseImage> image = BaseImage::decodeFromFile(path("site_4x2x4-16.raw"));
        EXPECT_EQ(bytesOf(image), ramp(32));
        // Byte 15 of the second row is the last of the 32. The change has to show up in the file,
        // which is read after this scope has ended.
        image->row(1)[15] = 'X';
    }
    EXPECT_EQ(read("site_4x2x4-16.raw"), ramp(31) + 'X');
    write("site_2x2x4-1040.raw", ramp(16)); // a doubled size isn't doubled again
    EXPECT_EQ(bytesOf(BaseImage::reopenRawFile(path("site_2x2x4-1040.raw"))), ramp(16));

    // Each name or size has one flaw. The first file would need 4 * 3 * 4 = 48 bytes but has 32;
    // 65552 would become 16 if cut to the 16 bits of the options. A refused file must keep its
    // bytes.
    for (const char* const name : {
             "short_4x3x4-16.raw",
             "huge_4294967295x4294967295x4-16.raw",
             "channels_4x2x0-16.raw",
             "heap_4x2x4-0.raw",
             "options_4x2x4-65552.raw",
             "signs_4x-2x4-16.raw",
             "name_4x2x4.raw",
             "name_4x2x4-16.raw2",
             "name.raw",
         }) {
        write(name, ramp(32));
        EXPECT_FALSE(BaseImage::reopenRawFile(path(name))) << name;
        EXPECT_EQ(read(name), ramp(32));
    }
    EXPECT_FALSE(BaseImage::reopenRawFile(path("missing_4x2x4-16.raw")));
}

TEST_F(BaseImageTest, drawsRotatedImages) {
    const std::string a = "\x10\x20\x30\xFF", b = "\x40\x50\x60\xFF", none(4, 0);
    const NN<BaseImage> source = imageOf(2, 1, a + b);
    // A quarter turn puts the row on end, between two columns.
    const auto drawn = [&](uint32_t width, uint32_t height, double degrees, uint16_t options = 0) {
        const PN<BaseImage> image = BaseImage::create(width, height, 4, options);
        image->drawRotated(degrees, source);
        return bytesOf(image);
    };
    EXPECT_EQ(drawn(2, 1, 0), a + b);
    EXPECT_EQ(drawn(2, 1, 180), b + a);
    EXPECT_EQ(drawn(1, 2, 90), a + b);
    EXPECT_EQ(drawn(1, 2, -90), b + a);
    // The target is wider than the source, which lands in its middle with a transparent pixel on
    // either side.
    EXPECT_EQ(drawn(4, 1, 0), none + a + b + none);
    EXPECT_EQ(drawn(2, 1, 0, BaseImage::PremultipliedAlpha), a + b);

    // An image without pixels gets a square that fits the source at any angle: the diagonal of 2x1
    // is 2.23, cut to 2, plus 2.
    const auto empty = makeObject<BaseImage>();
    empty->drawRotated(45, source);
    EXPECT_EQ(empty->width(), 4U);
    EXPECT_EQ(empty->height(), 4U);
}
