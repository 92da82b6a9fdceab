#include "Film/FilmWriter.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

extern "C" {
#include <libavutil/opt.h>
}

using Film::FilmAnswer;
using Film::Result;

namespace {

// The container that a file name asks for: MP4 unless it is one for pictures with sound in a single file.
const AVOutputFormat* containerFor(const char* name) {
    const AVOutputFormat* const format = av_guess_format(nullptr, name, nullptr);
    const bool isForFilms = format && format->video_codec != AV_CODEC_ID_NONE &&
                            format->audio_codec != AV_CODEC_ID_NONE && !(format->flags & AVFMT_NOFILE);
    return isForFilms ? format : av_guess_format("mp4", nullptr, nullptr);
}

// MP4 and its relatives, whose films can tell players to turn the picture and to leave out what stands before
// the start. They have this option in common.
bool isMP4(const AVOutputFormat* container) {
    const AVClass* const options = container->priv_class;
    return options &&
           av_opt_find(const_cast<AVClass**>(&options), "movflags", nullptr, 0, AV_OPT_SEARCH_FAKE_OBJ);
}

void copyOrientation(const AVStream* from, AVStream* to) {
    size_t size = 0;
    const uint8_t* const matrix = av_stream_get_side_data(from, AV_PKT_DATA_DISPLAYMATRIX, &size);
    uint8_t* const copy = matrix ? av_stream_new_side_data(to, AV_PKT_DATA_DISPLAYMATRIX, size) : nullptr;
    if (copy)
        std::memcpy(copy, matrix, size);
}

// U and V, which alternate in an NV12 frame, to planes of their own.
void separatePlanes(const AVFrame& frame, AVFrame& planar) {
    for (int row = 0; row < frame.height; ++row)
        std::copy_n(frame.data[0] + row * frame.linesize[0], frame.width,
                    planar.data[0] + row * planar.linesize[0]);
    for (int row = 0; row < frame.height / 2; ++row) {
        const uint8_t* const colors = frame.data[1] + row * frame.linesize[1];
        uint8_t* const u = planar.data[1] + row * planar.linesize[1];
        uint8_t* const v = planar.data[2] + row * planar.linesize[2];
        for (int column = 0; column < frame.width / 2; ++column) {
            u[column] = colors[2 * column];
            v[column] = colors[2 * column + 1];
        }
    }
}

bool allocate(AVFrame& frame, const AVCodecContext& encoder, AVPixelFormat format) {
    frame.width = encoder.width;
    frame.height = encoder.height;
    frame.format = format;
    return av_frame_get_buffer(&frame, 0) >= 0;
}

} // namespace

bool FilmWriter::tellsOrientation(const char* name) {
    return isMP4(containerFor(name));
}

FilmAnswer FilmWriter::open(const Wishes& wishes) {
    if (!source_.isOpen() || !source_.video())
        return {.result = Result::cannotRead};
    container_ = containerFor(wishes.name);
    const FilmAnswer answer = openEncoder(wishes);
    if (answer.result != Result::done)
        return answer;
    const AVStream* const sound = source_.sound();
    source_.readOnly(sound);
    // Some containers can hold more than they claim, and others refuse a sound that they have looked at.
    if (sound && openOutput(wishes, sound))
        return {};
    if (!openOutput(wishes, nullptr))
        return {.result = Result::cannotWrite};
    if (sound)
        std::fprintf(stderr, "The new film has no sound, since %s can't hold its %s\n", container_->name,
                     avcodec_get_name(sound->codecpar->codec_id));
    return {};
}

