/*
 * Checks the analysis from the pixels to the corrected bytes, and its way through dictionaries and
 * JSON. Generated pictures are measured and compared with known figures, then corrected in place
 * to see that the figures lead to the right colours. Further tests take odd sizes, clipped images,
 * settings that are infinite or no number, and dictionaries with grids that don't fit. The tables
 * of rows carry the cases, and a trace or message tells which one failed.
 */
#include "PhotoColor/UWAnalysis.h"

#include "Core/Utility/JSONTest.h"
#include "PhotoColor/UWColorCorrector.h"
#include "PhotoColor/UWImageStatistics.h"
#include "PhotoColor/UWPhotoTest.h"

#include <gmock/gmock.h>

namespace {
// Within a ten-thousandth, or a thousandth of the larger values.
template <size_t size>
void expectNear(const std::array<float, size>& values, const std::array<float, size>& expected) {
    // The allowance becomes relative above 0.1: 2.4771 may be off by about 0.0025, but 0.0022 by
    // 0.0001.
    for (size_t i = 0; i < size; ++i)
        EXPECT_NEAR(values[i], expected[i], std::max(1e-4F, 1e-3F * expected[i])) << "value " << i;
}
} // namespace

// The expected values come from a separate program, in doubles and without a table of colours.
TEST(UWAnalysis, tellsTheWaterFromTheColours) {
    BaseAutoreleasePool pool;
    // The figures hang together. In the first row, the depth of 4 m, given as a string, limits red
    // to 1.25 * e^0.48 = 2.0201, which is its gain. The third row's backscatter is the second's
    // with red and blue exchanged, and its compensation moves to blue. There the water's red gain
    // equals the general one, which is below 1 and may not be exceeded.
    const struct {
        const char* settings;
        bool blueFirst; // the same bytes, red taken for blue
        uint32_t width; // at 56 nothing is white
        UWColor cell;   // backscatter of column 3 in row 2
        UWColor meanPerceptual;
        std::array<float, 2> compensations;
        UWColor gains;
        UWColor water; // red gain and chromaticity
        UWColor tones; // exposure, black and gamma
        std::array<std::array<int, 3>, 4> corrected;
    } rows[] = {
        {R"({"strength": 0.9, "haze": 0.8, "local_haze": 0.6, "red": 0.7, "white_balance": 0.8, "max_gain": 5,
             "contrast": 0.3, "saturation": 1.3, "camera_depth": "4"})",
         false,
         64,
         {5.6658e-05F, 0.033173F, 0.065177F},
         {0.19198F, 0.42211F, 0.48067F},
         {0.14498F, 0},
         {2.0201F, 1, 0.80191F},
         {1.6933F, 0.1049F, 0.59906F},
         {1, 0.00055339F, 1.0052F},
         {{{0, 22, 23}, {62, 132, 185}, {255, 250, 228}, {111, 99, 135}}}},
        {"{}",
         false,
         64,
         {4.5904e-05F, 0.032148F, 0.062164F},
         {0.19205F, 0.42375F, 0.48428F},
         {0.23171F, 0},
         {2.4771F, 1, 0.75737F},
         {1.3343F, 0.12947F, 0.58261F},
         {1, 0.002217F, 1.0226F},
         {{{0, 23, 25}, {92, 130, 175}, {255, 249, 220}, {128, 98, 127}}}},
        {"{}",
         true,
         56,
         {0.062164F, 0.032148F, 4.5904e-05F},
         {0.48395F, 0.42214F, 0.19101F},
         {0, 0.23114F},
         {0.75287F, 1, 2.4717F},
         {0.75287F, 0.66925F, 0.033516F},
         {2.2451F, 0.0053039F, 1.4008F},
         {{{20, 19, 0}, {242, 169, 114}, {126, 35, 198}, {152, 246, 142}}}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.settings) + (row.blueFirst ? " blue first" : ""));
        // A new picture for each row, because the correction further down overwrites its pixels.
        const NN<BaseImage> image = pictureForTests(row.width);
        UWImageView view = viewOf(image);
        // The bytes stay as they are; the view merely reads them in the other order.
        view.blueFirst = row.blueFirst;
        const UWAnalysis analysis =
            UWAnalysis::analyseImage(view, UWCorrectionSettings::readHostSettings(parsed(row.settings)));
        EXPECT_EQ(analysis.gridWidth, row.width / 8);
        EXPECT_EQ(analysis.gridHeight, 6);
        expectNear(analysis.backscatter[2][3], row.cell);
        expectNear(analysis.meanPerceptual, row.meanPerceptual);
        expectNear<2>({analysis.redCompensation, analysis.blueCompensation}, row.compensations);
        expectNear(analysis.gains, row.gains);
        expectNear<3>({analysis.waterRedGain, analysis.waterChromaticity[0], analysis.waterChromaticity[1]},
                      row.water);
        expectNear<3>({analysis.exposure, analysis.black, analysis.gamma}, row.tones);

        // Source and destination are the same view, so this also covers the correction in place.
        // The pixels below mean nothing if it fails, hence the assertion.
        ASSERT_TRUE(makeObject<UWColorCorrector>(analysis)->apply(view, view));
        // Two of the places are the first pixel and the last one, where the grid has no neighbour
        // to interpolate with.
        const uint32_t places[][2] = {{0, 0}, {20, 30}, {row.width - 4, 3}, {row.width - 1, 47}};
        for (size_t i = 0; i < std::size(places); ++i) {
            const uint8_t* pixel = view.row(places[i][1]) + 3 * places[i][0];
            // One step of 255 is allowed for, since the corrector interpolates in a table while
            // the expected values were computed directly. The indices follow the view's order, so
            // the expected colours are red, green and blue in either case.
            EXPECT_NEAR(pixel[view.redIndex()], row.corrected[i][0], 1) << "red of pixel " << i;
            EXPECT_NEAR(pixel[1], row.corrected[i][1], 1) << "green of pixel " << i;
            EXPECT_NEAR(pixel[view.blueIndex()], row.corrected[i][2], 1) << "blue of pixel " << i;
        }
    }
}

