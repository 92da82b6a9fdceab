/*
 * Turns the sketch's dictionary into the content that a scene draws from: frame, seabed grid,
 * sorted item lists, range of elevations and object faces. loadSketch() runs the steps in an order
 * that they depend on. The frame comes first because the size of the seabed's cells follows from
 * it, and the seabed comes before the items because a land area without a depth is judged by the
 * stored ground. Objects are placed last, when the areas that can carry them are known. The
 * results are kept in content_, apart from the index of the object tops.
 */
#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// Softens the steps at the edges of areas.
void smoothDepths(SeabedGrid& grid) {
    // Smaller grids have no inner cells, and the cells at the border keep their depth anyway.
    if (grid.columns < 3 || grid.rows < 3)
        return;
    // A copy to read from; otherwise cells already smoothed would flow into their neighbours and
    // the result would lean to one side.
    const std::vector<float> depths = grid.depths;
    for (uint32_t row = 1; row + 1 < grid.rows; ++row)
        for (uint32_t column = 1; column + 1 < grid.columns; ++column) {
            const float* center = &depths[grid.indexOf(column, row)];
            const auto weighted = [](const float* cell) { return cell[-1] + 2 * cell[0] + cell[1]; };
            // The weights 1 2 1 in both directions add up to 16, hence the factor 0.0625, and even
            // ground stays as it is. A straight step from 10 to 20 becomes 10, 12.5, 17.5, 20.
            grid.depths[grid.indexOf(column, row)] =
                (weighted(center - grid.columns) + 2 * weighted(center) + weighted(center + grid.columns)) *
                0.0625F;
        }
}

// Colder water has other plants.
bool isTemperate(const PN<BaseDictionary>& sketch) {
    // A climate that is given decides alone: "arctic" gives false at whatever latitude.
    if (const PN<BaseString> climate = asBaseString(BaseDictionary::objectForKey(sketch, "climate")))
        return climate->text() == "temperate";
    // Works for both hemispheres; -35 is temperate, exactly 30 is not, nor is the fallback 0.
    return std::abs(BaseDictionary::numberForKey(BaseDictionary::dictionaryForKey(sketch, "geo"),
                                                 "anchor_latitude", 0)) > 30;
}

// Whether the ground itself shows an area as land: a stored relief may have been made with it, or not.
bool hasGroundOf(const SketchArea& land, const SeabedGrid& seabed) {
    if (!seabed.isStored)
        return true;
    // One dry cell inside the outline is enough, so an area that is only partly above water still
    // counts as shown.
    for (const CellRange cells : seabed.cellsInside(land.outline.ring()))
        for (uint32_t index = cells.begin; index < cells.end; ++index)
            if (seabed.isDryLand(index))
                return true;
    return false;
}

// Where the name of an item that shapes the ground belongs.
PlanPoint middleOfRelief(std::string_view kind, const PlanPoints& points) {
    if (kind == "hump")
        return points.front();
    if (kind == "plateau" || kind == "hole")
        return meanPoint(points);
    // Takes the middle point, or the mean of the two middle ones if their number is even: 3 points
    // use index 1 twice, 2 points use 0 and 1. The list must not be empty, as size() - 1 would
    // wrap around.
    return meanPoint({points[(points.size() - 1) / 2], points[points.size() / 2]}); // of a line
}

