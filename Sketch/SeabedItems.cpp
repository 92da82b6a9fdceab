/*
 * Turns the areas, walls and relief items of a sketch into depths and natures of the grid's cells.
 * makeFromSketch starts from an even bottom, paints the areas from the topmost down and then sets
 * the walls into the result. applySketchItems works on cells that already exist and takes the
 * items in their own order, so that a later one shapes what an earlier one left. Both change
 * depths through setDepth, which rounds, keeps the range and ignores NaN; the helpers therefore
 * use NaN for "not given" and "not reached".
 */
#include "Core/Utility/BaseDictionary.h"
#include "Sketch/SeabedBrush.h"
#include "Sketch/SketchItems.h"

#include <numbers>

namespace {
double number(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue = NAN) {
    return BaseDictionary::numberForKey(dictionary, key, defaultValue, BaseObject::NumberTexts::Accept);
}

std::vector<Owned<BaseDictionary>> itemsOf(const PN<BaseDictionary>& sketch) {
    return BaseDictionary::dictionariesForKey(sketch, "items");
}

PN<BaseString> text(const PN<BaseDictionary>& item, KeyRef key) {
    return asBaseString(BaseDictionary::objectForKey(item, key));
}

// A wall between two of its points. To the left of its direction it stands at its top, to the right at its
// foot.
class WallSegment {
public:
    // Keeps references to both points, so the vector that holds them must outlive the segment and
    // must not grow meanwhile.
    WallSegment(const SketchPoint& from, const SketchPoint& to)
        : from_(from), to_(to), dx_(to.x - from.x), dy_(to.y - from.y),
          squaredLength_(dx_ * dx_ + dy_ * dy_) {}

    // The depth that the wall gives to a place beside it; NaN where it doesn't reach.
    double shape(PlanPoint place, double depth, double reach) const {
        // Ends this close together give no direction, and the divisions below would have nothing
        // to divide by.
        if (squaredLength_ < 1e-12)
            return NAN;
        const double x = place.x - from_.x, y = place.y - from_.y;
        const double along = (y * dy_ + x * dx_) / squaredLength_;
        // The signed distance in metres. For a wall from (20, 50) to (80, 50) the place (20.5,
        // 51.5) has 1.5: the side with the larger y is the left one. `along` runs from 0 to 1
        // between the points.
        const double left = (y * dx_ - x * dy_) / std::sqrt(squaredLength_);
        if (!(along >= 0 && along <= 1 && std::abs(left) <= reach))
            return NAN;
        // The left side is only raised to the top and the right side only lowered to the foot;
        // ground that is already shallower or deeper stays. A place exactly on the line counts as
        // the foot's side.
        return left > 0 ? std::min(depth, from_.depth + (to_.depth - from_.depth) * along)
                        : std::max(depth, from_.bottom + (to_.bottom - from_.bottom) * along);
    }

private:
    const SketchPoint& from_;
    const SketchPoint& to_;
    const double dx_;
    const double dy_;
    // Must stay declared after dx_ and dy_: members are initialised in the order of their
    // declaration, and this one is computed from those two.
    const double squaredLength_;
};
// Wide enough that a wall parallel to the grid meets at least one row of cell centres on either
// side, wherever it lies between them.
constexpr double wallReachInCells = 1.5; // to each side

// The points of a wall with the depths of its top and its foot at each.
std::vector<SketchPoint> wallPoints(const PN<BaseDictionary>& wall) {
    const double top = number(wall, "depth", 0);
    const double foot = number(wall, "bottom", top + 10);
    std::vector<SketchPoint> points = parseSketchPoints(wall, "points");
    for (SketchPoint& point : points) {
        if (std::isnan(point.depth))
            point.depth = top;
        // A foot above the top is moved down to it: a point with depth 5 and bottom 2 gets 5 for
        // both.
        point.bottom = std::max(std::isnan(point.bottom) ? foot : point.bottom, point.depth);
    }
    return points;
}

bool isLandWithoutDepth(const PN<BaseDictionary>& area) {
    return std::isnan(number(area, "depth")) && TextView(text(area, "kind")) == landKind;
}

// Paints the areas from the last one to the first: where several lie, the topmost with a depth gives the
// depth.
class AreaPainter {
public:
    // The grid's natures must already have one entry for each cell, as paintBelow writes to them
    // by index.
    explicit AreaPainter(SeabedGrid& grid)
        : grid_(grid), hasDepth_(grid.cellCount()), hasNature_(grid.cellCount()) {}

