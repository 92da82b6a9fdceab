/*
 * Holds a relief of the seabed as a depth and a nature for each cell, and moves it between memory
 * and its stored dictionary. decode() checks and unpacks what encode() packs, both by way of zlib
 * and base64. In memory, resize() fits the cells to the sketch's frame, depthAt() and natureAt()
 * answer for a position, and coarsened() makes a copy with fewer cells. setDepth() and reshape()
 * change single cells and round to the decimetres that the stored form can hold. Depths and
 * natures share the same indexes, row after row.
 */
#include "Sketch/SeabedGrid.h"

#include "Core/IO/IOGzipFilter.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDictionary.h"
#include "Sketch/RecordChecks.h"
#include "Sketch/SketchItems.h"

#include <array>
#include <numeric>

namespace {
// The place of a name is the code that encode() writes for a cell, so another order would give
// stored cells another nature.
constexpr std::array<const char*, seabedNatureCount> natureNames = {
    "", "sand", "rock", "coral", "seagrass", "rubble", "mud", "kelp", "land"};

// The dictionary under "seabed" holds "cell", "columns", "rows", "step", "look", "encoding" and the cells in
// two texts, base64 of a zlib stream: "depths" with 16 bits for each, least significant byte first, in
// decimetres, and, where any is known, "nature" with a byte for each.
constexpr char encodingName[] = "dm16-deflate";

NN<BaseString> encodeSeabedBytes(const std::vector<uint8_t>& bytes) {
    const auto stream = makeObject<BaseMutableBuffer>(bytes.size() / 4 + 64);
    const auto filter = makeObject<IOGzipFilter>(*stream);
    filter->write(bytes.data(), bytes.size());
    filter->close();
    return base64EncodeBuffer(stream);
}

// Exactly as many bytes as the vector has room for; false for anything else.
bool decodeSeabedBytes(const NN<BaseString>& text, std::vector<uint8_t>& bytes) {
    // The caller sizes the vector to the bytes it expects. A text far too long for them is turned
    // down before it is decoded: 200 bytes allow 1424 characters, while base64 needs about a third
    // more than the bytes.
    const size_t expected = bytes.size();
    if (text->text().size() > 2 * expected + 1024)
        return false;
    const NN<BaseBuffer> stream = base64Decode(text);
    bytes.resize(expected + 1); // one more tells a stream that is too long
    uint64_t count = bytes.size();
    if (!makeObject<IOGzipFilter>(*stream)->read(bytes.data(), count) || count != expected)
        return false;
    bytes.resize(expected);
    return true;
}
} // namespace

std::string_view seabedNatureName(SeabedNature nature) {
    return natureNames[static_cast<size_t>(nature)];
}

std::optional<SeabedNature> seabedNatureFromName(const PN<BaseString>& name) {
    if (name)
        for (size_t code = 0; code < natureNames.size(); ++code)
            if (name->text() == natureNames[code])
                return static_cast<SeabedNature>(code);
    return {};
}

// The smallest standard cell with which the longer side stays within the limit; an extent too
// large even for 100 m gets that all the same. The 1e-9 keeps a rounding error from costing a
// cell: 200.0000000001 counts as 200, not 201.
double seabedCellForExtent(double width, double height) {
    constexpr double standardCells[] = {0.5, 1, 2, 5, 10, 20, 50, 100};
    for (const double cell : standardCells)
        if (std::ceil(std::max(width, height) / cell - 1e-9) <= SeabedGrid::maximumCellsPerSide)
            return cell;
    return 100;
}