TEST(UWAnalysis, coversEveryPixelOfAnySize) {
    BaseAutoreleasePool pool;
    // 1030 pixels are 343 cells of 3 and one pixel more, which must not be lost. At 1000 by 750 a
    // cell has 2 by 2 pixels. The last two columns are the coarser grid of the backscatter, with
    // at most 12 cells along a side here.
    const struct {
        uint32_t width, height, cellsAcross, cellsDown, gridWidth, gridHeight;
    } rows[] = {
        {1, 1, 1, 1, 1, 1}, {1030, 2, 343, 1, 12, 1}, {2, 1030, 1, 343, 1, 12}, {1000, 750, 500, 375, 12, 9}};
    for (const auto& row : rows) {
        SCOPED_TRACE(std::to_string(row.width) + " x " + std::to_string(row.height));
        const NN<BaseImage> image = BaseImage::createNN(row.width, row.height, 4);
        // 4 * width - 3 is 4 * (width - 1) + 1, the second byte of the row's last pixel.
        image->row(row.height - 1)[4 * row.width - 3] = 255; // green, in the last pixel
        const UWGridStats stats = UWGridStats::compute(viewOf(image));
        EXPECT_EQ(stats.gridWidth, row.cellsAcross);
        EXPECT_EQ(stats.gridHeight, row.cellsDown);
        // The last cell has to show the bright pixel both in its mean and in its share of clipped
        // samples.
        EXPECT_GT(stats.means.back()[1], 0);
        EXPECT_GT(stats.clipped.back(), 0);
        const UWAnalysis analysis = UWAnalysis::analyseImage(viewOf(image), {});
        EXPECT_EQ(analysis.gridWidth, row.gridWidth);
        EXPECT_EQ(analysis.gridHeight, row.gridHeight);
    }
}

