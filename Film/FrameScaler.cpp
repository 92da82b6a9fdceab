/*
 * Sends decoded frames through a graph of libavfilter filters and gives each result to a callback.
 * `add` lets `prepare` build a graph when there is none, feeds the frame, and `handOn` fetches
 * what is ready. A graph serves one size, format, matrix and transfer curve; when one of them
 * changes, `finish` drains and drops the old graph before a new one is built. Without a last
 * `finish`, frames that the filters still hold are lost.
 */
#include "Film/FrameScaler.h"

#include <algorithm>
#include <cstdio>

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

bool FrameScaler::add(AVFrame& frame, const Use& use) {
    const bool fits = frame.width == frameWidth_ && frame.height == frameHeight_ &&
                      frame.format == frameFormat_ && frame.colorspace == colorSpace_ &&
                      frame.color_trc == transfer_;
    // The old graph may hold back a frame, which has to reach `use` before those of the new graph.
    // If `use` stops the work here, the new frame isn't added.
    if (graph_ && !fits && !finish(use))
        return false;
    return (graph_ || prepare(frame)) && av_buffersrc_write_frame(source_, &frame) >= 0 && handOn(use);
}

bool FrameScaler::finish(const Use& use) {
    // A null frame tells the filters that no more will come, so they release what they held back.
    // After that the graph takes no frames, so it goes in any case.
    const bool succeeded = !graph_ || (av_buffersrc_add_frame(source_, nullptr) >= 0 && handOn(use));
    graph_.reset();
    return succeeded;
}

bool FrameScaler::prepare(const AVFrame& frame) {
    frameWidth_ = frame.width;
    frameHeight_ = frame.height;
    frameFormat_ = frame.format;
    colorSpace_ = frame.colorspace;
    transfer_ = frame.color_trc;

    // Most high-definition films don't name their colours' matrix. Without one they would count as old
    // television, and red would lose a tenth of its light.
    const char* const unnamedMatrix = frame.height >= 720 ? "bt709" : "smpte170m";
    constexpr const char* turns[] = {"",
                                     "hflip,",
                                     "hflip,vflip,",
                                     "vflip,",
                                     "transpose=cclock_flip,",
                                     "transpose=clock,",
                                     "transpose=clock_flip,",
                                     "transpose=cclock,"};
    // EXIF counts from 1: a turn of 6 picks entry 5, a quarter turn clockwise. 0 is taken as 1,
    // which turns nothing.
    const char* const turn = turns[std::clamp(turn_, 1, 8) - 1];
    // Films of a high dynamic range (BT.2100) would look dull. White paper, which they show with 203 cd/m²,
    // becomes white; the little that is brighter is lost.
    const bool hasHighRange =
        frame.color_trc == AVCOL_TRC_SMPTE2084 || frame.color_trc == AVCOL_TRC_ARIB_STD_B67;
    const char* const usualRange =
        hasHighRange ? "zscale=pin=bt2020:min=bt2020nc:p=bt709:t=bt709:m=gbr:r=full:npl=203,format=gbrp,"
                     : "";
    char arguments[200], filters[400];
    std::snprintf(arguments, sizeof arguments, "video_size=%dx%d:pix_fmt=%d:time_base=%d/%d", frame.width,
                  frame.height, frame.format, timeBase_.num, timeBase_.den);
    // Deinterlacing needs the rows as the film has them, so it comes before turning and scaling.
    // The size is that of the turned picture: with a turn of 6, 1920x1080 reaches the scaler as
    // 1080x1920.
    std::snprintf(filters, sizeof filters,
                  "yadif=deint=interlaced,%sscale=%d:%d:flags=bilinear:in_color_matrix=%s,%sformat=bgr0",
                  turn, width_, height_, frame.colorspace == AVCOL_SPC_UNSPECIFIED ? unnamedMatrix : "auto",
                  usualRange);

    graph_.reset(avfilter_graph_alloc());
    AVFilterInOut* outputs = nullptr; // of the filters
    AVFilterInOut* inputs = nullptr;
    // The graph owns both ends, so `source_` and `sink_` may be used only while `graph_` is set.
    const bool succeeded = graph_ &&
                           avfilter_graph_create_filter(&source_, avfilter_get_by_name("buffer"), "source",
                                                        arguments, nullptr, graph_.get()) >= 0 &&
                           avfilter_graph_create_filter(&sink_, avfilter_get_by_name("buffersink"), "sink",
                                                        nullptr, nullptr, graph_.get()) >= 0 &&
                           avfilter_graph_parse2(graph_.get(), filters, &inputs, &outputs) >= 0 &&
                           avfilter_link(source_, 0, inputs->filter_ctx, 0) >= 0 &&
                           avfilter_link(outputs->filter_ctx, 0, sink_, 0) >= 0 &&
                           avfilter_graph_config(graph_.get(), nullptr) >= 0;
    avfilter_inout_free(&inputs);
    avfilter_inout_free(&outputs);
    if (!succeeded)
        graph_.reset();
    return succeeded;
}

bool FrameScaler::handOn(const Use& use) {
    for (;;) {
        const int result = av_buffersink_get_frame(sink_, scaled_.get());
        // No failure: the filters need another frame first, or have given their last.
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF)
            return true;
        // The filters count time in units of their own.
        const bool goesOn =
            result >= 0 &&
            use(*scaled_, av_rescale_q(scaled_->pts, av_buffersink_get_time_base(sink_), nanoseconds));
        av_frame_unref(scaled_.get());
        if (!goesOn)
            return false;
    }
}
