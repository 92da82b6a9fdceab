/*
 * Runs whole film corrections through the host functions hcCorrectVideo and
 * hcCancelVideoCorrection and checks the new films with ffmpeg and ffprobe. A test makes a small
 * film in the fixture's folder, starts a job and waits in errorOf until the completion callback
 * has stored the job's error text. Both callbacks put what they hear into the global reports,
 * whose mutex and condition variable link them to the waiting test. A test can also hang a
 * function on the progress, to cancel or kill at a chosen moment. The last test talks to
 * FilmProgram directly.
 */
#include "Core/IO/FileTest.h"
#include "Core/Utility/TestSupport.h"
#include "Host/Halcyra.h"
#include "PhotoColor/FilmProgram.h"

#include <gmock/gmock.h>

#include <cctype>
#include <condition_variable>
#include <csignal>
#include <map>

#include <unistd.h>

namespace {

// What a program prints; a test with one that fails goes wrong by its output.
std::string outputOf(const std::string& command) {
    std::string output;
    std::FILE* const program = popen(command.c_str(), "r");
    // A count of 0, at the end of the output or on a read error, ends the loop. Appending by count
    // keeps zero bytes, which raw pictures are full of.
    for (char buffer[4096]; const size_t count = std::fread(buffer, 1, sizeof buffer, program);)
        output.append(buffer, count);
    pclose(program);
    return output;
}

// What the engine told about the jobs of this process.
struct Reports {
    // Both callbacks lock this before they touch the members below.
    std::mutex mutex;
    std::condition_variable came;
    // A job gets its entry when it ends, so that a missing entry means it still runs and an empty
    // text means success.
    std::map<int32_t, std::string> errors;
    std::map<int32_t, std::vector<double>> progress;
    std::function<void(int32_t job, double fraction)> onProgress;
} reports;

// The lock is still held while onProgress runs, so a hook must not lock reports.mutex or call
// errorOf, or it would wait for itself.
void receiveProgress(int32_t job, double fraction) {
    const std::lock_guard guard(reports.mutex);
    reports.progress[job].push_back(fraction);
    if (reports.onProgress)
        reports.onProgress(job, fraction);
}

// The text is copied into the map, since the engine's string lives no longer than this call. As
// emplace keeps an existing entry, a second completion of the same job fails the test and leaves
// the first error.
void receiveCompletion(int32_t job, const char* error) {
    const std::lock_guard guard(reports.mutex);
    EXPECT_TRUE(reports.errors.emplace(job, error).second) << "told twice";
    reports.came.notify_all();
}

// Waits for the end of a job. The condition is checked before waiting too, so a completion that
// came earlier isn't missed. Number 0, which hcCorrectVideo returns for a job that didn't start,
// gets no completion and yields "(no end)" after four minutes.
std::string errorOf(int32_t job) {
    std::unique_lock lock(reports.mutex);
    const bool hasCome =
        reports.came.wait_for(lock, std::chrono::minutes(4), [&] { return reports.errors.contains(job); });
    return hasCome ? reports.errors[job] : "(no end)";
}

// With three bytes for a pixel, such a picture has 64 * 36 * 3 = 6912 bytes.
constexpr size_t pictureWidth = 64, pictureHeight = 36; // of the tests' pictures

class VideoCorrectionThreads : public FileTest {
protected:
    // A hook may refer to local variables of its test, so it must not outlive the test in the
    // global reports.
    ~VideoCorrectionThreads() override { reports.onProgress = nullptr; }

    std::string file(const std::string& name) const { return (folder_ / name).string(); }

