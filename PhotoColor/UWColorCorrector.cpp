/*
 * Applies an analysis to images of 8 or 16 bits per channel. The costly part of the colour
 * computation is done once, into a table, when a corrector is made; correcting then means
 * subtracting the backscatter, looking up four table nodes per pixel and mixing them. Images are
 * split into blocks of rows that run in parallel and merely read the analysis and the table.
 * Within a row, stretches between two grid centres are handled together, four pixels at a time.
 */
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
// Level i stands for the linear value (i / 48)^(8/3), so level 24 is about 0.16. Position computes
// the inverse, and both have to change together.
constexpr unsigned nodeCount = 49;
constexpr unsigned lastNode = nodeCount - 1;

// Four numbers, computed at once: of four pixels, or a colour's red, green and blue with an unused one.
using Float4 = float [[gnu::vector_size(16)]];
using Int4 = int32_t [[gnu::vector_size(16)]];

Float4 squareRoot(Float4 values) {
#ifdef __SSE__
    return _mm_sqrt_ps(values);
#else
    return Float4{std::sqrt(values[0]), std::sqrt(values[1]), std::sqrt(values[2]), std::sqrt(values[3])};
#endif
}

Owned<BaseTypedBuffer<float>> makeTable(const UWAnalysis& analysis) {
    // Four floats per node, so that a node can be read as one Float4.
    auto table = BaseTypedBuffer<float>::bufferWithCount(4 * nodeCount * nodeCount * nodeCount);
    const UWPixelParams params = UWPixelParams::fromAnalysis(analysis);
    std::array<float, nodeCount> levels;
    for (unsigned i = 0; i < nodeCount; ++i)
        levels[i] = std::pow(static_cast<float>(i) / lastNode, 8.0F / 3);
    // A task fills the slice of one blue level and touches no other. Red runs fastest, then green,
    // then blue; the steps in Path rely on this order.
    const ParallelFor::Result result = ParallelFor::run(nodeCount, [&](unsigned blue) {
        float* node = table->data() + size_t{4} * blue * nodeCount * nodeCount;
        for (unsigned green = 0; green < nodeCount; ++green)
            for (unsigned red = 0; red < nodeCount; ++red, node += 4) {
                const UWColor color =
                    finishPixel(params, compensatePixel(params, {levels[red], levels[green], levels[blue]}));
                for (size_t i = 0; i < 3; ++i)
                    node[i] = 255 * color[i];
                // Set because the vector arithmetic carries the unused number along and converts
                // it to an integer too.
                node[3] = 0;
            }
    });
    static_cast<void>(result.failures); // the function never throws
    return table;
}

// A comparison with NaN is false and yields b. Position depends on that here and in largerOf, so a
// limit has to be the second argument.
Float4 smallerOf(Float4 a, Float4 b) {
    return a < b ? a : b;
}
Float4 largerOf(Float4 a, Float4 b) {
    return a > b ? a : b;
}

// Where the values of a channel lie between the table's levels.
struct Position {
    explicit Position(Float4 linear) {
        linear = smallerOf(largerOf(linear, Float4{}), Float4{} + 1); // from 0 to 1, also for NaN
        const Float4 fourthRoot = squareRoot(squareRoot(linear));
        // A fourth root times an eighth root is the power 3/8, from three square roots and without
        // a call of pow. A linear 0.5 gives 0.771 * 48 = 37.01: level 37, fraction 0.01.
        const Float4 position = fourthRoot * squareRoot(fourthRoot) * float{lastNode}; // linear ^ (3/8)
        level = __builtin_convertvector(__builtin_convertvector(position, Int4), Float4);
        // A linear value of 1 lies at 48 and becomes level 47 with a fraction of 1. As level 48,
        // the cube's upper corner would be outside the table.
        level = smallerOf(level, Float4{} + float{lastNode - 1}); // the top one is reached from below
        fraction = position - level;
    }
    Float4 level;
    Float4 fraction;
};

