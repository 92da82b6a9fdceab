/*
 * Sends small computed pictures through files and back: they are encoded, written, read as a
 * UWPhoto, saved again and compared, mostly byte by byte. The tests of the overlay work in memory
 * instead and look at the pixels it changed. Expected results come from a second path to the same
 * picture, such as correcting before saving, or from numbers worked out by hand.
 */
#include "PhotoColor/UWPhoto.h"

#include "Core/IO/FileTest.h"
#include "Core/Utility/TestSupport.h"
#include "Graphics/ImageOrientation.h"
#include "PhotoColor/UWPhotoTest.h"
#include "Platform/FailingFiles.h"

using namespace std::string_literals;
using UWPhotoTest = FileTest;

namespace {
// A JPEG segment: 0xFF, the marker, then the length with its high byte first. The length counts
// its own two bytes but not the marker, so "hello" gets 5 + 2 = 7.
std::string segment(char marker, const std::string& contents) {
    const size_t length = contents.size() + 2;
    return "\xFF"s + marker + static_cast<char>(length >> 8) + static_cast<char>(length) + contents;
}

std::string jpegOf(const NN<BaseImage>& image) {
    return std::string(BaseImage::encodeJPEG(image, 95)->text());
}
} // namespace

TEST_F(UWPhotoTest, keepsWhatTheCameraWrote) {
    // A big-endian TIFF header with a single entry, the orientation 6. The suffix s keeps the zero
    // bytes; a plain literal would end at the first one.
    const std::string turned = "MM\0*\0\0\0\x08\0\1\x01\x12\0\3\0\0\0\1\0\6\0\0"s;
    // The profile and the index share the marker 0xE2, so what is kept can't be decided by the
    // marker alone.
    const std::string exif = segment('\xE1', "Exif\0\0"s + turned),
                      profile = segment('\xE2', "ICC_PROFILE\0"s),
                      captions = segment('\xED', "Photoshop 3.0"), index = segment('\xE2', "MPF\0II"s),
                      comment = segment('\xFE', "hello");
    const std::string encoded = jpegOf(pictureForTests());
    // Segments have to follow the two bytes that start a JPEG. Those to be dropped stand between
    // those to be kept, so copying one continuous block would fail the test.
    write("photo.jpg",
          encoded.substr(0, 2) + exif + index + comment + profile + captions + encoded.substr(2));

    const PN<UWPhoto> photo = UWPhoto::photoWithContentsOfFile(path("photo.jpg"), 0);
    ASSERT_TRUE(photo);
    EXPECT_EQ(photo->orientation(), 6);
    EXPECT_EQ(photo->imageView().width, 64); // as stored
    ASSERT_TRUE(photo->save(path("saved"), 95));
    const std::string saved = read("saved"), kept = exif + profile + captions;
    EXPECT_EQ(saved.substr(2, kept.size()), kept);
    // After the two starting bytes and the kept segments comes 0xFF at kept.size() + 2, then the
    // marker of the next segment.
    EXPECT_EQ(saved[kept.size() + 3],
              '\xDB'); // the picture's own tables follow, without the encoder's header
    const PN<UWPhoto> again = UWPhoto::photoWithContentsOfFile(path("saved"), 0);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->orientation(), 6);

    // The ending counts in capitals, too, and a PNG has no use for the quality, so 0 does no harm.
    // Its signature has the letters PNG from the second byte on.
    ASSERT_TRUE(photo->save(path("saved.PNG"), 0));
    EXPECT_EQ(read("saved.PNG").substr(1, 3), "PNG");
    EXPECT_FALSE(photo->save(path("no/such/folder.jpg"), 90));
}

