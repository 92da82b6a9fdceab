/*
 * Scatters small marks over the visible part of the map, at most one motif per lattice cell.
 * render() walks the cells and sets the current column, row and place, which draw(), addMarks()
 * and the shape helpers then read. addMarks() asks groupAt() for the bottom under the place and
 * collects rings under that group. Only after the walk does addShape() turn each group into a
 * single primitive of the scene, with its colour and draw key.
 */
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <map>
#include <numbers>
#include <tuple>

// Small marks that look drawn by hand and tell the kind of bottom. Each has its place in a lattice of the
// canvas, which together with the sketch's id decides everything about it: moving an item leaves all other
// marks alone.

namespace {
constexpr double maximumCells = 8000;

class BottomTextures {
public:
    explicit BottomTextures(SketchScene& scene)
        : scene_(scene), content_(scene.content()), camera_(scene.camera()),
          isSlate_(scene.options().theme == SketchTheme::Slate) {
        // Kept in the order of content_.natureAreas, because groupAt() uses one index for both
        // lists.
        for (const SketchArea& area : content_.natureAreas)
            natureSublayers_.push_back(scene.natureSublayer(area));
    }

    void render() {
        const CanvasBox& viewport = scene_.options().viewport;
        // The part of the map inside the viewport. The origin is the map's lower left corner, so
        // its top lies at originY minus the scaled height.
        const CanvasBox box{std::max(viewport.left, camera_.originX),
                            std::max(camera_.originY - content_.height * camera_.scale, viewport.top),
                            std::min(camera_.originX + content_.width * camera_.scale, viewport.right),
                            std::min(viewport.bottom, camera_.originY)};
        // A map wholly outside the viewport gives a negative width or height and ends here.
        if (!(box.width() > 0 && box.height() > 0))
            return;
        cell_ = std::max(7.0, 0.8 * scene_.options().textSize);
        // Bounds the work on large canvases. For 1600 by 1000 pixels and text size 12, the cell
        // grows from 9.6 to 12 and then 15, which leaves about 7111 cells.
        while (box.width() * box.height() / (cell_ * cell_) > maximumCells)
            cell_ *= 1.25;
        unit_ = 0.12 * cell_;

        // Cells count from the camera's origin rather than the edge of the box, so panning keeps
        // each mark on its spot of the map. Rows above the origin are negative.
        const auto first = [&](double position, double origin) {
            return static_cast<int32_t>(std::floor((position - origin) / cell_));
        };
        const auto last = [&](double position, double origin) {
            return static_cast<int32_t>(std::ceil((position - origin) / cell_));
        };
        for (row_ = first(box.top, camera_.originY); row_ <= last(box.bottom, camera_.originY); ++row_)
            for (column_ = first(box.left, camera_.originX); column_ <= last(box.right, camera_.originX);
                 ++column_) {
                // For draws from 0 to 1 the place stays within the middle 0.8 of its cell. With
                // column 3, cell 10, origin 50 and a draw of 0.75, x is (0.2 + 3 + 0.5) * 10 + 50
                // = 87.
                x_ = ((draw(1) - 0.5) * 0.8 + column_ + 0.5) * cell_ + camera_.originX;
                y_ = ((draw(2) - 0.5) * 0.8 + row_ + 0.5) * cell_ + camera_.originY;
                if (x_ >= box.left && x_ <= box.right && y_ >= box.top && y_ <= box.bottom)
                    addMarks();
            }
        // Moves the rings out, so an object can render only once.
        for (auto& [group, rings] : marks_)
            addShape(group, std::move(rings));
    }

private:
    struct Group {
        std::string kind;
        int32_t level = 0;
        bool isInNatureArea = false;
        bool isLight = false; // the second colour of corals
        // Has to compare every field: groups that tie share one primitive, and with it one colour
        // and one draw key.
        bool operator<(const Group& other) const {
            return std::tie(kind, level, isInNatureArea, isLight) <
                   std::tie(other.kind, other.level, other.isInNatureArea, other.isLight);
        }
    };

    // Depends on the cell, the seed and the number alone, so the order of calls doesn't matter.
    // Reusing a number within a cell repeats its value; an independent choice needs a new one.
    // Negative indexes wrap to distinct unsigned values.
    double draw(int number) const {
        return latticeHash(static_cast<uint32_t>(column_), static_cast<uint32_t>(row_), scene_.options().seed,
                           static_cast<uint32_t>(number));
    }

    // The bottom under a point; an empty kind has no marks.
    Group groupAt(PlanPoint point) const {
        Group group;
        if (content_.hasSeabed()) {
            group.kind = seabedNatureName(content_.seabed.natureAt(point.x, point.y));
        } else {
            if (const SketchArea* area = scene_.depthAreaAt(point))
                group.kind = area->kind;
            if (group.kind.empty() && !content_.backgroundFile.empty())
                return group;
            group.level = scene_.levelIndex(scene_.groundElevation(point));
        }
        // Runs through all areas without stopping, so the last one that contains the point wins
        // where several overlap.
        for (size_t i = 0; i < content_.natureAreas.size(); ++i)
            if (const SketchArea& area = content_.natureAreas[i];
                pointInBoundedPolygon(area.outline, point)) {
                group.kind = area.kind;
                group.level = natureSublayers_[i]; // below it the area would hide its own marks
                group.isInNatureArea = true;
            }
        return group;
    }