std::optional<SeabedGrid> SeabedGrid::decode(const PN<BaseDictionary>& sketch) {
    const PN<BaseDictionary> stored = BaseDictionary::dictionaryForKey(sketch, "seabed");
    const auto number = [&](KeyRef key, double defaultValue = NAN) {
        return BaseDictionary::numberForKey(stored, key, defaultValue, BaseObject::NumberTexts::Accept);
    };
    const auto text = [&](KeyRef key) { return asBaseString(BaseDictionary::objectForKey(stored, key)); };

    const double columnCount = number("columns"), rowCount = number("rows");
    const PN<BaseString> depthText = text("depths"), encoding = text("encoding");
    SeabedGrid grid;
    grid.cell = number("cell");
    // A missing number of columns or rows is NaN, which differs from its own floor and so fails
    // here. The checks come before the numbers are converted and set the size of the vectors
    // below. A missing encoding is accepted, a different one isn't.
    if (!isWithin(grid.cell, 0.5, 100) || !isWithin(columnCount, 1, maximumCellsPerSide) ||
        !isWithin(rowCount, 1, maximumCellsPerSide) || columnCount != std::floor(columnCount) ||
        rowCount != std::floor(rowCount) || !depthText || (encoding && encoding->text() != encodingName))
        return {};
    grid.columns = static_cast<uint32_t>(columnCount);
    grid.rows = static_cast<uint32_t>(rowCount);
    grid.frame = sketchFrame(sketch);
    grid.isStored = true;
    grid.step = std::clamp(number("step", 1), 0.5, 5.0);
    grid.look = valueNamed(text("look"), SeabedLook::Blocks);

    std::vector<uint8_t> bytes(2 * grid.cellCount());
    if (!decodeSeabedBytes(depthText.nonNull(), bytes))
        return {};
    grid.depths.reserve(grid.cellCount());
    for (size_t at = 0; at < bytes.size(); at += 2) {
        // The cast brings back the sign: bytes 246 and 255 make 65526, which as 16 bits is -10,
        // hence -1 m.
        const double depth = static_cast<int16_t>(bytes[at] | bytes[at + 1] << 8) / 10.0;
        if (!isWithin(depth, shallowestDepth, greatestDepth))
            return {};
        grid.depths.push_back(static_cast<float>(depth));
    }

    grid.nature.resize(grid.cellCount());
    if (const PN<BaseString> natureText = text("nature")) {
        // One byte a cell now, as decodeSeabedBytes() takes the size of the vector for the length
        // it has to find.
        bytes.resize(grid.cellCount());
        if (!decodeSeabedBytes(natureText.nonNull(), bytes))
            return {};
        // An unknown code costs only the nature of its cell, while a depth out of range fails the
        // whole grid.
        std::transform(bytes.begin(), bytes.end(), grid.nature.begin(), [](uint8_t code) {
            return code < seabedNatureCount ? static_cast<SeabedNature>(code) : SeabedNature::None;
        });
    }
    return grid;
}

NN<BaseDictionary> SeabedGrid::encode() const {
    std::vector<uint8_t> bytes;
    bytes.reserve(2 * depths.size());
    for (const double depth : depths) {
        const auto decimetres =
            static_cast<int16_t>(std::round(std::clamp(depth, shallowestDepth, greatestDepth) * 10));
        bytes.push_back(static_cast<uint8_t>(decimetres));
        bytes.push_back(static_cast<uint8_t>(decimetres >> 8));
    }
    const auto stored = BaseDictionary::dictionaryWithKeysAndValues({{"look", nameOf(look)},
                                                                     {"encoding", encodingName},
                                                                     {"depths", encodeSeabedBytes(bytes)},
                                                                     {"cell", cell},
                                                                     {"columns", columns},
                                                                     {"rows", rows},
                                                                     {"step", step}});
    const auto isKnown = [](SeabedNature code) { return code != SeabedNature::None; };
    if (hasNatures() && std::any_of(nature.begin(), nature.end(), isKnown)) {
        bytes.resize(nature.size());
        std::transform(nature.begin(), nature.end(), bytes.begin(),
                       [](SeabedNature code) { return static_cast<uint8_t>(code); });
        stored->setObjectForKey(encodeSeabedBytes(bytes), "nature");
    }
    return stored;
}

