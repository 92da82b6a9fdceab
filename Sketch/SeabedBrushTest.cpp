/*
 * Checks the brushes and the templates of the seabed on small grids whose results can be worked
 * out by hand. The brush tests apply strokes to a flat grid and compare depths, natures and the
 * count of changed cells; one of them compares random strokes with a slow point by point
 * calculation. The template tests check depths at chosen points and that the catalogue agrees with
 * the values used by default. Expected depths are rounded to 0.1 m, as the grid stores them.
 */
#include "Sketch/SeabedBrush.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/JSONParser.h"
#include "Sketch/SeabedTemplates.h"

#include <gmock/gmock.h>

#include <numbers>
#include <random>

using enum SeabedBrush;

namespace {
// Leaves the natures empty, and the cell size and terrace step at their defaults. The tests count
// on cells of 1 m unless they set another size.
SeabedGrid flatGrid(uint32_t columns, uint32_t rows, float depth) {
    SeabedGrid grid;
    grid.columns = columns;
    grid.rows = rows;
    grid.depths.assign(grid.cellCount(), depth);
    return grid;
}
} // namespace

TEST(SeabedBrush, changesCellsOnceAndCountsThem) {
    struct Case {
        SeabedStroke stroke;
        uint32_t changedCells;
        // Applying the same stroke to the result shows which brushes add up: Raise, Lower and the
        // block brushes move on, while the ones that aim at a fixed depth or nature have nothing
        // left to change.
        uint32_t changedAgain;
        std::vector<float> row; // of the stroke, on a grid of 7 × 3 cells of 1 m that is 10 m deep
    };
    const PlanPoints dab = {{3.5, 1.5}}, line = {{1.5, 1.5}, {5.5, 1.5}};
    // In the Slope case the samples lie 0.5 m apart on a line of 4 m, and the first one in a cell
    // sets its position. The second cell is entered at x = 2, an eighth of the way, so it gets 5 +
    // 20 / 8 = 7.5 m. In the first Raise case the four diagonal cells weigh about 0.2 and rise
    // too, while those 2 m away weigh 0: this makes 9 cells.
    const Case cases[] = {
        {{.op = BlockRaise, .points = dab, .radius = 1}, 5, 5, {10, 10, 9, 9, 9, 10, 10}},
        {{.op = BlockLower, .points = dab, .radius = 0}, 1, 1, {10, 10, 10, 11, 10, 10, 10}},
        {{.op = Paint, .points = line, .depth = 12.34}, 5, 0, {10, 12.3F, 12.3F, 12.3F, 12.3F, 12.3F, 10}},
        {{.op = Paint, .points = line}, 0, 0, {10, 10, 10, 10, 10, 10, 10}}, // without a depth
        {{.op = Paint, .points = dab, .depth = 999}, 1, 0, {10, 10, 10, 400, 10, 10, 10}},
        {{.op = Raise, .points = dab, .radius = 2}, 9, 9, {10, 10, 9.5F, 9, 9.5F, 10, 10}},
        {{.op = Lower, .points = dab, .radius = 2, .amount = 0.1},
         5,
         5,
         {10, 10, 10.1F, 10.1F, 10.1F, 10, 10}},
        {{.op = Flatten, .points = dab, .depth = 20, .strength = 7}, 1, 0, {10, 10, 10, 20, 10, 10, 10}},
        {{.op = Slope, .points = line, .depth = 5, .toDepth = 25, .strength = 1},
         5,
         0,
         {10, 5, 7.5F, 12.5F, 17.5F, 22.5F, 10}},
        {{.op = Nature, .points = line, .radius = 9, .nature = SeabedNature::Mud},
         21,
         0,
         {10, 10, 10, 10, 10, 10, 10}},
        {{.op = Fill, .points = line, .depth = 3}, 0, 0, {10, 10, 10, 10, 10, 10, 10}},
        {{.op = Fill, .points = {{1, 0}, {4, 0}, {4, 2}, {1, 2}}, .depth = 3},
         6,
         0,
         {10, 3, 3, 3, 10, 10, 10}},
        {{.op = Paint, .points = {}, .depth = 3}, 0, 0, {10, 10, 10, 10, 10, 10, 10}},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(&row - cases);
        SeabedGrid grid = flatGrid(7, 3, 10);
        EXPECT_EQ(grid.applyBrush(row.stroke), row.changedCells);
        // The middle row of three, which the line and the dab run through.
        EXPECT_EQ(std::vector(grid.depths.begin() + 7, grid.depths.begin() + 14), row.row);
        EXPECT_EQ(grid.applyBrush(row.stroke), row.changedAgain);
    }
}

