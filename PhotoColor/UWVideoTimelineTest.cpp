/*
 * Feeds made-up histograms and colour levels to a timeline as samples, smooths it once, and
 * compares its samples, scenes, analyses and fits with known results. An analysis here mostly
 * differs from others only in its exposure, which is the number of its sample, so that a result
 * shows which samples it came from. A few tests stand apart from the timeline: they check the
 * blending of two analyses and the conversion of frames to NV12.
 */
#include "PhotoColor/UWVideoTimeline.h"
#include "PhotoColor/RGB32ToNV12.h"

#include <gtest/gtest.h>

namespace {

// A frame of which a share has one colour, and the rest another.
UWHistogram histogramWithShare(float share) {
    // The two shares add up to 1 in each channel, as fractions of the pixels must. The larger the
    // difference of two shares, the more pixels have changed their colour.
    UWHistogram histogram{};
    for (auto& channel : histogram) {
        channel[0] = 1 - share;
        channel[8] = share;
    }
    return histogram;
}

// A frame of many tones, or a green one of another scene.
UWLevels levelsInLight(double light, bool isGreen = false) {
    // In light 1 the levels run from 100 to 220 in steps of 8, and in light 0.5 from 50 to 110. A
    // green frame has 20 throughout its red and blue, so that no factor of light turns one kind of
    // frame into the other.
    UWLevels levels{};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 16; ++i)
            levels[channel][i] =
                static_cast<float>(light * (isGreen && channel != 1 ? 20 : 100 + 8 * static_cast<double>(i)));
    return levels;
}

UWLevels amidCrossFade(const UWLevels& a, const UWLevels& b) {
    // This is the middle of a cross-fade: a red of 100 in one scene and of 20 in the other gives
    // 60.
    UWLevels levels{};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 16; ++i)
            levels[channel][i] = (a[channel][i] + b[channel][i]) / 2;
    return levels;
}

// To black or white.
UWLevels amidFade(const UWLevels& full, double light, double ground) {
    // With light 1 the levels stay, with light 0 all equal the ground. A level of 100 in light 0.5
    // becomes 50 on the way to black and 177.5 on the way to white.
    UWLevels levels = full;
    for (auto& channel : levels)
        for (float& level : channel)
            level = static_cast<float>(std::lerp(ground, double{level}, light));
    return levels;
}

UWAnalysis analysisWithExposure(float exposure) {
    UWAnalysis analysis;
    analysis.exposure = exposure;
    return analysis;
}

// Samples every half second. Each one's exposure is its number.
UWVideoTimeline timelineOf(const std::vector<float>& shares, double tau = 0) {
    UWVideoTimeline timeline;
    // The levels are the same for all samples, so no fade is found and only the histograms decide
    // on scenes.
    for (size_t i = 0; i < shares.size(); ++i)
        timeline.addSample(0.5 * static_cast<double>(i), analysisWithExposure(static_cast<float>(i)),
                           histogramWithShare(shares[i]), levelsInLight(1));
    timeline.smoothTimeline(tau, 0.3);
    return timeline;
}

TEST(UWVideoTimeline, countsTheLevelsOfEveryFourthPixel) {
    // In 6 * 5 pixels, only columns 0 and 4 of rows 0 and 4 are looked at. Each of these four
    // pixels therefore counts 0.25.
    std::vector<uint8_t> pixels(6 * 5 * 4);
    const UWImageView view{
        .pixels = pixels.data(), .width = 6, .height = 5, .stride = 24, .channels = 4, .blueFirst = true};
    pixels[4 * 4 + 2] = 255;      // red of (4, 0)
    pixels[4 * 24 + 4 * 4] = 100; // blue of (4, 4)
    pixels[4] = 255;              // (1, 0) doesn't count
    const UWHistogram histogram = frameHistogram(view);
    EXPECT_EQ(histogram[0][15], 0.25F);
    // A byte of 100 belongs to level 100 / 16 = 6; the other three pixels have no blue and stay in
    // level 0. Had (1, 0) counted, its blue of 255 would have changed these shares.
    EXPECT_EQ(histogram[2][6], 0.25F);
    EXPECT_EQ(histogram[2][0], 0.75F);
    EXPECT_EQ(histogram[1][0], 1);
    EXPECT_EQ(frameHistogram({}), UWHistogram{});
    EXPECT_FLOAT_EQ(histogramDistance(histogramWithShare(0), histogramWithShare(1)), 1);
}