FilmAnswer FilmWriter::openEncoder(const Wishes& wishes) {
    const AVCodecID codecID = wishes.isHEVC ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
    const AVCodec* const codec = avcodec_find_encoder_by_name(wishes.isHEVC ? "libx265" : "libx264");
    const bool canHold =
        avformat_query_codec(container_, codecID, FF_COMPLIANCE_NORMAL) != 0; // below 0 it doesn't know
    if (!codec || !canHold)
        return {.result = Result::noEncoder, .streamError = AVERROR_ENCODER_NOT_FOUND};

    encoder_.reset(avcodec_alloc_context3(codec));
    if (!encoder_)
        return {.result = Result::noEncoder, .inputError = AVERROR(ENOMEM)};
    encoder_->width = wishes.width;
    encoder_->height = wishes.height;
    encoder_->pix_fmt = wishes.isHEVC ? AV_PIX_FMT_YUV420P : AV_PIX_FMT_NV12;
    encoder_->sample_aspect_ratio = {1, 1};
    encoder_->time_base = source_.video()->time_base; // so that no frame's time is rounded
    if (std::string_view(container_->name) == "avi") {
        // It counts frames, in the order in which they are decoded, and doesn't tell their times.
        encoder_->time_base = av_inv_q(wishes.rate);
        encoder_->max_b_frames = 0;
    }
    encoder_->framerate = wishes.rate;
    encoder_->bit_rate = wishes.bitRate;
    encoder_->color_range = AVCOL_RANGE_MPEG;
    encoder_->colorspace = AVCOL_SPC_BT709;
    encoder_->color_primaries = AVCOL_PRI_BT709;
    encoder_->color_trc = AVCOL_TRC_BT709;
    encoder_->thread_count = 0; // one for each processor
    if (container_->flags & AVFMT_GLOBALHEADER)
        encoder_->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;

    AVDictionary* options = nullptr;
    // A third of the work of the usual preset, and hardly a difference to see at these bit rates.
    av_dict_set(&options, "preset", "veryfast", 0);
    if (wishes.isHEVC)
        av_dict_set(&options, "x265-params", "log-level=warning", 0);
    const int result = avcodec_open2(encoder_.get(), codec, &options);
    av_dict_free(&options);
    if (result < 0)
        return {.result = Result::noEncoder, .inputError = result};
    if (!allocate(*frame_, *encoder_, AV_PIX_FMT_NV12) ||
        (wishes.isHEVC && !allocate(*planarFrame_, *encoder_, AV_PIX_FMT_YUV420P)))
        return {.result = Result::noEncoder, .inputError = AVERROR(ENOMEM)};
    return {};
}

bool FilmWriter::openOutput(const Wishes& wishes, const AVStream* sound) {
    AVFormatContext* format = nullptr;
    if (avformat_alloc_output_context2(&format, container_, nullptr, nullptr) < 0)
        return false;
    output_.reset(format);
    video_ = avformat_new_stream(format, nullptr);
    sound_ = sound ? avformat_new_stream(format, nullptr) : nullptr;
    if (!video_ || avcodec_parameters_from_context(video_->codecpar, encoder_.get()) < 0)
        return false;
    // Some players take no HEVC film with another tag; containers without tags of this kind need none.
    constexpr unsigned playableHEVC = MKTAG('h', 'v', 'c', '1');
    if (wishes.isHEVC && av_codec_get_id(container_->codec_tag, playableHEVC) == AV_CODEC_ID_HEVC)
        video_->codecpar->codec_tag = playableHEVC;
    video_->time_base = encoder_->time_base;
    video_->avg_frame_rate = wishes.rate;
    video_->sample_aspect_ratio = encoder_->sample_aspect_ratio;
    if (isMP4(container_))
        copyOrientation(source_.video(), video_);
    if (sound) {
        if (!sound_ || avcodec_parameters_copy(sound_->codecpar, sound->codecpar) < 0)
            return false;
        sound_->codecpar->codec_tag = 0; // the container has its own
        sound_->time_base = sound->time_base;
    }
    return avio_open(&format->pb, ("file:" + std::string(wishes.output)).c_str(), AVIO_FLAG_WRITE) >= 0 &&
           avformat_write_header(format, nullptr) >= 0;
}