    // Makes a clip with options of ffmpeg.
    void make(const std::string& options, const std::string& name) const {
        // With -y a film of the same name is replaced, which tests rely on when they use a name
        // again. The assertion below ends just this helper, not the test that calls it.
        outputOf("ffmpeg -v error -y " + options + " '" + file(name) + "'");
        ASSERT_TRUE(std::filesystem::exists(folder_ / name)) << name;
    }
    // ffprobe prints one bare value a line, and paste joins them with commas and puts one line end
    // behind them. That is why expected texts look like "h264,128,72,bt709\n".
    std::string probe(const std::string& name, const std::string& entries) const {
        return outputOf("ffprobe -v error " + entries + " -of default=nokey=1:noprint_wrappers=1 '" +
                        file(name) + "' | paste -sd,");
    }
    // In s from the film's start, which isn't 0 in every file, in the order in which they are shown.
    std::vector<double> frameTimes(const std::string& name, const std::string& stream) const {
        std::istringstream texts(probe(name, "-select_streams " + stream +
                                                 " -show_entries frame=best_effort_timestamp_time:"
                                                 "format=start_time"));
        std::vector<double> times;
        for (std::string text; std::getline(texts, text, ',');)
            times.push_back(std::atof(text.c_str()));
        // The start time belongs to the format section, which comes behind the frames, so it is
        // the last number. From "1.4,1.5,1.6,1.4" the result is 0, 0.1 and 0.2.
        const double start = times.back();
        times.pop_back();
        for (double& time : times)
            time -= start;
        std::ranges::sort(times);
        return times;
    }
    // As players show it, in red, green and blue.
    std::string firstPicture(const std::string& name) const {
        // Scaling to the nearest neighbour mixes no colours, and the fixed matrix makes films
        // comparable whether or not they name one. A film that stands upright is squeezed into the
        // same 64 by 36 pixels.
        return outputOf("ffmpeg -v error -i '" + file(name) + "' -frames:v 1 -vf scale=" +
                        std::to_string(pictureWidth) + ':' + std::to_string(pictureHeight) +
                        ":flags=neighbor:in_color_matrix=bt709 -f rawvideo -pix_fmt rgb24 -");
    }
    // Returns the job's number at once, while the film is corrected on another thread. An empty
    // overlay name is passed on as null.
    int32_t start(const std::string& input, const std::string& output, const char* settings = "{}",
                  const std::string& overlay = "") const {
        return hcCorrectVideo(file(input).c_str(), file(output).c_str(), settings,
                              overlay.empty() ? nullptr : file(overlay).c_str(), receiveProgress,
                              receiveCompletion);
    }
    std::string correct(const std::string& input, const std::string& output, const char* settings = "{}",
                        const std::string& overlay = "") const {
        return errorOf(start(input, output, settings, overlay));
    }
};

// A second of a sine tone. The blanks at both ends let it stand between other options.
constexpr char sound[] = " -f lavfi -i sine=d=1 ";

// Where two pictures differ by more than a tolerance.
std::vector<size_t> differences(const std::string& a, const std::string& b, int tolerance) {
    // Unequal sizes fail the test but don't end it, so the loop below stops at the shorter
    // picture. The places returned count bytes, not pixels.
    EXPECT_EQ(a.size(), pictureWidth * pictureHeight * 3);
    EXPECT_EQ(b.size(), a.size());
    std::vector<size_t> places;
    // Without the casts, a signed char would turn 255 into -1, which seems to differ from 0 by
    // just 1.
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        if (std::abs(static_cast<uint8_t>(a[i]) - static_cast<uint8_t>(b[i])) > tolerance)
            places.push_back(i);
    return places;
}

TEST_F(VideoCorrectionThreads, keepsFramesSoundAndRotation) {
    const std::string picture = " -f lavfi -i testsrc2=s=128x72:r=10:d=1";
    make(picture + sound + "-c:v libx264 -bf 2 -c:a aac", "plain.mp4");
    // The frames of uneven.mp4 come at 0, 109, 236, 318 and 418 ms and so on, which no constant
    // frame rate could reproduce. Interlacing halves 20 pictures a second to 10, so that film has
    // ten frames like the rest. In wide.mp4 the pixels are 4/3 as wide as high: 128 * 4/3 is
    // 170.7, and the new film is expected to have square ones and an even width of 170.
    const struct {
        const char* name;
        std::string options;
        const char* output;
        const char* description; // of the new film's pictures
    } cases[] = {
        {"uneven.mp4",
         picture + sound +
             "-vf 'settb=1/1000,setpts=100*N+mod(N*N\\,7)*9' -vsync passthrough -enc_time_base 1/1000 "
             "-c:v libx264 -bf 2 -c:a aac",
         "out.mp4", "h264,128,72,bt709\n"},
        {"hevc.mkv", picture + sound + "-c:v libx265 -x265-params log-level=none -c:a flac", "out.mkv",
         "hevc,128,72,bt709\n"},
        {"interlaced.ts",
         " -f lavfi -i testsrc2=s=128x72:r=20:d=1" + std::string(sound) +
             "-vf interlace -c:v mpeg2video -flags +ildct+ilme -c:a mp2",
         "out.unknown", "h264,128,72,bt709\n"},
        {"turned.mov", "-i '" + file("plain.mp4") + "' -c copy -metadata:s:v rotate=90", "out.mov",
         "h264,128,72,bt709,90\n"},
        {"wide.mp4", picture + " -vf setsar=4/3 -c:v libx264", "out.mp4", "h264,170,72,bt709\n"},
        {"delayed.mkv", picture + sound + "-c:v libx264 -c:a libopus", "out.mkv", "h264,128,72,bt709\n"},
        {"old.wmv", picture + sound + "-c:v wmv2 -c:a wmav2", "out.mkv", "h264,128,72,bt709\n"},
        {"plain.mov", picture + sound + "-c:v libx264 -c:a pcm_s16le", "out.avi", "h264,128,72,bt709\n"},
    };
    for (const auto& [name, options, output, description] : cases) {
        SCOPED_TRACE(name);
        make(options, name);
        ASSERT_EQ(correct(name, output), "");
        const std::string facts = probe(output, "-select_streams v:0 -show_entries "
                                                "stream=codec_name,width,height,color_space:"
                                                "stream_side_data=rotation");
        EXPECT_EQ(facts, description);
        const std::vector<double> times = frameTimes(output, "v");
        EXPECT_EQ(times.size(), 10u);
        // Some files count their start in whole milliseconds.
        EXPECT_THAT(times, testing::Pointwise(testing::DoubleNear(0.0011), frameTimes(name, "v")));
        EXPECT_THAT(frameTimes(output, "a"),
                    testing::Pointwise(testing::DoubleNear(0.0011), frameTimes(name, "a")));
        // Hashes the coded packets as they are, so equal sums mean that the sound was copied and
        // not coded anew. For wide.mp4, which has no sound, ffmpeg fails quietly and both texts
        // are empty.
        const auto soundOf = [&](const char* film) {
            return outputOf("ffmpeg -v quiet -i '" + file(film) + "' -map 0:a -c copy -f md5 -");
        };
        EXPECT_EQ(soundOf(output), soundOf(name));
    }
}

// Some films don't name their colours' matrix, or show much brighter lights than the new one can.
TEST_F(VideoCorrectionThreads, leavesColoursAsTheyAreAtStrengthZero) {
    const std::string bars = "-f lavfi -i smptehdbars=s=1280x720:r=2:d=1 ";
    make(bars + "-c:v libx264 -crf 5 -pix_fmt yuv420p", "bars.mp4");
    // Makes the same bars as a film of high dynamic range. The setparams filter tells zscale which
    // colours it starts from, npl=203 puts their white at 203 cd/m², and the x265 parameters write
    // the new colours' names into the film.
    const auto inHighRange = [&](const std::string& transfer) {
        return bars +
               "-vf setparams=range=tv:color_primaries=bt709:color_trc=bt709:colorspace=bt709,"
               "zscale=p=bt2020:t=" +
               transfer +
               ":m=bt2020nc:npl=203,format=yuv420p10le -c:v libx265 -crf 5 -x265-params "
               "log-level=none:colorprim=bt2020:colormatrix=bt2020nc:transfer=" +
               transfer;
    };
    make(inHighRange("smpte2084"), "pq.mp4");
    make(inHighRange("arib-std-b67"), "hlg.mp4");
    // The films of high range are compared with this ordinary picture too, as they show the same
    // bars and should come out looking like it.
    const std::string before = firstPicture("bars.mp4");
    // The films of high range get more tolerance, since their colours are converted there and
    // back.
    for (const auto& [name, tolerance] : {std::pair{"bars.mp4", 6}, {"pq.mp4", 10}, {"hlg.mp4", 10}}) {
        ASSERT_EQ(correct(name, "out.mp4", R"({"strength": 0})"), "");
        // Of 6912 values, fewer than 138 may differ.
        EXPECT_LT(differences(before, firstPicture("out.mp4"), tolerance).size(),
                  before.size() / 50) // edges of bars
            << name;
    }
}

// A small title, or a distant torch, is no part of a fade.
TEST_F(VideoCorrectionThreads, keepsSmallLightsOnBlack) {
    // Ten black frames with a white square of 2 by 2 pixels, then ten frames of colour bars. The
    // first picture, compared below, is from the black shot, and at the default settings its
    // square must neither vanish nor tint the black.
    make("-f lavfi -i color=black:s=64x36:r=10:d=1,drawbox=30:16:2:2:white:fill -f lavfi -i "
         "smptebars=s=64x36:r=10:d=1 -filter_complex concat -c:v libx264 -crf 5 -pix_fmt yuv420p",
         "film.mp4");
    ASSERT_EQ(correct("film.mp4", "out.mp4"), "");
    EXPECT_THAT(differences(firstPicture("film.mp4"), firstPicture("out.mp4"), 40), testing::IsEmpty());
}

// Players turn the picture where the container tells them to; in others it is upright already.
TEST_F(VideoCorrectionThreads, drawsItsOverlayUprightOnTurnedFilms) {
    make("-f lavfi -i testsrc2=s=320x180:r=2:d=1 -c:v libx264 -crf 5", "plain.mp4");
    make("-f lavfi -i color=white:s=40x20 -frames:v 1", "overlay.png");
    for (const char* angle : {"0", "90", "180", "270"}) {
        make("-i '" + file("plain.mp4") + "' -c copy -metadata:s:v rotate=" + angle, "turned.mp4");
        if (std::string_view(angle) == "0") { // mirrored instead
            std::string film = read("turned.mp4");
            // The first number of the matrix in the track's header, as 16.16 fixed point, where
            // ffff0000 is -1. It lies 44 bytes behind the start of the name: 4 for the name, 4 for
            // version and flags, 20 for times and number, 16 for what follows. The length is given
            // because the text contains zero bytes. The film has no sound, so the first header
            // found is the picture's.
            film.replace(film.find("tkhd") + 44, 4, "\xff\xff\0\0", 4); // how its right side lies: -1
            write("turned.mp4", film);
        }
        const std::string before = firstPicture("turned.mp4");
        for (const char* output : {"out.mp4", "out.mkv"}) {
            SCOPED_TRACE(std::string(output) + " turned by " + angle);
            ASSERT_EQ(correct("turned.mp4", output, R"({"strength": 0})", "overlay.png"), "");
            // At strength 0 the colours stay nearly as they are, so differences above 60 come from
            // the white overlay.
            const std::vector<size_t> changed = differences(before, firstPicture(output), 60);
            EXPECT_GT(changed.size(), 10u);
            // A third of the place is the pixel, counted row by row. Place 5778 is pixel 1926, in
            // column 6 of row 30. All changes must lie left of column 16 and below row 27, so in
            // the lower left corner as the viewer sees it.
            for (const size_t i : changed) {
                EXPECT_LT(i / 3 % pictureWidth, pictureWidth / 4);
                EXPECT_GT(i / 3 / pictureWidth, pictureHeight * 3 / 4);
            }
        }
    }
}

// The colours of one scene never reach the other, wherever between two samples a cut lies, and however short
// a shot is, even if it looks like a mix of both or like a fade. A fade stays even.
TEST_F(VideoCorrectionThreads, everyFrameHasTheColoursOfItsScene) {
    // The lights are factors for red, green and blue. The mix is the mean of lake and sand, as in
    // (.15 + .9) / 2 = .525, and the dark lake has 0.4 times the lake's light. A typical frame is
    // a number in the whole film, inside a longer shot of that scene and behind the opening fade:
    // frame 16 is in the third shot, which has frames 14 to 20. Whoever changes the shots must
    // choose these numbers again.
    const struct {
        const char* light;
        size_t typicalFrame;
    } lake{"rr=.15:gg=.9:bb=.3", 16}, sand{"rr=.9:gg=.7:bb=.35", 25}, mix{"rr=.525:gg=.8:bb=.325", 40},
        darkLake{"rr=.06:gg=.36:bb=.12", 61};
    const struct {
        decltype(&lake) scene;
        size_t count; // of frames, ten in a second
    } shots[] = {{&lake, 12}, {&sand, 2}, {&lake, 7},     {&sand, 10}, {&mix, 2},
                 {&lake, 3},  {&mix, 10}, {&darkLake, 2}, {&lake, 8},  {&darkLake, 10}};
    std::string inputs, filters, parts;
    std::vector<size_t> typicalFrames;
    for (const auto& shot : shots) {
        // Named after the frames so far, which differs for each shot since none is empty: [part0],
        // [part12], [part14].
        const std::string part = "[part" + std::to_string(typicalFrames.size()) + "]";
        inputs +=
            " -f lavfi -i smptebars=s=64x36:r=10:d=" + std::to_string(0.1 * static_cast<double>(shot.count));
        // The second shot gives "[1]colorchannelmixer=rr=.9:gg=.7:bb=.35[part12];", where 1 is the
        // number of its input.
        filters +=
            "[" + std::to_string(&shot - shots) + "]colorchannelmixer=" + shot.scene->light + part + ";";
        parts += part;
        // One entry for each frame of the film, 66 in all, so that the loop below can look up the
        // scene of a frame.
        typicalFrames.insert(typicalFrames.end(), shot.count, shot.scene->typicalFrame);
    }
    constexpr size_t fadeLength = 6;
    // Its high bit rate goes over to the new film, so that no colours suffer from coding.
    make(inputs + " -filter_complex '" + filters + parts + "concat=n=" + std::to_string(std::size(shots)) +
             ",fade=in:0:" + std::to_string(fadeLength) +
             "' -c:v libx264 -pix_fmt yuv420p -b:v 2M -maxrate 2M "
             "-bufsize 2M -x264-params nal-hrd=cbr",
         "film.mp4");
    ASSERT_EQ(correct("film.mp4", "out.mp4"), "");
    const std::string frames =
        outputOf("ffmpeg -v error -i '" + file("out.mp4") + "' -f rawvideo -pix_fmt rgb24 -");
    const size_t size = pictureWidth * pictureHeight * 3;
    ASSERT_EQ(frames.size(), typicalFrames.size() * size);
    for (size_t frame = 0; frame < typicalFrames.size(); ++frame) {
        std::string expected = frames.substr(typicalFrames[frame] * size, size);
        // What the fade leaves of the typical frame. Frame 0 is black, frame 3 has 3/6 of the
        // light, so 200 becomes 100, and from frame 6 on nothing changes. Multiplying first
        // matters, as whole numbers would make 3/6 zero.
        for (char& value : expected)
            value = static_cast<char>(static_cast<uint8_t>(value) * std::min(frame, fadeLength) / fadeLength);
        EXPECT_LT(differences(frames.substr(frame * size, size), expected, 16).size(), size / 50) << frame;
    }
}

// Cut without new encoding, a film keeps what comes before and tells players to leave it out.
TEST_F(VideoCorrectionThreads, beginsWhereACutFilmBegins) {
    // With -g 30 these 30 frames need no key frame but the first, so a copy from 1.5 s on has to
    // take earlier frames along.
    make("-f lavfi -i testsrc2=s=64x36:r=10:d=3 -f lavfi -i sine=d=3 -c:v libx264 -g 30 -c:a aac",
         "film.mp4");
    make("-ss 1.5 -i '" + file("film.mp4") + "' -c copy", "cut.mp4");
    for (const char* output : {"out.mp4", "out.mkv"}) {
        ASSERT_EQ(correct("cut.mp4", output), "");
        // A film that showed the frames before the cut as well would last up to 3 s.
        EXPECT_NEAR(std::atof(probe(output, "-show_entries format=duration").c_str()), 1.5, 0.1) << output;
    }
}

TEST_F(VideoCorrectionThreads, failuresLeaveTheSourceAndNoOutput) {
    // With faststart the index stands before the frames. So cut.mp4, the first half of this file,
    // still has its index but lacks later frames, and the reading fails on the way rather than at
    // the start.
    make(std::string("-f lavfi -i testsrc2=s=64x36:r=10:d=3") + sound + "-c:v libx264 -movflags +faststart",
         "film.mp4");
    make(sound, "sound.m4a");
    make("-f lavfi -i color=red:s=8x8 -frames:v 1", "logo.png");
    const std::string film = read("film.mp4");
    write("text.mp4", "no film");
    // A playlist that leads to a good film. It must be refused, not followed.
    write("list.mp4", "#EXTM3U\n#EXTINF:1,\nfilm.mp4\n#EXT-X-ENDLIST\n");
    write("cut.mp4", film.substr(0, film.size() / 2));
    std::filesystem::create_symlink("film.mp4", folder_ / "link.mp4");
    std::filesystem::create_hard_link(folder_ / "film.mp4", folder_ / "same.mp4");
    // The output may be the source under its own name, by a symbolic or a hard link, or it may be
    // the overlay. These must be refused before anything is written, while a missing watermark is
    // told first even then.
    const struct {
        const char *input, *output, *overlay, *error;
    } cases[] = {
        {"film.mp4", "out.mp4", "missing.png", "Cannot read the watermark"},
        {"missing.mp4", "out.mp4", "", "Cannot read the video"},
        {"text.mp4", "out.mp4", "", "Cannot read the video"},
        {"list.mp4", "out.mp4", "", "Cannot read the video"},
        {"cut.mp4", "out.mp4", "", "Cannot read the video"},
        {"sound.m4a", "out.mp4", "", "No video track"},
        {"film.mp4", "missing/out.mp4", "", "Cannot write the video"},
        {"film.mp4", "film.mp4", "", "Cannot write the video"},
        {"film.mp4", "film.mp4", "missing.png", "Cannot read the watermark"},
        {"film.mp4", "link.mp4", "", "Cannot write the video"},
        {"link.mp4", "same.mp4", "", "Cannot write the video"},
        {"film.mp4", "logo.png", "logo.png", "Cannot write the video"},
    };
    for (const auto& [input, output, overlay, error] : cases) {
        SCOPED_TRACE(std::string(input) + " to " + output);
        // An older file at the output path must be gone after a failure as well, which the list of
        // files below shows.
        if (std::string_view(output) == "out.mp4")
            write(output, "an older film");
        EXPECT_EQ(correct(input, output, "{}", overlay), error);
        // Comparing inside EXPECT_TRUE keeps a failure from printing the whole film.
        EXPECT_TRUE(read("film.mp4") == film);
        EXPECT_EQ(tree(), "cut.mp4 film.mp4 link.mp4 list.mp4 logo.png same.mp4 sound.m4a text.mp4 ");
    }
}

// Calls the function at each progress behind the analysis.
void whenWriting(const std::function<void(int32_t job, double fraction)>& function) {
    const std::lock_guard guard(reports.mutex);
    reports.onProgress = [function](int32_t job, double fraction) {
        // Analysis ends at the fraction 0.1, which must not call the function yet; the small
        // addition allows for rounding.
        if (fraction > 0.1 + 1e-9)
            function(job, fraction);
    };
}

TEST_F(VideoCorrectionThreads, endsWhenCancelledOrWhenItsProgramDies) {
    make("-f lavfi -i testsrc2=s=320x180:r=4:d=3 -c:v libx264", "film.mp4"); // more than pipes hold
    const int32_t job = start("film.mp4", "out.mp4");
    // The job is registered before its thread starts, so that a cancellation right after the start
    // finds it.
    hcCancelVideoCorrection(job);
    EXPECT_EQ(errorOf(job), "Cancelled");
    hcCancelVideoCorrection(job); // has no effect any more

    // Cancels from inside the progress callback, once writing has begun.
    whenWriting([](int32_t number, double) { hcCancelVideoCorrection(number); });
    EXPECT_EQ(correct("film.mp4", "out.mp4"), "Cancelled");

    const struct {
        const char* program;
        double progress; // when it dies
        const char* error;
    } cases[] = {
        {"write", 0.1, "Cannot write the video"},
        {"write", 0.9, "Cannot write the video"}, // behind the last frame
        {"frames", 0.1, "Cannot read the video's frames"},
    };
    for (const auto& [program, progress, error] : cases) {
        // The hook refers to variables of this loop. That works because correct returns after the
        // job's end, and the next round replaces the hook.
        whenWriting([&](int32_t, double fraction) {
            if (fraction < progress)
                return;
            // Asks for children of this process alone. The shell that runs pgrep is one too, but
            // its command line contains "fil[m]", which the pattern, meaning "film", doesn't
            // match.
            std::istringstream processes(outputOf("pgrep -P " + std::to_string(getpid()) +
                                                  " -f 'halcyra-fil[m] " + program +
                                                  " '")); // not this command
            for (pid_t process; processes >> process;)
                kill(process, SIGKILL);
        });
        EXPECT_EQ(correct("film.mp4", "out.mp4"), error) << program << ' ' << progress;
    }
    EXPECT_EQ(tree(), "film.mp4 ");

    // The last hook would kill this job's program as well, and the variables it refers to are
    // gone.
    reports.onProgress = nullptr;
    // Settings that can't be read don't make a job fail.
    const int32_t last = start("film.mp4", "out.mp4", "no JSON");
    EXPECT_EQ(errorOf(last), "");
    const std::vector<double>& progress = reports.progress[last];
    EXPECT_TRUE(std::ranges::is_sorted(progress));
    // The end of the analysis is told exactly once, and the last report is 1.
    EXPECT_EQ(std::ranges::count(progress, 0.1), 1);
    EXPECT_EQ(progress.back(), 1);
}

TEST_F(VideoCorrectionThreads, logsThatAContainerCannotHoldTheSound) {
    make(std::string("-f lavfi -i testsrc2=s=128x72:r=10:d=1") + sound + "-c:v libx264 -c:a libopus",
         "film.mkv");
    // Must exist before the correction starts, to catch what it logs.
    const LogCapture log;
    ASSERT_EQ(correct("film.mkv", "out.mov"), "");
    EXPECT_EQ(probe("out.mov", "-show_entries stream=codec_type"), "video\n");
    EXPECT_THAT(log.text(), testing::HasSubstr("The new film has no sound, since mov can't hold its opus"));
}

// A sample is the frame that is shown at its time, not the key frame before it. The first frame of each shot,
// here in capitals, and the film's last one come besides; amid a fade, black begins the next shot.
TEST_F(VideoCorrectionThreads, samplesShowTheirOwnTime) {
    // Ends in "d=", so that a length in seconds can follow, and further filters behind it.
    const std::string red = " -f lavfi -i color=red:s=64x64:r=10:d=";
    // In the first film blue is shown in frames 12 and 13, between samples at 10 and 15, and is
    // found as a shot of its own. Frame 0 isn't marked as a beginning. In the second, frame 15 has
    // about a quarter of its red left, which counts as black below. In the third, the slower fade
    // leaves 1/80 at frame 79, and black begins there instead of at 80.
    const struct {
        std::string inputs;
        const char* colors;         // red, blue and black
        std::vector<int64_t> times; // in tenths of a second
    } cases[] = {
        {red + "1.2 -f lavfi -i color=blue:s=64x64:r=10:d=0.2" + red + "1.6",
         "rrrBRrrrr",
         {0, 5, 10, 12, 14, 15, 20, 25, 29}},
        {red + "2.2,fade=out:0:20" + red + "0.2" + red + "1,fade=in:3:5",
         "rrrkKRKkrr",
         {0, 5, 10, 15, 20, 22, 24, 25, 30, 33}},
        {red + "8.2,fade=out:0:80" + red + "0.2" + red + "1,fade=in:3:5",
         "rrrrrrrrrrrrkkkkKkRKkrr",
         {0, 5, 10, 15, 20, 25, 30, 35, 40, 45, 50, 55, 60, 65, 70, 75, 79, 80, 82, 84, 85, 90, 93}},
    };
    // Films are tried with one key frame for all and with one at least every five frames, and the
    // samples must be the same.
    for (const auto& [inputs, expectedColors, expectedTimes] : cases)
        for (const char* options : {"-g 1000 -sc_threshold 0", "-g 5"}) {
            make(inputs + " -filter_complex concat=n=3 -c:v libx264 " + options, "cut.mp4");
            FilmCancellation cancellation;
            FilmProgram program(cancellation, {"frames", file("cut.mp4"), "0", "2", "2", "500000000"});
            std::string colors;
            std::vector<int64_t> times;
            Film::FilmFrame frame;
            std::array<uint8_t, 16> pixels{};
            // A frame's description comes first and its pixels follow, so both must be read in
            // turn. Another mark than frame, or a failed read, ends the film.
            while (program.read(frame) && frame.mark == Film::FilmFrame::Mark::frame) {
                ASSERT_TRUE(program.read(pixels));
                // From ns to whole tenths of a second: 1,200,000,000 becomes 12.
                times.push_back(frame.time / 100'000'000);
                // Red is the third byte of a pixel and blue the first. What has at most 64 of
                // either counts as black.
                const char color = pixels[2] > 64 ? 'r' : pixels[0] > 64 ? 'b' : 'k';
                colors += static_cast<char>(frame.beginsShot ? std::toupper(color) : color);
            }
            EXPECT_EQ(colors, expectedColors) << options;
            EXPECT_EQ(times, expectedTimes) << options;
        }
}

} // namespace
