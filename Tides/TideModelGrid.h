#pragma once

#include "Core/Utility/BaseBuffer.h"
#include "Tides/TideStation.h"

#include <optional>
#include <vector>

// A model of the ocean's tides: the harmonic constants of many cells, from coarse to fine or the other way
// round in up to four levels. A level keeps its cells at sea alone, one after the other; the counts and the
// mask of its rows tell where a cell lies. The file stays as it is, wherever it lies in memory.
//
//   "TIDEGRD1", u32 start of the cells, char[16] name of the model, u32 n constituents, their names char[8]
//   each, f32 metres per unit, u32 length of the attribution, the attribution, u32 number of levels, then
//   each level:
//       f64 longitude and latitude of the first cell's centre, f64 step in degrees, u32 columns, u32 rows,
//       u32 start of its cells in the file, u32 cells at sea before each row and after the last,
//       for each row a bit for each column, 1 at sea, filled up to whole bytes
//   then the cells: for each constituent u16 amplitude in units, u16 phase in 1/65536 of a turn
//
// Numbers begin with the least significant byte and lie anywhere, since the attribution has any length.
class TideModelGrid final : public BaseObject {
public:
    // Null for anything that is no whole grid.
    static PN<TideModelGrid> parse(const NN<BaseBuffer>& file);

    // Of parse, which fills the fields.
    explicit TideModelGrid(const NN<BaseBuffer>& file) : file_(file) {}

    const NN<BaseString>& modelName() const { return modelName_; } // also the identifier of its stations
    const NN<BaseString>& attribution() const { return attribution_; }

    // A gauge made of the cells around the position or, near a coast, of the nearest one at sea, which is
    // then where it stands. Null when there is none within the radius in metres.
    PN<TideStation> modelStationAt(GeoPoint position, double radius) const;

    // BaseObject
    LiteralString getClass() const override;

private:
    struct Level {
        double longitude = NAN; // of column 0
        double latitude = NAN;  // of row 0
        double step = NAN;      // degrees, both ways
        uint32_t columns = 0;   // they go on from the last to the first
        uint32_t rows = 0;
        const uint8_t* cells = nullptr;
        const uint8_t* counts = nullptr;
        const uint8_t* mask = nullptr;

        uint32_t bytesPerRow() const { return (columns + 7) / 8; }
        uint32_t wrapped(int32_t column) const;
        bool isOcean(int32_t column, int32_t row) const; // false beyond the rows
        GeoPoint centerOf(int32_t column, int32_t row) const;
    };
    struct Cell {
        int32_t column; // before it is wrapped
        int32_t row;
        double distance; // m
    };
    struct WeightedSum;

    bool readHead();
    bool readLevel(Level& level);
    void accumulateCell(const Level& level, int32_t column, int32_t row, double weight,
                        WeightedSum& sum) const;
    bool sampleBilinear(const Level& level, GeoPoint position, WeightedSum& sum) const;
    static std::optional<Cell> nearestOceanCell(const Level& level, GeoPoint position, double radius);

    const Owned<BaseBuffer> file_;
    Owned<BaseString> modelName_;
    Owned<BaseString> attribution_;
    std::vector<size_t> constituents_; // of each stored one its index; tideConstituentCount for unknown ones
    double metresPerUnit_ = 0;
    std::vector<Level> levels_;
};
