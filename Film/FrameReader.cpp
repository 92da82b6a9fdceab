#include "Film/FrameReader.h"

#include <algorithm>
#include <string_view>

FrameReader::FrameReader(const char* path) : source_(path) {
    if (!source_.isOpen() || !(stream_ = source_.video()))
        return;
    source_.readOnly(stream_);
    // It reads its list of key frames only when somebody seeks.
    if (std::string_view(source_.format()->iformat->name).starts_with("matroska"))
        av_seek_frame(source_.format(), stream_->index, source_.start(stream_->time_base),
                      AVSEEK_FLAG_BACKWARD);

    const AVCodec* const codec = avcodec_find_decoder(stream_->codecpar->codec_id);
    decoder_.reset(avcodec_alloc_context3(codec));
    if (!codec || !decoder_ || avcodec_parameters_to_context(decoder_.get(), stream_->codecpar) < 0) {
        decoder_.reset();
        return;
    }
    decoder_->pkt_timebase = stream_->time_base;
    decoder_->thread_count = 0; // one for each processor
    if (avcodec_open2(decoder_.get(), codec, nullptr) < 0)
        decoder_.reset();
}

FrameReader::Result FrameReader::next(AVFrame& frame) {
    for (;;) {
        const int result = avcodec_receive_frame(decoder_.get(), &frame);
        if (result == AVERROR_EOF)
            return endsTooEarly() ? Result::failed : Result::end;
        if (result == AVERROR(EAGAIN)) {
            if (!readPacket())
                return Result::failed;
            continue;
        }
        if (result < 0)
            return Result::failed;
        hasDecoded_ = true;
        frame.pts = frame.best_effort_timestamp == AV_NOPTS_VALUE
                        ? nextTime_
                        : frame.best_effort_timestamp - source_.start(stream_->time_base);
        nextTime_ = frame.pts + std::max<int64_t>(frame.pkt_duration, 1);
        return Result::frame;
    }
}

// Feeds the decoder. False when the film can't be read any further.
bool FrameReader::readPacket() {
    const int result = av_read_frame(source_.format(), packet_.get());
    if (result == AVERROR_EOF)
        return avcodec_send_packet(decoder_.get(), nullptr) >= 0;
    if (result < 0)
        return false;
    bool succeeded = true;
    if (packet_->stream_index == stream_->index) {
        for (const int64_t time : {packet_->pts, packet_->dts})
            if (time != AV_NOPTS_VALUE)
                position_ = std::max(position_, time);
        // A recording may begin in the middle of a group of pictures: what can't be shown yet is no fault.
        const int sent = avcodec_send_packet(decoder_.get(), packet_.get());
        succeeded = sent >= 0 || (sent == AVERROR_INVALIDDATA && !hasDecoded_);
    }
    av_packet_unref(packet_.get());
    return succeeded;
}

// Where a file was cut off, reading just ends, but its index goes on. Some count only whole seconds there.
bool FrameReader::endsTooEarly() const {
    const int count = avformat_index_get_entries_count(stream_);
    const AVIndexEntry* const last = count > 0 ? avformat_index_get_entry(stream_, count - 1) : nullptr;
    return last && position_ != INT64_MIN &&
           last->timestamp - position_ > av_rescale_q(1, {1, 1}, stream_->time_base);
}

bool FrameReader::skipTowards(int64_t time) {
    const int64_t wanted =
        av_rescale_q(time, nanoseconds, stream_->time_base) + source_.start(stream_->time_base);
    // The index tells when a key frame is decoded; it is shown some frames later.
    const AVRational rate = stream_->avg_frame_rate;
    const int64_t delay = rate.num > 0 && rate.den > 0 ? av_rescale_q(stream_->codecpar->video_delay + 1,
                                                                      av_inv_q(rate), stream_->time_base)
                                                       : 0;
    const AVIndexEntry* const keyFrame =
        avformat_index_get_entry_from_timestamp(stream_, wanted - delay, AVSEEK_FLAG_BACKWARD);
    if (!keyFrame || keyFrame->timestamp <= position_ ||
        av_seek_frame(source_.format(), stream_->index, wanted, AVSEEK_FLAG_BACKWARD) < 0)
        return false;
    avcodec_flush_buffers(decoder_.get());
    position_ = keyFrame->timestamp;
    return true;
}
