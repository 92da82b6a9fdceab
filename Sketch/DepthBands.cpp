/*
 * Turns the bottom of a sketch into coloured bands and lists their different levels. For a relief,
 * SeabedBands first reduces the cells to kinds of depth and nature, then outlines the cells of one
 * or more kinds as a band, with hard steps or softened edges. Drawn areas are taken from an open
 * region instead, the topmost first, and the remainder becomes open water. Both ways end in
 * content_.bands, from which buildDepthBands() gathers the levels.
 */
#include "Sketch/OpenRegion.h"
#include "Sketch/PolygonClipping.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
PlanRings frameRings(const SketchContent& content) {
    return {{{0, 0}, {content.width, 0}, {content.width, content.height}, {0, content.height}}};
}

// How often the edges of closed rings cross each other, but no more than a maximum.
size_t countCrossings(const PlanRings& rings, size_t maximum) {
    struct Edge {
        PlanPoint low;
        PlanPoint high;

        // Whether the ends of the other edge lie on different sides of the line through this one.
        // An end on the line gives 0, so edges that only touch do not count.
        bool parts(const Edge& other) const { return sideOf(other.low) * sideOf(other.high) < 0; }
        double sideOf(const PlanPoint& point) const {
            return (high.x - low.x) * (point.y - low.y) - (high.y - low.y) * (point.x - low.x);
        }
    };
    std::vector<Edge> edges;
    forEachEdge(rings, [&](const PlanPoint& from, const PlanPoint& to) {
        edges.push_back(from.y < to.y ? Edge{from, to} : Edge{to, from});
    });
    // By their lower ends, so that the search for an edge can stop at the first one that begins at
    // or above its upper end: an edge from 0 to 5 is not compared with one from 5 to 9. Both must
    // part each other, since one alone may only meet the other's endless line.
    std::ranges::sort(edges, {}, [](const Edge& edge) { return edge.low.y; });
    size_t count = 0;
    for (auto edge = edges.begin(); edge != edges.end(); ++edge)
        for (auto other = edge + 1; other != edges.end() && other->low.y < edge->high.y; ++other)
            if (edge->parts(*other) && other->parts(*edge) && ++count == maximum)
                return count;
    return count;
}

// The cells of a relief that look alike.
struct CellKind {
    int32_t centimetres; // of depth
    SeabedNature nature;
    // Compares the depth before the nature, as the fields stand; addSoftDepths() relies on kinds
    // of one depth being neighbours.
    auto operator<=>(const CellKind&) const = default;

    double depth() const { return centimetres / 100.0; }
};

// The bands of a relief, seen from above.
class SeabedBands {
public:
    explicit SeabedBands(const SketchScene& scene)
        : scene_(scene), seabed_(scene.content().seabed), range_(seabed_.depthRange()) {
        const std::vector<double> levels = seabedContourLevels(range_.minimum, range_.maximum);
        cells_.reserve(seabed_.cellCount());
        for (uint32_t row = 0; row < seabed_.rows; ++row)
            for (uint32_t column = 0; column < seabed_.columns; ++column) {
                const double x = seabed_.centerOf(column), y = seabed_.centerOf(row);
                double depth = seabed_.depthAt(x, y);
                if (seabed_.look == SeabedLook::Smooth) {
                    // Steps down to the last contour level not beyond the depth: with levels 5 and
                    // 10, 12 becomes 10. A depth before the first level, such as 4, becomes the
                    // least of the relief.
                    const auto deeper = std::upper_bound(levels.begin(), levels.end(), depth);
                    depth = deeper == levels.begin() ? range_.minimum : deeper[-1];
                }
                cells_.push_back({static_cast<int32_t>(std::lround(depth * 100)), seabed_.natureAt(x, y)});
            }
        kinds_ = cells_;
        std::sort(kinds_.begin(), kinds_.end());
        kinds_.erase(std::unique(kinds_.begin(), kinds_.end()), kinds_.end());
    }

