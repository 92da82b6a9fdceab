/*
 * Shapes the depths of a grid after ready-made reliefs such as a reef wall or an island. One table
 * holds the parameters of each with their limits and a function that makes its profile.
 * seabedTemplateCatalogue lists that table, and applyTemplate looks up a name in it, brings the
 * given values within the limits, makes the profile once and asks it for the depth of each chosen
 * cell. Depths count downwards and are negative above the water, so the shallower of two is the
 * smaller number.
 */
#include "Sketch/SeabedTemplates.h"

#include "Core/Utility/BaseDictionary.h"
#include "Sketch/SeabedGrid.h"

#include <functional>
#include <span>

namespace {
// How the profile meets the depths that are there.
enum class Combine : uint8_t { Replace, Shallower, Deeper };
constexpr SmartEnumBase namesOf(Combine) {
    return "replace, shallower, deeper,U8";
}

enum class Unit : uint8_t { Metres, Degrees };

struct Parameter {
    const char* key = nullptr; // none after the last one
    double value = 0;
    double minimum = 0;
    double maximum = 0;
    Unit unit = Unit::Metres;
};

// The parameters of a template with the values that a request gave.
class Values {
public:
    // A missing value is replaced by the one in the table, and one beyond the limits by the
    // nearest limit: a top of 80 m for reef_wall becomes 60 m.
    Values(std::span<const Parameter> parameters, const PN<BaseDictionary>& given) {
        for (const Parameter& parameter : parameters) {
            const double value =
                BaseDictionary::numberForKey(given, BaseString::stringWithBytes(parameter.key),
                                             parameter.value, BaseObject::NumberTexts::Accept);
            values_.push_back({parameter.key, std::clamp(value, parameter.minimum, parameter.maximum)});
        }
    }

    // 0 for a parameter that the template doesn't have.
    double operator[](std::string_view key) const {
        // applyTemplate relies on the 0 when it asks a template without a heading for one. A
        // misspelt key gives 0 as well, so the keys in the profiles have to match the table
        // exactly.
        for (const auto& [name, value] : values_)
            if (name == key)
                return value;
        return 0;
    }

private:
    std::vector<std::pair<std::string_view, double>> values_;
};

// Where a cell lies, in metres as seen from the template's centre.
struct Place {
    double along;  // in the direction of the heading
    double across; // to the right of it
    double radius; // from the centre
    double extent; // the longer side of the whole relief
};

using Profile = std::function<double(const Place& at)>;

struct Template {
    const char* name;
    Combine combine;
    Parameter parameters[6];
    // The profiles capture plain numbers by value, so they don't depend on the Values afterwards
    // and look up no key for each cell.
    Profile (*makeProfile)(const Values& values);