TEST(UWAnalysis, survivesUselessImagesAndSettings) {
    BaseAutoreleasePool pool;
    const NN<BaseImage> image = pictureForTests();
    UWImageView view = viewOf(image);
    UWCorrectionSettings settings;
    settings.contrast = 0.4;

    // Two channels are no image to measure. The contrast of 0.4 differs from the default of 0.15,
    // so it proves that the settings are kept although nothing is analysed.
    UWImageView other = view;
    other.channels = 2;
    EXPECT_EQ(UWAnalysis::analyseImage(other, settings).settings.contrast, 0.4);
    EXPECT_EQ(UWAnalysis::analyseImage({}, settings).exposure, 1);

    // Too bright to tell anything but the backscatter.
    const NN<BaseImage> white = BaseImage::createNN(20, 20, 3);
    // Fills whole rows by their stride, including bytes that may follow the last pixel.
    std::fill_n(white->getPixelBuffer(), white->stride() * 20, 255);
    // With each cell clipped, no mean can be formed and the analysis ends after the backscatter.
    // That is 0.7, the default share to remove, of a white of 1; gains and exposure keep their
    // defaults.
    const UWAnalysis ofWhite = UWAnalysis::analyseImage(viewOf(white), settings);
    EXPECT_NEAR(ofWhite.backscatter[0][0][0], 0.7F, 1e-5F);
    EXPECT_EQ(ofWhite.gains, (UWColor{1, 1, 1}));
    EXPECT_EQ(ofWhite.exposure, 1);

    // A strength of 0, and one that is no number, change nothing.
    for (const double strength : {0.0, double{NAN}}) {
        // NaN has to count as 0. Exposure and gamma are powers with the strength as exponent, so
        // both become exactly 1 and can be compared without an allowance.
        settings.strength = strength;
        const UWAnalysis none = UWAnalysis::analyseImage(view, settings);
        EXPECT_EQ(none.backscatter[2][3], UWColor{});
        EXPECT_EQ(none.gains, (UWColor{1, 1, 1}));
        EXPECT_EQ(none.exposure * none.gamma, 1);
    }

    // JSON can say infinity; whatever follows from it has to end as bytes.
    for (const char* key : {"strength", "haze", "local_haze", "red", "white_balance", "max_gain", "exposure",
                            "contrast", "saturation", "camera_depth"}) {
        SCOPED_TRACE(key);
        // The number is too large for a double and is read as infinity. The view is corrected in
        // place each time, so later keys work on an already changed picture; the test asks for
        // finite figures and success, not for certain colours.
        const UWAnalysis analysis = UWAnalysis::analyseImage(
            view, UWCorrectionSettings::readHostSettings(parsed("{\"" + std::string(key) + "\": 9e9999}")));
        EXPECT_TRUE(std::isfinite(analysis.exposure) && std::isfinite(analysis.gamma));
        EXPECT_TRUE(makeObject<UWColorCorrector>(analysis)->apply(view, view));
    }
    // NaN is left out before the median is taken, here that of 1, 2 and 3. When nothing remains
    // the result is 0.
    EXPECT_EQ(quantileOf({NAN, 3, 1, NAN, 2}, 0.5), 2);
    EXPECT_EQ(quantileOf({NAN}, 0.5), 0);
}

TEST(UWAnalysis, limitsRedByTheDepth) {
    const auto limit = [](double depth, double maxGain) {
        UWCorrectionSettings settings;
        settings.cameraDepth = depth;
        settings.maxChannelGain = maxGain;
        return UWAnalysis::redGainLimit(settings);
    };
    // In turn: 1.25 * e^0.6 at 5 m; a place above the surface, which counts as 0 m; about 152 at
    // 40 m, cut to the maximum; an unknown depth, where the maximum alone holds; and a maximum
    // below 1, which counts as 1.
    EXPECT_NEAR(limit(5, 6), 2.2776, 1e-4);
    EXPECT_EQ(limit(-3, 6), 1.25);
    EXPECT_EQ(limit(40, 6), 6);
    EXPECT_EQ(limit(NAN, 6), 6);
    EXPECT_EQ(limit(NAN, 0.5), 1);
}

TEST(UWAnalysis, isReadAsItWasWritten) {
    BaseAutoreleasePool pool;
    const NN<BaseImage> image = pictureForTests();
    UWCorrectionSettings settings;
    // A depth that is known gets written too, so that the way there and back covers it.
    settings.cameraDepth = 12.5;
    const std::string written = json(UWAnalysis::analyseImage(viewOf(image), settings).toDictionary());
    UWAnalysis read;
    ASSERT_TRUE(UWAnalysis::readFromDictionary(parsed(written), read));
    // Comparing the texts covers each field that is written, without an equality for analyses.
    EXPECT_EQ(json(read.toDictionary()), written);

    const std::string written1 = json(UWAnalysis().toDictionary());
    // The analysis still holds what was read before, the depth included. An empty dictionary has
    // to bring back the defaults rather than leave old values.
    ASSERT_TRUE(UWAnalysis::readFromDictionary(makeObject<BaseDictionary>(), read));
    EXPECT_EQ(json(read.toDictionary()), written1);
    // The backscatter is a flat list of three numbers per cell. The depth is NaN here and doesn't
    // appear among the settings.
    EXPECT_EQ(
        written1,
        R"({"backscatter":[0,0,0],"black":0,"blueCompensation":0,"exposure":1,"gains":[1,1,1],"gamma":1,)"
        R"("gridHeight":1,"gridWidth":1,"meanPerceptual":[0.5,0.5,0.5],"redCompensation":0,"settings":)"
        R"({"autoExposure":0.5,"backscatterRemoval":0.7,"channelCompensation":1,"contrast":0.15,)"
        R"("localBackscatter":0.5,"maxChannelGain":6,"saturation":1.2,"strength":1,"whiteBalance":0.9},)"
        R"("waterChromaticity":[0,0],"waterRedGain":0})");
}