Result FilmWriter::add(int64_t time, int64_t duration) {
    const AVRational timeBase = encoder_->time_base;
    lastTime_ =
        std::max(av_rescale_q(time, nanoseconds, timeBase), lastTime_ + 1); // encoders insist on order
    durations_[lastTime_] = av_rescale_q(duration, nanoseconds, timeBase);
    AVFrame* frame = frame_.get();
    if (encoder_->pix_fmt == AV_PIX_FMT_YUV420P) {
        frame = planarFrame_.get();
        if (av_frame_make_writable(frame) < 0)
            return Result::cannotWrite;
        separatePlanes(*frame_, *frame);
    }
    frame->pts = lastTime_;
    if (!encode(frame) || av_frame_make_writable(frame_.get()) < 0)
        return Result::cannotWrite;
    return copySound(time);
}

Result FilmWriter::finish() {
    if (!encode(nullptr))
        return Result::cannotWrite;
    const Result result = copySound(INT64_MAX);
    if (result != Result::done)
        return result;
    // A full disk may show only now.
    const bool isWhole = av_write_trailer(output_.get()) >= 0 && output_->pb->error >= 0;
    return avio_closep(&output_->pb) >= 0 && isWhole ? Result::done : Result::cannotWrite;
}

// Null ends the film.
bool FilmWriter::encode(const AVFrame* frame) {
    if (avcodec_send_frame(encoder_.get(), frame) < 0)
        return false;
    for (;;) {
        const int result = avcodec_receive_packet(encoder_.get(), packet_.get());
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF)
            return true;
        if (result < 0)
            return false;
        if (const auto duration = durations_.extract(packet_->pts))
            packet_->duration = duration.mapped();
        packet_->stream_index = video_->index;
        av_packet_rescale_ts(packet_.get(), encoder_->time_base, video_->time_base);
        if (av_interleaved_write_frame(output_.get(), packet_.get()) < 0)
            return false;
    }
}

// The source's packets as they are, up to a time in ns, so that pictures and sound lie together in the file.
Result FilmWriter::copySound(int64_t until) {
    if (!sound_)
        return Result::done;
    const AVRational timeBase = source_.sound()->time_base;
    int64_t start = source_.start(timeBase);
    // Matroska's times of this sound count from the beginning of what decoders drop. The library reads them
    // so, but doesn't write them so.
    const AVCodecParameters& codec = *source_.sound()->codecpar;
    if (codec.codec_id == AV_CODEC_ID_OPUS && std::string_view(container_->name) == "matroska")
        start -= av_rescale_q(codec.initial_padding, {1, codec.sample_rate}, timeBase);
    AVPacket* const packet = soundPacket_.get();
    for (;;) {
        if (!packet->data) {
            const int result = av_read_frame(source_.format(), packet);
            if (result == AVERROR_EOF)
                return Result::done;
            if (result < 0)
                return Result::cannotRead;
            if (packet->stream_index != source_.sound()->index) {
                av_packet_unref(packet);
                continue;
            }
            for (int64_t* time : {&packet->pts, &packet->dts})
                if (*time != AV_NOPTS_VALUE)
                    *time -= start;
            // What a film keeps from before it was cut. The last bit of it prepares the decoder.
            if (packet->flags & AV_PKT_FLAG_DISCARD && packet->pts + packet->duration < 0 &&
                !isMP4(container_)) {
                av_packet_unref(packet);
                continue;
            }
        }
        if (packet->dts != AV_NOPTS_VALUE && av_rescale_q(packet->dts, timeBase, nanoseconds) > until)
            return Result::done;
        packet->stream_index = sound_->index;
        packet->pos = -1;
        av_packet_rescale_ts(packet, timeBase, sound_->time_base);
        if (av_interleaved_write_frame(output_.get(), packet) < 0)
            return Result::cannotWrite;
    }
}
