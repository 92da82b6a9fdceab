// The program that reads and writes films for the engine. FilmPipes.h tells what it is asked and answers.

#include "Film/FilmPipes.h"
#include "Film/FilmSource.h"
#include "Film/FilmWriter.h"
#include "Film/FrameReader.h"
#include "Film/FrameScaler.h"
#include "Film/ShotFinder.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <utility>

extern "C" {
#include <libavutil/display.h>
}

using Film::FilmAnswer;
using Film::FilmFacts;
using Film::FilmFrame;
using Film::Result;

#ifdef __SANITIZE_ADDRESS__
// The encoder keeps a kilobyte when it ends.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions();
// LeakSanitizer asks this function for its suppressions; leaks without libx265 in their stack are
// still reported.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libx265";
}
#endif

namespace {

template <class Record>
bool say(const Record& record) {
    return std::fwrite(&record, sizeof record, 1, stdout) == 1;
}

bool read(void* bytes, size_t count) {
    return std::fread(bytes, 1, count, stdin) == count;
}

// Facts

int orientationOf(const AVStream* video) {
    const auto* const matrix =
        reinterpret_cast<const int32_t*>(av_stream_get_side_data(video, AV_PKT_DATA_DISPLAYMATRIX, nullptr));
    // The library's angle is counterclockwise, and NaN if the matrix has none. An angle of -90
    // becomes 90 and picks orientation 6; one of 90 becomes -90, then 270, and picks 8.
    const double angle = matrix ? -av_display_rotation_get(matrix) : 0; // clockwise
    const int degrees = std::isnan(angle) ? 0 : (static_cast<int>(std::lround(angle)) + 360) % 360;
    if (degrees % 90 != 0)
        return 1;
    // Where the picture's right side comes to lie: right, below, left or above.
    constexpr int turned[] = {1, 6, 3, 8}, mirrored[] = {4, 5, 2, 7};
    // A negative determinant means a mirrored picture. The products need 64 bits: a matrix that
    // changes nothing has 65536 in both places, which makes 2^32.
    const bool isMirrored = matrix && int64_t{matrix[0]} * matrix[4] < int64_t{matrix[1]} * matrix[3];
    return (isMirrored ? mirrored : turned)[degrees / 90];
}

FilmFacts factsOf(const char* path, const char* newName) {
    const FilmSource film(path);
    if (!film.isOpen())
        return {.result = Result::cannotRead};
    AVStream* const video = film.video();
    if (!video || video->codecpar->width <= 0 || video->codecpar->height <= 0)
        return {.result = Result::noVideo};

    const AVCodecParameters& codec = *video->codecpar;
    FilmFacts facts;
    facts.width = static_cast<uint32_t>(codec.width);
    facts.height = static_cast<uint32_t>(codec.height);
    // Converts to square pixels: a width of 1440 with pixels of 4:3 becomes 1920. If their shape
    // isn't known or the result is too large, the coded width stays.
    const AVRational pixel = av_guess_sample_aspect_ratio(film.format(), video, nullptr);
    const int64_t squareWidth =
        pixel.num > 0 && pixel.den > 0 ? av_rescale(codec.width, pixel.num, pixel.den) : 0;
    if (squareWidth > 0 && squareWidth <= INT32_MAX)
        facts.width = static_cast<uint32_t>(squareWidth);
    if (video->avg_frame_rate.num > 0 && video->avg_frame_rate.den > 0) {
        facts.rateNumerator = video->avg_frame_rate.num;
        facts.rateDenominator = video->avg_frame_rate.den;
    }
    (FilmWriter::tellsOrientation(newName) ? facts.orientation : facts.turn) = orientationOf(video);
    // If the new film can tell the orientation, `turn` is still 1 and 1920 x 1080 stays so.
    // Otherwise a `turn` of 6 makes it 1080 x 1920, as the frames themselves will be turned.
    if (facts.turn >= 5) // on its side
        std::swap(facts.width, facts.height);
    facts.isHEVC = codec.codec_id == AV_CODEC_ID_HEVC;
    facts.bitRate = codec.bit_rate;
    facts.duration = film.duration(nanoseconds);
    return facts;
}

// Frames

// Says scaled frames. `decodedTimeBase` is that of their durations.
FrameScaler::Use frameSayer(AVRational decodedTimeBase, bool beginsShot = false) {
    return [=](const AVFrame& frame, int64_t time) {
        const int64_t duration = av_rescale_q(frame.pkt_duration, decodedTimeBase, nanoseconds);
        if (!say(FilmFrame{.beginsShot = beginsShot, .time = time, .duration = duration}))
            return false;
        // Rows can be padded in memory but have to go out without gaps. Where there is no padding,
        // one write does for the whole picture.
        const size_t rowLength = static_cast<size_t>(frame.width) * 4;
        const auto height = static_cast<size_t>(frame.height);
        if (static_cast<size_t>(frame.linesize[0]) == rowLength)
            return std::fwrite(frame.data[0], rowLength, height, stdout) == height;
        for (int row = 0; row < frame.height; ++row)
            if (std::fwrite(frame.data[0] + row * frame.linesize[0], rowLength, 1, stdout) != 1)
                return false;
        return true;
    };
}

bool sayAllFrames(FrameReader& film, FrameScaler& scaler) {
    const FrameScaler::Use sayFrame = frameSayer(film.timeBase());
    const FrameHolder frame(av_frame_alloc());
    for (;;) {
        const FrameReader::Result result = film.next(*frame);
        // `finish` stands first so that it runs after a failure too; the result is true only if
        // the film also came to a regular end.
        if (result != FrameReader::Result::frame)
            return scaler.finish(sayFrame) && result == FrameReader::Result::end;
        if (!scaler.add(*frame, sayFrame))
            return false;
    }
}

// The frame that is shown at each step, or the first one before there is any, the first of each shot and the
// last one; each only once.
bool sayFramesAtSteps(FrameReader& film, FrameScaler& scaler, int64_t step) {
    // `next` is read one frame ahead, since only the time of the following frame tells whether
    // `shown` is still the one to see at a step.
    FrameHolder shown(av_frame_alloc()), next(av_frame_alloc());
    FrameReader::Result result = film.next(*next);
    ShotFinder shots;
    const auto hasNextUntil = [&](int64_t time) {
        return result == FrameReader::Result::frame &&
               av_rescale_q(next->pts, film.timeBase(), nanoseconds) <= time;
    };
    const auto sayShown = [&](bool beginsShot) {
        const FrameScaler::Use sayFrame = frameSayer(film.timeBase(), beginsShot);
        return scaler.add(*shown, sayFrame) && scaler.finish(sayFrame);
    };
    const int64_t end = film.duration();
    // With an end of 10 and a step of 4, the times are 0, 4, 8 and 12, and the last is cut to 10.
    // So the end gets a round of its own even if it lies between two steps.
    for (int64_t time = 0; time < end + step; time += step) {
        const int64_t wanted = std::min(time, end);
        // Behind a damaged place there may be a key frame to go on from.
        if (result == FrameReader::Result::failed && film.skipTowards(wanted)) {
            // An empty `shown` makes the loop below take the next readable frame even when that
            // comes later than the wanted time.
            av_frame_unref(shown.get());
            result = film.next(*next);
        }
        // Stays true when no new frame is taken, so a frame that is shown over several steps is
        // said once.
        bool isSaid = true;
        // With frames at 0, 40, 80 and 120 ms and a step of 100 ms, the second round passes over
        // 40 and says 80, unless 40 begins a shot and is said as well.
        while (hasNextUntil(wanted) || (result == FrameReader::Result::frame && !shown->data[0])) {
            std::swap(shown, next);
            result = film.next(*next);
            // Without a following frame there is nothing to compare, so the last frame counts as
            // not yet said and goes out below.
            isSaid = result == FrameReader::Result::frame && shots.beginsShot(*shown, *next);
            if (isSaid && !sayShown(true))
                return false;
        }
        if (!isSaid && !sayShown(false))
            return false;
    }
    return true;
}

bool sayFrames(const char* path, int turn, int width, int height, int64_t step) {
    FrameReader film(path);
    if (!film.isOpen())
        return false;
    FrameScaler scaler(turn, width, height, film.timeBase());
    return step > 0 ? sayFramesAtSteps(film, scaler, step) : sayAllFrames(film, scaler);
}

// Writing

bool readPicture(AVFrame& frame) {
    // The second plane has half the rows, each just as long because U and V alternate: 1920 x 1080
    // makes 1080 + 540 rows of 1920 bytes, 3110400 in all. They are read singly, as the frame's
    // rows can be padded.
    for (int plane = 0; plane < 2; ++plane) {
        const int rows = plane == 0 ? frame.height : frame.height / 2;
        for (int row = 0; row < rows; ++row)
            if (!read(frame.data[plane] + row * frame.linesize[plane], static_cast<size_t>(frame.width)))
                return false;
    }
    return true;
}

// `cannotRead` also when the engine has gone before the film was whole.
Result writeFrames(FilmWriter& writer) {
    for (;;) {
        FilmFrame frame;
        if (!read(&frame, sizeof frame))
            return Result::cannotRead;
        if (frame.mark == FilmFrame::Mark::end)
            return writer.finish();
        // This fills the writer's own frame. `add` makes it writable again before it returns
        // `done`, as the encoder may still hold on to the last picture.
        if (!readPicture(writer.frame()))
            return Result::cannotRead;
        const Result result = writer.add(frame.time, frame.duration);
        if (result != Result::done)
            return result;
    }
}

bool writeFilm(const char* film, const FilmWriter::Wishes& wishes) {
    FilmWriter writer(film);
    FilmAnswer answer = writer.open(wishes);
    // If the writer couldn't open, this is the only answer, and no frames are read.
    if (!say(answer) || answer.result != Result::done)
        return false;
    answer.result = writeFrames(writer);
    if (answer.result != Result::done)
        std::remove(wishes.output);
    return say(answer) && answer.result == Result::done;
}

} // namespace