TEST(SeabedBrush, fillsWithANatureAlone) {
    SeabedGrid grid = flatGrid(2, 1, 10);
    // The depth keeps its default of NAN, which must leave the stored depths alone. The second
    // cell shows that natures missing before the stroke come out as None.
    const SeabedStroke stroke = {
        .op = Fill, .points = {{0, 0}, {1, 0}, {1, 1}, {0, 1}}, .nature = SeabedNature::Seagrass};
    EXPECT_EQ(grid.applyBrush(stroke), 1);
    EXPECT_THAT(grid.nature, testing::ElementsAre(SeabedNature::Seagrass, SeabedNature::None));
    EXPECT_THAT(grid.depths, testing::ElementsAre(10, 10));
}

// A map must not show land where a harbour was painted.
TEST(SeabedBrush, sinksLand) {
    using enum SeabedNature;
    // The middle cell goes from 1 m above the water to 6 m below it and loses its Land. The last
    // one lay at 4 m already, so it keeps its nature though its depth changes. Both count as
    // changed.
    SeabedGrid grid = flatGrid(3, 1, -1);
    grid.depths[2] = 4;
    grid.nature = {Land, Land, Land};
    EXPECT_EQ(grid.applyBrush({.op = Paint, .points = {{1.5, 0.5}, {2.5, 0.5}}, .depth = 6}), 2);
    EXPECT_THAT(grid.nature, testing::ElementsAre(Land, None, Land))
        << "the last one was painted under water";
}

TEST(SeabedBrush, smoothsWithTheDepthsFromBeforeTheStroke) {
    SeabedGrid grid = flatGrid(3, 3, 0);
    grid.depths[4] = 10;
    // With a radius of 0 just the middle cell is smoothed, to 10 / 9, stored as 1.1 m.
    EXPECT_EQ(grid.applyBrush({.op = Smooth, .points = {{1.5, 1.5}}, .strength = 1}), 1);
    EXPECT_EQ(grid.depths[4], 1.1F);
    grid.depths = {9, 0, 0, 0, 0, 0, 0, 0, 0};
    // The corner has 4 cells to average, 9 / 4 = 2.25, stored as 2.3 m; the cell beside it has 6,
    // 9 / 6 = 1.5. Had that one read the corner's new depth, it would get 0.4 m instead.
    grid.applyBrush({.op = Smooth, .points = {{0, 0.5}, {3, 0.5}}, .strength = 1});
    EXPECT_THAT(grid.depths, testing::ElementsAre(2.3F, 1.5F, 0, 0, 0, 0, 0, 0, 0));
}

// A cell at 8.8 m once never rose with terraces of 1.25 m, as 8.75 m is stored as 8.8 m too.
TEST(SeabedBrush, terracesLeadAllTheWayUpAndDown) {
    // 0.2 and 8.0 lie outside the range that applyBrush accepts, so they act as 0.5 and 5.
    for (const double step : {0.2, 0.5, 0.6, 0.7, 1.0, 1.25, 3.3, 8.0}) {
        SeabedGrid grid = flatGrid(1, 1, 16.2F);
        grid.step = step;
        const auto countSteps = [&](SeabedBrush brush) {
            int count = 0;
            // applyBrush returns 0 once the cell stops moving. Terraces of 0.5 m need about 1200
            // strokes for the whole range, so the bound of 2000 is met only if a cell never comes
            // to rest.
            while (count < 2000 && grid.applyBrush({.op = brush, .points = {{0.5, 0.5}}}))
                ++count;
            return count;
        };
        // The start at 16.2 m is on no terrace of most steps, so the way up isn't counted. It
        // brings the cell to the upper limit, from where the way down covers all 600 m.
        countSteps(BlockRaise);
        EXPECT_EQ(grid.depths[0], -200) << step;
        const int steps = countSteps(BlockLower);
        EXPECT_EQ(grid.depths[0], 400) << step;
        // The limits needn't fall on terraces, and storing rounds the depths, so the count may
        // differ a little from the plain quotient.
        EXPECT_NEAR(steps, 600 / std::clamp(step, 0.5, 5.0), 2) << step;
    }
}

