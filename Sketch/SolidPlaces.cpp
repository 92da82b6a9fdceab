/*
 * Finds the order in which things must be painted so that nearer ones cover those behind them.
 * Places are collected first, then buildIndex stores their canvas boxes, and only then can the two
 * queries run, since the index answers with positions in places. Both queries look only at pairs
 * whose boxes overlap and let hidingBetween judge each pair from footprints, the camera and
 * elevations. orderFromBehind turns the answers into a sequence, while depthBefore turns them into
 * a depth key for one more thing.
 */
#include "Sketch/SolidPlaces.h"

#include "Sketch/SketchScene.h"

#include <algorithm>
#include <set>
#include <tuple>

namespace {
// Whether a side of one footprint parts it from another, and on whose side the viewer stands: 1 when the
// other one lies behind, -1 when it lies before it, 0 when no side does.
int placeBeside(const PlanPoints& footprint, const PlanPoints& other, const SketchCamera& camera) {
    for (size_t i = 0; i < footprint.size(); ++i) {
        const PlanPoint &p = footprint[i], &q = footprint[(i + 1) % footprint.size()];
        // Points to the right of the side, which is outwards in a counterclockwise footprint: (0,
        // 0) to (1, 0) gives (0, -1). A footprint of two points is walked there and back, so both
        // of its faces are tried.
        const PlanPoint outwards{q.y - p.y, p.x - q.x};
        const double away = outwards.x * camera.azimuthSine + outwards.y * camera.azimuthCosine;
        // A side seen edge-on can't tell what is behind it, hence the limit. Footprints that only
        // touch still count as parted.
        if (std::abs(away) > 1e-9 && std::ranges::all_of(other, [&](PlanPoint point) {
                return outwards.x * (point.x - p.x) + outwards.y * (point.y - p.y) >= 0;
            }))
            return away > 0 ? 1 : -1;
    }
    return 0;
}

// Of two things whose boxes overlap, which can hide a part of the other one.
struct Hiding {
    bool byFirst = false;
    bool bySecond = false;
};
Hiding hidingBetween(const SolidPlace& first, const SolidPlace& second, const SketchCamera& camera) {
    const int placeOfSecond = placeBeside(first.footprint, second.footprint, camera);
    const int placeOfFirst = placeBeside(second.footprint, first.footprint, camera);
    // Seen from straight above, or when no side parts the footprints, only the heights can decide.
    // Both answers may then be false, which leaves the pair without an order.
    if (camera.elevationCosine == 0 || (placeOfSecond == 0 && placeOfFirst == 0))
        return {first.foot > second.middle, second.foot > first.middle};
    // If only one footprint has a parting side, its answer is reversed for the other: 1 and 0 give
    // true and false.
    return {placeOfSecond != 0 ? placeOfSecond > 0 : placeOfFirst < 0,
            placeOfFirst != 0 ? placeOfFirst > 0 : placeOfSecond < 0};
}
} // namespace

void SolidPlaces::buildIndex() {
    std::vector<CanvasBox> boxes;
    for (const SolidPlace& place : places)
        boxes.push_back(place.box);
    index = BoxIndex(boxes);
}

std::vector<uint32_t> SolidPlaces::orderFromBehind(const SketchCamera& camera) const {
    std::vector<std::vector<uint32_t>> laterOnes(places.size());
    std::vector<uint32_t> earlierCounts(places.size()); // of those that the order lacks yet
    const auto paintLater = [&](uint32_t later, uint32_t earlier) {
        laterOnes[earlier].push_back(later);
        ++earlierCounts[later];
    };
    for (uint32_t i = 0; i < places.size(); ++i)
        index.forEachOverlapping(places[i].box, [&](uint32_t other) {
            // Skips the place itself and the second visit of each pair, which would count it
            // twice.
            if (other <= i)
                return;
            const Hiding hiding = hidingBetween(places[i], places[other], camera);
            if (hiding.byFirst)
                paintLater(i, other);
            if (hiding.bySecond)
                paintLater(other, i);
        });

    const auto turnOf = [&](uint32_t i) {
        // Free places come before waiting ones, then the farthest. The position makes each entry
        // unique, as a set drops equal ones. Every place needs at least one key.
        return std::tuple(earlierCounts[i] > 0, -places[i].keys[0].depth, i);
    };
    std::set<decltype(turnOf(0))> turns;
    for (uint32_t i = 0; i < places.size(); ++i)
        turns.insert(turnOf(i));
    std::vector<uint32_t> order;
    // When things hide each other in a circle, no free one is left, and the farthest waiting one
    // is taken, so the loop still ends with every place in the order.
    while (!turns.empty()) {
        order.push_back(std::get<uint32_t>(turns.extract(turns.begin()).value()));
        for (const uint32_t later : laterOnes[order.back()]) {
            // The set holds the entry as it was before the count changes, so it must be built
            // first to be found. For a place already in the order erase finds nothing, which keeps
            // it from being added again.
            const auto turn = turnOf(later);
            if (--earlierCounts[later] == 0 && turns.erase(turn) > 0)
                turns.insert(turnOf(later));
        }
    }
    return order;
}

double SolidPlaces::depthBefore(const SolidPlace& something, const DrawKey& key,
                                const SketchCamera& camera) const {
    double depth = key.depth;
    index.forEachOverlapping(something.box, [&](size_t i) {
        const SolidPlace& other = places[i];
        const auto part = std::ranges::lower_bound(other.keys, key.sublayer, {}, &DrawKey::sublayer);
        // Finding the band by lower_bound relies on keys sorted by sublayer. With a depth of 40, a
        // hidden thing at 30 lowers the result to just under 30, and one at 50 leaves it alone.
        if (part != other.keys.end() && part->sublayer == key.sublayer && part->depth - lineLead < depth &&
            hidingBetween(something, other, camera).byFirst)
            depth = part->depth - lineLead;
    });
    return depth;
}
