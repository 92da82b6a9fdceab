#include "PhotoColor/UWColorCorrector.h"

#include "Core/Utility/ParallelFor.h"
#include "PhotoColor/UWPixelParams.h"

#include <algorithm>
#include <cstring>
#include <vector>

#ifdef __SSE__
#include <xmmintrin.h>
#endif

// Everything behind the backscatter depends on a pixel's colour alone. The table holds the results for 49
// levels of each channel, dense in the dark tones; between them they are interpolated in tetrahedra, which
// keeps grey grey.

const char UWColorCorrector::className[] = "UWColorCorrector";

namespace {
constexpr unsigned nodeCount = 49;
constexpr unsigned lastNode = nodeCount - 1;

// Red, green, blue and an unused one, computed at once.
using Float4 = float [[gnu::vector_size(16)]];
using Int4 = int32_t [[gnu::vector_size(16)]];

Float4 squareRoot(Float4 values) {
#ifdef __SSE__
    return _mm_sqrt_ps(values);
#else
    return Float4{std::sqrt(values[0]), std::sqrt(values[1]), std::sqrt(values[2]), 0};
#endif
}

Owned<BaseTypedBuffer<float>> makeTable(const UWAnalysis& analysis) {
    auto table = BaseTypedBuffer<float>::bufferWithCount(4 * nodeCount * nodeCount * nodeCount);
    const UWPixelParams params = UWPixelParams::fromAnalysis(analysis);
    std::array<float, nodeCount> levels;
    for (unsigned i = 0; i < nodeCount; ++i)
        levels[i] = std::pow(static_cast<float>(i) / lastNode, 8.0F / 3);
    const ParallelFor::Result result = ParallelFor::run(nodeCount, [&](unsigned blue) {
        float* node = table->data() + size_t{4} * blue * nodeCount * nodeCount;
        for (unsigned green = 0; green < nodeCount; ++green)
            for (unsigned red = 0; red < nodeCount; ++red, node += 4) {
                const UWColor color =
                    finishPixel(params, compensatePixel(params, {levels[red], levels[green], levels[blue]}));
                for (size_t i = 0; i < 3; ++i)
                    node[i] = 255 * color[i];
                node[3] = 0;
            }
    });
    static_cast<void>(result.failures); // the function never throws
    return table;
}

// From the lower corner of a cube between the nodes to its upper one along three edges, the largest
// fraction's first: the nodes behind the first and the second edge, by which fractions are larger than
// others.
struct Path {
    unsigned first;
    unsigned second;
};
constexpr unsigned redStep = 1, greenStep = nodeCount, blueStep = nodeCount * nodeCount;
constexpr Path paths[] = {
    // red > green, red > blue, green > blue
    {blueStep, blueStep + greenStep},  // no, no, no
    {blueStep, blueStep + redStep},    // yes, no, no
    {0, 0},                            // no, yes, no: impossible
    {redStep, redStep + blueStep},     // yes, yes, no
    {greenStep, greenStep + blueStep}, // no, no, yes
    {0, 0},                            // yes, no, yes: impossible
    {greenStep, greenStep + redStep},  // no, yes, yes
    {redStep, redStep + greenStep},    // yes, yes, yes
};

Float4 lookUp(const Float4* table, Float4 linear) {
    const Float4 fourthRoot = squareRoot(squareRoot(linear));
    const Float4 position = fourthRoot * squareRoot(fourthRoot) * float{lastNode}; // linear ^ (3/8)
    Int4 index = __builtin_convertvector(position, Int4);
    index = index < int32_t{lastNode} ? index : int32_t{lastNode} - 1; // the top node is reached from below
    const Float4 fraction = position - __builtin_convertvector(index, Float4);

    // Without branches, which no processor could foresee.
    const float red = fraction[0], green = fraction[1], blue = fraction[2];
    const Path path = paths[int{red > green} | int{red > blue} << 1 | int{green > blue} << 2];
    const float larger = std::max(red, green), smaller = std::min(red, green);
    const float largest = std::max(larger, blue), smallest = std::min(smaller, blue);
    const float middle = std::max(smaller, std::min(larger, blue));
    const Float4* corner = table + static_cast<unsigned>(index[0]) * redStep +
                           static_cast<unsigned>(index[1]) * greenStep +
                           static_cast<unsigned>(index[2]) * blueStep;
    return corner[0] * (1 - largest) + corner[path.first] * (largest - middle) +
           corner[path.second] * (middle - smallest) + corner[redStep + greenStep + blueStep] * smallest;
}

// Where each column lies in the grid of the backscatter.
struct Columns {
    Columns(uint32_t width, uint32_t gridWidth) : cells(width), weights(width) {
        for (uint32_t x = 0; x < width; ++x) {
            const float position = std::clamp((static_cast<float>(x) + 0.5F) / static_cast<float>(width) *
                                                      static_cast<float>(gridWidth) -
                                                  0.5F,
                                              0.0F, static_cast<float>(gridWidth - 1));
            cells[x] = static_cast<uint32_t>(position);
            weights[x] = position - static_cast<float>(cells[x]);
        }
    }
    std::vector<uint32_t> cells;
    std::vector<float> weights;
};

template <class Sample>
struct Samples {
    static constexpr float maximum = static_cast<Sample>(~Sample{0});
    static const auto& toLinear() {
        if constexpr (sizeof(Sample) == 1)
            return srgbToLinearTable8();
        else
            return srgbToLinearTable16();
    }
};

template <class Sample>
void correctRow(const Float4* table, const Columns& columns, const Float4* backscatter,
                const UWImageView& source, const UWImageView& destination, uint32_t y) {
    // Copies, since bytes that are written could be part of anything else.
    const auto* linear = Samples<Sample>::toLinear().data();
    const uint32_t* cells = columns.cells.data();
    const float* weights = columns.weights.data();
    const uint32_t width = source.width, channelsIn = source.channels, channelsOut = destination.channels;
    const uint32_t redIn = source.redIndex(), blueIn = source.blueIndex();
    const uint32_t redOut = destination.redIndex(), blueOut = destination.blueIndex();
    constexpr auto opaque = static_cast<Sample>(Samples<Sample>::maximum);
    const auto* in = reinterpret_cast<const Sample*>(source.row(y));
    auto* out = reinterpret_cast<Sample*>(destination.row(y));
    for (uint32_t x = 0; x < width; ++x, in += channelsIn, out += channelsOut) {
        const Float4* cell = backscatter + cells[x];
        Float4 color = Float4{linear[in[redIn]], linear[in[1]], linear[in[blueIn]], 0} - cell[0] -
                       (cell[1] - cell[0]) * weights[x];
        color = color > 0 ? color : Float4{}; // also for NaN
        color = color < 1 ? color : Float4{} + 1;
        const Int4 result =
            __builtin_convertvector(lookUp(table, color) * (Samples<Sample>::maximum / 255) + 0.5F, Int4);
        const Sample fourth = channelsIn == 4 ? in[3] : opaque;
        out[redOut] = static_cast<Sample>(result[0]);
        out[1] = static_cast<Sample>(result[1]);
        out[blueOut] = static_cast<Sample>(result[2]);
        if (channelsOut == 4)
            out[3] = fourth;
    }
}

// The grid's colours at the height of a row, the last one twice.
using BackscatterRow = std::array<Float4, UWAnalysis::maxGridSize + 1>;
BackscatterRow backscatterAt(const UWAnalysis& analysis, float v) {
    BackscatterRow row;
    for (uint32_t x = 0; x <= analysis.gridWidth; ++x) {
        const uint32_t column = std::min(x, analysis.gridWidth - 1);
        const UWColor color = analysis.sampleBackscatter(
            (static_cast<float>(column) + 0.5F) / static_cast<float>(analysis.gridWidth), v);
        row[x] = Float4{color[0], color[1], color[2], 0};
    }
    return row;
}
} // namespace

