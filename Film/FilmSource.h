#pragma once

#include <cstdint>
#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

// How the libraries' objects are freed.
template <auto release>
struct Releaser {
    template <class Object>
    void operator()(Object* object) const {
        release(&object);
    }
};
using FrameHolder = std::unique_ptr<AVFrame, Releaser<av_frame_free>>;
using PacketHolder = std::unique_ptr<AVPacket, Releaser<av_packet_free>>;
using CodecHolder = std::unique_ptr<AVCodecContext, Releaser<avcodec_free_context>>;

constexpr AVRational nanoseconds{1, 1'000'000'000};

// An open film file. Every time that leaves it counts from the film's start, whatever the file counts from.
class FilmSource {
public:
    // Only a film in this very file: no address of the network, and no list of other files. Check isOpen.
    explicit FilmSource(const char* path);

    bool isOpen() const { return format_ != nullptr; }
    AVFormatContext* format() const { return format_.get(); }

    // The first of its kind; null when there is none. A cover picture is no film.
    AVStream* video() const { return firstStream(AVMEDIA_TYPE_VIDEO); }
    AVStream* sound() const { return firstStream(AVMEDIA_TYPE_AUDIO); }

    // Leaves out all other streams' packets.
    void readOnly(const AVStream* stream);

    int64_t start(AVRational timeBase) const;    // what the file's times count from
    int64_t duration(AVRational timeBase) const; // 0 when it isn't known

private:
    AVStream* firstStream(AVMediaType type) const;

    std::unique_ptr<AVFormatContext, Releaser<avformat_close_input>> format_;
};