    // A template may fill all six places, as reef_wall does; the search then finds no empty key
    // and stops at the end of the array.
    std::span<const Parameter> usedParameters() const {
        const auto end = std::find_if(std::begin(parameters), std::end(parameters),
                                      [](const Parameter& parameter) { return !parameter.key; });
        return {std::begin(parameters), end};
    }
};

// From one depth to another over a width, level at both ends.
double blend(double from, double to, double distance, double width) {
    // The lower limit turns a width of 0 into a step instead of a division by 0. From 5 to 25 m
    // over a width of 4 m, a distance of 1 m gives 5 + 20 * 0.156 = 8.1 m.
    const double part = std::clamp(distance / std::max(width, 1e-6), 0.0, 1.0);
    return from + (to - from) * part * part * (3 - 2 * part);
}

Profile makeCone(const Values& values) {
    return [top = values["top"], bottom = values["bottom"], radius = values["radius"]](const Place& at) {
        // The exponent above 1 rounds off the top and makes the flank steepest at its foot. From 8
        // to 35 m with a radius of 20 m, a distance of 10 m gives 8 + 27 * 0.354 = 17.5 m.
        return at.radius >= radius ? bottom : top + (bottom - top) * std::pow(at.radius / radius, 1.5);
    };
}

// A flat top whose edge has the width of the parameter with this key.
Profile makeTable(const Values& values, std::string_view edgeKey) {
    // The edge begins at the radius, so the relief reaches out to radius + edge, which is 30 m for
    // the plateau with its values in the table.
    return [top = values["top"], bottom = values["bottom"], radius = values["radius"],
            edge = values[edgeKey]](const Place& at) { return blend(top, bottom, at.radius - radius, edge); };
}

constexpr Template templates[] = {
    {"flat",
     Combine::Replace,
     {{"depth", 20, -50, 300}},
     [](const Values& values) -> Profile {
         return [depth = values["depth"]](const Place&) { return depth; };
     }},
    {"reef_wall",
     Combine::Replace,
     {{"top", 5, -50, 60},
      {"foot", 25, 1, 200},
      {"bottom", 35, 1, 300},
      {"wall", 4, 0, 100},
      {"slope", 30, 0, 500},
      {"heading", 180, 0, 360, Unit::Degrees}},
     [](const Values& values) -> Profile {
         // The bottom is held at least as deep as the foot, so that the slope never climbs again.
         // With the values in the table, 2 m along lies halfway down the wall at 15 m, and 19 m
         // along at 25 + 10 * 15 / 30 = 30 m.
         return
             [top = values["top"], foot = values["foot"], bottom = std::max(values["foot"], values["bottom"]),
              wall = values["wall"], slope = values["slope"]](const Place& at) {
                 if (at.along <= wall)
                     return at.along <= 0 ? top : blend(top, foot, at.along, wall);
                 return foot + (bottom - foot) * std::min((at.along - wall) / std::max(slope, 1e-6), 1.0);
             };
     }},
    {"sloping_reef",
     Combine::Replace,
     {{"top", 3, -50, 60},
      {"bottom", 40, 1, 300},
      {"angle", 25, 1, 80, Unit::Degrees},
      {"heading", 180, 0, 360, Unit::Degrees}},
     [](const Values& values) -> Profile {
         // The limits of the angle keep its tangent above 0 and finite. At 25 degrees the reef
         // falls 0.466 m per metre, from 3 m to 40 m in some 79 m.
         return [top = values["top"], bottom = std::max(values["top"], values["bottom"]),
                 steepness = std::tan(radians(values["angle"]))](const Place& at) {
             return std::min(top + steepness * std::max(at.along, 0.0), bottom);
         };
     }},
    {"pinnacle",
     Combine::Shallower,
     {{"top", 8, -50, 100}, {"bottom", 35, 1, 300}, {"radius", 20, 1, 1000}},
     makeCone},
    {"channel",
     Combine::Replace,
     {{"reef", 6, -50, 60},
      {"depth", 18, 1, 200},
      {"width", 20, 1, 1000},
      {"edge", 6, 0, 200},
      {"heading", 0, 0, 360, Unit::Degrees}},
     [](const Values& values) -> Profile {
         return [reef = values["reef"], depth = values["depth"], width = values["width"],
                 edge = values["edge"]](const Place& at) {
             // Counted to both sides of the middle line, so opposite headings give the same
             // channel: 18 m deep up to 10 m aside, and 6 m from 16 m on.
             return blend(depth, reef, std::abs(at.across) - width / 2, edge);
         };
     }},
    {"wreck_sand",
     Combine::Replace,
     {{"depth", 30, 1, 300}, {"angle", 2, 0, 45, Unit::Degrees}, {"heading", 180, 0, 360, Unit::Degrees}},
     [](const Values& values) -> Profile {
         return [depth = values["depth"], steepness = std::tan(radians(values["angle"]))](const Place& at) {
             // The given depth is that at the centre. Behind it the bed rises as it falls ahead,
             // at 2 degrees by 3.5 m in 100 m.
             return depth + steepness * at.along;
         };
     }},
    {"drop_off",
     Combine::Replace,
     {{"top", 10, -50, 100},
      {"foot", 60, 1, 400},
      {"wall", 6, 0, 200},
      {"heading", 180, 0, 360, Unit::Degrees}},
     [](const Values& values) -> Profile {
         return [top = values["top"], foot = std::max(values["top"], values["foot"]),
                 wall = values["wall"]](const Place& at) { return blend(top, foot, at.along, wall); };
     }},
    {"plateau",
     Combine::Shallower,
     {{"top", 12, -50, 100}, {"bottom", 30, 1, 300}, {"radius", 25, 1, 1000}, {"edge", 5, 0, 200}},
     [](const Values& values) { return makeTable(values, "edge"); }},
    {"bay",
     Combine::Replace,
     {{"depth", 20, 1, 200}, {"width", 80, 5, 5000}, {"heading", 180, 0, 360, Unit::Degrees}},
     [](const Values& values) -> Profile {
         return [depth = values["depth"], halfWidth = values["width"] / 2](const Place& at) {
             constexpr double land = -1;
             // Runs from 0 at the head of the bay, half the extent behind the centre, to 1 at its
             // mouth.
             const double part = std::clamp((at.extent / 2 + at.along) / at.extent, 0.0, 1.0);
             const double aside = at.across / halfWidth;
             // A parabola across the bay, deepest in the middle line. Taking off 0.5 m puts the
             // shore inside the given width and leaves the head dry; at the centre the table's
             // values give 20 * 0.5 - 0.5 = 9.5 m.
             return std::abs(aside) >= 1 ? land : std::max(land, depth * part * (1 - aside * aside) - 0.5);
         };
     }},
    {"island",
     Combine::Shallower,
     {{"top", -3, -50, 0}, {"bottom", 25, 1, 300}, {"radius", 30, 1, 2000}, {"shore", 15, 0, 500}},
     [](const Values& values) { return makeTable(values, "shore"); }},
    {"islet",
     Combine::Shallower,
     {{"top", -2, -50, 0}, {"bottom", 25, 1, 300}, {"radius", 10, 1, 1000}},
     makeCone},
};
} // namespace