    void paintBelow(const PN<BaseDictionary>& area) {
        const double depth = isLandWithoutDepth(area) ? usualDepthOfLand : number(area, "depth");
        const SeabedNature nature = seabedNatureFromName(text(area, "kind")).value_or(SeabedNature::None);
        const PlanPoints outline = planPoints(parseSketchPoints(area, "points"));
        // An unknown kind counts as None. Without a depth such an area gives nothing, and so it
        // must not hide what lies below it either.
        if (outline.size() < 3 || (std::isnan(depth) && nature == SeabedNature::None))
            return;
        // An area with a depth takes cellsOf, so that an outline between the cells' centres still
        // shapes a cell. One that only gives a nature takes cellsInside.
        for (const CellRange cells : std::isnan(depth) ? grid_.cellsInside(outline) : grid_.cellsOf(outline))
            for (uint32_t index = cells.begin; index < cells.end; ++index) {
                // Depth and nature are claimed separately: sand without a depth above rock at 5 m
                // gives sand at 5 m.
                const bool givesDepth = !std::isnan(depth) && !hasDepth_[index];
                if (givesDepth) {
                    grid_.setDepth(index, depth);
                    hasDepth_[index] = true;
                }
                // An area that gives the depth hides the natures below it even when it has none itself.
                if (!hasNature_[index] && (givesDepth || nature != SeabedNature::None)) {
                    grid_.nature[index] = nature;
                    hasNature_[index] = true;
                }
            }
    }

private:
    SeabedGrid& grid_;
    std::vector<bool> hasDepth_;
    std::vector<bool> hasNature_;
};

// Those to which an area gives its depth; none for one without a depth.
template <class Visit>
void forEachCellOfArea(const SeabedGrid& grid, const PN<BaseDictionary>& area, Visit visit) {
    const PlanPoints outline = planPoints(parseSketchPoints(area, "points"));
    if (outline.size() < 3 || std::isnan(number(area, "depth")))
        return;
    for (const CellRange cells : grid.cellsOf(outline))
        for (uint32_t index = cells.begin; index < cells.end; ++index)
            visit(index);
}

// From 1 at the middle of what shapes the bottom to 0 where its effect ends.
double falloff(double distance, double reach) {
    // Half a cosine wave, level at both ends so that no edge shows: 0.5 at half the reach. A hump
    // of 4 m on a bottom of 10 m is thus 7 m deep there. The reach must be above 0.
    return (1 + std::cos(std::numbers::pi * std::clamp(distance / reach, 0.0, 1.0))) / 2;
}

// A plateau, hole, hump, ridge or channel: the bottom blends into its depth.
class ReliefShape {
public:
    enum class Change : uint8_t { Any, OnlyRaise, OnlyDeepen };

    ReliefShape(SeabedGrid& grid, const PlanPoints& points, double depth, double reach)
        : grid_(grid), points_(points), depth_(depth), reach_(reach), lines_(grid, points, reach) {}

    // The same index twice gives a line without length, which measures the distance from a single
    // point.
    void addLine(size_t from, size_t to) {
        const PlanPoint a = points_[from], b = points_[to];
        lines_.addLine(a, b, [a, b](size_t, PlanPoint center) -> NearestLines::Nearest {
            return {distanceFromSegment(center, a, b)};
        });
    }
    void addLines() {
        NearestLines::forEachLine(points_.size(), [this](size_t from, size_t to) { addLine(from, to); });
    }
    // -1 is less than any distance from the outline and than a reach of 0. Inner cells thus get
    // the full depth, and with a hard edge they are the only ones that change.
    void addInside() {
        for (const CellRange cells : grid_.cellsInside(points_))
            for (uint32_t index = cells.begin; index < cells.end; ++index)
                lines_.offer(index, {-1});
    }