int main(int count, char** arguments) {
    const std::string_view job = count > 2 ? arguments[1] : "";
    const char* const film = arguments[2];
    const auto number = [&](int index) { return std::atoi(arguments[index]); };
    av_log_set_level(AV_LOG_WARNING);
    std::setvbuf(stdout, nullptr, _IONBF, 0); // what is said arrives at once

    // The && puts the first answer ahead of factsOf, so it goes out before the film is opened.
    if (job == "facts" && count == 4)
        return say(FilmAnswer()) && say(factsOf(film, arguments[3])) ? 0 : 1;
    if (job == "frames" && count == 7) {
        const bool succeeded = sayFrames(film, number(3), number(4), number(5), std::atoll(arguments[6]));
        const auto mark = succeeded ? FilmFrame::Mark::end : FilmFrame::Mark::failed;
        // The closing mark is said after a failure too, and the exit code repeats the outcome.
        return say(FilmFrame{.mark = mark}) && succeeded ? 0 : 1;
    }
    if (job == "write" && count == 11)
        return writeFilm(film, {.output = arguments[3],
                                .name = arguments[4],
                                .width = number(5),
                                .height = number(6),
                                .rate = {number(7), number(8)},
                                .isHEVC = std::string_view(arguments[9]) == "hevc",
                                .bitRate = std::atoll(arguments[10])})
                   ? 0
                   : 1;
    // Unknown jobs and wrong numbers of arguments end here with 2, while a job that fails gives 1.
    std::fputs("This program reads and writes films for the engine.\n", stderr);
    return 2;
}
