/*
 * Corrects a film in two passes. The first reads a frame every half or whole second and collects
 * analyses in a timeline, which is smoothed when all are there; the second reads every frame,
 * corrects it with what the timeline says for its time, and hands it to an encoder. Reading and
 * writing go through FilmProgram objects, which exchange small records, with the bytes of a frame
 * right after its record. Each step answers an error text, empty if all went well, and relies on
 * the sizes, facts and buffers that `prepare` has set.
 */
#include "PhotoColor/VideoCorrectionJob.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/ParallelFor.h"
#include "PhotoColor/RGB32ToNV12.h"
#include "PhotoColor/UWColorCorrector.h"
#include "PhotoColor/UWPhoto.h"
#include "PhotoColor/UWVideoTimeline.h"

#include <algorithm>
#include <cinttypes>
#include <filesystem>
#include <future>
#include <new>
#include <span>

using Film::FilmAnswer;
using Film::FilmFacts;
using Film::FilmFrame;

namespace {

// What a host is told.
constexpr char noProgram[] = "Media Foundation is not available"; // hosts know this text
constexpr char cannotRead[] = "Cannot read the video";
constexpr char cannotWrite[] = "Cannot write the video";

constexpr int64_t second = 1'000'000'000; // the film program counts in ns
// The first pass moves the progress from 0 to 0.1, and the second one from there to 1.
constexpr double analysisShare = 0.1;     // of the progress

double inSeconds(int64_t time) {
    return static_cast<double>(time) / static_cast<double>(second);
}

// By a factor on the bytes and a byte added to them, as films fade.
void changeLight(const UWImageView& view, double factor, double added) {
    // The result depends only on the byte, so 256 values are worked out once and then looked up.
    // Adding 0.5 rounds to the nearest byte, and the clamp keeps results beyond 0 and 255 from
    // wrapping around.
    std::array<uint8_t, 256> changed;
    for (size_t i = 0; i < changed.size(); ++i)
        changed[i] =
            static_cast<uint8_t>(std::clamp(static_cast<double>(i) * factor + added + 0.5, 0.0, 255.0));
    const ParallelFor::Result result = ParallelFor::run(
        view.height,
        [&](unsigned y) {
            // The span leaves out what a stride may have beyond the pixels. It includes all
            // channels, the fourth one as well.
            for (uint8_t& value : std::span(view.row(y), size_t{view.width} * view.channels))
                value = changed[value];
        },
        nullptr, ParallelFor::Partition::Yes);
    static_cast<void>(result.failures); // the function never throws
}

// Serves for one film and one call of `correct`, since the timeline only ever gains samples. It
// refers to the job without copying it, so the job has to outlive it.
class FilmCorrection {
public:
    explicit FilmCorrection(const VideoCorrectionJob& job) : job_(job) {}

    // Answers what went wrong, or an empty text, as the steps below do.
    std::string correct();
    void deleteOutput() const;

private:
    std::string prepare();
    std::string analyse();
    std::string write(const BaseFile& output);
    std::string writeFrames(FilmProgram& writer);
    std::string correctFrame(double time);

    void setSize(const FilmFacts& facts);
    bool wouldReplaceSource() const;
    std::string osPath(const NN<BaseString>& path) const {
        return std::string(BaseFile::osPath(path)->text());
    }
    std::string newName() const { return std::string(job_.outputPath->lastPathComponent()->text()); }
    // The step is the time between the wanted frames in ns, and 0 asks for each one. The frames
    // arrive in the new film's size, so `prepare` must have run.
    FilmProgram startReader(int64_t step) const {
        return FilmProgram(*job_.cancellation,
                           {"frames", osPath(job_.inputPath), std::to_string(facts_.turn),
                            std::to_string(width_), std::to_string(height_), std::to_string(step)});
    }
    // Corrections write through this view into frame_. Take a new one after frame_ was swapped or
    // resized, since its bytes are then elsewhere.
    UWImageView frameView() {
        return {.pixels = frame_.data(),
                .width = width_,
                .height = height_,
                .stride = width_ * 4,
                .channels = 4,
                .blueFirst = true};
    }

    const VideoCorrectionJob& job_;
    Owned<UWPhoto> overlay_; // or null
    FilmFacts facts_;
    uint32_t width_ = 0, height_ = 0; // of the new film
    UWVideoTimeline timeline_;

