/*
 * Draws the ground of a view from the side: a relief of terraces or slopes, and the steps at the
 * edges of depth bands. SeabedPainter takes as many cells as the frame needs and adds a face for
 * each top or slope, plus the sides that face the viewer, with the distance as the key for
 * sorting. Slopes first need a lattice of corners, which neighbouring cells and the cuts at the
 * border share, so that their edges meet. renderBandSides doesn't use the painter: it follows the
 * outlines of a band and compares the ground on both sides of them.
 */
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// Of the outlines of neighbouring faces: with thinner ones the paper shines through between them, at the
// latest when the host makes the picture smaller.
constexpr double seamWidth = 1.5;

constexpr PlanPoint directions[] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}}; // south, north, west, east

// The relief from the side, as terraces or as a slope.
class SeabedPainter {
public:
    // Members are initialised in the order of their declaration, and cellsFor reads seabed_, so
    // seabed_, width_ and height_ must stay declared before columns_ and rows_.
    explicit SeabedPainter(SketchScene& scene)
        : scene_(scene), seabed_(scene.content().seabed), width_(scene.content().width),
          height_(scene.content().height), floor_(scene.content().lowestElevation),
          columns_(cellsFor(width_, seabed_.columns)), rows_(cellsFor(height_, seabed_.rows)),
          natureAreas_(seabed_.cellCount()) {
        // A later area overwrites an earlier one in the cells they share. A cell without any keeps
        // a null pointer, which groundColor checks.
        for (const SketchArea& area : scene.content().natureAreas)
            for (const CellRange cells : seabed_.cellsInside(area.outline.ring()))
                std::fill(natureAreas_.begin() + cells.begin, natureAreas_.begin() + cells.end, &area);
    }

    // Each cell a column with the sides that can be seen.
    void paintBlocks() {
        for (uint32_t row = 0; row < rows_; ++row)
            for (uint32_t column = 0; column < columns_; ++column)
                paintBlock(column, row);
    }

    void paintSlopes() {
        // One more line than cells in both directions, row by row as cornerAt expects: 4 × 4 cells
        // have 25 corners. paintSlope and paintSkirt read them, so the list must be complete
        // before the loops below.
        corners_.reserve(size_t{columns_ + 1} * (rows_ + 1));
        for (uint32_t row = 0; row <= rows_; ++row)
            for (uint32_t column = 0; column <= columns_; ++column) {
                const double x = lineAt(column, width_), y = lineAt(row, height_);
                corners_.push_back({x, y, -seabed_.depthAt(x, y)});
            }
        for (uint32_t row = 0; row < rows_; ++row)
            for (uint32_t column = 0; column < columns_; ++column)
                paintSlope(column, row);
        for (const PlanPoint& direction : directions)
            paintSkirt(direction);
    }

private:
    uint32_t cellsFor(double side, uint32_t count) const {
        // A frame 35 m high with cells of 10 m needs 4 rows, the last one cut. The small deduction
        // keeps a rounding error, as in 4.0000000001, from adding a row with hardly any height.
        const double needed = std::max(1.0, std::ceil(side / seabed_.cell - 1e-9));
        return needed < count ? static_cast<uint32_t>(needed) : count;
    }
    // Where a cell begins; the frame may cut the last one.
    double lineAt(uint32_t index, double side) const { return std::min(index * seabed_.cell, side); }

    static DrawKey keyAt(double depth) { return {.layer = SketchLayer::site, .order = 1, .depth = depth}; }

    SketchColor groundColor(PlanPoint point, double depth) const {
        const SeabedNature nature = seabed_.natureAt(point.x, point.y);
        const SketchColor color = nature == SeabedNature::None
                                      ? scene_.depthColor(depth)
                                      : scene_.fillStyleColor(seabedNatureName(nature), depth);
        const SketchArea* area = natureAreas_[seabed_.nearestCellTo(point.x, point.y)];
        return area ? blendColors(color, scene_.natureAreaColor(*area), SketchScene::natureAreaOpacity)
                    : color;
    }

