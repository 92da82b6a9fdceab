/*
 * Builds the tree as a flat list in which each node comes before its descendants, so that a search
 * skips a subtree by jumping to its end.
 */
#include "Sketch/BoxIndex.h"

#include <algorithm>
#include <numeric>

BoxIndex::BoxIndex(const std::vector<CanvasBox>& boxes) {
    std::vector<uint32_t> places(boxes.size());
    std::iota(places.begin(), places.end(), 0);
    if (!places.empty())
        addNode(places, boxes);
}

void BoxIndex::addNode(std::span<uint32_t> places, const std::vector<CanvasBox>& boxes) {
    const size_t node = nodes_.size(), half = places.size() / 2;
    nodes_.push_back({.place = places[0]});
    for (const uint32_t place : places)
        nodes_[node].box.include(boxes[place]);
    if (half > 0) {
        const bool isWide = nodes_[node].box.width() > nodes_[node].box.height();
        std::ranges::nth_element(places, places.begin() + half, {}, [&](uint32_t place) {
            return isWide ? boxes[place].left : boxes[place].top;
        });
        addNode(places.first(half), boxes);
        addNode(places.subspan(half), boxes);
    }
    // Set after both halves are added; nodes_ may have moved by then, so the node is found by its
    // index.
    nodes_[node].end = static_cast<uint32_t>(nodes_.size());
}
