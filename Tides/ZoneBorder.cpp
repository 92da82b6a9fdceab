/*
 * Turns packed borders into rings, and rings into an index that tells whether a point is inside,
 * outside or on an edge. The constructor sorts the edges into horizontal bands by counting,
 * filling and then freezing one flat array. A lookup reads one slice of it and counts the edges
 * crossed to the east.
 */
#include "Tides/ZoneBorder.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

namespace {
// Edges that cross many bands would fill the memory: the bands then get higher.
constexpr size_t maxEntriesPerEdge = 4;
} // namespace

bool BasePolygonPacking::unpack(IOAbstract& reader, int32_t limit, std::vector<UnitRing>& rings) {
    try {
        while (reader.tell() < reader.length()) {
            const int64_t count = reader.readVariableInteger(IOAbstract::Sign::Unsigned);
            // Checked before the reserve below, so a broken count can't ask for huge memory.
            if (count < 0 || count > (reader.length() - reader.tell()) / 2)
                return false; // each point takes two bytes at least
            UnitRing ring;
            ring.reserve(static_cast<size_t>(count));
            int64_t x = 0, y = 0;
            for (int64_t i = 0; i < count; ++i) {
                for (int64_t* coordinate : {&x, &y}) {
                    const int64_t way = reader.readVariableInteger(IOAbstract::Sign::Signed);
                    // Two points within the limit are at most twice the limit apart. Checking the
                    // step first keeps the sum from overflowing.
                    if (way < -2 * int64_t{limit} || way > 2 * int64_t{limit})
                        return false;
                    *coordinate += way;
                    if (std::abs(*coordinate) > limit)
                        return false;
                }
                ring.push_back({static_cast<int32_t>(x), static_cast<int32_t>(y)});
            }
            rings.push_back(std::move(ring));
        }
        return true;
    } catch (const IOException&) {
        return false;
    }
}

// bandHeight must be above 0: bandOf divides by it, and doubling 0 would not help.
ZoneBorder::ZoneBorder(const std::vector<UnitRing>& rings, int32_t bandHeight) : bandHeight_(bandHeight) {
    std::vector<Edge> edges;
    for (const UnitRing& ring : rings) {
        if (ring.size() < 3)
            continue;
        // Starting from the last point closes the ring: A, B, C gives C-A, A-B, B-C.
        UnitPoint previous = ring.back();
        for (const UnitPoint point : ring) {
            edges.push_back({previous, point});
            previous = point;
        }
    }
    // top_ stays below bottom_ here, so each lookup ends before it reads the empty bandStarts_.
    if (edges.empty())
        return;
    bottom_ = top_ = edges[0].from.y;
    for (const Edge& edge : edges) {
        bottom_ = std::min(bottom_, edge.from.y);
        top_ = std::max(top_, edge.from.y);
    }

    const auto bandsOf = [this](const Edge& edge) {
        const auto [low, high] = std::minmax(edge.from.y, edge.to.y);
        return std::pair(bandOf(low), bandOf(high));
    };
    const auto countEntries = [&] {
        size_t count = 0;
        for (const Edge& edge : edges) {
            const auto [first, last] = bandsOf(edge);
            count += last - first + 1;
        }
        return count;
    };
    // An edge from bottom_ to 100 above it has 11 entries at height 10, 6 at 20 and 3 at 40.
    while (countEntries() > maxEntriesPerEdge * edges.size())
        bandHeight_ *= 2;

    bandStarts_.assign(bandOf(top_) + 2, 0);
    for (const Edge& edge : edges)
        for (auto [band, last] = bandsOf(edge); band <= last; ++band)
            ++bandStarts_[band + 1];
    // Counts sit one place late, so the sums become starts: 2 and 3 edges give 0, 2, 5.
    std::partial_sum(bandStarts_.begin(), bandStarts_.end(), bandStarts_.begin());
    edges_.resize(bandStarts_.back());
    std::vector<size_t> next = bandStarts_;
    for (const Edge& edge : edges)
        for (auto [band, last] = bandsOf(edge); band <= last; ++band)
            edges_[next[band]++] = edge;
}

ZoneBorder::Place ZoneBorder::pointInPolygon(UnitPoint point) const {
    if (point.y < bottom_ || point.y > top_)
        return Place::Outside;
    bool inside = false;
    const size_t band = bandOf(point.y);
    for (size_t i = bandStarts_[band]; i < bandStarts_[band + 1]; ++i) {
        const auto& [from, to] = edges_[i];
        // The upper end doesn't count as crossing, so a corner shared by two rising edges flips
        // only once.
        const bool crossesRow = (from.y > point.y) != (to.y > point.y);
        if (!crossesRow && from.y != point.y && to.y != point.y)
            continue;
        // Above 0 when the point lies to the left of the edge, 0 when in line with it.
        const int64_t side = (int64_t{to.x} - from.x) * (int64_t{point.y} - from.y) -
                             (int64_t{to.y} - from.y) * (int64_t{point.x} - from.x);
        if (side == 0 && point.x >= std::min(from.x, to.x) && point.x <= std::max(from.x, to.x) &&
            point.y >= std::min(from.y, to.y) && point.y <= std::max(from.y, to.y))
            return Place::OnEdge;
        // For an edge rising from 4, 0 to 4, 10, the point 1, 5 gives side 30 and flips; 6, 5
        // gives -20 and doesn't.
        if (crossesRow && (side > 0) == (to.y > from.y))
            inside = !inside;
    }
    return inside ? Place::Inside : Place::Outside;
}
