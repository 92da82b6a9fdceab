#pragma once

#include "Core/Utility/IOAbstract.h"
#include "Graphics/BasePolygon.h"

#include <cstdint>
#include <vector>

// Points and rings in units of a fraction of a degree, x to the east. A ring closes by itself.
using UnitPoint = BasePointT<int32_t>;
using UnitRing = std::vector<UnitPoint>;

// How borders are stored: rings back to back until the end. Each is its number of points, an unsigned
// variable integer, and for each point two signed ones, the way from the point before; the first one counts
// from 0, 0.
class BasePolygonPacking {
public:
    // False when the bytes hold anything else, or a point beyond ±limit; `rings` then holds what came before.
    static bool unpack(IOAbstract& reader, int32_t limit, std::vector<UnitRing>& rings);
};

// A border to look places up in. It never changes, so any thread can ask it.
//
// Its edges lie in bands of equal height, each with all edges that touch it: a point needs only those of its
// own.
class ZoneBorder {
public:
    // No point may lie beyond ±2^29, which keeps every product within 64 bits.
    ZoneBorder(const std::vector<UnitRing>& rings, int32_t bandHeight);

    // What lies in an even number of rings is outside: in a hole, or nowhere.
    enum class Place : uint8_t { OnEdge, Inside, Outside };
    Place pointInPolygon(UnitPoint point) const;

private:
    struct Edge {
        UnitPoint from, to;
    };
    size_t bandOf(int32_t y) const { return static_cast<size_t>((int64_t{y} - bottom_) / bandHeight_); }

    int64_t bandHeight_;
    int32_t bottom_ = 0;
    int32_t top_ = -1;
    std::vector<size_t> bandStarts_; // into edges_; one more than there are bands
    std::vector<Edge> edges_;
};