// Sorts one item into the list of its kind. Items of unknown type, and those too incomplete to
// draw, are dropped without an error. It reads content.seabed, so the seabed must already be
// loaded.
void readItem(const PN<BaseDictionary>& item, std::string_view type, SketchContent& content) {
    const auto keepLine = [&](SketchLineType lineType) {
        SketchLine line = SketchLine::fromItem(item, lineType);
        // A circle needs only its centre; other lines need two points to have a segment.
        if (line.points.size() >= 2 || (line.shape == "circle" && line.points.size() == 1))
            content.lines.push_back(std::move(line));
    };
    const auto keepMark = [&](SketchMarkType markType) {
        if (std::optional<SketchMark> mark = SketchMark::fromItem(item, markType))
            content.marks.push_back(std::move(*mark));
    };
    if (type == "area") {
        SketchArea area = SketchArea::fromItem(item);
        // Must happen before the lists are chosen below: with the usual depth the land becomes a
        // depth area and rises out of the water. Without it, it only colours the ground as a
        // nature area.
        if (!area.hasDepth() && area.kind == landKind && hasGroundOf(area, content.seabed))
            area.depth = usualDepthOfLand;
        if (area.outline.ring().size() >= 3)
            (area.hasDepth() ? content.depthAreas : content.natureAreas).push_back(std::move(area));
    } else if (type == "contour") {
        keepLine(SketchLineType::Contour);
    } else if (type == "route") {
        keepLine(SketchLineType::Route);
    } else if (type == "shape") {
        keepLine(SketchLineType::Shape);
    } else if (type == "wall") {
        keepLine(SketchLineType::Wall);
    } else if (type == "symbol") {
        keepMark(SketchMarkType::Symbol);
    } else if (type == "depth") {
        keepMark(SketchMarkType::Depth);
    } else if (type == "label") {
        keepMark(SketchMarkType::Label);
    } else if (type == "object") {
        if (std::optional<SketchObject> object = SketchObject::fromItem(item))
            content.objects.push_back(std::move(*object));
    } else if (type == "relief") {
        // If two items share an id, try_emplace keeps the place of the first.
        if (const PlanPoints points = reliefPoints(item); !points.empty())
            content.reliefPlaces.try_emplace(sketchText(item, "id"),
                                             middleOfRelief(sketchText(item, "kind"), points));
    }
}

// The faces of an object above its middle on which a mark can stand.
void addTops(const SketchObject& object, const std::vector<ObjectFace>& faces, std::vector<ObjectTop>& tops) {
    for (const ObjectFace& face : faces) {
        if (std::abs(faceNormal(face.points).z) <= 1e-9)
            continue; // upright
        double lowest = INFINITY;
        for (const ScenePoint& point : face.points)
            lowest = std::min(lowest, point.z);
        // The right side is the elevation of the object's middle, as it stands at -depth. With a
        // height of 3 at 12 m that is -10.5: a top at -9 is kept, the underside at -12 is not.
        if (lowest > object.height * 0.5 - object.depth)
            tops.push_back({BoundedPolygon(planPoints(face.points)), lowest});
    }
}
} // namespace

void SketchScene::loadSketch() {
    readFrame();
    loadSeabed();

    // Starts at the surface, so highestElevation never falls below 0; only land, with its negative
    // depths, raises it.
    double shallowest = 0;
    for (const auto& item : BaseDictionary::dictionariesForKey(sketch_, "items")) {
        const BaseAutoreleasePool pool;
        const std::string type = sketchText(item, "type");
        // Read from the raw item, so a depth counts even if readItem() drops the item, like an
        // area without points.
        if (type == "area" || type == "contour" || type == "depth" || type == "wall")
            shallowest = std::min(shallowest, BaseDictionary::numberForKey(item, "depth", 0));
        readItem(item, type, content_);
    }

    // Catches land that got its usual depth in readItem(), which the raw items don't show.
    for (const SketchArea& area : content_.depthAreas)
        shallowest = std::min(shallowest, area.depth);
    double bottom = BaseDictionary::numberForKey(sketch_, "bottom");
    if (content_.hasSeabed()) {
        const DepthRange range = content_.seabed.depthRange();
        // With a relief a "bottom" can only lower the floor, never lift it above the deepest cell.
        bottom = std::fmax(bottom, range.maximum); // which prefers a number
        shallowest = std::min(shallowest, range.minimum);
    } else if (std::isnan(bottom)) {
        bottom = usualBottomDepth(sketch());
    }
    content_.bottomDepth = std::clamp(bottom, SeabedGrid::shallowestDepth, SeabedGrid::greatestDepth);
    content_.highestElevation = -shallowest;
    // Leaves room below the bottom: 8 % of the whole height, at least 1 m. A bottom of 30 and land
    // of 20 give -30 - 4 = -34; a bottom of 10 without land gives -11.
    content_.lowestElevation =
        -content_.bottomDepth - std::max(1.0, (content_.bottomDepth + content_.highestElevation) * 0.08);

    indexDepthAreas();
    for (SketchObject& object : content_.objects) {
        // An object without a depth stands on the ground. This must be settled before its faces
        // are built, and addTops() would find no top at all with a depth that isn't a number.
        if (std::isnan(object.depth))
            object.depth = groundDepth(object.point);
        // One entry per object in the same order, so that an object's index also finds its faces.
        content_.objectFaces.push_back(buildObjectFaces(object, options_.theme));
        addTops(object, content_.objectFaces.back(), content_.objectTops);
    }
    // In the order of objectTops, so that a box and its top share an index.
    std::vector<CanvasBox> topBoxes;
    for (const ObjectTop& top : content_.objectTops) {
        const PlanPoint lowest = top.outline.lowest(), highest = top.outline.highest();
        topBoxes.push_back({lowest.x, lowest.y, highest.x, highest.y});
    }
    topIndex_ = BoxIndex(topBoxes);
}