// The length of the second segment once had a digit too many, and its points missed every cell.
TEST(SeabedBrush, reachesBothSidesOfALineBetweenCells) {
    // The segment from (2, 4) to (2, 7) runs between two columns whose centres are exactly 0.5 m
    // away, just as far as the radius. They are hit only if samples lie level with them, at y =
    // 4.5, 5.5 and 6.5. The 3 m make 6 samples; with a seventh they would lie 0.43 m apart and
    // miss.
    SeabedGrid grid = flatGrid(4, 8, 10);
    grid.applyBrush({.op = Paint, .points = {{1, 1}, {2, 4}, {2, 7}}, .radius = 0.5, .depth = 3});
    for (uint32_t row = 4; row < 7; ++row)
        EXPECT_THAT(std::vector(&grid.depths[row * 4], &grid.depths[row * 4 + 4]),
                    testing::ElementsAre(10, 3, 3, 10))
            << row;
}

// As the brush is defined: through points that are half a cell apart, each offering its weight to every cell.
TEST(SeabedBrush, longStrokesTouchTheSameCellsAsPointByPoint) {
    // A fixed seed, so that a failing turn comes back on the next run.
    std::mt19937 random(1);
    for (int turn = 0; turn < 60; ++turn) {
        SeabedGrid grid = flatGrid(40, 30, 100);
        grid.cell = 2;
        // The grid measures 80 × 60 m, so many strokes start, end or pass outside it.
        std::uniform_real_distribution<double> position(-40, 120);
        SeabedStroke stroke = {.op = Slope, .depth = 0, .toDepth = 300, .strength = 1};
        // Every third turn has a radius below half a cell, which is 1 m here, to make sure that
        // the narrow brush is covered.
        stroke.radius = turn % 3 ? std::uniform_real_distribution<double>(0, 60)(random) : 0.5;
        stroke.points.resize(1 + random() % 9);
        for (PlanPoint& point : stroke.points)
            point = {position(random), position(random)};

        std::vector<double> weights(grid.cellCount()), positions(grid.cellCount());
        const auto offer = [&](PlanPoint sample, double along) {
            if (stroke.radius < 1) {
                // A narrow brush takes the cell under the sample with its full weight, and the
                // first sample in a cell keeps it.
                if (const auto index = grid.cellAt(sample.x, sample.y); index && weights[*index] < 1) {
                    weights[*index] = 1;
                    positions[*index] = along;
                }
                return;
            }
            for (size_t index = 0; index < grid.cellCount(); ++index) {
                const double distance =
                    std::hypot(grid.centerOf(index % 40) - sample.x,
                               grid.centerOf(static_cast<uint32_t>(index / 40)) - sample.y);
                const double weight = (1 + std::cos(std::numbers::pi * distance / stroke.radius)) / 2;
                // A sample has to be better, not just as good, so that the first of two equally
                // near ones sets the position, as in the brush.
                if (distance <= stroke.radius && weight > weights[index]) {
                    weights[index] = weight;
                    positions[index] = along;
                }
            }
        };
        const MeasuredPolyline line(stroke.points);
        offer(stroke.points[0], 0);
        for (size_t at = 1; at < stroke.points.size(); ++at) {
            const PlanPoint a = stroke.points[at - 1], b = stroke.points[at];
            const double before = line.distances[at - 1], length = line.distances[at] - before;
            // Half a cell is 1 m, so the length in metres, rounded up, is the number of samples.
            const double count = std::ceil(length);
            for (double n = 1; n <= count; ++n)
                offer({a.x + (b.x - a.x) * n / count, a.y + (b.y - a.y) * n / count},
                      (before + length * n / count) / line.length());
        }

        SeabedGrid expected = grid;
        // The ramp runs from 0 to 300 m over a seabed at 100 m. Half way along, a weight of 0.5
        // gives 100 + (150 - 100) * 0.5 = 125 m. Cells that no sample reached have a weight of 0
        // and stay at 100 m.
        for (size_t index = 0; index < grid.cellCount(); ++index)
            expected.setDepth(index, 100 + (300 * positions[index] - 100) * weights[index]);
        grid.applyBrush(stroke);
        // Two results that differ in their last digits may be rounded to neighbouring steps of 0.1
        // m; the tolerance lets one such step pass.
        EXPECT_THAT(grid.depths, testing::Pointwise(testing::FloatNear(0.11F), expected.depths));
    }
}