TEST(UWVideoTimeline, findsCuts) {
    // The first case jumps by 0.31, just above the threshold of 0.3 that timelineOf passes. The
    // third and the fourth both contain a step of 0.2: between still samples it is a cut, but next
    // to steps of 0.1 it isn't.
    const struct {
        std::vector<float> shares;
        std::vector<uint32_t> scenes;
    } cases[] = {
        {{0, 0, 0.31F, 0.31F}, {0, 0, 1, 1}},
        {{0, 0.25F}, {0, 0}},                                    // nothing to compare with
        {{0, 0, 0, 0.2F, 0.2F, 0.2F}, {0, 0, 0, 1, 1, 1}},       // sudden in a calm film
        {{0, 0.1F, 0.2F, 0.4F, 0.5F, 0.6F}, {0, 0, 0, 0, 0, 0}}, // not in a lively one
        {{0, 0.09F, 0.09F, 0.09F}, {0, 0, 0, 0}},                // too little
    };
    for (const auto& [shares, scenes] : cases) {
        const UWVideoTimeline timeline = timelineOf(shares);
        std::vector<uint32_t> found;
        for (const UWVideoSample& sample : timeline.samples()) {
            found.push_back(sample.scene);
            // With a tau of 0 no neighbour may count, so the values have to be exactly equal.
            EXPECT_EQ(sample.smoothed.exposure, sample.raw.exposure);
        }
        EXPECT_EQ(found, scenes);
        // Scenes count from 0 without gaps, so the last sample's scene tells how many there are.
        EXPECT_EQ(timeline.sceneCount(), scenes.back() + 1);
    }
}

TEST(UWVideoTimeline, blendsWithinAScene) {
    const UWVideoTimeline timeline = timelineOf({0, 0, 0.5F, 0.5F});
    // The cut lies between the samples at 0.5 s and 1 s, and the scene changes halfway, at 0.75 s.
    // Before that, exposure 1 holds without any blending towards 2. Within a scene it blends:
    // 0.125 s is a quarter of the way from sample 0 to sample 1, hence 0.25. Times outside the
    // film get the first or the last sample.
    const struct {
        double time;
        float exposure;
        uint32_t scene;
    } cases[] = {
        {-1, 0, 0},   {0, 0, 0},   {0.125, 0.25F, 0}, {0.5, 1, 0}, {0.74, 1, 0},
        {0.75, 2, 1}, {0.9, 2, 1}, {1.25, 2.5F, 1},   {9, 3, 1},
    };
    for (const auto& [time, exposure, scene] : cases) {
        EXPECT_FLOAT_EQ(timeline.analysisAtTime(time).exposure, exposure) << time;
        EXPECT_EQ(timeline.sceneAtTime(time), scene) << time;
    }
    // Without samples there is nothing to blend, and the answers are an analysis with exposure 1
    // and scene 0.
    EXPECT_EQ(UWVideoTimeline().analysisAtTime(1).exposure, 1);
    EXPECT_EQ(UWVideoTimeline().sceneAtTime(1), 0u);
}

TEST(UWVideoTimeline, smoothsOverThreeTimesTauAndNotAcrossCuts) {
    // Thirty samples of one scene are followed by thirty of another, so the cut is just before
    // sample 30.
    std::vector<float> shares(30);
    shares.insert(shares.end(), 30, 1);
    const UWVideoTimeline timeline = timelineOf(shares, 1.5);
    // Sample 15 has all its neighbours within its scene. Sample 25 loses those from 30 on, and
    // sample 30 those before it.
    for (const size_t i : {size_t{15}, size_t{25}, size_t{30}}) {
        double sum = 0, weights = 0;
        // Three times a tau of 1.5 s is 4.5 s, or nine samples on either side.
        for (size_t j = i - 9; j <= i + 9; ++j) {
            if ((i < 30) != (j < 30))
                continue;
            // The distance is in units of tau, which is three samples. The numbers become doubles
            // before the subtraction, because unsigned ones would wrap around where j is less than
            // i.
            const double distance = (static_cast<double>(j) - static_cast<double>(i)) / 3;
            const double weight = std::exp(-0.5 * distance * distance);
            sum += weight * static_cast<double>(j);
            weights += weight;
        }
        EXPECT_NEAR(timeline.samples()[i].smoothed.exposure, sum / weights, 1e-5) << i;
    }
}

