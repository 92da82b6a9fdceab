#pragma once

#include "Film/FilmSource.h"

#include <functional>

extern "C" {
#include <libavfilter/avfilter.h>
}

// Makes each decoded frame one whole picture, without the combs of interlaced films, turned, in a given size,
// as blue, green, red and a byte without meaning.
class FrameScaler {
public:
    // Gets a scaled frame and its time in ns, as the decoded frames count it. False ends the work.
    using Use = std::function<bool(const AVFrame& frame, int64_t time)>;

    // `turn` is an orientation as EXIF counts it, and `timeBase` that of the decoded frames' times.
    FrameScaler(int turn, int width, int height, AVRational timeBase)
        : turn_(turn), width_(width), height_(height), timeBase_(timeBase) {}

    // Scaled frames come when they are ready, which may be after the next one was added. False when a frame
    // can't be scaled, or `use` says so.
    bool add(AVFrame& frame, const Use& use);
    bool finish(const Use& use); // hands on the last ones; then others may follow

private:
    bool prepare(const AVFrame& frame);
    bool handOn(const Use& use);

    const int turn_, width_, height_;
    const AVRational timeBase_;

    // The filters, for frames like the last one; null when there are none.
    std::unique_ptr<AVFilterGraph, Releaser<avfilter_graph_free>> graph_;
    AVFilterContext* source_ = nullptr;
    AVFilterContext* sink_ = nullptr;
    int frameWidth_ = 0, frameHeight_ = 0, frameFormat_ = 0;
    AVColorSpace colorSpace_ = AVCOL_SPC_UNSPECIFIED;
    AVColorTransferCharacteristic transfer_ = AVCOL_TRC_UNSPECIFIED;

    const FrameHolder scaled_{av_frame_alloc()};
};
