/*
 * Reads a gridded tide model and makes stations from it. parse checks the head and each level once
 * and keeps pointers into the bytes of the file, so the buffer must stay unchanged while the grid
 * lives. modelStationAt then asks the levels in turn for the cells around a position, falls back
 * to the nearest cell at sea, and turns the weighted sum into amplitudes and phases. Access to
 * cells relies on the counts that readLevel has verified, without checking again.
 */
#include "Tides/TideModelGrid.h"

#include "Tides/Degrees.h"
#include "Tides/Geodesic.h"

#include <bit>
#include <cstring>

namespace {
constexpr uint32_t maxLevels = 4;
// Keeps columns and rows within int32_t, to which wrapped and isOcean convert them, and the sizes
// computed in readLevel within 64 bits.
constexpr uint32_t maxCellsPerSide = 65536;
constexpr double minStep = 0.001; // degrees; keeps every column and row within 32 bits
// Bounds the search of nearestOceanCell to a square of 129 by 129 cells, however large the radius.
constexpr int32_t maxRings = 64;
constexpr size_t bytesPerConstituent = 4;

template <class T>
T numberAt(const uint8_t* bytes, size_t index = 0) {
    // Copied because the numbers may lie at odd addresses, where a direct read through a pointer
    // is undefined. The bytes are taken in the order of the machine, which must be the file's,
    // least significant first.
    T number;
    std::memcpy(&number, bytes + index * sizeof(T), sizeof(T));
    return number;
}

// Of the first `count` bits, least significant first.
uint32_t countOnes(const uint8_t* bits, uint32_t count) {
    // Reads no byte beyond those that hold the bits. For 70 bits it takes one word of 8 bytes,
    // then a single byte, of which the mask keeps the lower 6 bits. A count of 0 reads nothing.
    uint32_t ones = 0;
    for (; count >= 64; count -= 64, bits += 8)
        ones += static_cast<uint32_t>(std::popcount(numberAt<uint64_t>(bits)));
    uint64_t rest = 0;
    std::memcpy(&rest, bits, (count + 7) / 8);
    return ones + static_cast<uint32_t>(std::popcount(rest & ((uint64_t{1} << count) - 1)));
}

// Text that a fixed number of bytes holds, or ends with a zero byte before.
template <size_t size>
bool readText(BaseBuffer& file, Owned<BaseString>& text) {
    char characters[size];
    if (!file.readBytes(characters, size))
        return false;
    // A name may fill all the bytes with no zero at the end, hence strnlen with the size as its
    // limit.
    text = BaseString::stringWithBytes(characters, static_cast<int64_t>(strnlen(characters, size)));
    return true;
}

// The next bytes of the file, which are then behind its position; null when it ends before.
const uint8_t* takeBytes(BaseBuffer& file, uint64_t count) {
    const int64_t start = file.tell();
    // Compares with what is left instead of adding count to start, as a huge count from the file
    // could overflow the sum.
    if (count > static_cast<uint64_t>(file.length() - start))
        return nullptr;
    file.setOffset(start + static_cast<int64_t>(count));
    return file.bytes() + start;
}
} // namespace

// Waves added up as points in the plane, so that phases on both sides of 0 have their mean between them.
struct TideModelGrid::WeightedSum {
    std::array<double, tideConstituentCount + 1> cosines{}; // the last one collects the unknown constituents
    std::array<double, tideConstituentCount + 1> sines{};
    double weight = 0;
};

uint32_t TideModelGrid::Level::wrapped(int32_t column) const {
    const auto count = static_cast<int32_t>(columns);
    // In C++ the remainder of a negative number is negative: with 360 columns, -1 % 360 is -1, and
    // the addition makes it 359. The second remainder brings 360 back to 0.
    return static_cast<uint32_t>((column % count + count) % count);
}

bool TideModelGrid::Level::isOcean(int32_t column, int32_t row) const {
    // Must come before the conversion to unsigned below, which would turn row -1 into a huge one.
    if (row < 0 || row >= static_cast<int32_t>(rows))
        return false;
    const uint32_t index = wrapped(column);
    // Column 10 is bit 2 of byte 1 in its row. The operators bind as %, then >>, then &.
    return mask[uint64_t{bytesPerRow()} * static_cast<uint32_t>(row) + index / 8] >> index % 8 & 1;
}

GeoPoint TideModelGrid::Level::centerOf(int32_t column, int32_t row) const {
    return {reducedLongitude(longitude + column * step), latitude + row * step};
}

PN<TideModelGrid> TideModelGrid::parse(const NN<BaseBuffer>& file) {
    auto grid = makeObject<TideModelGrid>(file);
    // The buffer may come with its position anywhere. If readHead fails halfway, the partly filled
    // grid is dropped and not handed out.
    file->setOffset(0);
    return grid->readHead() ? PN<TideModelGrid>(std::move(grid)) : nullptr;
}