// From the lower corner of a cube between the nodes to its upper one along three edges, the largest
// fraction's first: the nodes on the way, and how much each one counts.
struct Path {
    Path() = default;
    Path(const Position& red, const Position& green, const Position& blue) {
        // Sorts the three fractions without branches. Red 0.2, green 0.7 and blue 0.5 give the
        // path corner, plus green, plus blue, plus red, with the weights 0.3, 0.2, 0.3 and 0.2,
        // whose sum is 1.
        const Float4 larger = largerOf(red.fraction, green.fraction);
        const Float4 smaller = smallerOf(red.fraction, green.fraction);
        const Float4 largest = largerOf(larger, blue.fraction), smallest = smallerOf(smaller, blue.fraction);
        const Float4 middle = largerOf(smaller, smallerOf(larger, blue.fraction));
        constexpr int32_t redStep = 1, greenStep = nodeCount, blueStep = nodeCount * nodeCount;
        // Equal fractions may give the same edge twice, but the node in question then has a weight
        // of 0. For grey all three are equal and just the two opposite corners count, which are
        // grey inputs themselves.
        const auto stepAlong = [&](Float4 fraction) {
            const Int4 step = fraction == green.fraction ? Int4{} + greenStep : Int4{} + blueStep;
            return fraction == red.fraction ? Int4{} + redStep : step;
        };
        // At most 47 * 2451 = 115197, a whole number that a float holds exactly.
        const Float4 corner = red.level + green.level * float{greenStep} + blue.level * float{blueStep};
        nodes[0] = __builtin_convertvector(corner, Int4);
        nodes[1] = nodes[0] + stepAlong(largest);
        nodes[3] = nodes[0] + redStep + greenStep + blueStep;
        // Found backwards from the upper corner, as the edge with the smallest fraction is the
        // last one on the path.
        nodes[2] = nodes[3] - stepAlong(smallest);
        weights[0] = 1 - largest;
        weights[1] = largest - middle;
        weights[2] = middle - smallest;
        weights[3] = smallest;
    }
    Int4 nodes[4]{};
    Float4 weights[4]{};
};

// Where each column lies in the grid of the backscatter.
struct Columns {
    Columns(uint32_t width, uint32_t gridWidth) : cells(width), weights(width), ends(gridWidth) {
        // Measured from pixel centre to cell centre: in a width of 64 with 8 cells, column 20 lies
        // at 20.5 / 8 - 0.5 = 2.06, thus in cell 2 with a weight of 0.06. Columns outside the
        // outer centres are held at these.
        for (uint32_t x = 0; x < width; ++x) {
            const float position = std::clamp((static_cast<float>(x) + 0.5F) / static_cast<float>(width) *
                                                      static_cast<float>(gridWidth) -
                                                  0.5F,
                                              0.0F, static_cast<float>(gridWidth - 1));
            cells[x] = static_cast<uint32_t>(position);
            weights[x] = position - static_cast<float>(cells[x]);
            // Columns come in rising order, so the last one in a cell leaves the right end. A cell
            // that no column falls into keeps 0, but correctRow doesn't ask for it.
            ends[cells[x]] = x + 1;
        }
    }
    std::vector<uint32_t> cells;
    std::vector<float> weights;
    std::vector<uint32_t> ends; // the column behind each cell
};

template <class Sample>
struct Samples {
    // 255 or 65535; the cast cuts off the bits that ~ sets after the promotion to int.
    static constexpr float maximum = static_cast<Sample>(~Sample{0});
    static const auto& toLinear() {
        if constexpr (sizeof(Sample) == 1)
            return srgbToLinearTable8();
        else
            return srgbToLinearTable16();
    }
};

// Each step is done for a stretch of pixels before the next one: while one pixel waits for a result, such as
// a root, the processor goes on with its neighbours.
template <class Sample>
void correctRow(const Float4* table, const Columns& columns, const Float4* backscatter,
                const UWImageView& source, const UWImageView& destination, uint32_t y) {
    // Copies, since bytes that are written could be part of anything else.
    const auto* linear = Samples<Sample>::toLinear().data();
    const uint32_t width = source.width, channelsIn = source.channels, channelsOut = destination.channels;
    const uint32_t redIn = source.redIndex(), blueIn = source.blueIndex();
    const uint32_t redOut = destination.redIndex(), blueOut = destination.blueIndex();
    constexpr auto opaque = static_cast<Sample>(Samples<Sample>::maximum);
    const auto* in = reinterpret_cast<const Sample*>(source.row(y));
    auto* out = reinterpret_cast<Sample*>(destination.row(y));

    // Has to be a multiple of 4, since one Path serves four pixels.
    constexpr uint32_t maxLength = 64;
    alignas(Float4) float red[maxLength]{}, green[maxLength]{}, blue[maxLength]{}, weights[maxLength]{};
    Path paths[maxLength / 4];
    for (uint32_t x = 0, length = 0; x < width; x += length) {
        const uint32_t cell = columns.cells[x];
        // A stretch stops where the cell does, so the two grid colours around it are the same for
        // its pixels.
        length = std::min(columns.ends[cell] - x, maxLength);
        for (uint32_t i = 0; i < length; ++i) {
            const Sample* pixel = in + i * channelsIn;
            red[i] = linear[pixel[redIn]];
            green[i] = linear[pixel[1]];
            blue[i] = linear[pixel[blueIn]];
            weights[i] = columns.weights[x + i];
        }
        // The row of colours has one entry more than the grid, so cell + 1 exists for the last
        // cell too.
        const Float4 first = backscatter[cell], change = backscatter[cell + 1] - first;
        // Rounds up to groups of four. A group may run up to three places past the stretch, into
        // zeros or values of an earlier one; the arrays have room for them and their results
        // aren't written.
        for (uint32_t i = 0; i < length; i += 4) {
            const auto positionOf = [&](const float* values, int channel) {
                return Position(reinterpret_cast<const Float4&>(values[i]) - first[channel] -
                                change[channel] * reinterpret_cast<const Float4&>(weights[i]));
            };
            paths[i / 4] = Path(positionOf(red, 0), positionOf(green, 1), positionOf(blue, 2));
        }
        // The stretch's colours were read before this loop writes, which lets source and
        // destination be the same memory. The fourth channel is still read here, ahead of the
        // writes to its pixel.
        for (uint32_t i = 0; i < length; ++i, in += channelsIn, out += channelsOut) {
            const Path& path = paths[i / 4];
            const auto part = [&](int corner) {
                return table[path.nodes[corner][i % 4]] * path.weights[corner][i % 4];
            };
            const Float4 color = part(0) + part(1) + part(2) + part(3);
            // The table's values go up to 255, so 16 bits need a factor of 65535 / 255 = 257.
            // Adding a half makes the cut to an integer round.
            const Int4 result =
                __builtin_convertvector(color * (Samples<Sample>::maximum / 255) + 0.5F, Int4);
            const Sample fourth = channelsIn == 4 ? in[3] : opaque;
            out[redOut] = static_cast<Sample>(result[0]);
            out[1] = static_cast<Sample>(result[1]);
            out[blueOut] = static_cast<Sample>(result[2]);
            if (channelsOut == 4)
                out[3] = fourth;
        }
    }
}