    // Far ground fades into the water.
    SketchColor withHaze(SketchColor color, double viewDepth) const {
        const double nearest = scene_.camera().nearestViewDepth;
        // Without a range the division below would be one by zero; the negated comparison catches
        // NaN as well.
        const double range = scene_.camera().farthestViewDepth - nearest;
        if (scene_.options().theme != SketchTheme::Illustrated || !(range > 0))
            return color;
        return blendColors(color, colorFromRGB24(0xA9D7E6),
                           0.35 * std::clamp((viewDepth - nearest) / range, 0.0, 1.0));
    }

    // At the lowest elevation beside the relief.
    double blockElevation(int64_t column, int64_t row) const {
        if (column < 0 || row < 0 || column >= columns_ || row >= rows_)
            return floor_;
        return -seabed_.depthAt(seabed_.centerOf(static_cast<uint32_t>(column)),
                                seabed_.centerOf(static_cast<uint32_t>(row)));
    }

    void paintBlock(uint32_t column, uint32_t row) {
        const double x0 = lineAt(column, width_), x1 = lineAt(column + 1, width_);
        const double y0 = lineAt(row, height_), y1 = lineAt(row + 1, height_);
        const double top = blockElevation(column, row);
        const double viewDepth = scene_.viewDepth({(x0 + x1) / 2, (y0 + y1) / 2, top});
        const SketchColor color =
            withHaze(groundColor({seabed_.centerOf(column), seabed_.centerOf(row)}, -top), viewDepth);
        for (const auto& [dx, dy] : directions) {
            if (!scene_.facesViewer(dx, dy))
                continue;
            // The cast makes the sum signed: beside column 0 it gives -1, which blockElevation
            // takes for outside, where uint32_t would wrap round.
            const double bottom =
                blockElevation(column + static_cast<int64_t>(dx), row + static_cast<int64_t>(dy));
            // A neighbour as high or higher hides the side. Of 16 level cells seen straight from
            // one side, the 4 at that border get one, which makes 20 faces.
            if (!(bottom < top - 1e-6))
                continue;
            // The ends of the edge on that side: {x1, y0} and {x1, y1} for east, {x0, y0} and {x1,
            // y0} for south.
            const PlanPoint a{dx > 0 ? x1 : x0, dy > 0 ? y1 : y0}, b{dx < 0 ? x0 : x1, dy < 0 ? y0 : y1};
            const bool isCut = bottom <= floor_ + 1e-6; // the border, where the ground itself shows
            const SketchColor side = scaleColor(isCut ? profileGroundColor(scene_.options().theme) : color,
                                                lightOnSide(dx, dy) * 0.15 + 0.72);
            // Sides and top share one depth, so that a column is sorted as a whole among the
            // others.
            scene_.addFace({{a.x, a.y, top}, {b.x, b.y, top}, {b.x, b.y, bottom}, {a.x, a.y, bottom}}, side,
                           scaleColor(side, 0.85), 0.4, keyAt(viewDepth));
        }
        scene_.addFace({{x0, y0, top}, {x1, y0, top}, {x1, y1, top}, {x0, y1, top}}, color,
                       scaleColor(color, 0.88), 0.4, keyAt(viewDepth));
    }

    const ScenePoint& cornerAt(uint32_t column, uint32_t row) const {
        return corners_[size_t{row} * (columns_ + 1) + column];
    }