    std::vector<DepthBand> build() {
        if (seabed_.look == SeabedLook::Blocks || scene_.options().theme == SketchTheme::Chart) {
            addTerraces();
        } else {
            addSoftDepths();
            addSoftNatures();
            if (scene_.isOnPicture())
                partBands();
        }
        return std::move(bands_);
    }

private:
    // One band for all cells that look alike.
    void addTerraces() {
        for (const CellKind& kind : kinds_)
            bands_.push_back({.rings = outlinesOf([&](const CellKind& cell) { return cell == kind; }),
                              .level = -kind.depth(),
                              .color = colorOf(kind.nature, kind.depth()),
                              .kind = nameOf(kind.nature),
                              .depthKey = kind.depth()});
    }

    // Each band covers all shallower cells too: drawn from the deepest, they leave no gaps between them.
    void addSoftDepths() {
        for (size_t i = 0; i < kinds_.size(); ++i) {
            const CellKind& kind = kinds_[i];
            const bool isDeepest = i + 1 == kinds_.size();
            // Kinds that differ only in nature share one band, added at the last of them.
            if (!isDeepest && kinds_[i + 1].centimetres == kind.centimetres)
                continue;
            const auto isCovered = [&](const CellKind& cell) { return cell.centimetres <= kind.centimetres; };
            // The deepest would cover all cells, so it takes the frame itself and has no softened
            // edge.
            bands_.push_back({.rings = isDeepest ? frameRings(scene_.content())
                                                 : scene_.softOutlines(outlinesOf(isCovered), seabed_.cell),
                              .level = -kind.depth(),
                              .color = scene_.depthColor(kind.depth()),
                              .depthKey = kind.depth(),
                              .hasOutline = false});
        }
    }

    // On top of the depths, each nature in three shades.
    void addSoftNatures() {
        for (unsigned nature = 1; nature < seabedNatureCount; ++nature)
            for (int third = 0; third < 3; ++third)
                addSoftNature(static_cast<SeabedNature>(nature), third);
    }

    void addSoftNature(SeabedNature nature, int third) {
        const PlanRings outlines = outlinesOf(
            [&](const CellKind& cell) { return cell.nature == nature && thirdOf(cell.depth()) == third; });
        if (outlines.empty())
            return;
        // The middle of the third: in a relief from 4 to 12 m, the first has 4 + 0.5 / 3 * 8 =
        // 5.33 m.
        const double depth = range_.minimum + (third + 0.5) / 3 * (range_.maximum - range_.minimum);
        const PlanRings widened = inflatedRegion(outlines, 0.5 * seabed_.cell);
        // Puts the natures before all depths in partBands(). The key goes by third, then by
        // nature: nature 2 in the second third gets -999898. The thirds stay apart as long as
        // there are no more than 100 natures.
        constexpr double aboveAllDepths = -1'000'000;
        // Widening may lead past the edge of the sketch, so the result is cut to the frame.
        bands_.push_back({.rings = intersectionOfRegions(scene_.softOutlines(widened, seabed_.cell),
                                                         frameRings(scene_.content())),
                          .level = -depth,
                          .color = colorOf(nature, depth),
                          .kind = nameOf(nature),
                          .depthKey = aboveAllDepths + third * 100 + static_cast<int>(nature),
                          .hasOutline = false});
    }

    // Pale bands on top of each other would hide what is under them: each keeps what those above it leave.
    void partBands() {
        // Ascending keys take the natures first, then the depths from shallow to deep. The sort
        // must come before the taking, as a band gets only what is still open.
        std::ranges::sort(bands_, {}, &DepthBand::depthKey);
        OpenRegion open(frameRings(scene_.content()));
        for (DepthBand& band : bands_)
            band.rings = open.take(unionOfRegions(band.rings, {}));
        std::erase_if(bands_, [](const DepthBand& band) { return band.rings.empty(); });
    }

    template <class IsWanted>
    PlanRings outlinesOf(IsWanted isWanted) const {
        // One mark for each cell, in the order of cells_: row by row.
        std::vector<uint8_t> isMarked(cells_.size());
        std::transform(cells_.begin(), cells_.end(), isMarked.begin(), isWanted);
        return outlinesOfCells(isMarked, seabed_.columns, seabed_.cell, scene_.content().width,
                               scene_.content().height);
    }