TEST_F(UWPhotoTest, aFullDiskLeavesTheFormerPhoto) {
    write("source.jpg", jpegOf(pictureForTests()));
    const PN<UWPhoto> photo = UWPhoto::photoWithContentsOfFile(path("source.jpg"), 0);
    for (const std::string name : {"photo.jpg", "photo.png"}) {
        // Saved without any failure, as the reference for the complete file.
        ASSERT_TRUE(photo->save(path("whole-" + name), 90));
        // Moves the failure one step further each time and ends with the first save that meets
        // none, so the number of file operations needn't be known here.
        for (int step = 0, hasFailed = true; hasFailed; ++step) {
            const LogCapture log;
            // Written again for each step, since the save before may have replaced it.
            write(name, "former");
            bool isSaved = false;
            {
                // Lives only during the save, so that the failure can't hit the reading below. The
                // result has to be fetched before the block ends.
                const FailingFiles files(step);
                isSaved = photo->save(path(name), 90);
                hasFailed = files.hasFailed();
            }
            const std::string found = read(name);
            // There may be the whole new file or the untouched old one, but never a part. The old
            // one is right only if the save reported its failure.
            EXPECT_TRUE(found == read("whole-" + name) || (!isSaved && found == "former")) << name << step;
        }
    }
}

TEST_F(UWPhotoTest, isCorrectedWhileItIsSaved) {
    const auto corrector = makeObject<UWColorCorrector>(UWAnalysis());
    for (const char* name : {"photo.jpg", "photo.png"}) {
        // Both pictures are computed alike and start with equal bytes. One is corrected before it
        // is saved and the other during it, and the files must not differ.
        const NN<BaseImage> before = pictureForTests(100, 100), meanwhile = pictureForTests(100, 100);
        ASSERT_TRUE(corrector->apply(viewOf(before), viewOf(before)));
        ASSERT_TRUE(makeObject<UWPhoto>(before, 1, nullptr)->save(path(name), 95));
        const std::string expected = read(name);
        ASSERT_TRUE(makeObject<UWPhoto>(meanwhile, 1, nullptr)->save(path(name), 95, corrector));
        EXPECT_EQ(read(name), expected) << name;
    }
}

TEST_F(UWPhotoTest, isReadInTheSizeThatIsAskedFor) {
    const NN<BaseImage> image = BaseImage::createNN(600, 400, 3);
    write("photo.jpg", jpegOf(image));
    const auto sizeFor = [&](uint32_t maxSize) {
        const PN<UWPhoto> photo = UWPhoto::photoWithContentsOfFile(path("photo.jpg"), maxSize);
        // A photo that can't be read gives an empty size, which fails the comparison instead of
        // crashing the test.
        return photo ? BaseImage::Size{photo->imageView().width, photo->imageView().height}
                     : BaseImage::Size{};
    };
    EXPECT_EQ(sizeFor(0), (BaseImage::Size{600, 400}));
    EXPECT_EQ(sizeFor(600), (BaseImage::Size{600, 400}));
    // The longer side shrinks from 600 to 100, the other from 400 to 66.7, which is rounded to 67.
    EXPECT_EQ(sizeFor(100), (BaseImage::Size{100, 67}));
}

TEST_F(UWPhotoTest, survivesDamagedFiles) {
    const std::string file = jpegOf(pictureForTests());
    // A segment that claims more than there is ends the search, not the photo.
    write("segment.jpg", file.substr(0, 2) + segment('\xE1', "Exif\0\0"s) + file.substr(2));
    EXPECT_TRUE(UWPhoto::photoWithContentsOfFile(path("segment.jpg"), 0));
    write("text.jpg", "a list of photos");
    // Begins like a JPEG but ends right after the marker of a segment, before its length.
    write("start.jpg", "\xFF\xD8\xFF\xE1");
    for (const char* name : {"text.jpg", "start.jpg", "missing.jpg"})
        EXPECT_FALSE(UWPhoto::photoWithContentsOfFile(path(name), 0)) << name;
    EXPECT_FALSE(UWPhoto::photoWithBuffer(nullptr, 0));
}