    void addMarks() {
        // Back from canvas to plan, with y flipped: 100 pixels above the origin at scale 20 is 5
        // on the plan.
        Group group =
            groupAt({(x_ - camera_.originX) / camera_.scale, (camera_.originY - y_) / camera_.scale});
        const std::string& kind = group.kind;
        // One draw decides whether the cell gets a mark at all; the limits below set how dense
        // each kind looks. A kind without a branch stays bare.
        const double chance = draw(3);
        if (kind == "sand" && chance < 0.6) {
            addPolygon(marks_[group], x_, y_, 0.55 * unit_, 4);
        } else if (kind == "mud" && chance < 0.5) {
            addStroke(marks_[group], -2, 0, 2, 0, 0.5);
        } else if (kind == "rubble" && chance < 0.65) {
            // The radius runs from 0.8 to 1.4 units, and the corners from 3 to 5, for draws below
            // 1.
            addPolygon(marks_[group], x_, y_, (0.6 * draw(5) + 0.8) * unit_,
                       3 + static_cast<int>(3 * draw(6)));
        } else if (kind == "rock" && chance < 0.55) {
            addStroke(marks_[group], -2.2, 1.2, 0.6, -1.6, 0.45);
            addStroke(marks_[group], -0.6, 1.6, 2.2, -1.2, 0.45);
        } else if (kind == "coral" && chance < 0.5) {
            const double size = (0.3 * draw(5) + 0.6) * unit_;
            std::vector<CanvasPath>& rings = marks_[group];
            addPolygon(rings, x_ - 1.6 * size, y_ + 0.5 * size, size, 7);
            addPolygon(rings, x_ + 1.6 * size, y_ + 0.6 * size, 0.9 * size, 7);
            // Puts the third blob into a group of its own that sorts after the darker pair. On
            // slate the flag stays false, and all three share one shape.
            group.isLight = !isSlate_;
            addPolygon(marks_[group], x_, y_ - 0.9 * size, 1.15 * size, 8);
        } else if ((kind == "seagrass" || kind == "kelp") && chance < 0.6) {
            const double length = (kind == "kelp" ? 4.2 : 3.2) * unit_;
            for (int blade = -1; blade <= 1; ++blade) {
                const double foot = x_ + 0.7 * blade * unit_;
                // Minus a quarter turn points up, as y grows downwards. The outer blades lean 0.45
                // radians to their sides, and the draw shifts each by up to 0.15, too little for
                // neighbours to swap directions.
                const double angle = 0.45 * blade - std::numbers::pi / 2 + (draw(blade + 7) - 0.5) * 0.3;
                marks_[group].push_back({foot - 0.25 * unit_, y_, foot + length * std::cos(angle),
                                         y_ + length * std::sin(angle), foot + 0.25 * unit_, y_});
            }
        }
    }

    // The turn comes from the cell's draw 4, so all polygons of one mark are turned alike.
    void addPolygon(std::vector<CanvasPath>& rings, double x, double y, double radius, int corners) const {
        appendRegularPolygonRing(rings, x, y, radius, corners, draw(4) * std::numbers::pi);
    }

    // In units from the place of the mark.
    void addStroke(std::vector<CanvasPath>& rings, double fromX, double fromY, double toX, double toY,
                   double width) const {
        appendSegmentBar(rings, {x_ + fromX * unit_, y_ + fromY * unit_},
                         {x_ + toX * unit_, y_ + toY * unit_}, width * unit_);
    }

    void addShape(const Group& group, std::vector<CanvasPath> rings) {
        SketchColor color = colorFromRGB24(0x4A4A4A);
        // The slate theme uses one grey for everything; otherwise marks take a darker tone of
        // their bottom's own fill, except the light coral.
        if (!isSlate_)
            color = group.isLight ? colorFromRGB24(0xF6B8A4)
                                  : scaleColor(scene_.fillStyleColor(group.kind, 0), 0.68);
        SketchPrimitive shape = makePolygonPrimitive(std::move(rings), color);
        shape.opacity = isSlate_ ? 0.75 : 0.85;
        constexpr double aboveTheRelief = -500'000'000;
        // Smaller depths are nearer to the viewer. Marks of a nature area take the extreme, those
        // on a relief a value far below real distances, and those on flat bands need none.
        scene_.addPrimitive(std::move(shape), {.layer = SketchLayer::site,
                                               .sublayer = group.level,
                                               .order = group.isInNatureArea ? 1 : 0,
                                               .depth = group.isInNatureArea   ? -INFINITY
                                                        : content_.hasSeabed() ? aboveTheRelief
                                                                               : 0});
    }

    SketchScene& scene_;
    const SketchContent& content_;
    const SketchCamera& camera_;
    const bool isSlate_;
    std::vector<int32_t> natureSublayers_;
    std::map<Group, std::vector<CanvasPath>> marks_;

    double cell_ = 0; // pixels
    double unit_ = 0;
    // Set these before calling draw() or addMarks(), which take no cell as an argument.
    int32_t column_ = 0; // of the mark at hand, and its place
    int32_t row_ = 0;
    double x_ = 0;
    double y_ = 0;
};
} // namespace

void SketchScene::renderBottomTextures() {
    // A fresh object for each call starts with no collected marks.
    BottomTextures(*this).render();
}
