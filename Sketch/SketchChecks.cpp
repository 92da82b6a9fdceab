/*
 * Checks a sketch read from JSON and collects what is wrong in a dictionary from key path to
 * error, instead of ending at the first fault. validateSketch goes through frame, geo, background
 * and seabed, then the items and last the views, whose own items pass through the same
 * validateSketchItem. One count of points runs through all these items, and the check ends once it
 * exceeds the budget. makeNewSketch builds a sketch to start from.
 */
#include "Sketch/SketchChecks.h"

#include "Core/Cryptography/BaseUUID.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Sketch/SketchSymbols.h"

#include <algorithm>
#include <array>

namespace {
constexpr double greatestCoordinate = 100'000;
constexpr double greatestSize = 20'000;
constexpr uint32_t maximumItems = 5000;
constexpr uint32_t maximumPoints = 10'000; // of one list
// Shared by the items of the sketch and those of its views. The section of a view is limited by
// maximumPoints alone.
constexpr size_t pointBudget = 100'000;    // of a sketch

constexpr std::string_view objectKinds[] = {"hull",    "box",  "cylinder",  "cone",
                                            "boulder", "arch", "coral_head"};
constexpr std::string_view reliefKinds[] = {"hump", "ridge", "channel", "slope", "plateau", "hole"};
constexpr std::string_view shapes[] = {"line", "polyline", "polygon", "circle"};
constexpr std::string_view viewKinds[] = {"plan", "iso", "profile"};
constexpr std::string_view looks[] = {"blocks", "smooth"};
constexpr std::string_view encodings[] = {"dm16-deflate"};

// A point is x and y, which may be followed by one or two depths. These have the limits of the
// seabed, not those of the coordinates.
bool isValidSketchPoint(const PN<BaseObject>& value) {
    const PN<BaseArray> point = asBaseArray(value);
    const uint32_t count = BaseArray::count(point);
    if (count < 2 || count > 4)
        return false;
    for (uint32_t i = 0; i < count; ++i) {
        const PN<BaseNumber> number = asBaseNumber(BaseArray::objectAtIndex(point, i));
        const double real = BaseObject::doubleValue(number);
        if (!number || !(i < 2 ? isWithin(real, -greatestCoordinate, greatestCoordinate)
                               : isWithin(real, SeabedGrid::shallowestDepth, SeabedGrid::greatestDepth)))
            return false;
    }
    return true;
}

// A wall whose foot lies above its top at some point.
bool hasFootAboveTop(const PN<BaseArray>& points) {
    // Depths grow downwards, so [0, 0, 12, 8] has its foot 4 metres above its top. Equal depths
    // pass, and a point with fewer than four numbers has no foot to compare.
    const auto isUpsideDown = [](const PN<BaseArray>& point) {
        const PN<BaseNumber> top = asBaseNumber(BaseArray::objectAtIndex(point, 2));
        const PN<BaseNumber> foot = asBaseNumber(BaseArray::objectAtIndex(point, 3));
        return BaseArray::count(point) == 4 && top && foot &&
               BaseObject::doubleValue(top) > BaseObject::doubleValue(foot);
    };
    for (const auto& point : BaseArray::items(points))
        if (isUpsideDown(asBaseArray(point)))
            return true;
    return false;
}

// Answers how many points there are, checked or not.
uint32_t checkPointList(const RecordCheck& record, KeyRef key) {
    const PN<BaseObject> value = BaseDictionary::objectForKey(record.record(), key);
    const PN<BaseArray> list = asBaseArray(value);
    const uint32_t count = BaseArray::count(list);
    // A list that isn't there is no error; only a value of another type is.
    if (value && !list) {
        record.add(key, RecordError::wrongType);
    } else if (count > maximumPoints) {
        // The points of such a list aren't looked at, but the count returned below still goes into
        // the budget.
        record.add(key, RecordError::tooMany);
    } else {
        for (const auto& point : BaseArray::items(list))
            if (!isValidSketchPoint(point)) {
                // One error stands for the whole list, so a long list of bad points doesn't fill
                // the answer.
                record.add(key, RecordError::outOfRange);
                break;
            }
    }
    return count;
}

void validateObject(const RecordCheck& item) {
    item.name("kind", objectKinds);
    for (const KeyRef key : {KeyRef("height"), KeyRef("length"), KeyRef("width")})
        item.range(key, 0, 2000);
    // The list is an angle here, like the pitch, and not an array.
    item.angle("list", 90);
    item.angle("pitch", 90);
    item.count("sections", 10);
    item.forEach("sections", [](const RecordCheck& section) {
        section.range("from", 0, 1);
        section.range("to", 0, 1);
        section.range("gap", 0, 1000);
        section.angle("list", 90);
        section.angle("pitch", 90);
        return true;
    });
}

void validateWall(const RecordCheck& item) {
    item.depth("bottom");
    // Both depths are needed for a comparison. A depth of 20 with a bottom of 10 is reported at
    // "bottom"; the limits of "depth" itself are checked in validateSketchItem.
    const PN<BaseNumber> top = item.number("depth"), foot = item.number("bottom");
    if (top && foot && BaseObject::doubleValue(top) > BaseObject::doubleValue(foot))
        item.add("bottom", RecordError::outOfRange);
    if (hasFootAboveTop(BaseDictionary::arrayForKey(item.record(), "points")))
        item.add("points", RecordError::outOfRange);
}

// Answers the number of the item's points.
uint32_t validateSketchItem(const RecordCheck& item) {
    // What follows up to the type applies to every item, whatever its type, so a stray "radius" on
    // a label has to be in range too.
    const uint32_t pointCount = checkPointList(item, "points");
    if (item.has("point") && !isValidSketchPoint(BaseDictionary::objectForKey(item.record(), "point")))
        item.add("point", RecordError::outOfRange);
    item.depth("depth");
    item.angle("rotation");
    item.angle("heading");
    item.range("n", 0, 999);
    item.range("strength", 0, 10);
    item.range("radius", 0, greatestSize);
    item.text("id");
    item.text("text");
    if (item.has("style") && !BaseDictionary::dictionaryForKey(item.record(), "style"))
        item.add("style", RecordError::wrongType);

    // Only a missing type is an error here. An unknown one such as "moon" matches no branch and
    // passes with the common checks alone.
    const PN<BaseString> type = item.string("type");
    if (!type) {
        item.add("type", RecordError::missing);
    } else if (type->text() == "symbol") {
        item.name("kind", sketchSymbolKinds());
    } else if (type->text() == "object") {
        validateObject(item);
    } else if (type->text() == "wall") {
        validateWall(item);
    } else if (type->text() == "relief") {
        item.name("kind", reliefKinds);
        item.depth("to_depth");
        item.range("width", 0, greatestSize);
        item.range("edge", 0, greatestSize);
    } else if (type->text() == "shape") {
        item.name("shape", shapes);
    }
    return pointCount;
}

void validateFrame(const RecordCheck& sketch) {
    const RecordCheck frame = sketch.child("frame");
    // Without a frame there is one error for it, and none for the width and height in it.
    if (!frame.record())
        return sketch.add("frame", RecordError::missing);
    for (const KeyRef key : {KeyRef("width"), KeyRef("height")})
        if (frame.number(key))
            frame.range(key, 1, greatestSize);
        else
            frame.add(key, RecordError::missing);
}

void validateAnchor(const RecordCheck& geo) {
    geo.angle("anchor_latitude", 90);
    geo.angle("anchor_longitude", 180);
    geo.range("anchor_x", -greatestCoordinate, greatestCoordinate);
    geo.range("anchor_y", -greatestCoordinate, greatestCoordinate);
    geo.angle("bearing");
}

void validateBackground(const RecordCheck& background) {
    const PN<BaseString> file = background.string("file");
    // The file is required once there is a background. No file, a value that isn't a string and a
    // name such as "../map.png" all give the same error.
    if (!file || !isSafeFileName(file->text()))
        background.add("file", RecordError::notAFileName);
    background.range("opacity", 0, 1);
}

std::optional<SeabedGrid> validateSeabedBlock(const RecordCheck& sketch, const NN<BaseDictionary>& errors) {
    const RecordCheck block = sketch.child("seabed");
    if (!block.record()) {
        sketch.add("seabed", RecordError::wrongType);
        return std::nullopt;
    }
    // `errors` may already hold faults of the frame or the background, so only what is added from
    // here on tells whether this block can be decoded.
    const uint32_t errorCount = BaseDictionary::count(errors);
    block.range("cell", 0.5, 100);
    block.range("columns", 1, SeabedGrid::maximumCellsPerSide);
    block.range("rows", 1, SeabedGrid::maximumCellsPerSide);
    block.range("step", 0.5, 5);
    block.name("look", looks);
    block.name("encoding", encodings);
    block.text("nature");
    // These four are required, while step, look, encoding and nature may be left out.
    for (const KeyRef key : {KeyRef("cell"), KeyRef("columns"), KeyRef("rows"), KeyRef("depths")})
        if (!block.has(key))
            block.add(key, RecordError::missing);
    block.text("depths");
    // Unpacking waits until the size and the encoding have passed, so decode doesn't meet a grid
    // of 301 columns when 300 are allowed.
    if (BaseDictionary::count(errors) > errorCount)
        return std::nullopt;
    // Takes the whole sketch, not the block. By now the other values are in range, so a failure is
    // reported at "depths", as for the text "abc".
    std::optional<SeabedGrid> seabed = SeabedGrid::decode(sketch.record());
    if (!seabed)
        block.add("depths", RecordError::outOfRange);
    return seabed;
}

// False when the sketch has too many points: nothing more of it is checked.
bool validateItems(const RecordCheck& sketch, const NN<BaseDictionary>& errors, size_t& pointCount) {
    const std::string path = joinKeyPath(sketch.path(), "items");
    size_t index = 0;
    for (const auto& item : BaseArray::items(BaseDictionary::arrayForKey(sketch.record(), "items"))) {
        // Temporary objects are released after each item instead of piling up over as many as
        // 5000.
        const BaseAutoreleasePool pool;
        // Counts before the type is checked, so the paths of later items still match their places
        // in the list after a wrong one.
        const std::string itemPath = indexKeyPath(path, index++);
        if (!BaseObject::hasClass(item, BaseDictionary::className)) {
            addRecordError(errors, itemPath, RecordError::wrongType);
            continue;
        }
        pointCount += validateSketchItem(RecordCheck(asBaseDictionary(item), itemPath, errors));
        // Exactly 100,000 points pass. The item that brings one more is still checked, but none
        // after it.
        if (pointCount > pointBudget) {
            sketch.add("items", RecordError::tooMany);
            return false;
        }
    }
    return true;
}

// Goes on with the count that validateItems left, so the same points repeated in several views use
// up the budget each time.
bool validateView(const RecordCheck& view, size_t& pointCount) {
    view.name("kind", viewKinds);
    view.angle("azimuth");
    view.range("elevation", 10, 90);
    view.range("exaggeration", 0, 50);
    // The number of points is dropped here on purpose of the count: only items add to pointCount.
    checkPointList(view, "section");
    view.count("items", maximumItems);
    return view.forEach("items", [&](const RecordCheck& item) {
        pointCount += validateSketchItem(item);
        if (pointCount > pointBudget)
            view.add("items", RecordError::tooMany);
        // False ends the items of this view and, as the answer of validateView, is handed on to
        // the loop over the views.
        return pointCount <= pointBudget;
    });
}
} // namespace