NN<BaseArray> seabedTemplateCatalogue() {
    const auto catalogue = makeObject<BaseArray>();
    for (const Template& site : templates) {
        const auto parameters = makeObject<BaseArray>();
        // The same limits that Values applies, so the catalogue shows the range that a request can
        // really reach.
        for (const Parameter& parameter : site.usedParameters())
            parameters->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                {{"key", parameter.key},
                 {"unit", parameter.unit == Unit::Degrees ? "deg" : "m"},
                 {"value", parameter.value},
                 {"minimum", parameter.minimum},
                 {"maximum", parameter.maximum}}));
        catalogue->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"name", site.name}, {"combine", nameOf(site.combine)}, {"parameters", parameters}}));
    }
    return catalogue;
}

// An unknown name gives no value, even for an empty grid, while a known one gives 0 there.
// Otherwise the result is the sum of what reshape returns for the cells.
std::optional<uint32_t> SeabedGrid::applyTemplate(const PN<BaseString>& name,
                                                  const PN<BaseDictionary>& parameters,
                                                  const PlanPoints& outline) {
    const auto site =
        std::find_if(std::begin(templates), std::end(templates),
                     [&](const Template& candidate) { return TextView(name) == candidate.name; });
    if (site == std::end(templates))
        return {};
    if (isEmpty())
        return 0;

    const Values values(site->usedParameters(), parameters);
    const Profile profile = site->makeProfile(values);
    const Combine combine =
        valueNamed(asBaseString(BaseDictionary::objectForKey(parameters, "combine")), site->combine);
    const auto coordinate = [&](KeyRef key, double middle) {
        return std::clamp(
            BaseDictionary::numberForKey(parameters, key, middle, BaseObject::NumberTexts::Accept), -100000.0,
            100000.0);
    };
    const PlanPoint center{coordinate("x", cell * columns / 2), coordinate("y", cell * rows / 2)};
    const double heading = radians(values["heading"]);
    const double sine = std::sin(heading), cosine = std::cos(heading);

    uint32_t changedCells = 0;
    const auto shape = [&](uint32_t index) {
        const PlanPoint place = centerOfCell(index);
        const double dx = place.x - center.x, dy = place.y - center.y;
        // A heading of 0 runs towards greater y and one of 90 degrees towards greater x; with the
        // latter, a cell 10 m further in x than the centre lies 10 m along and 0 across.
        double depth = profile({dx * sine + dy * cosine, dx * cosine - dy * sine,
                                std::sqrt(dx * dx + dy * dy), cell * std::max(columns, rows)});
        if (combine == Combine::Shallower)
            depth = std::min<double>(depth, depths[index]);
        else if (combine == Combine::Deeper)
            depth = std::max<double>(depth, depths[index]);
        changedCells += reshape(index, depth);
    };
    const CellRange allCells = {0, static_cast<uint32_t>(cellCount())};
    // Fewer than three points enclose no area and stand for the whole grid.
    for (const CellRange cells : outline.size() < 3 ? std::vector{allCells} : cellsInside(outline))
        for (uint32_t index = cells.begin; index < cells.end; ++index)
            shape(index);
    return changedCells;
}
