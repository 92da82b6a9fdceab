#pragma once

#include "Film/FilmSource.h"

// Decodes a film's frames, in the order in which they are shown.
class FrameReader {
public:
    explicit FrameReader(const char* path); // check isOpen

    bool isOpen() const { return decoder_ != nullptr; }
    AVRational timeBase() const { return stream_->time_base; }
    int64_t duration() const { return source_.duration(nanoseconds); }

    enum class Result { frame, end, failed };
    // The frame's pts counts from the film's start, in `timeBase`.
    Result next(AVFrame& frame);

    // Leaves out frames before a time, in ns, as far as no later one needs them. False when there are none to
    // leave out; then nothing changes.
    bool skipTowards(int64_t time);

private:
    bool readPacket();
    bool endsTooEarly() const;

    FilmSource source_;
    AVStream* stream_ = nullptr;
    CodecHolder decoder_;
    const PacketHolder packet_{av_packet_alloc()};
    int64_t position_ = INT64_MIN; // latest time among the packets that were read, as the file counts it
    int64_t nextTime_ = 0;         // for a frame without one
    bool hasDecoded_ = false;
};