// The iso view spells out the azimuth and elevation that setupCamera would take by default, and an
// exaggeration of 0 lets it choose. Width and height are taken as they are; only values from 1 to
// 20,000 pass validateSketch.
Owned<BaseDictionary> makeNewSketch(double width, double height) {
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"id", BaseUUID::create()},
        {"frame", BaseDictionary::dictionaryWithKeysAndValues({{"width", width}, {"height", height}})},
        {"items", makeObject<BaseArray>()},
        {"views", BaseArray::arrayWithObjects({
                      BaseDictionary::dictionaryWithKeysAndValues({{"kind", "plan"_S}}),
                      BaseDictionary::dictionaryWithKeysAndValues({{"kind", "iso"_S},
                                                                   {"azimuth", 315},
                                                                   {"elevation", 30},
                                                                   {"exaggeration", 0},
                                                                   {"depth_ruler", true}}),
                  })},
    });
}

// Only reads the name. Whether it is a plain file name is decided in validateBackground.
PN<BaseString> sketchBackgroundFile(const PN<BaseDictionary>& sketch) {
    return asBaseString(
        BaseDictionary::objectForKey(BaseDictionary::dictionaryForKey(sketch, "background"), "file"));
}

void validateSketch(const PN<BaseDictionary>& record, std::string_view path, const NN<BaseDictionary>& errors,
                    std::optional<SeabedGrid>* seabed) {
    const RecordCheck sketch(record, std::string(path), errors);
    validateFrame(sketch);
    if (checkJsonDictionaryType(record, "geo", path, errors))
        validateAnchor(sketch.child("geo"));
    // The key is tested as well, because validateBackground reports a missing file: a sketch
    // without a background would otherwise have an error.
    if (checkJsonDictionaryType(record, "background", path, errors) && sketch.has("background"))
        validateBackground(sketch.child("background"));
    if (sketch.has("seabed")) {
        std::optional<SeabedGrid> decoded = validateSeabedBlock(sketch, errors);
        // A block with errors puts nullopt here. Without the key "seabed" the caller's value stays
        // as it was.
        if (seabed)
            *seabed = std::move(decoded);
    }

    sketch.count("items", maximumItems);
    // Too many items or a value of the wrong type end the check, and the views are not looked at.
    if (sketch.hasError("items"))
        return;
    size_t pointCount = 0;
    if (!validateItems(sketch, errors, pointCount))
        return;
    sketch.count("views", 10);
    sketch.forEach("views", [&](const RecordCheck& view) { return validateView(view, pointCount); });
}