void SketchScene::readFrame() {
    const auto [width, height] = sketchFrame(sketch_);
    content_.width = width;
    content_.height = height;

    const PN<BaseDictionary> geo = BaseDictionary::dictionaryForKey(sketch_, "geo");
    content_.isGeoreferenced = static_cast<bool>(geo);
    content_.bearing = BaseDictionary::numberForKey(geo, "bearing", 0);

    const PN<BaseDictionary> background = BaseDictionary::dictionaryForKey(sketch_, "background");
    std::string file = sketchText(background, "file");
    // A refused name leaves backgroundFile empty, which loadSeabed() treats as a sketch without a
    // background.
    if (isSafeFileName(file)) {
        content_.backgroundFile = std::move(file);
        content_.backgroundOpacity =
            std::clamp(BaseDictionary::numberForKey(background, "opacity", 1), 0.0, 1.0);
    }
}

void SketchScene::loadSeabed() {
    // The upper limit for cells along the longer side. INFINITY sets none for the remaining views:
    // dividing by it gives 0, so the extent alone decides the cell below.
    const double cellsPerSide = options_.isIso()    ? (options_.isCoarse ? 40 : 100)
                                : options_.isPlan() ? 160
                                                    : INFINITY;
    SeabedGrid& seabed = content_.seabed;
    if (std::optional<SeabedGrid> stored = SeabedGrid::decode(sketch())) {
        seabed = std::move(*stored);
        seabed.fitFrame();
    } else if (options_.theme == SketchTheme::Illustrated && content_.backgroundFile.empty() &&
               sketchHasDepthItems(sketch())) {
        const double cell = std::max(seabedCellForExtent(content_.width, content_.height),
                                     std::max(content_.width, content_.height) / cellsPerSide);
        seabed = SeabedGrid::makeFromSketch(sketch(), cell);
        seabed.look = SeabedLook::Smooth;
        // Twice, which spreads a step over two cells on either side.
        smoothDepths(seabed);
        smoothDepths(seabed);
    }
    if (!content_.hasSeabed())
        return;
    // Before the cells become larger, or the shapes would depend on the view.
    seabed.applySketchItems(sketch());
    const double cellsOfFrame = std::max(content_.width, content_.height) / seabed.cell;
    // 300 cells with a limit of 160 give 1.875, so two cells each way become one and 150 remain.
    // The 1e-9 keeps a rounding error in an exact 160 / 160 from doubling the cells.
    seabed = seabed.coarsened(static_cast<uint32_t>(std::ceil(cellsOfFrame / cellsPerSide - 1e-9)));
    seabed.fitFrame(); // a stored relief with all the cells that it can have may end before it
    if (options_.kind != SketchViewKind::Profile && options_.theme != SketchTheme::Chart &&
        dictionaryBool(sketch(), "auto_bottom", true)) {
        const auto variation = static_cast<uint32_t>(BaseDictionary::int64ForKey(sketch_, "bottom_seed"));
        // The multiplier is odd, so different values of bottom_seed stay different after wrapping
        // at 32 bits, and 0 leaves options_.seed as it is. This comes after the coarsening, so the
        // natures are made for the cells that are drawn.
        seabed.fillNature(variation * 2654435761U ^ options_.seed, isTemperate(sketch()));
    }
}