    void apply(Change change) const {
        lines_.forEachCell([&](size_t index, const NearestLines::Nearest& nearest) {
            if (!(nearest.distance < reach_))
                return;
            const double old = grid_.depths[index];
            // Depths grow downwards, so raising means a smaller number: ground that is already at
            // or beyond the wanted depth stays.
            if ((change == Change::OnlyRaise && old <= depth_) ||
                (change == Change::OnlyDeepen && old >= depth_))
                return;
            const double blended =
                depth_ + (old - depth_) * (1 - falloff(nearest.distance, std::max(reach_, 1e-6)));
            if (blended != old)
                grid_.setDepth(index, blended);
        });
    }

private:
    SeabedGrid& grid_;
    const PlanPoints& points_;
    const double depth_;
    const double reach_;
    NearestLines lines_;
};

// Runs evenly from one depth at the first point to another at the last one.
void applySlope(SeabedGrid& grid, const PlanPoints& points, double depth, double toDepth, double width) {
    // Only the first and the last point count; those between them have no effect.
    const PlanPoint a = points.front(), b = points.back();
    const double dx = b.x - a.x, dy = b.y - a.y, squaredLength = dx * dx + dy * dy;
    if (!(squaredLength > 0))
        return;
    grid.forEachCellNear(a, b, width / 2, [&](size_t index, PlanPoint place) {
        const double x = place.x - a.x, y = place.y - a.y;
        const double along = (x * dx + y * dy) / squaredLength;
        const double aside = std::abs(x * dy - y * dx) / std::sqrt(squaredLength);
        if (!(along >= 0 && along <= 1 && aside < width / 2))
            return;
        const double old = grid.depths[index];
        const double target = depth + along * (toDepth - depth);
        // The middle half of the width has the full depth, and the outer quarters blend into the
        // bottom. With a width of 50, 18.5 m aside is 6 m into the quarter of 12.5 m, where about
        // 53 % of the change remains.
        const double blended =
            aside < width / 4 ? target : old + (target - old) * falloff(aside - width / 4, width / 4);
        if (blended != old)
            grid.setDepth(index, blended);
    });
}

// Of the wall's segments the first one that reaches a cell shapes it.
void applyWall(SeabedGrid& grid, const std::vector<SketchPoint>& points, double reach) {
    const auto shapeWith = [&](size_t to, size_t index) {
        return WallSegment(points[to - 1], points[to])
            .shape(grid.placeOfCell(index), grid.depths[index], reach);
    };
    NearestLines lines(grid, planPoints(points), reach, NearestLines::LineEnds::Flat);
    // A segment offers 0 for the cells that it shapes and infinity for others, with its own number
    // as the value. Of equal offers the first one stays.
    for (size_t to = 1; to < points.size(); ++to)
        lines.addLine(points[to - 1], points[to], [&](size_t index, PlanPoint) -> NearestLines::Nearest {
            return {std::isnan(shapeWith(to, index)) ? INFINITY : 0, static_cast<double>(to)};
        });
    // Depths are written after all segments have made their offers, so no cell is shaped by one
    // segment and then again by the next.
    lines.forEachCell([&](size_t index, const NearestLines::Nearest& nearest) {
        if (nearest.distance > 0)
            return;
        const double depth = shapeWith(static_cast<size_t>(nearest.value), index);
        if (depth != grid.depths[index])
            grid.setDepth(index, depth);
    });
}

void applyRelief(SeabedGrid& grid, const PN<BaseDictionary>& item) {
    using enum ReliefShape::Change;
    const TextView kind = text(item, "kind");
    const double depth = number(item, "depth");
    const PlanPoints points = reliefPoints(item);
    if (points.empty() || std::isnan(depth))
        return;

    if (kind == "hump") {
        ReliefShape shape(grid, points, depth, std::max(number(item, "radius", 5), 0.5));
        shape.addLine(0, 0);
        shape.apply(OnlyRaise);
    } else if ((kind == "ridge" || kind == "channel") && points.size() >= 2) {
        // The width is measured across the whole shape, hence the half. At least one cell wide, it
        // can't slip through between two rows of centres.
        ReliefShape shape(grid, points, depth, std::max(number(item, "width", 6), grid.cell) / 2);
        shape.addLines();
        shape.apply(kind == "ridge" ? OnlyRaise : OnlyDeepen);
    } else if ((kind == "plateau" || kind == "hole") && points.size() >= 3) {
        ReliefShape shape(grid, points, depth, std::max(number(item, "edge", 3), 0.0));
        shape.addInside();
        shape.addLines();
        // addLines leaves the outline open. Without this line the side from the last point to the
        // first would have no blended edge.
        shape.addLine(points.size() - 1, 0);
        shape.apply(kind == "plateau" ? Any : OnlyDeepen);
    } else if (kind == "slope" && points.size() >= 2) {
        const PlanPoint a = points.front(), b = points.back();
        const double usualWidth = std::max(std::hypot(b.x - a.x, b.y - a.y) / 2, 4.0);
        applySlope(grid, points, depth, number(item, "to_depth", depth),
                   std::max(number(item, "width", usualWidth), grid.cell));
    }
}
} // namespace