// Reads the fields in the order of the file, since each read moves the position on to the next.
// Levels come last, as readLevel needs the number of constituents for the size of a cell.
bool TideModelGrid::readHead() {
    BaseBuffer& file = *file_;
    uint32_t cellsStart = 0, constituentCount = 0;
    if (!file.hasPrefix("TIDEGRD1") || !file.setOffset(8) || !file.readStructure(">U32", &cellsStart) ||
        cellsStart > file.length() || !readText<16>(file, modelName_) ||
        !file.readStructure(">U32", &constituentCount) || constituentCount < 1 ||
        constituentCount > tideConstituentCount)
        return false;
    for (uint32_t i = 0; i < constituentCount; ++i) {
        Owned<BaseString> name;
        if (!readText<8>(file, name))
            return false;
        // Unknown names are kept as tideConstituentCount, because their bytes still take up room
        // in every cell and must be stepped over.
        constituents_.push_back(tideConstituentIndex(name));
    }

    uint32_t attributionLength = 0, levelCount = 0;
    if (!file.readStructure(">F32 U32", &metresPerUnit_, &attributionLength) ||
        !(metresPerUnit_ > 0 && std::isfinite(metresPerUnit_)))
        return false;
    const uint8_t* attribution = takeBytes(file, attributionLength);
    if (!attribution || !file.readStructure(">U32", &levelCount) || levelCount < 1 || levelCount > maxLevels)
        return false;
    attribution_ = BaseString::stringWithBytes(reinterpret_cast<const char*>(attribution), attributionLength);
    levels_.resize(levelCount);
    for (Level& level : levels_)
        if (!readLevel(level))
            return false;
    return true;
}

bool TideModelGrid::readLevel(Level& level) {
    BaseBuffer& file = *file_;
    uint32_t cellsStart = 0;
    if (!file.readStructure(">F64 F64 F64 U32 U32 U32", &level.longitude, &level.latitude, &level.step,
                            &level.columns, &level.rows, &cellsStart) ||
        !(std::abs(level.longitude) <= 360 && std::abs(level.latitude) <= 360) ||
        !(level.step >= minStep && level.step <= 360) || level.columns < 1 ||
        level.columns > maxCellsPerSide || level.rows < 1 || level.rows > maxCellsPerSide)
        return false;
    level.counts = takeBytes(file, sizeof(uint32_t) * (uint64_t{level.rows} + 1));
    level.mask = takeBytes(file, uint64_t{level.bytesPerRow()} * level.rows);
    if (!level.counts || !level.mask)
        return false;

    // What a cell's place is computed from.
    uint64_t count = numberAt<uint32_t>(level.counts);
    for (uint32_t row = 0; row < level.rows; ++row) {
        count += countOnes(level.mask + uint64_t{level.bytesPerRow()} * row, level.columns);
        if (count != numberAt<uint32_t>(level.counts, row + 1))
            return false;
    }
    const uint64_t end = cellsStart + count * constituents_.size() * bytesPerConstituent;
    if (end > static_cast<uint64_t>(file.length()))
        return false;
    level.cells = file.bytes() + cellsStart;
    return true;
}

PN<TideStation> TideModelGrid::modelStationAt(GeoPoint position, double radius) const {
    if (!isValidLatitude(position))
        return nullptr;
    WeightedSum sum;
    // Also changes position, so the station stands at the centre of the cell whose constants it
    // has.
    const auto moveTo = [&](const Level& level, const Cell& cell) {
        accumulateCell(level, cell.column, cell.row, 1, sum);
        position = level.centerOf(cell.column, cell.row);
    };
    // The first level in the file's order that yields something wins. Beside the cells around the
    // position it may use one at most two steps away, half a degree for a step of 0.25, but never
    // beyond the radius. A level that yields nothing leaves sum untouched for the next.
    for (const Level& level : levels_) {
        if (sampleBilinear(level, position, sum))
            break;
        if (const auto cell =
                nearestOceanCell(level, position, std::min(2 * level.step * metresPerDegree, radius))) {
            moveTo(level, *cell);
            break;
        }
    }
    if (sum.weight == 0) {
        const Level* nearestLevel = nullptr;
        // Starts with the whole radius and shrinks to the best distance so far, so a later level
        // has to come at least as near.
        Cell nearest{0, 0, radius};
        for (const Level& level : levels_)
            if (const auto cell = nearestOceanCell(level, position, nearest.distance)) {
                nearestLevel = &level;
                nearest = *cell;
            }
        if (!nearestLevel)
            return nullptr;
        moveTo(*nearestLevel, nearest);
    }

    HarmonicSet harmonics;
    // Ends before the extra entry that holds the unknown constituents. Equal weights of 1 m at 350
    // and 10 degrees give x = 0.985 and y = 0, thus 0.985 m at 0 degrees, where a mean of the
    // numbers would say 180. Constituents that the model lacks get amplitude 0.
    for (size_t i = 0; i < tideConstituentCount; ++i) {
        const double x = sum.cosines[i] / sum.weight, y = sum.sines[i] / sum.weight;
        harmonics.amplitudes[i] = std::hypot(x, y);
        harmonics.phases[i] = reducedLongitude(angleOf(y, x), 0);
    }
    auto station =
        makeObject<TideStation>(TideStationKind::Height, modelName(),
                                BaseString::stringWithFormat("%S model", modelName_), position, harmonics);
    station->setSource(modelName_);
    return station;
}