// Rounded up, so the last cell may reach beyond the length: 10.2 m in cells of 2 m give 6. There
// is at least one cell, and an infinite length gives the limit.
uint32_t SeabedGrid::cellsFor(double length, uint32_t limit) const {
    return static_cast<uint32_t>(std::clamp<double>(std::ceil(length / cell - 1e-9), 1, limit));
}

// Cells keep their column and row. New ones repeat the last column and the last row, so a row of 3
// 4 5 widened to five cells becomes 3 4 5 5 5. Both numbers must be at least 1, since each row
// needs a cell to repeat; cellsFor() gives no less.
void SeabedGrid::resize(uint32_t newColumns, uint32_t newRows) {
    if (isEmpty() || (newColumns == columns && newRows == rows))
        return;
    const SeabedLattice old = *this;
    columns = newColumns;
    rows = newRows;
    const auto resized = [&]<class T>(const std::vector<T>& cells) {
        std::vector<T> result;
        result.reserve(cellCount());
        for (uint32_t row = 0; row < rows; ++row) {
            const auto first =
                cells.begin() + static_cast<ptrdiff_t>(old.indexOf(0, std::min(row, old.rows - 1)));
            result.insert(result.end(), first, first + std::min(columns, old.columns));
            result.resize(indexOf(columns, row), result.back());
        }
        return result;
    };
    // The copy reads a nature for each old cell, so the vector must have that size even when it
    // was empty.
    nature.resize(old.cellCount());
    depths = resized(depths);
    nature = resized(nature);
}

// Only adds cells, while fitFrame() also drops the columns and rows beyond the frame.
void SeabedGrid::coverFrame() {
    resize(std::max(columns, cellsFor(frame.x)), std::max(rows, cellsFor(frame.y)));
}

bool SeabedGrid::reachesFrame() const {
    return columns >= cellsFor(frame.x, maximumReadCellsPerSide) &&
           rows >= cellsFor(frame.y, maximumReadCellsPerSide);
}

void SeabedGrid::fitFrame() {
    resize(cellsFor(frame.x, maximumReadCellsPerSide), cellsFor(frame.y, maximumReadCellsPerSide));
}

double SeabedGrid::depthAt(double x, double y) const {
    if (isEmpty())
        return 0;
    if (look == SeabedLook::Blocks) {
        // With a step of 2 m, a depth of 7.2 m becomes 8 m. The lower bound keeps a step of 0 out
        // of the division.
        const double terrace = std::max(step, 0.5);
        return std::round(depths[nearestCellTo(x, y)] / terrace) * terrace;
    }
    // Between the centres of four cells; beyond the outermost centres the depth stays that of the border.
    const auto place = [this](double position, uint32_t count, uint32_t& first) {
        // Counted in cells from the first centre: x = 4 with cells of 2 m is 1.5, midway between
        // columns 1 and 2. The order of the arguments also turns NaN into 0, since max() keeps its
        // first one when the comparison fails.
        const double atCenters = std::max(0.0, std::min(position / cell - 0.5, count - 1.0));
        // At the last centre this takes the cell before it and a part of 1, so that there is a
        // next cell. A single column or row is paired with itself.
        first = std::min(static_cast<uint32_t>(atCenters), count < 2 ? 0 : count - 2);
        return atCenters - first;
    };
    uint32_t column, row;
    const double tx = place(x, columns, column), ty = place(y, rows, row);
    const uint32_t nextColumn = std::min(column + 1, columns - 1), nextRow = std::min(row + 1, rows - 1);
    const auto alongRow = [&](uint32_t atRow) {
        return depths[indexOf(column, atRow)] * (1 - tx) + depths[indexOf(nextColumn, atRow)] * tx;
    };
    return alongRow(row) * (1 - ty) + alongRow(nextRow) * ty;
}

SeabedNature SeabedGrid::natureAt(double x, double y) const {
    return hasNatures() ? nature[nearestCellTo(x, y)] : SeabedNature::None;
}

