#include "Sketch/OpenRegion.h"

#include "Sketch/PolygonClipping.h"
#include "Sketch/SketchPrimitive.h"

#include <algorithm>
#include <map>

namespace {
// Whether all of a box lies in a region: that winds around the middle more often than the edges in the box
// could undo. A few boxes that lie in it are missed.
bool isBoxCovered(const PlanBox& box, const PlanRings& region) {
    const PlanPoint middle{(box.lowest.x + box.highest.x) / 2, (box.lowest.y + box.highest.y) / 2};
    int windings = 0, edges = 0;
    forEachEdge(region, [&](const PlanPoint& from, const PlanPoint& to) {
        edges += std::min(from.x, to.x) < box.highest.x && box.lowest.x < std::max(from.x, to.x) &&
                 std::min(from.y, to.y) < box.highest.y && box.lowest.y < std::max(from.y, to.y);
        if ((from.y <= middle.y) != (to.y <= middle.y) &&
            from.x + (to.x - from.x) * (middle.y - from.y) / (to.y - from.y) > middle.x)
            windings += from.y <= middle.y ? 1 : -1;
    });
    return std::abs(windings) > edges;
}

// One region of the rings on both sides of a border: what runs both ways along it goes. The clipping library
// leaves gaps and overlaps where outlines share an edge.
PlanRings joinedAtBorder(PlanRings rings, double PlanPoint::*axis, double border) {
    double PlanPoint::*const along = axis == &PlanPoint::x ? &PlanPoint::y : &PlanPoint::x;
    PlanRings result;
    std::multimap<double, PlanPoints> paths; // from the border to the border, by where they begin
    std::map<double, int> edges; // along the border: how many begin at a place, less those that end there
    for (PlanPoints& ring : rings) {
        const auto start = std::ranges::find(ring, border, axis);
        if (start == ring.end()) {
            result.push_back(std::move(ring));
            continue;
        }
        std::rotate(ring.begin(), start, ring.end());
        ring.push_back(ring.front());
        for (auto from = ring.begin(), to = from; from + 1 != ring.end(); from = to) {
            to = std::ranges::find(from + 1, ring.end(), border, axis);
            if (to == from + 1) {
                ++edges[*from.*along];
                --edges[*to.*along];
            } else {
                paths.emplace(*from.*along, PlanPoints(from, to + 1));
            }
        }
    }

    std::erase_if(edges, [](const auto& place) { return place.second == 0; });
    int upwards = 0; // of the edges that pass a place, less those downwards
    for (auto at = edges.begin(); at != edges.end(); ++at) {
        upwards += at->second;
        for (int i = 0; i < std::abs(upwards); ++i) {
            PlanPoints edge(2);
            edge[0].*axis = edge[1].*axis = border;
            edge[upwards < 0].*along = at->first;
            edge[upwards > 0].*along = std::next(at)->first;
            paths.emplace(edge[0].*along, std::move(edge));
        }
    }

    while (!paths.empty()) {
        PlanPoints ring;
        const double start = paths.begin()->first;
        double end = start;
        do {
            const auto path = paths.find(end);
            ring.insert(ring.end(), path->second.begin(), path->second.end() - 1);
            end = path->second.back().*along;
            paths.erase(path);
        } while (end != start);
        if (ring.size() > 2)
            result.push_back(std::move(ring));
    }
    return result;
}
} // namespace

PlanRings OpenRegion::take(const PlanRings& region) {
    if (!PlanBox(region).overlaps(box_))
        return {};
    if (isBoxCovered(box_, region))
        return std::exchange(*this, OpenRegion({})).rest();
    if (halves_.empty() && !isCutFor(region))
        return takeWhole(region);
    constexpr double margin = 0.1; // keeps the region's new edges off the border
    return joined(halves_[0].take(cutRegion(region, border_ + margin, KeepSide::Below)),
                  halves_[1].take(cutRegion(region, border_ - margin, KeepSide::Above)));
}

PlanRings OpenRegion::rest() const {
    return halves_.empty() ? open_ : joined(halves_[0].rest(), halves_[1].rest());
}

PlanRings OpenRegion::takeWhole(const PlanRings& region) {
    const PlanBox box(region);
    const auto far = std::ranges::partition(open_, [&](const PlanPoints& ring) {
                         return PlanBox(ring).overlaps(box);
                     }).begin();
    const PlanRings near(std::move_iterator(open_.begin()), std::move_iterator(far));
    open_.erase(open_.begin(), far);
    if (near.empty())
        return {};
    std::ranges::move(differenceOfRegions(near, region), std::back_inserter(open_));
    return intersectionOfRegions(region, near);
}

// Where much is open it is cut through its middle, across the fewer edges.
bool OpenRegion::isCutFor(const PlanRings& region) {
    constexpr size_t maximumEdges = 100; // the fastest, as measured
    constexpr double minimumSize = 0.5;
    size_t edges = 0, fewestCuts = SIZE_MAX;
    for (double PlanPoint::*axis : {&PlanPoint::x, &PlanPoint::y}) {
        // Clipping keeps such a place as it is.
        const double middle = std::round((box_.lowest.*axis + box_.highest.*axis) * 32) / 64;
        size_t cuts = 0;
        edges = 0;
        for (const PlanRings* rings : {&region, &std::as_const(open_)})
            forEachEdge(*rings, [&](const PlanPoint& from, const PlanPoint& to) {
                ++edges;
                cuts += (from.*axis < middle) != (to.*axis < middle);
            });
        if (cuts < fewestCuts && box_.highest.*axis - box_.lowest.*axis >= minimumSize) {
            fewestCuts = cuts;
            axis_ = axis;
            border_ = middle;
        }
    }
    if (edges <= maximumEdges || fewestCuts == SIZE_MAX)
        return false;
    for (const KeepSide side : {KeepSide::Below, KeepSide::Above})
        halves_.emplace_back(cutRegion(open_, border_, side));
    open_.clear();
    return true;
}

PlanRings OpenRegion::cutRegion(const PlanRings& region, double level, KeepSide side) const {
    PlanRings part;
    for (const PlanPoints& ring : region)
        if (PlanPoints cut = clipRingToLevel(ring, level, side, axis_); cut.size() > 2)
            part.push_back(std::move(cut));
    return joinedAtBorder(std::move(part), axis_, level);
}

PlanRings OpenRegion::joined(PlanRings below, PlanRings above) const {
    if (below.empty() || above.empty())
        return std::move(below.empty() ? above : below);
    std::ranges::move(above, std::back_inserter(below));
    below = joinedAtBorder(std::move(below), axis_, border_);
    checkShapeCount(below.size());
    return below;
}