    void paintSlope(uint32_t column, uint32_t row) {
        // Round the cell from its southwest corner: a lies opposite c and b opposite d, which
        // lightOn relies on.
        const ScenePoint &a = cornerAt(column, row), &b = cornerAt(column + 1, row);
        const ScenePoint &c = cornerAt(column + 1, row + 1), &d = cornerAt(column, row + 1);
        const ScenePoint center{(a.x + c.x) / 2, (a.y + c.y) / 2, (a.z + b.z + c.z + d.z) / 4};
        const double viewDepth = scene_.viewDepth(center);
        // Shaded first and hazed afterwards, so that the shading fades with the distance too. A
        // light of 0.7276 leaves 0.6 + 0.45 * 0.7276 = 0.927 of the colour.
        const SketchColor color = withHaze(
            scaleColor(groundColor({center.x, center.y}, -center.z), 0.6 + 0.45 * lightOn(a, b, c, d)),
            viewDepth);
        scene_.addFace({a, b, c, d}, color, color, seamWidth, keyAt(viewDepth));
    }

    // By the product of the diagonals.
    double lightOn(const ScenePoint& a, const ScenePoint& b, const ScenePoint& c, const ScenePoint& d) const {
        // Seen from above the cell is a rectangle, so its diagonals are (dx, dy, rise) and (-dx,
        // dy, otherRise). If b and c lie 10 m higher in a cell of 10 m, without exaggeration, the
        // rises are 10 and -10 and the normal is (-200, 0, 200): up and to the west, away from the
        // higher ground.
        const double dx = c.x - a.x, dy = c.y - a.y, exaggeration = scene_.camera().exaggeration;
        const double rise = (c.z - a.z) * exaggeration, otherRise = (d.z - b.z) * exaggeration;
        const ScenePoint normal{dy * (otherRise - rise), -dx * (rise + otherRise), 2 * dx * dy};
        // Keeps a cell without any area from dividing by zero.
        const double length =
            std::max(std::sqrt(normal.x * normal.x + normal.y * normal.y + normal.z * normal.z), 1e-12);
        return lightOnFace({normal.x / length, normal.y / length, normal.z / length});
    }

    // The cut through the ground along one side of the frame.
    void paintSkirt(const PlanPoint& direction) {
        if (!scene_.facesViewer(direction.x, direction.y))
            return;
        const SketchColor color = scaleColor(profileGroundColor(scene_.options().theme),
                                             lightOnSide(direction.x, direction.y) * 0.15 + 0.75);
        const bool isAlongX = direction.x == 0;
        const auto cornerOnSide = [&](uint32_t index) {
            return isAlongX ? cornerAt(index, direction.y < 0 ? 0 : rows_)
                            : cornerAt(direction.x < 0 ? 0 : columns_, index);
        };
        for (uint32_t i = 0; i < (isAlongX ? columns_ : rows_); ++i) {
            const ScenePoint &a = cornerOnSide(i), &b = cornerOnSide(i + 1);
            const ScenePoints face{a, b, {b.x, b.y, floor_}, {a.x, a.y, floor_}};
            // The nearest of the four corners and a little less, so that the cut counts as nearer
            // than each corner of its own.
            double depth = INFINITY;
            for (const ScenePoint& corner : face)
                depth = std::min(depth, scene_.viewDepth(corner));
            scene_.addFace(face, color, color, seamWidth, keyAt(depth - 0.001));
        }
    }

    SketchScene& scene_;
    const SeabedGrid& seabed_;
    const double width_;
    const double height_;
    const double floor_;
    const uint32_t columns_;
    const uint32_t rows_;
    std::vector<const SketchArea*> natureAreas_; // the topmost over each cell
    ScenePoints corners_;                        // of the cells, with the ground's elevation
};

// Beside the frame there is nothing down to the lowest elevation.
double elevationBeside(const SketchScene& scene, PlanPoint point) {
    const SketchContent& content = scene.content();
    const bool isInFrame =
        point.x >= 0 && point.y >= 0 && point.x <= content.width && point.y <= content.height;
    return isInFrame ? scene.groundElevation(point) : content.lowestElevation;
}