TEST(UWAnalysis, refusesGridsThatAreNone) {
    BaseAutoreleasePool pool;
    // Sizes are cut to whole numbers before they are judged: 16.9 becomes 16 and fits, 0.9 becomes
    // 0 and doesn't. 4294967297 is 2^32 + 1 and would pass as 1 if it were squeezed into 32 bits.
    // A backscatter that is present needs three numbers per cell, so 2 by 1 cells take 6 and not
    // 5.
    const struct {
        const char* dictionary;
        bool isRead;
    } rows[] = {
        {R"({"gridWidth": 16.9, "gridHeight": "2"})", true},
        {R"({"gridWidth": 17})", false},
        {R"({"gridWidth": 0.9})", false},
        {R"({"gridHeight": -1})", false},
        {R"({"gridHeight": 4294967297})", false},
        {R"({"gridWidth": 9e9999})", false},
        {R"({"gridWidth": 2, "backscatter": [1, 2, 3, 4, 5, 6]})", true},
        {R"({"gridWidth": 2, "backscatter": [1, 2, 3, 4, 5]})", false},
        {R"({"backscatter": "none"})", false},
        {R"({"gains": [2, 1], "waterChromaticity": 3})", true}, // the defaults stay
        {R"({"gains": ["nan", 9e9999, null]})", true},
    };
    for (const auto& [dictionary, isRead] : rows) {
        UWAnalysis analysis;
        EXPECT_EQ(UWAnalysis::readFromDictionary(parsed(dictionary), analysis), isRead) << dictionary;
        // Holds for refused dictionaries as well as for gains that are too few or not finite
        // numbers.
        EXPECT_EQ(analysis.gains, (UWColor{1, 1, 1}));
    }
    UWAnalysis analysis;
    EXPECT_FALSE(UWAnalysis::readFromDictionary(nullptr, analysis));
    // Cells follow each other row by row, so 7, null and 9 belong to row 1, column 0. Null counts
    // as 0, and the string as its number.
    ASSERT_TRUE(UWAnalysis::readFromDictionary(
        parsed(R"({"gridWidth": 2, "gridHeight": 2, "backscatter": [1,"2",3, 4,5,6, 7,null,9, 10,11,12]})"),
        analysis));
    EXPECT_EQ(analysis.backscatter[1][0], (UWColor{7, 0, 9}));
    // A cell's centre lies at 0.25 here, and places beyond the outer centres take the nearest
    // one's value. Halfway between the columns, 1 and 4 give 2.5. At the right edge and half the
    // height, 4 and 10 give 7.
    EXPECT_EQ(analysis.sampleBackscatter(0.25F, 0.1F), (UWColor{1, 2, 3}));
    EXPECT_EQ(analysis.sampleBackscatter(0.5F, 0), (UWColor{2.5F, 3.5F, 4.5F}));
    EXPECT_EQ(analysis.sampleBackscatter(1, 0.5F), (UWColor{7, 8, 9}));
}

TEST(UWCorrectionSettings, ofFilmsTakeOnlyNumbers) {
    BaseAutoreleasePool pool;
    // The string counts for a photo but not for a film, which keeps the default of 1. The depth is
    // a proper number and still has to be ignored for a film.
    const char* const text = R"({"red": "1.5", "haze": 0.25, "camera_depth": 9})";
    const UWCorrectionSettings ofPhoto = UWCorrectionSettings::readHostSettings(parsed(text));
    EXPECT_EQ(ofPhoto.channelCompensation, 1.5);
    EXPECT_EQ(ofPhoto.cameraDepth, 9);
    const UWCorrectionSettings ofFilm =
        UWCorrectionSettings::readCorrectionParameters(BaseString::stringWithBytes(text));
    EXPECT_EQ(ofFilm.channelCompensation, 1);
    EXPECT_EQ(ofFilm.backscatterRemoval, 0.25);
    EXPECT_TRUE(std::isnan(ofFilm.cameraDepth));
    for (const char* useless : {"", "[1]", "{\"haze\":"})
        EXPECT_EQ(UWCorrectionSettings::readCorrectionParameters(BaseString::stringWithBytes(useless))
                      .backscatterRemoval,
                  0.7);
    EXPECT_EQ(UWCorrectionSettings::readCorrectionParameters(nullptr).strength, 1);
}