DepthRange SeabedGrid::depthRange() const {
    if (depths.empty())
        return {};
    const auto [shallowest, deepest] = std::minmax_element(depths.begin(), depths.end());
    return {*shallowest, *deepest};
}

// The factor with which coarsened() brings the longer side within the limit: 500 cells and a limit
// of 200 give 3, hence 167 cells. A limit of 0 counts as 1.
uint32_t SeabedGrid::strideFor(uint32_t cellLimit) const {
    const double cellsPerSide = std::max(columns, rows);
    return static_cast<uint32_t>(std::max(1.0, std::ceil(cellsPerSide / std::max(cellLimit, 1u) - 1e-9)));
}

SeabedGrid SeabedGrid::coarsened(uint32_t factor) const {
    if (factor < 2 || isEmpty())
        return *this;
    SeabedGrid result;
    result.cell = cell * factor;
    // Rounded up, so the blocks at the far border may be smaller: 10 columns by a factor of 4 make
    // 3, the last of them from two columns.
    result.columns = (columns + factor - 1) / factor;
    result.rows = (rows + factor - 1) / factor;
    result.frame = frame;
    result.look = look;
    result.step = step;
    result.isStored = isStored;

    const bool isNatureKnown = hasNatures();
    std::vector<float> block;
    for (uint32_t row = 0; row < rows; row += factor)
        for (uint32_t column = 0; column < columns; column += factor) {
            block.clear();
            std::array<uint32_t, seabedNatureCount> natureCounts{};
            for (uint32_t r = row; r < std::min(row + factor, rows); ++r)
                for (uint32_t c = column; c < std::min(column + factor, columns); ++c) {
                    const size_t index = indexOf(c, r);
                    block.push_back(depths[index]);
                    if (isNatureKnown)
                        ++natureCounts[static_cast<size_t>(nature[index])];
                }
            if (look == SeabedLook::Smooth) {
                const double sum = std::accumulate(block.begin(), block.end(), 0.0);
                result.depths.push_back(static_cast<float>(sum / static_cast<double>(block.size())));
            } else { // the median is a depth of a terrace, which a mean isn't
                // Of an even number the lower middle, so that the depth occurs in the block: 5, 5,
                // 10 and 10 give 5, not 7.5.
                const auto median = block.begin() + static_cast<ptrdiff_t>((block.size() - 1) / 2);
                std::nth_element(block.begin(), median, block.end());
                result.depths.push_back(*median);
            }
            // Cells of unknown nature are counted as well. The lowest code wins a tie, and also
            // when the grid has no natures and all counts are 0.
            const auto most = std::max_element(natureCounts.begin(), natureCounts.end());
            result.nature.push_back(static_cast<SeabedNature>(most - natureCounts.begin()));
        }
    return result;
}

// Rounds as encode() does, so that a depth set here comes back from decode() unchanged.
float SeabedGrid::storableDepth(double depth) {
    return static_cast<float>(std::round(std::clamp(depth, shallowestDepth, greatestDepth) * 10) / 10);
}

// Tells whether the stored depth changed: 2.34 m for a cell at 2.3 m answers false. Infinite
// depths are refused, not clamped, and NaN would get through the clamp. The index must be that of
// a cell.
bool SeabedGrid::setDepth(size_t index, double depth) {
    if (!std::isfinite(depth))
        return false;
    const float stored = storableDepth(depth);
    return std::exchange(depths[index], stored) != stored;
}

bool SeabedGrid::reshape(size_t index, double depth) {
    // Asked before setDepth(), so that it tells of the cell as it was.
    const bool wasLand = isDryLand(index);
    const bool isChanged = setDepth(index, depth);
    // Land that now lies at 0 m or deeper is under water, so its old nature no longer holds.
    if (wasLand && depths[index] >= 0)
        nature[index] = SeabedNature::None;
    return isChanged;
}