SeabedGrid SeabedGrid::makeFromSketch(const PN<BaseDictionary>& sketch, double requestedCell) {
    const auto [width, height] = sketchFrame(sketch);
    SeabedGrid grid;
    grid.frame = {width, height};
    grid.cell =
        requestedCell > 0 ? std::clamp(requestedCell, 0.5, 100.0) : seabedCellForExtent(width, height);
    // The requested cell may be too small for the frame: 600 m in cells of 1 m would need 600 a
    // side, so they become 2 m. This has to come before the cells are counted.
    grid.cell = std::max(grid.cell, std::max(width, height) / maximumCellsPerSide);
    grid.columns = grid.cellsFor(width);
    grid.rows = grid.cellsFor(height);

    const std::vector<Owned<BaseDictionary>> items = itemsOf(sketch);
    const double stated = number(sketch, "bottom");
    const double bottom =
        std::clamp(std::isnan(stated) ? usualBottomDepth(sketch) : stated, shallowestDepth, greatestDepth);
    // Written without setDepth, so a stated 12.34 stays as it is, while depths from areas and
    // walls are rounded to 0.1 m.
    grid.depths.assign(grid.cellCount(), static_cast<float>(bottom));
    grid.nature.resize(grid.cellCount());

    AreaPainter painter(grid);
    for (auto item = items.rbegin(); item != items.rend(); ++item)
        if (TextView(text(*item, "type")) == "area")
            painter.paintBelow(*item);

    const double reach = wallReachInCells * grid.cell;
    for (const Owned<BaseDictionary>& item : items) {
        if (TextView(text(item, "type")) != "wall")
            continue;
        const std::vector<SketchPoint> points = wallPoints(item);
        for (size_t at = 1; at < points.size(); ++at) {
            const WallSegment segment(points[at - 1], points[at]);
            grid.forEachCellNear(points[at - 1], points[at], reach, [&](size_t index, PlanPoint place) {
                // Places that the segment doesn't reach give NaN, which setDepth leaves out. A
                // later segment starts from the depth that the earlier one wrote.
                grid.setDepth(index, segment.shape(place, grid.depths[index], reach));
            });
        }
    }
    return grid;
}

void SeabedGrid::applySketchItems(const PN<BaseDictionary>& sketch) {
    if (isEmpty())
        return;
    nature.resize(cellCount());
    // Marks the cells that land without a depth may cover. In a relief made from the areas these
    // are all cells, in a stored one just those that an area of this call has set.
    std::vector<bool> isFromArea(cellCount(), !isStored);
    for (const Owned<BaseDictionary>& item : itemsOf(sketch)) {
        const TextView type = text(item, "type");
        const SeabedNature kind = seabedNatureFromName(text(item, "kind")).value_or(SeabedNature::None);
        const auto setArea = [&](size_t index, double depth) {
            setDepth(index, depth);
            isFromArea[index] = true;
            // An area without a kind keeps the nature that is there, except Land: with its new
            // depth the cell becomes plain bottom.
            if (isStored && (kind != SeabedNature::None || nature[index] == SeabedNature::Land))
                nature[index] = kind;
        };
        if (type == "area" && isLandWithoutDepth(item)) {
            for (const CellRange cells : cellsInside(planPoints(parseSketchPoints(item, "points"))))
                for (uint32_t index = cells.begin; index < cells.end; ++index)
                    if (isFromArea[index] && depths[index] > usualDepthOfLand)
                        setArea(index, usualDepthOfLand);
        } else if (type == "area") {
            const double depth = number(item, "depth");
            forEachCellOfArea(*this, item, [&](size_t index) { setArea(index, depth); });
        } else if (type == "wall") {
            const double reach = wallReachInCells * cell;
            // Here the width counts to each side of the wall and isn't halved as for a ridge.
            applyWall(*this, wallPoints(item), std::max(number(item, "width", reach), reach));
        } else if (type == "relief") {
            applyRelief(*this, item);
        }
    }
}