TEST(UWVideoTimeline, sortsLevels) {
    std::vector<uint8_t> pixels(512 * 256 * 3);
    // The index counts bytes: i / 3 is the pixel and its remainder by 512 the column. Red thus
    // takes each value from 255 down to 0 in two neighbouring columns.
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = i % 3 == 0 ? static_cast<uint8_t>(255 - i / 3 % 512 / 2) : 7; // red falls to the right
    const UWLevels levels =
        frameLevels({.pixels = pixels.data(), .width = 512, .height = 256, .stride = 512 * 3, .channels = 3});
    for (size_t i = 0; i < 16; ++i) {
        // Each sixteenth of the pixels holds 16 successive values. The darkest are 0 to 15 with a
        // mean of 7.5, the next 16 to 31 with 23.5. The tolerance allows for pixels that are left
        // out.
        EXPECT_NEAR(levels[0][i], 16 * static_cast<double>(i) + 7.5, 1);
        EXPECT_EQ(levels[1][i], 7);
    }
    EXPECT_EQ(frameLevels({}), UWLevels{});
}

// Samples amid a fade get the exposure of the nearest one in full light.
TEST(UWVideoTimeline, completesFades) {
    // In the third case the light goes out and returns with a new shot at sample 4: samples 2 and
    // 3 take the exposure of 1, while 4 to 6 take that of 7. Where shots are short and dark, only
    // the black sample 3 borrows one, from 4 in its own shot. Two black samples with nothing in
    // full light near them keep their own.
    const struct {
        std::vector<double> lights;     // of samples every half second
        std::vector<float> exposures;   // each one's own is its number
        std::vector<size_t> shots = {}; // that are known to begin
    } cases[] = {
        {{0, 0.4, 0.8, 1, 1}, {3, 3, 3, 3, 4}},
        {{1, 0.95, 0.9}, {0, 1, 2}}, // no fade
        {{1, 1, 0.6, 0.2, 0, 0, 0.5, 1}, {0, 1, 1, 1, 7, 7, 7, 7}, {4}},
        {{1, 1, 0.5}, {0, 1, 1}},
        {{0.5, 1, 1}, {1, 1, 2}},
        {{1, 0.6, 0}, {0, 0, 0}},
        {{1, 0.6, 0.2, 0.2, 0.6, 1}, {0, 1, 2, 3, 4, 5}},                                 // a shadow
        {{1, 0.8, 0.6, 0.4, 0.4, 0.4}, {0, 1, 2, 3, 4, 5}},                               // a cave
        {{1, 0.88, 0.77, 0.68, 0.6, 0.53, 0.46, 0.4, 0.36}, {0, 1, 2, 3, 4, 5, 6, 7, 8}}, // its night is near
        {{0.4, 1, 0.4, 0, 0.4, 1, 0.4}, {0, 1, 2, 4, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},       // short dark shots
        {{0, 0}, {0, 1}},
    };
    for (const auto& [lights, exposures, shots] : cases) {
        UWVideoTimeline timeline;
        // All histograms are equal, so scenes can only come from the shots that are known to
        // begin, and fades only from the levels.
        for (size_t i = 0; i < lights.size(); ++i)
            timeline.addSample(0.5 * static_cast<double>(i), analysisWithExposure(static_cast<float>(i)), {},
                               levelsInLight(lights[i]), std::ranges::find(shots, i) != shots.end());
        // Without smoothing, the exposures in the result are just those that the completion of
        // fades has left.
        timeline.smoothTimeline(0, 0.3);
        std::vector<float> found;
        for (const UWVideoSample& sample : timeline.samples())
            found.push_back(sample.smoothed.exposure);
        EXPECT_EQ(found, exposures);
    }
}

TEST(UWVideoTimeline, completesAFadeThatEndsJustBeforeWhite) {
    const UWLevels reef = levelsInLight(1);
    UWVideoTimeline timeline;
    // The last sample isn't quite white: a level of 100 is at 239.5 and one of 220 at 251.5. It
    // still has to get the exposure of sample 1, the nearest in full light.
    for (const UWLevels& levels : {reef, reef, amidFade(reef, 0.1, 255)}) {
        // The number of samples so far is the number of the new one, and serves as its exposure
        // and, halved, as its time.
        const auto number = static_cast<float>(timeline.samples().size());
        timeline.addSample(0.5 * double{number}, analysisWithExposure(number), {}, levels);
    }
    timeline.smoothTimeline(0, 0.3);
    EXPECT_EQ(timeline.samples().back().smoothed.exposure, 1);
}

TEST(UWVideoTimeline, knowsHowFarAFrameHasFaded) {
    const UWLevels reef = levelsInLight(1), lake = levelsInLight(0.7, true);
    for (const double ground : {0.0, 255.0}) {
        UWVideoTimeline timeline;
        // Samples 0 and 1 show the reef in full light, 2 is half faded, 3 is plain ground and
        // begins the shot of the lake, 4 is coming up, and 5 and 6 are in full light again. So 1
        // stands for the reef's fade and 5 for the lake's.
        for (const UWLevels& levels : {reef, reef, amidFade(reef, 0.5, ground), amidFade(reef, 0, ground),
                                       amidFade(lake, 0.3, ground), lake, lake}) {
            const auto number = static_cast<float>(timeline.samples().size());
            timeline.addSample(0.5 * double{number}, analysisWithExposure(number),
                               histogramWithShare(number < 4 ? 0 : 1), levels, number == 3);
        }
        timeline.smoothTimeline(0, 0.3);
        // The light of the frame is chosen independently of its time, so it must be found from the
        // levels and not from the position between two samples.
        for (const double light : {0.9, 0.5, 0.1})
            for (const double time : {0.8, 1.4, 1.6, 2.3}) {
                SCOPED_TRACE(testing::Message() << ground << ' ' << light << ' ' << time);
                // The new shot begins with sample 3, at 1.5 s.
                const bool isLake = time > 1.5;
                const UWVideoTimeline::Fit fit =
                    timeline.fitAtTime(time, amidFade(isLake ? lake : reef, light, ground));
                EXPECT_EQ(fit.analysis.exposure, isLake ? 5 : 1);
                EXPECT_NEAR(fit.light, light, 0.001);
                // A fade to white at light 0.9 adds 255 * 0.1 = 25.5 to the bytes, one to black
                // nothing.
                EXPECT_NEAR(fit.white, ground * (1 - light), 0.1);
                EXPECT_TRUE(fit.isSteady);
            }
        // At 0.4 s both neighbours are in full light, so a frame with half the light isn't taken
        // for a faded one.
        EXPECT_EQ(timeline.fitAtTime(0.4, amidFade(reef, 0.5, ground)).light, 1); // a shadow
    }
}

// At a known cut the time tells the scene, else the frame does.
TEST(UWVideoTimeline, goesFromSceneToScene) {
    const UWLevels reef = levelsInLight(1), lake = levelsInLight(1, true), mix = amidCrossFade(reef, lake);
    // The histograms change at sample 2 in both rounds; they differ only in whether a shot is
    // known to begin there.
    for (const bool isCut : {true, false}) {
        UWVideoTimeline timeline;
        for (const int i : {0, 1, 2, 3})
            timeline.addSample(i, analysisWithExposure(static_cast<float>(i)),
                               histogramWithShare(i < 2 ? 0 : 1), i < 2 ? reef : lake, isCut && i == 2);
        timeline.smoothTimeline(0, 0.3);
        // At 1.1 s a frame that looks like the lake still gets exposure 1 if the cut is known to
        // be at 2 s; otherwise it gets 2. An even mix of both gets 1.5. Within a scene the levels
        // don't matter, as the first and the last case show.
        const struct {
            double time;
            const UWLevels& levels;
            float exposure;
        } cases[] = {{0.5, lake, 0.5F}, {1.1, lake, isCut ? 1 : 2.0F},
                     {1.9, reef, 1},    {1.9, mix, isCut ? 1 : 1.5F},
                     {2, lake, 2},      {9, reef, 3}};
        for (const auto& [time, levels, exposure] : cases) {
            SCOPED_TRACE(testing::Message() << isCut << ' ' << time);
            const UWVideoTimeline::Fit fit = timeline.fitAtTime(time, levels);
            EXPECT_FLOAT_EQ(fit.analysis.exposure, exposure);
            EXPECT_EQ(fit.light, 1);
            // Without a known cut, frames from 1 s up to and including 2 s may be amid a
            // cross-fade, so their analysis must not be kept for the next ones.
            EXPECT_EQ(fit.isSteady, isCut || time < 1 || time > 2);
        }
        // A known cut takes effect at its sample's time, 2 s; otherwise the scene changes halfway,
        // at 1.5 s.
        EXPECT_EQ(timeline.sceneAtTime(1.9), isCut ? 0u : 1u);
    }
}

TEST(UWVideoTimeline, averagesTheRedOfTheWater) {
    // A waterRedGain of 0 means that there is none. If only one analysis has it, the red gain of
    // the other stands in: (3 + 1.5) / 2 = 2.25, in either order. If both lack it, the blend does
    // too.
    UWAnalysis plain, water;
    plain.gains[0] = water.gains[0] = 3;
    water.waterRedGain = 1.5F;
    EXPECT_EQ(UWAnalysis::blend(plain, plain, 0.5).waterRedGain, 0);
    EXPECT_FLOAT_EQ(UWAnalysis::blend(plain, water, 0.5).waterRedGain, 2.25F);
    EXPECT_FLOAT_EQ(UWAnalysis::blend(water, plain, 0.5).waterRedGain, 2.25F);
}

TEST(UWVideoTimeline, averagesOnTheGridOfTheHeaviest) {
    UWAnalysis one, two;
    one.backscatter[0][0] = {0.4F, 0.4F, 0.4F};
    two.gridWidth = 2;
    two.backscatter[0][0] = {0.1F, 0, 0};
    two.backscatter[0][1] = {0.3F, 0, 0};
    // With a weight of 0.75 the wider grid wins, and the single cell of the other counts for both
    // columns: 0.25 * 0.4 + 0.75 * 0.1 = 0.175 and 0.25 * 0.4 + 0.75 * 0.3 = 0.325.
    const UWAnalysis wide = UWAnalysis::blend(one, two, 0.75);
    EXPECT_EQ(wide.gridWidth, 2u);
    EXPECT_FLOAT_EQ(wide.backscatter[0][0][0], 0.175F);
    EXPECT_FLOAT_EQ(wide.backscatter[0][1][0], 0.325F);
    // On the single cell the two columns count with their mean of 0.2: 0.75 * 0.4 + 0.25 * 0.2 =
    // 0.35.
    const UWAnalysis narrow = UWAnalysis::blend(one, two, 0.25);
    EXPECT_EQ(narrow.gridWidth, 1u);
    EXPECT_FLOAT_EQ(narrow.backscatter[0][0][0], 0.35F);
}

TEST(RGB32ToNV12, convertsEveryRow) {
    // The fourth byte of a pixel must have no effect, which is why black has a 9 there. White and
    // black become 235 and 16, the ends of the range that video uses for brightness.
    const struct {
        std::array<uint8_t, 4> pixel; // blue, green, red
        uint8_t brightness, u, v;
    } cases[] = {
        {{255, 255, 255, 0}, 235, 128, 128}, {{0, 0, 0, 9}, 16, 128, 128}, {{0, 0, 255, 0}, 63, 102, 240}};
    for (const uint32_t height : {2U, 34U, 250U}) // for one thread and for several
        for (const auto& [pixel, brightness, u, v] : cases) {
            // NV12 holds a byte of brightness for each pixel, and then a pair of colour bytes for
            // each square of 2 * 2 pixels, half as many bytes again.
            std::vector<uint8_t> frame, encoded(4 * height * 3 / 2);
            for (uint32_t i = 0; i < 4 * height; ++i)
                frame.insert(frame.end(), pixel.begin(), pixel.end());
            const UWImageView view{.pixels = frame.data(),
                                   .width = 4,
                                   .height = height,
                                   .stride = 16,
                                   .channels = 4,
                                   .blueFirst = true};
            ASSERT_TRUE(runRowsInParallel(
                {.frame = view, .brightness = encoded.data(), .colors = encoded.data() + 4 * height}));
            std::vector<uint8_t> expected(4 * height, brightness);
            // A frame 4 pixels wide has two pairs in each of its height / 2 rows of colours, so
            // there are as many pairs as rows of pixels.
            for (uint32_t i = 0; i < height; ++i)
                expected.insert(expected.end(), {u, v});
            EXPECT_EQ(encoded, expected) << height;
        }
}

} // namespace
