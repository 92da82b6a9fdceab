#pragma once

#include "Sketch/SketchScene.h"

// What a drawing shows in a part of the canvas besides the ground, to find where a legend or a photo hides
// the least of it.
class SketchSights {
public:
    // Of a symbol, a photo or a piece of a route. Objects and names can lose a part.
    static constexpr double important = 1;

    // What has been drawn so far.
    SketchSights(const SketchScene& scene, const CanvasBox& part);

    // How much of it a box would hide; from the limit on it doesn't matter.
    double weightUnder(const CanvasBox& box, double limit) const;

    void addBox(const CanvasBox& box, double weight) { add({.box = box, .weight = weight}); }

private:
    struct Sight {
        bool crosses(const CanvasBox& other) const;

        CanvasBox box{};
        double weight = 0;
        bool isLine = false;
        PlanPoint from{0, 0}; // of a line, on the canvas
        PlanPoint to{0, 0};
    };

    void addLine(PlanPoint from, PlanPoint to);
    void add(const Sight& sight);

    const CanvasBox part_;
    std::vector<Sight> sights_;
};