// Needs a cell at sea in an existing row; the column may be unwrapped. Its rank is the count
// before the row plus the ones before its column: with 100 and 5 it is 105, and with 8
// constituents its data begin 105 · 32 = 3360 bytes after the level's cells.
void TideModelGrid::accumulateCell(const Level& level, int32_t column, int32_t row, double weight,
                                   WeightedSum& sum) const {
    const auto rowIndex = static_cast<uint32_t>(row);
    const uint64_t rank =
        uint64_t{numberAt<uint32_t>(level.counts, rowIndex)} +
        countOnes(level.mask + uint64_t{level.bytesPerRow()} * rowIndex, level.wrapped(column));
    const uint8_t* cell = level.cells + rank * constituents_.size() * bytesPerConstituent;
    for (const size_t constituent : constituents_) {
        const double amplitude = numberAt<uint16_t>(cell) * metresPerUnit_ * weight;
        // The 65536 steps make a full turn, so 16384 is a quarter of it.
        const double phase = numberAt<uint16_t>(cell, 1) * (2 * std::numbers::pi / 65536);
        sum.cosines[constituent] += amplitude * std::cos(phase);
        sum.sines[constituent] += amplitude * std::sin(phase);
        cell += bytesPerConstituent;
    }
    sum.weight += weight;
}

// Adds the cells between whose centres the position lies. Land counts for nothing: the others then weigh
// more.
bool TideModelGrid::sampleBilinear(const Level& level, GeoPoint position, WeightedSum& sum) const {
    const double x = reducedLongitude(position.longitude - level.longitude, 0) / level.step;
    const double y = (position.latitude - level.latitude) / level.step;
    const auto column = static_cast<int32_t>(std::floor(x)), row = static_cast<int32_t>(std::floor(y));
    // At x = 10.25 and y = 5.5, the cells of column 10 weigh 0.375 each and those of column 11
    // 0.125 each. If column 11 is land, the sum of weights is 0.75, and modelStationAt divides by
    // that.
    const double right = x - column, up = y - row;
    const auto add = [&](int32_t cellColumn, int32_t cellRow, double weight) {
        // Skipping weight 0 lets a position right on a centre take that cell alone, and ensures
        // that sum.weight is above 0 once a cell was added.
        if (weight > 0 && level.isOcean(cellColumn, cellRow))
            accumulateCell(level, cellColumn, cellRow, weight, sum);
    };
    add(column, row, (1 - up) * (1 - right));
    add(column + 1, row, (1 - up) * right);
    add(column, row + 1, up * (1 - right));
    add(column + 1, row + 1, up * right);
    return sum.weight > 0;
}

// Looks in squares around the position, each a cell wider than the one before.
std::optional<TideModelGrid::Cell> TideModelGrid::nearestOceanCell(const Level& level, GeoPoint position,
                                                                   double radius) {
    const double x = reducedLongitude(position.longitude - level.longitude, 0) / level.step;
    const double y = (position.latitude - level.latitude) / level.step;
    const auto column = static_cast<int32_t>(std::floor(x + 0.5)),
               row = static_cast<int32_t>(std::floor(y + 0.5));
    // A cell's narrower side, since meridians draw together towards the poles. The lower limit of
    // 0.05 keeps the divisor below from vanishing there.
    const double cellWidth = level.step * metresPerDegree * std::max(cosine(position.latitude), 0.05); // m
    // The minimum is taken in double, before the conversion, so a very large radius can't overflow
    // the integer.
    const auto rings = static_cast<int32_t>(std::min<double>(std::ceil(radius / cellWidth) + 1, maxRings));

    std::optional<Cell> nearest;
    double best = radius;
    // Goes on after the first hit, as the corner of one square may be farther off than the side of
    // the next. With cells of 20 km and a best distance of 30 km, ring 2 is still searched, for 20
    // <= 30, but ring 3 isn't, for 40 > 30. One ring is allowed for because the position needn't
    // be at the centre of its cell.
    for (int32_t ring = 0; ring <= rings && (ring < 2 || (ring - 1) * cellWidth <= best); ++ring)
        for (int32_t up = -ring; up <= ring; ++up) {
            // Ring 3 has 7 cells in its top and bottom rows and 2 in each of the 5 rows between.
            // Ring 0 counts as an edge row and steps by 1; a step of 2 · 0 would never end.
            const int32_t next = std::abs(up) == ring ? 1 : 2 * ring; // only the sides of the square
            for (int32_t right = -ring; right <= ring; right += next) {
                if (!level.isOcean(column + right, row + up))
                    continue;
                const double distance = haversineDistance(position, level.centerOf(column + right, row + up));
                if (distance <= best) {
                    best = distance;
                    nearest = {column + right, row + up, distance};
                }
            }
        }
    return nearest;
}

LiteralString TideModelGrid::getClass() const {
    return "TideModelGrid";
}