// The grid's colours at the height of a row, the last one twice.
using BackscatterRow = std::array<Float4, UWAnalysis::maxGridSize + 1>;
BackscatterRow backscatterAt(const UWAnalysis& analysis, float v) {
    BackscatterRow row;
    // Sampling at the cells' centres settles the interpolation between grid rows once per image
    // row; the one between columns is left to correctRow. The extra entry fits, as the array has
    // room for 17.
    for (uint32_t x = 0; x <= analysis.gridWidth; ++x) {
        const uint32_t column = std::min(x, analysis.gridWidth - 1);
        const UWColor color = analysis.sampleBackscatter(
            (static_cast<float>(column) + 0.5F) / static_cast<float>(analysis.gridWidth), v);
        row[x] = Float4{color[0], color[1], color[2], 0};
    }
    return row;
}
} // namespace

// The table is made from the argument rather than from the member, so it doesn't depend on the
// order in which the members are declared.
UWColorCorrector::UWColorCorrector(const UWAnalysis& analysis)
    : analysis_(analysis), table_(makeTable(analysis)) {}

// The sizes and the bytes per channel must agree, while the number of channels and their order may
// differ. False can also mean that a block failed, and then other rows may have been written
// already.
bool UWColorCorrector::apply(const UWImageView& source, const UWImageView& destination) const {
    if (!source.isValid() || !destination.isValid() || source.width != destination.width ||
        source.height != destination.height || source.bytesPerChannel != destination.bytesPerChannel)
        return false;
    constexpr uint32_t blockRows = 32;
    // Rounds up without adding 31 first, which could overflow: 48 rows make 2 blocks. The end of a
    // block is computed from the remaining rows for the same reason.
    const uint32_t blockCount = (source.height - 1) / blockRows + 1;
    const ParallelFor::Result result = ParallelFor::run(blockCount, [&](unsigned block) {
        const uint32_t begin = block * blockRows, end = std::min(source.height - begin, blockRows) + begin;
        applyToRows(source, destination, begin, end);
    });
    return result.failures == 0;
}

void UWColorCorrector::applyToRows(const UWImageView& source, const UWImageView& destination, uint32_t begin,
                                   uint32_t end) const {
    // Made once per block, not per row, since it allocates and is the same for all rows.
    const Columns columns(source.width, analysis_.gridWidth);
    const auto* table = reinterpret_cast<const Float4*>(table_->data());
    for (uint32_t y = begin; y < end; ++y) {
        // Taken at the middle of the row, as the columns are at the middle of their pixels.
        const BackscatterRow backscatter =
            backscatterAt(analysis_, (static_cast<float>(y) + 0.5F) / static_cast<float>(source.height));
        if (source.bytesPerChannel == 1)
            correctRow<uint8_t>(table, columns, backscatter.data(), source, destination, y);
        else
            correctRow<uint16_t>(table, columns, backscatter.data(), source, destination, y);
    }
}