UWColorCorrector::UWColorCorrector(const UWAnalysis& analysis)
    : analysis_(analysis), table_(makeTable(analysis)) {}

bool UWColorCorrector::apply(const UWImageView& source, const UWImageView& destination) const {
    if (!source.isValid() || !destination.isValid() || source.width != destination.width ||
        source.height != destination.height || source.bytesPerChannel != destination.bytesPerChannel)
        return false;
    const Columns columns(source.width, analysis_.gridWidth);
    const auto* table = reinterpret_cast<const Float4*>(table_->data());
    constexpr uint32_t blockRows = 32;
    const uint32_t blockCount = (source.height - 1) / blockRows + 1;
    const ParallelFor::Result result = ParallelFor::run(blockCount, [&](unsigned block) {
        const uint32_t begin = block * blockRows, end = std::min(source.height - begin, blockRows) + begin;
        for (uint32_t y = begin; y < end; ++y) {
            const BackscatterRow backscatter =
                backscatterAt(analysis_, (static_cast<float>(y) + 0.5F) / static_cast<float>(source.height));
            if (source.bytesPerChannel == 1)
                correctRow<uint8_t>(table, columns, backscatter.data(), source, destination, y);
            else
                correctRow<uint16_t>(table, columns, backscatter.data(), source, destination, y);
        }
    });
    return result.failures == 0;
}