// The pixels that an opaque overlay covers, as [left, top, right, bottom) of the upright picture.
TEST_F(UWPhotoTest, placesItsOverlay) {
    // In the first row the overlay keeps its shape of 4 to 1: it covers 144 by 36 pixels, 15 away
    // from the left and the lower edge. In the third, a height of 16 would need a width of 640, so
    // it shrinks to 94 by 2, which leaves 3 pixels free on either side.
    const struct {
        uint32_t width, height, overlayWidth, overlayHeight;
        uint32_t left, top, right, bottom;
    } rows[] = {
        {800, 600, 40, 10, 15, 549, 159, 585},
        {100, 100, 40, 10, 3, 81, 67, 97},  // no less than 16 pixels high
        {100, 100, 400, 10, 3, 95, 97, 97}, // no wider than the picture
        {8, 8, 10, 10, 0, 0, 8, 8},
        {1, 1, 1, 1, 0, 0, 1, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::to_string(row.width) + " with " + std::to_string(row.overlayWidth));
        const NN<BaseImage> picture = BaseImage::createNN(row.width, row.height, 4);
        const NN<BaseImage> overlay = BaseImage::createNN(row.overlayWidth, row.overlayHeight, 3);
        // The 9 marks covered pixels. With three channels the overlay has no alpha, so it arrives
        // unmixed.
        std::fill_n(overlay->getPixelBuffer(), overlay->stride() * row.overlayHeight, 9);
        ASSERT_TRUE(drawOverlay(viewOf(picture), 1, viewOf(overlay)));
        // The bounds start inside out, so the first covered pixel sets them all; if none is found,
        // they match no row.
        uint32_t left = row.width, top = row.height, right = 0, bottom = 0, count = 0;
        for (uint32_t y = 0; y < row.height; ++y)
            for (uint32_t x = 0; x < row.width; ++x)
                if (picture->row(y)[4 * x] == 9) {
                    left = std::min(left, x);
                    top = std::min(top, y);
                    right = std::max(right, x + 1);
                    bottom = std::max(bottom, y + 1);
                    ++count;
                }
        EXPECT_EQ(left, row.left);
        EXPECT_EQ(top, row.top);
        EXPECT_EQ(right, row.right);
        EXPECT_EQ(bottom, row.bottom);
        // The covered pixels fill their bounding box without a gap.
        EXPECT_EQ(count, (right - left) * (bottom - top));
    }
}

// Drawn into the stored picture and turned upright, it is the same as drawn into the upright one.
TEST_F(UWPhotoTest, drawsItsOverlayUprightInAnyOrientation) {
    // The fourth channel is 200 throughout, so the overlay is mixed with the picture and not just
    // copied.
    const NN<BaseImage> overlay = pictureForTests(20, 10, 4);
    for (int orientation = 1; orientation <= 8; ++orientation) {
        const NN<BaseImage> stored = pictureForTests(200, 120);
        // A copy, so that drawing into it leaves the stored picture as it is for the second
        // drawing.
        const NN<BaseImage> upright = copyOf(*uprightImage(stored, orientation));
        ASSERT_TRUE(drawOverlay(viewOf(upright), 1, viewOf(overlay)));
        // Makes sure that something was drawn, or the comparison below would also hold for two
        // untouched pictures. It must come before the stored picture is drawn into.
        EXPECT_NE(bytesOf(upright), bytesOf(uprightImage(stored, orientation)));
        ASSERT_TRUE(drawOverlay(viewOf(stored), orientation, viewOf(overlay)));
        EXPECT_EQ(bytesOf(uprightImage(stored, orientation)), bytesOf(upright)) << orientation;
    }
}

TEST_F(UWPhotoTest, mixesItsOverlayByAlpha) {
    const NN<BaseImage> picture = imageOf(1, 1, "\x64\x64\x64\x11");
    // Each case draws into a fresh copy, so that the cases don't add up.
    const auto drawn = [&](const std::string& overlay) {
        const NN<BaseImage> copy = copyOf(*picture);
        EXPECT_TRUE(drawOverlay(viewOf(copy), 1, viewOf(imageOf(1, 1, overlay))));
        return bytesOf(copy);
    };
    EXPECT_EQ(drawn("\xC8\xC8\xC8\x00"s), "\x64\x64\x64\x11");
    // Alpha 0x33 is 51 of 255. Red goes from 100 to 100 + 100 / 5 = 120, green stays 100, blue
    // falls to 100 - 100 / 5 = 80, and the picture keeps its own alpha of 0x11.
    EXPECT_EQ(drawn("\xC8\x64\x00\x33"s), "\x78\x64\x50\x11"); // a fifth
    EXPECT_EQ(drawn("\xC8\x01\x02\xFF"s), "\xC8\x01\x02\x11");
    // An empty view has no pixels to read or to draw into, so it is refused on either side.
    EXPECT_FALSE(drawOverlay(viewOf(picture), 1, {}));
    EXPECT_FALSE(drawOverlay({}, 1, viewOf(picture)));
}