    std::vector<uint8_t> frame_;        // the current one
    std::vector<uint8_t> encodedFrame_; // the same as encoders take it
    Owned<UWColorCorrector> corrector_; // for the current scene, made at a time in s
    double correctorTime_ = 0;
    uint32_t correctorScene_ = 0;
};

std::string FilmCorrection::correct() {
    std::string error = prepare();
    // This has to come before anything is written, or the film would overwrite what it is made
    // from.
    if (error.empty() && wouldReplaceSource())
        error = cannotWrite;
    if (error.empty())
        error = analyse();
    if (!error.empty())
        return error;
    // The function's result tells replaceContents whether the contents are complete. The text of
    // the error leaves through the captured variable.
    const bool isWritten = BaseFile::replaceContents(job_.outputPath, nullptr, [&](BaseFile& output) {
        error = write(output);
        return error.empty();
    });
    // All frames were written, but the file didn't get to its place.
    if (error.empty() && !isWritten)
        error = cannotWrite;
    if (error.empty())
        job_.progress(job_.number, 1);
    return error;
}

std::string FilmCorrection::prepare() {
    FilmProgram program(*job_.cancellation, {"facts", osPath(job_.inputPath), newName()});
    FilmAnswer greeting;
    // The program first sends a greeting, before any facts about the film. Without it the program
    // itself isn't usable, which is told apart from a film that can't be read.
    if (!program.read(greeting))
        return noProgram;
    if (job_.overlayPath) {
        overlay_ = UWPhoto::photoWithContentsOfFile(job_.overlayPath, 0);
        if (!overlay_)
            return "Cannot read the watermark";
    }
    if (!program.read(facts_) || facts_.result == Film::Result::cannotRead)
        return cannotRead;
    if (facts_.result != Film::Result::done)
        return "No video track";
    // Both passes divide by the duration to tell their progress.
    if (facts_.duration <= 0)
        return "The video has no duration";
    setSize(facts_);
    // The conversion to size_t comes first, so that the products aren't computed in 32 bits.
    frame_.resize(size_t{width_} * height_ * 4);
    // Brightness takes a byte per pixel and the colours half of that. Because both sides are even,
    // nothing is lost in the division.
    encodedFrame_.resize(size_t{width_} * height_ * 3 / 2);
    return "";
}

// The new film is never larger than the old one and fits 3840 * 2160 pixels, upright or not. Its sides are
// even.
void FilmCorrection::setSize(const FilmFacts& facts) {
    const uint64_t shortSide = std::min(facts.width, facts.height);
    const uint64_t longSide = std::max(facts.width, facts.height);
    uint64_t numerator = 1, denominator = 1;
    // The first comparison finds pictures that are less elongated than 16:9, where the short side
    // reaches its limit first. So 4096 * 3072 shrinks by 2160/3072 to 2880 * 2160, while 5120 *
    // 2160 shrinks by 3840/5120 to 3840 * 1620. One of 2160 * 3840 stays as it is.
    if (2160 * longSide < 3840 * shortSide && shortSide > 2160) {
        numerator = 2160;
        denominator = shortSide;
    } else if (longSide > 3840) {
        numerator = 3840;
        denominator = longSide;
    }
    const auto scaled = [&](uint64_t side) {
        // The product is formed in 64 bits before the division, which rounds down. Clearing the
        // last bit makes the side even, as 1081 becomes 1080, and a very thin picture doesn't end
        // up with a side of 0.
        return std::max(static_cast<uint32_t>(side * numerator / denominator) & ~1U, 2U);
    };
    width_ = scaled(facts.width);
    height_ = scaled(facts.height);
}

// Whether the output's path leads to a file that the film is made from, also through a link.
bool FilmCorrection::wouldReplaceSource() const {
    const auto leadsTo = [&](const Owned<BaseString>& source) {
        // With this argument `equivalent` answers false for a missing file instead of throwing.
        std::error_code error; // when there is no output yet
        return source && std::filesystem::equivalent(osPath(source), osPath(job_.outputPath), error);
    };
    return leadsTo(job_.inputPath) || leadsTo(job_.overlayPath);
}

void FilmCorrection::deleteOutput() const {
    // If the job was refused because its output is one of its sources, that source is at this path
    // and must stay.
    if (BaseFile::isFileAtPath(job_.outputPath) && !wouldReplaceSource())
        BaseFile::deleteFile(job_.outputPath);
}

std::string FilmCorrection::analyse() {
    // Short films are sampled more densely, so that they too have enough samples: one of 10 s gets
    // about 20 rather than 10.
    const int64_t step = facts_.duration < 20 * second ? second / 2 : second;
    FilmProgram reader = startReader(step);
    FilmFrame frame;
    // An end mark, a failure and a broken stream all end the loop, and the samples so far are
    // used. Only a film without any is an error.
    while (reader.read(frame) && frame.mark == FilmFrame::Mark::frame) {
        BaseAutoreleasePool pool;
        // The bytes follow their record at once and have to be read before the next one.
        if (!reader.read(frame_.data(), frame_.size()))
            break;
        timeline_.addSample(inSeconds(frame.time), UWAnalysis::analyseImage(frameView(), job_.settings),
                            frameHistogram(frameView()), frameLevels(frameView()), frame.beginsShot != 0);
        // The time of a frame can be beyond the stated duration, hence the limit of 1 below.
        const double part = inSeconds(frame.time) / inSeconds(facts_.duration);
        job_.progress(job_.number, analysisShare * std::min(1.0, part));
    }
    if (timeline_.samples().empty())
        return "Cannot analyse the video";
    constexpr double smoothing = 1.5; // s
    constexpr double cutThreshold = 0.3;
    // Fades and scenes need the samples on both sides, so this can't happen while they come in.
    timeline_.smoothTimeline(smoothing, cutThreshold);
    job_.progress(job_.number, analysisShare);
    return "";
}

std::string FilmCorrection::write(const BaseFile& output) {
    const double frameRate = static_cast<double>(facts_.rateNumerator) / facts_.rateDenominator;
    const double pixelRate = static_cast<double>(uint64_t{width_} * height_) * frameRate;
    struct Codec {
        const char* name;
        double bitsPerPixel;
    };
    // The order is that of preference. A source that isn't HEVC skips the first entry. At 3840 *
    // 2160 and 30 frames per second, the entries ask for about 14.9 and 24.9 million bits per
    // second.
    const Codec codecs[] = {{"hevc", 0.06}, {"h264", 0.1}};
    std::string error;
    for (const Codec& codec : std::span(codecs).subspan(facts_.isHEVC ? 0 : 1)) {
        // The new film gets at least the bit rate of the source.
        const double bitRate = std::max(pixelRate * codec.bitsPerPixel, static_cast<double>(facts_.bitRate));
        FilmProgram writer(*job_.cancellation,
                           {"write", osPath(job_.inputPath), std::string(output.path()->text()), newName(),
                            std::to_string(width_), std::to_string(height_),
                            std::to_string(facts_.rateNumerator), std::to_string(facts_.rateDenominator),
                            codec.name, std::to_string(static_cast<int64_t>(bitRate))});
        FilmAnswer answer;
        if (!writer.read(answer) || answer.result == Film::Result::cannotWrite)
            return cannotWrite;
        // Only a missing encoder leads on to the next codec. Once the program has accepted one,
        // the frames are written and their result is final.
        if (answer.result == Film::Result::done)
            return writeFrames(writer);
        if (answer.result != Film::Result::noEncoder)
            return cannotRead;

        constexpr uint32_t notTried = 0x80004005;
        const auto streamError = static_cast<uint32_t>(answer.streamError);
        // If the stream was already refused, the error of the input says nothing, and the fixed
        // code is shown in its place.
        const uint32_t inputError = streamError ? notTried : static_cast<uint32_t>(answer.inputError);
        char text[200];
        std::snprintf(text, sizeof text,
                      "No video encoder (stream 0x%08" PRIX32 ", input 0x%08" PRIX32 ", %" PRIu32 "x%" PRIu32
                      ", %" PRId32 "/%" PRId32 " fps, %" PRId64 " bit/s)",
                      streamError, inputError, width_, height_, facts_.rateNumerator, facts_.rateDenominator,
                      facts_.bitRate);
        // A later codec that fails as well replaces this text, so the host learns of the last one
        // tried.
        error = text;
    }
    return error;
}

std::string FilmCorrection::writeFrames(FilmProgram& writer) {
    // At 30000/1001 frames per second this is 33,366,666 ns.
    const int64_t usualDuration = second * facts_.rateDenominator / facts_.rateNumerator;
    constexpr int64_t reportInterval = second / 4; // of the film's time
    int64_t lastReport = 0;
    FilmProgram reader = startReader(0);
    // A frame comes in while the one before it is corrected.
    struct Incoming {
        FilmFrame frame;
        bool isWhole = false;
    };
    // The receiving thread writes only here, while this thread works on frame_. They change places
    // when no reading is under way.
    std::vector<uint8_t> nextFrame(frame_.size());
    const auto receive = [&] {
        Incoming next;
        // Only a record marked as a frame has bytes after it. Waiting for them after an end or a
        // failure would turn either into a broken stream.
        next.isWhole = reader.read(next.frame) && (next.frame.mark != FilmFrame::Mark::frame ||
                                                   reader.read(nextFrame.data(), nextFrame.size()));
        return next;
    };
    // Declared after the reader, the buffer and the function it uses, the future is destroyed
    // before them. Its destructor waits for the thread, so an early return doesn't pull them away
    // from a running read.
    std::future<Incoming> incoming = std::async(std::launch::async, receive);
    for (;;) {
        BaseAutoreleasePool pool;
        auto [frame, isWhole] = incoming.get();
        if (!isWhole)
            return "Cannot read the video's frames";
        if (frame.mark == FilmFrame::Mark::failed)
            return cannotRead;
        if (frame.mark == FilmFrame::Mark::end)
            break;
        // The swap must lie between `get` and the next `async`: earlier the thread may still write
        // to nextFrame, and later it would already fill the buffer being swapped.
        frame_.swap(nextFrame);
        incoming = std::async(std::launch::async, receive);
        const std::string error = correctFrame(inSeconds(frame.time));
        if (!error.empty())
            return error;
        // Some frames come without a duration, but the writer is always given one.
        if (frame.duration <= 0)
            frame.duration = usualDuration;
        if (!writer.write(frame) || !writer.write(encodedFrame_.data(), encodedFrame_.size()))
            return cannotWrite;
        if (frame.time - lastReport >= reportInterval) {
            lastReport = frame.time;
            const double part = inSeconds(frame.time) / inSeconds(facts_.duration);
            // Halfway through the film this is 0.1 + 0.9 * 0.5 = 0.55.
            job_.progress(job_.number, analysisShare + (1 - analysisShare) * std::min(1.0, part));
        }
    }
    FilmAnswer answer;
    // The file is complete only when the program has confirmed the end mark, as it may still fail
    // while it finishes.
    const bool isWhole = writer.write(FilmFrame{.mark = FilmFrame::Mark::end}) && writer.read(answer) &&
                         answer.result == Film::Result::done;
    return isWhole ? "" : cannotWrite;
}

// From frame_ to encodedFrame_.
std::string FilmCorrection::correctFrame(double time) {
    constexpr double correctorLife = 0.2; // s, since making one takes as long as correcting a frame
    const UWImageView view = frameView();
    const uint32_t scene = timeline_.sceneAtTime(time);
    // The levels have to be taken from the frame as it came, before the light or the colours are
    // changed below.
    const UWVideoTimeline::Fit fit = timeline_.fitAtTime(time, frameLevels(view));
    // In a steady scene of 30 frames per second, a corrector serves about six frames. A new scene
    // or an unsteady fit, as in a cross-fade, demands one at once.
    if (!corrector_ || !fit.isSteady || time - correctorTime_ >= correctorLife || scene != correctorScene_) {
        corrector_ = makeObject<UWColorCorrector>(fit.analysis);
        // After an unsteady fit the time is set so far back that the next frame finds the
        // corrector too old: even at time 0 the difference is 0.2.
        correctorTime_ = fit.isSteady ? time : -correctorLife;
        correctorScene_ = scene;
    }
    // A faded frame is corrected in its full light, so that the new film fades as evenly. Next to black or
    // white it tells no colours; what still stands out there, such as a title or a torch, isn't faded.
    constexpr double leastLight = 1.0 / 16;
    bool hasColours = true;
    // Below this light the division would multiply the bytes by more than 16. The frame then keeps
    // its colours, and hasColours stays true so that it is still written.
    if (fit.light >= leastLight) {
        const bool isFaded = fit.light < 1;
        // This undoes the fade. Halfway to white the light is 0.5 and the white 127.5, so a byte
        // of 178 becomes 178 * 2 - 255 = 101. After the correction, an unchanged 101 would return
        // to 178.
        if (isFaded)
            changeLight(view, 1 / fit.light, -fit.white / fit.light);
        hasColours = corrector_->apply(view, view);
        if (isFaded)
            changeLight(view, fit.light, fit.white);
    }
    uint8_t* const brightness = encodedFrame_.data();
    // The order matters: the overlay is drawn after the fade is back, so it keeps its full light,
    // and before the conversion, or it would be missing from the encoded frame.
    const bool isCorrected =
        hasColours && (!overlay_ || drawOverlay(view, facts_.orientation, overlay_->imageView())) &&
        runRowsInParallel(
            {.frame = view, .brightness = brightness, .colors = brightness + size_t{width_} * height_});
    return isCorrected ? "" : "Cannot correct the video";
}

} // namespace

std::string correctVideoFile(const VideoCorrectionJob& job) {
    FilmCorrection correction(job);
    // This text remains if `correct` throws something other than bad_alloc, because the assignment
    // below then doesn't take place.
    std::string error = "Cannot correct the video";
    runGuardedForHost("correction of a film", [&] {
        try {
            error = correction.correct();
        } catch (const std::bad_alloc&) {
            error = "Not enough memory";
        }
    });
    // The removal has a guard of its own, and its outcome doesn't change the error that the host
    // gets.
    if (!error.empty())
        runGuardedForHost("removal of a film", [&] { correction.deleteOutput(); });
    return error;
}
