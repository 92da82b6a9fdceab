#include "Sketch/PolygonClipping.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
PlanRings frameRings(const SketchContent& content) {
    return {{{0, 0}, {content.width, 0}, {content.width, content.height}, {0, content.height}}};
}

struct PlanBox {
    PlanPoint lowest{INFINITY, INFINITY};
    PlanPoint highest{-INFINITY, -INFINITY};

    explicit PlanBox(const PlanRings& rings) {
        for (const PlanPoints& ring : rings)
            for (const PlanPoint& point : ring) {
                lowest = {std::min(lowest.x, point.x), std::min(lowest.y, point.y)};
                highest = {std::max(highest.x, point.x), std::max(highest.y, point.y)};
            }
    }
    bool overlaps(const PlanBox& other) const {
        return lowest.x <= other.highest.x && other.lowest.x <= highest.x && lowest.y <= other.highest.y &&
               other.lowest.y <= highest.y;
    }
};

void swapAxes(PlanPoints& ring) {
    for (PlanPoint& point : ring)
        std::swap(point.x, point.y);
}

// What of a region lies in a box, and a little around it.
PlanRings cutToBox(const PlanRings& region, const PlanBox& box) {
    constexpr double margin = 1;
    PlanRings result;
    for (const PlanPoints& ring : region) {
        PlanPoints part = clipRingToLevel(ring, box.lowest.y - margin, KeepSide::Above);
        part = clipRingToLevel(part, box.highest.y + margin, KeepSide::Below);
        swapAxes(part);
        part = clipRingToLevel(part, box.lowest.x - margin, KeepSide::Above);
        part = clipRingToLevel(part, box.highest.x + margin, KeepSide::Below);
        swapAxes(part);
        if (part.size() > 2)
            result.push_back(std::move(part));
    }
    return result;
}

// The region that some areas cover, as a few unions, each with at least twice the points of the next: a
// smaller one joins its neighbour, as a binary counter carries. So a new area costs what lies near it, not
// all of them.
class CoveredRegion {
public:
    // What of the region isn't covered yet. The time depends on what lies near it.
    PlanRings uncoveredPartOf(PlanRings region) const {
        bool isClipped = false;
        for (const Union& covered : unions_) {
            const PlanBox box(region);
            if (!covered.box.overlaps(box))
                continue;
            const PlanRings near = cutToBox(covered.region, box);
            if (near.empty())
                continue;
            region = differenceOfRegions(region, near);
            if (region.empty())
                return region;
            isClipped = true;
        }
        return isClipped ? region : unionOfRegions(region, {});
    }

    void add(PlanRings region) {
        unions_.emplace_back(std::move(region));
        while (unions_.size() > 1 && unions_.end()[-2].pointCount < 2 * unions_.back().pointCount) {
            const Union last = std::move(unions_.back());
            unions_.pop_back();
            unions_.back() = Union(unionOfRegions(unions_.back().region, last.region));
        }
    }

private:
    struct Union {
        explicit Union(PlanRings rings) : region(std::move(rings)), box(region) {
            for (const PlanPoints& ring : region)
                pointCount += ring.size();
        }

        PlanRings region;
        PlanBox box;
        size_t pointCount = 0;
    };
    std::vector<Union> unions_;
};

// The cells of a relief that look alike.
struct CellKind {
    int32_t centimetres; // of depth
    SeabedNature nature;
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
            if (!isDeepest && kinds_[i + 1].centimetres == kind.centimetres)
                continue;
            const auto isCovered = [&](const CellKind& cell) { return cell.centimetres <= kind.centimetres; };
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
        const double depth = range_.minimum + (third + 0.5) / 3 * (range_.maximum - range_.minimum);
        const PlanRings widened = inflatedRegion(outlines, 0.5 * seabed_.cell);
        constexpr double aboveAllDepths = -1'000'000;
        bands_.push_back({.rings = intersectionOfRegions(scene_.softOutlines(widened, seabed_.cell),
                                                         frameRings(scene_.content())),
                          .level = -depth,
                          .color = colorOf(nature, depth),
                          .kind = nameOf(nature),
                          .depthKey = aboveAllDepths + third * 100 + static_cast<int>(nature),
                          .hasOutline = false});
    }

    template <class IsWanted>
    PlanRings outlinesOf(IsWanted isWanted) const {
        std::vector<uint8_t> isMarked(cells_.size());
        std::transform(cells_.begin(), cells_.end(), isMarked.begin(), isWanted);
        return outlinesOfCells(isMarked, seabed_.columns, seabed_.cell, scene_.content().width,
                               scene_.content().height);
    }

    // Of the relief's range of depths.
    int thirdOf(double depth) const {
        const double extent = range_.maximum - range_.minimum;
        return extent <= 1e-6 ? 0 : std::clamp(static_cast<int>((depth - range_.minimum) / extent * 3), 0, 2);
    }

    SketchColor colorOf(SeabedNature nature, double depth) const {
        return nature == SeabedNature::None ? scene_.depthColor(depth)
                                            : scene_.fillStyleColor(nameOf(nature), depth);
    }
    static std::string nameOf(SeabedNature nature) { return std::string(seabedNatureName(nature)->text()); }

    const SketchScene& scene_;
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
    for (const double level : levels)
        if (content_.depthLevels.empty() || level - content_.depthLevels.back() >= 1e-6)
            content_.depthLevels.push_back(level);
}

void SketchScene::buildAreaBands() {
    const auto isInFrame = [this](const BoundedPolygon& outline) {
        return outline.lowest().x >= 0 && outline.lowest().y >= 0 && outline.highest().x <= content_.width &&
               outline.highest().y <= content_.height;
    };
    const PlanRings frame = frameRings(content_);
    CoveredRegion covered;
    // From the topmost area down: each shows what those above it leave.
    for (auto area = content_.depthAreas.rbegin(); area != content_.depthAreas.rend(); ++area) {
        PlanRings region{area->outline.ring()};
        if (!isInFrame(area->outline))
            region = intersectionOfRegions(region, frame);
        PlanRings visible = covered.uncoveredPartOf(region);
        if (visible.empty())
            continue;
        content_.bands.push_back({.rings = std::move(visible),
                                  .level = -area->depth,
                                  .color = fillStyleColor(area->kind, area->depth, area->style),
                                  .id = area->id,
                                  .kind = area->kind});
        covered.add(std::move(region));
    }
    PlanRings openWater = covered.uncoveredPartOf(frame);
    if (!openWater.empty())
        content_.bands.push_back({.rings = std::move(openWater),
                                  .level = -content_.bottomDepth,
                                  .color = depthColor(content_.bottomDepth),
                                  .isOpenWater = true});
    std::reverse(content_.bands.begin(), content_.bands.end());
}
