/*
 * Draws the contours of the seabed in the site layer and writes the depth on long major ones. The
 * levels come from the depth range; each contour is projected, drawn and then measured on the
 * canvas to decide about its label.
 */
#include "Sketch/SketchScene.h"

void SketchScene::renderContours() {
    const DepthRange range = content_.seabed.depthRange();
    const std::vector<double> levels = seabedContourLevels(range.minimum, range.maximum);
    const double interval = levels.size() < 2 ? 5 : levels.back() - levels[levels.size() - 2];
    for (const SeabedContour& contour : content_.seabed.contourLines(levels)) {
        // With levels 5, 10 and 15 the interval is 5 and just the 10 is major; from 10 m apart
        // every contour is.
        const bool isMajor = interval >= 10 || std::abs(std::fmod(contour.level, 10)) < 1e-6;
        PlanPoints points = contour.points;
        if (contour.isClosed && !points.empty())
            points.push_back(points.front());
        const CanvasPath path = projectPoints(points);

        SketchPrimitive line = makePolylinePrimitive(path, colorFromRGB24(0x1864AB), isMajor ? 1.1 : 0.6);
        line.opacity = isMajor ? 0.8 : 0.55;
        addPrimitive(std::move(line), {.layer = SketchLayer::site, .sublayer = sublayerAboveBands()});

        double length = 0;
        for (size_t i = 2; i + 1 < path.size(); i += 2)
            length += std::hypot(path[i] - path[i - 2], path[i + 1] - path[i - 1]);
        // The middle by count of points, not by length; path holds two numbers for each.
        const size_t middle = points.size() / 2;
        if (isMajor && length > 8 * options_.textSize)
            addLabel({.x = path[2 * middle],
                      .y = path[2 * middle + 1],
                      .text = depthLabelText(contour.level),
                      .size = 0.75 * options_.textSize,
                      .isDroppable = true});
    }
}
