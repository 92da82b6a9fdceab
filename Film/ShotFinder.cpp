#include "Film/ShotFinder.h"

#include <algorithm>
#include <cstdlib>

extern "C" {
#include <libavutil/pixdesc.h>
}

bool ShotFinder::beginsShot(const AVFrame& frame, const AVFrame& next) {
    constexpr double suddenness = 3;
    constexpr double noise = 2; // bytes, of all components together
    if (lastChange_ < 0)
        frame_ = sketchOf(frame);
    const Sketch nextSketch = sketchOf(next);
    const double change = difference(frame_, nextSketch);
    const bool isSudden = lastChange_ > suddenness * std::max(change, changeBefore_) + noise;
    // A fade from one shot to the next turns where the picture is black or white, or where the next one is
    // clearly less so: two frames of a slow fade are often equally dark.
    constexpr int plain = 1, nearlyPlain = 12, clearly = 2; // bytes of brightness
    const bool hasFullRange = frame.color_range == AVCOL_RANGE_JPEG;
    const int distance = distanceFromPlain(frame_, hasFullRange);
    const int nextDistance = distanceFromPlain(nextSketch, hasFullRange);
    const bool isNearlyPlain = distance < nearlyPlain;
    const bool endsFade =
        isNearlyPlain && !hasFaded_ && (distance <= plain || nextDistance > distance + clearly);
    hasFaded_ = isNearlyPlain && (hasFaded_ || endsFade);
    frame_ = nextSketch;
    changeBefore_ = lastChange_;
    lastChange_ = change;
    return isSudden || endsFade;
}

// Of the picture from black or white, in bytes of brightness. Specks don't count.
int ShotFinder::distanceFromPlain(const Sketch& sketch, bool hasFullRange) {
    const int black = hasFullRange ? 0 : 16, white = hasFullRange ? 255 : 235;
    const auto& brightness = sketch[0];
    const size_t specks = brightness.size() / 16;
    return std::min(brightness[brightness.size() - specks] - black, white - brightness[specks]);
}

ShotFinder::Sketch ShotFinder::sketchOf(const AVFrame& frame) {
    constexpr int side = 32; // of the grid of points
    Sketch sketch{};
    const AVPixFmtDescriptor* const format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
    if (!format || (format->flags & AV_PIX_FMT_FLAG_HWACCEL))
        return sketch;
    const uint8_t* planes[4];
    std::copy_n(frame.data, 4, planes);
    for (int component = 0; component < std::min<int>(format->nb_components, 3); ++component) {
        const bool isChroma = component > 0;
        const int width = AV_CEIL_RSHIFT(frame.width, isChroma ? format->log2_chroma_w : 0);
        const int height = AV_CEIL_RSHIFT(frame.height, isChroma ? format->log2_chroma_h : 0);
        auto& values = sketch[static_cast<size_t>(component)];
        for (int i = 0; i < side * side; ++i) {
            uint16_t value = 0;
            av_read_image_line2(&value, planes, frame.linesize, format,
                                (2 * (i % side) + 1) * width / (2 * side),
                                (2 * (i / side) + 1) * height / (2 * side), component, 1, 0, sizeof value);
            values[static_cast<size_t>(i)] =
                static_cast<uint8_t>(value >> std::max(format->comp[component].depth - 8, 0));
        }
        std::ranges::sort(values);
    }
    return sketch;
}

double ShotFinder::difference(const Sketch& a, const Sketch& b) {
    int sum = 0;
    for (size_t component = 0; component < a.size(); ++component)
        for (size_t i = 0; i < a[component].size(); ++i)
            sum += std::abs(a[component][i] - b[component][i]);
    return static_cast<double>(sum) / static_cast<double>(a[0].size());
}