// Cuts a line where a value along it changes, and tells of each part its fractions of the length and the
// value. It looks at so many places.
template <class Value, class Use>
void forEachEvenPart(double places, Value valueAt, Use use) {
    // Looks at the middle of each place: with 4 places at 0.125, 0.375, 0.625 and 0.875. A part
    // that lies between two of these goes unnoticed. Values are compared exactly, so valueAt
    // should be constant in pieces.
    double begin = 0, value = valueAt(0.5 / places);
    for (double i = 1; i < places; ++i) {
        double before = (i - 0.5) / places, after = (i + 0.5) / places;
        const double next = valueAt(after);
        if (next == value)
            continue;
        // The old value stays at before, another one at after. A change at 0.5 is first held
        // between 0.375 and 0.625; 12 halvings narrow that to 0.25 / 4096, about 0.00006 of the
        // length.
        for (int halving = 0; halving < 12; ++halving) {
            const double middle = (before + after) / 2;
            (valueAt(middle) == value ? before : after) = middle;
        }
        use(begin, after, value);
        begin = after;
        value = next;
    }
    // The rest up to the end, which is the whole line if nothing has changed.
    use(begin, 1, value);
}
} // namespace

void SketchScene::renderSeabedBlocks() {
    SeabedPainter(*this).paintBlocks();
}

void SketchScene::renderSeabedSurface() {
    SeabedPainter(*this).paintSlopes();
}

// Where the ground beside a band lies lower, its edge is a step that can be seen from that side.
void SketchScene::renderBandSides(const DepthBand& band) {
    const double side = std::max(content_.width, content_.height);
    // For a frame of 100 m the ground is read 0.01 m beside the edge and every 1.6 m or closer
    // along it: an edge of 60 m gets 39 places.
    const double distance = std::max(0.01, 0.0001 * side), longestStep = side / 64;
    for (const PlanPoints& ring : band.rings)
        for (size_t i = 0; i < ring.size(); ++i) {
            const PlanPoint &p = ring[i], &q = ring[(i + 1) % ring.size()];
            const double dx = q.x - p.x, dy = q.y - p.y, length = std::hypot(dx, dy);
            if (length < 1e-9)
                continue;
            // Rings may run either way round, so the normal is turned to the viewer. If neither
            // direction faces the viewer, the edge is seen end on and has no side to show.
            PlanPoint normal{dy / length, -dx / length};
            if (!facesViewer(normal.x, normal.y))
                normal = {-normal.x, -normal.y};
            if (!facesViewer(normal.x, normal.y))
                continue;
            const auto pointAt = [&](double part) { return PlanPoint{p.x + part * dx, p.y + part * dy}; };
            // The band's own level where no side can be seen.
            const auto footAt = [&](double part) {
                const PlanPoint point = pointAt(part);
                const auto elevationAt = [&](double way) {
                    return elevationBeside(*this, {point.x + way * normal.x, point.y + way * normal.y});
                };
                // Behind the edge must lie the band itself. At the far edges of a band the normal
                // points into it, other ground lies behind, and no side is drawn. For a plateau at
                // -5 m before a terrace at -10 m, the ground behind is -5, the foot -10 and the
                // wall 5 m high.
                const bool isEdge = std::abs(elevationAt(-distance) - band.level) < 1e-6;
                return isEdge ? std::min(elevationAt(distance), band.level) : band.level;
            };
            // Different terraces may lie before one edge.
            const double places = std::clamp(std::ceil(length / longestStep), 1.0, 64.0);
            forEachEvenPart(places, footAt, [&](double begin, double end, double foot) {
                if (band.level - foot < 1e-6)
                    return;
                const WallExtent extent{band.level, foot};
                addUprightFace({.from = pointAt(begin),
                                .to = pointAt(end),
                                .start = extent,
                                .end = extent,
                                .color = scaleColor(band.color, lightOnSide(normal.x, normal.y) * 0.15 + 0.8),
                                .item = band.id});
            });
        }
}