    // Of the relief's range of depths.
    int thirdOf(double depth) const {
        const double extent = range_.maximum - range_.minimum;
        // From 4 to 12 m, 7 m gives 1.125 and so the second third; the greatest depth gives 3 and
        // is held to 2. A flat relief counts as the first third, which avoids a division by 0.
        return extent <= 1e-6 ? 0 : std::clamp(static_cast<int>((depth - range_.minimum) / extent * 3), 0, 2);
    }

    SketchColor colorOf(SeabedNature nature, double depth) const {
        return nature == SeabedNature::None ? scene_.depthColor(depth)
                                            : scene_.fillStyleColor(seabedNatureName(nature), depth);
    }
    static std::string nameOf(SeabedNature nature) { return std::string(seabedNatureName(nature)); }

    const SketchScene& scene_;
    // Must stand before range_, which is read from it: members are initialized in this order.
    const SeabedGrid& seabed_;
    const DepthRange range_;
    std::vector<CellKind> cells_; // one for each cell of the relief
    std::vector<CellKind> kinds_; // the different ones, ascending
    std::vector<DepthBand> bands_;
};
} // namespace

PlanRings SketchScene::softOutlines(const PlanRings& outlines, double cell) const {
    PlanRings result;
    for (const PlanPoints& outline : outlines) {
        // The steps of the cells are thinned out before the smoothing, and the smoothed ring is
        // thinned again, much more finely. The tolerances follow the cell: 7.5 and 0.6 for a cell
        // of 10.
        PlanPoints ring = simplifiedRing(outline, 0.75 * cell);
        ring = simplifiedRing(smoothRing(std::move(ring), 3, content_.width, content_.height, cell),
                              0.06 * cell);
        if (ring.size() > 2)
            result.push_back(std::move(ring));
    }
    return result;
}

void SketchScene::buildDepthBands() {
    if (content_.hasSeabed()) {
        if (!options_.isIso()) // there the surface itself is drawn
            content_.bands = SeabedBands(*this).build();
    } else {
        buildAreaBands();
    }

    std::vector<double> levels{content_.lowestElevation};
    for (const DepthBand& band : content_.bands)
        levels.push_back(band.level);
    std::sort(levels.begin(), levels.end());
    // In ascending order the last level kept is the only one to compare with: -12, -4, -4 leaves
    // -12 and -4.
    for (const double level : levels)
        if (content_.depthLevels.empty() || level - content_.depthLevels.back() >= 1e-6)
            content_.depthLevels.push_back(level);
}

void SketchScene::buildAreaBands() {
    OpenRegion open(frameRings(content_));
    size_t cornerCount = 0, crossings = 0;
    // From the topmost area down: each shows what those above it leave.
    for (auto area = content_.depthAreas.rbegin(); area != content_.depthAreas.rend(); ++area) {
        const PlanRings outline{area->outline.ring()};
        // Nobody draws so many, and each costs time.
        constexpr size_t maximumCrossings = 1'000'000;
        // Counted before the union, so that an outline with too many crossings never gets there.
        // The sum runs over all areas.
        crossings += countCrossings(outline, maximumCrossings);
        if (crossings >= maximumCrossings)
            throw TooManyShapes();
        PlanRings visible = open.take(unionOfRegions(outline, {}));
        if (visible.empty())
            continue;
        constexpr size_t maximumCorners = 1'000'000; // ten times what a sketch may hold
        for (const PlanPoints& ring : visible)
            cornerCount += ring.size();
        if (cornerCount > maximumCorners)
            throw TooManyShapes();
        content_.bands.push_back({.rings = std::move(visible),
                                  .level = -area->depth,
                                  .color = fillStyleColor(area->kind, area->depth, area->style),
                                  .id = area->id,
                                  .kind = area->kind});
    }
    PlanRings openWater = open.rest();
    if (!openWater.empty())
        content_.bands.push_back({.rings = std::move(openWater),
                                  .level = -content_.bottomDepth,
                                  .color = depthColor(content_.bottomDepth),
                                  .isOpenWater = true});
    // They were gathered from the top down; reversed, open water comes first and the topmost area
    // last.
    std::reverse(content_.bands.begin(), content_.bands.end());
}
