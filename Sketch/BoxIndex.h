#pragma once

#include "Sketch/SketchGeometry.h"

#include <span>

// Finds the boxes that overlap another one without a look at all of them, however they lie: a tree in which
// each node halves its boxes by where they begin. No side of a box may be NaN.
class BoxIndex {
public:
    BoxIndex() = default;
    explicit BoxIndex(const std::vector<CanvasBox>& boxes);

    // Calls `visit` with the place of each of them in the list, in no order that means anything.
    template <class Visit>
    void forEachOverlapping(const CanvasBox& box, Visit visit) const {
        for (size_t i = 0; i < nodes_.size();) {
            const Node& node = nodes_[i];
            const bool overlaps = node.box.overlaps(box);
            if (overlaps && node.end == i + 1)
                visit(node.place);
            i = overlaps ? i + 1 : node.end;
        }
    }

private:
    struct Node {
        CanvasBox box{};
        uint32_t end = 0;   // its last descendant is the node before
        uint32_t place = 0; // of a leaf's box in the list
    };

    void addNode(std::span<uint32_t> places, const std::vector<CanvasBox>& boxes);

    std::vector<Node> nodes_;
};