TEST(SeabedTemplates, writeTheProfilesOfDiveSites) {
    BaseAutoreleasePool pool;
    struct Case {
        const char* name;
        const char* parameters;
        double x, y; // a point of a relief of 100 × 100 m that is 30 m deep
        double depth;
    };
    const Case cases[] = {
        {"flat", "{\"depth\": 500}", 1, 1, 300},
        {"flat", "{\"depth\": \"12.34\"}", 99, 99, 12.3},
        {"flat", "{\"depth\": 50, \"combine\": \"shallower\"}", 1, 1, 30},
        {"flat", "{\"depth\": 50, \"combine\": \"mix\"}", 1, 1, 50},
        {"pinnacle", "{\"x\": 50.5, \"y\": 50.5}", 50.5, 50.5, 8},
        {"pinnacle", "{\"combine\": \"replace\"}", 1, 1, 35},
        {"pinnacle", "{\"combine\": \"replace\", \"x\": 1e9}", 50, 50, 35},
        {"pinnacle", nullptr, 1, 1, 30},
        {"reef_wall", nullptr, 50.5, 51.5, 5},    // north of the wall, which faces south
        {"reef_wall", nullptr, 50.5, 48, 11.3},   // its face: 1.5 m from the top edge
        {"reef_wall", nullptr, 50.5, 30.5, 30.2}, // the slope below
        {"reef_wall", nullptr, 50.5, 0.5, 35},
        {"reef_wall", "{\"heading\": 90}", 99.5, 50.5, 35},
        {"sloping_reef", "{\"angle\": 45}", 50.5, 40.5, 12.5},
        {"channel", nullptr, 41, 5, 18},
        {"channel", nullptr, 63.5, 5, 10.5},
        {"wreck_sand", "{\"angle\": 45}", 50.5, 90.5, -10.5},
        {"drop_off", nullptr, 50.5, 47.5, 28.8},
        {"plateau", nullptr, 70, 50, 12},
        {"bay", nullptr, 5, 50, -1},
        {"bay", nullptr, 50.5, 0.5, 19.4},
        {"island", nullptr, 50, 50, -3},
        {"island", nullptr, 1, 1, 25},
        {"islet", nullptr, 50, 50, -1.5},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(testing::Message() << row.name << " at " << row.x << ", " << row.y);
        SeabedGrid grid = flatGrid(100, 100, 30);
        // Without parameters the template has to fall back on its own values.
        const PN<BaseDictionary> parameters =
            row.parameters
                ? asBaseDictionary(JSONParser::parseString(BaseString::stringWithBytes(row.parameters)))
                : nullptr;
        EXPECT_TRUE(grid.applyTemplate(BaseString::stringWithBytes(row.name), parameters));
        EXPECT_FLOAT_EQ(grid.depths[*grid.cellAt(row.x, row.y)], static_cast<float>(row.depth));
        // A template must be stable: applied again with the same parameters, it finds nothing to
        // change.
        EXPECT_EQ(grid.applyTemplate(BaseString::stringWithBytes(row.name), parameters), 0);
    }

    SeabedGrid grid = flatGrid(10, 10, 30);
    // An unknown name gives an empty result, unlike the 0 of a known template that changes no
    // cell.
    EXPECT_FALSE(grid.applyTemplate("reef"_S, nullptr));
    EXPECT_EQ(grid.applyTemplate("flat"_S, nullptr, {{0, 0}, {3, 0}, {3, 3}, {0, 3}}), 9);
    EXPECT_EQ(SeabedGrid().applyTemplate("flat"_S, nullptr), 0);
}

TEST(SeabedTemplates, catalogueHoldsTheValuesThatApply) {
    BaseAutoreleasePool pool;
    const std::vector<Owned<BaseDictionary>> catalogue = BaseArray::dictionaries(seabedTemplateCatalogue());
    // The test above has a case for each of these names, so a new template needs a case there and
    // a higher number here.
    EXPECT_EQ(catalogue.size(), 11);
    for (const Owned<BaseDictionary>& site : catalogue) {
        const auto parameters = BaseDictionary::dictionaryWithKeysAndValues(
            {{"combine", BaseDictionary::objectForKey(site, "combine")}});
        for (const Owned<BaseDictionary>& parameter : BaseDictionary::dictionariesForKey(site, "parameters"))
            parameters->setObjectForKey(BaseDictionary::objectForKey(parameter, "value"),
                                        BaseDictionary::stringForKey(parameter, "key"));
        const PN<BaseString> name = BaseDictionary::stringForKey(site, "name");
        SeabedGrid grid = flatGrid(50, 50, 30);
        // First the template runs on its own values, then with those that the catalogue states. If
        // the second run changes a cell, the two have drifted apart.
        EXPECT_GT(grid.applyTemplate(name, nullptr), 0) << TextView(name);
        EXPECT_EQ(grid.applyTemplate(name, parameters), 0) << TextView(name);
    }
}
