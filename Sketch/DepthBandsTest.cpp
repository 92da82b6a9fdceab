/*
 * Builds scenes from JSON or from lists of points and compares the bands by their areas, which
 * would betray gaps and overlaps. For this areaOf() sums rings with their sign, so that holes
 * count against their outline. Other tests look at the number of rings and points, at the limits
 * for drawings that are too intricate, and at a relief in its different looks.
 */
#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchScene.h"

#include <gtest/gtest.h>

#include <random>

namespace {
double areaOf(const PlanRings& rings) {
    // Half the cross products of neighbouring points: the square from 0 to 10 gives 0 + 50 + 50 +
    // 0 = 100. The other way round it gives -100, as holes do.
    double sum = 0;
    for (const PlanPoints& ring : rings)
        for (size_t i = 0; i < ring.size(); ++i) {
            const PlanPoint &a = ring[i], &b = ring[(i + 1) % ring.size()];
            sum += (a.x * b.y - b.x * a.y) / 2;
        }
    return sum;
}
double areaOfBands(const SketchScene& scene) {
    double sum = 0;
    for (const DepthBand& band : scene.content().bands)
        sum += areaOf(band.rings);
    return sum;
}

SketchScene sceneOfAreas(const std::vector<PlanPoints>& areas) {
    const auto items = makeObject<BaseArray>();
    for (const PlanPoints& area : areas) {
        const auto points = makeObject<BaseArray>();
        for (const PlanPoint& point : area)
            points->addObject(BaseArray::arrayWithObjects({point.x, point.y}));
        // The number of areas so far gives the depth, from 0 to 11 and then again from 0.
        items->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"type", "area"}, {"depth", BaseArray::count(items) % 12}, {"points", points}}));
    }
    const auto sketch = BaseDictionary::dictionaryWithKeysAndValues({{"theme", "chart"}, {"items", items}});
    return SketchScene(sketch, nullptr, 400, 400, nullptr);
}
} // namespace

TEST(DepthBands, showWhatLaterAreasLeave) {
    const auto sketch = parsed(R"({"theme": "chart", "bottom": 30, "items": [
        {"type": "area", "id": "hidden", "depth": 3, "points": [[10, 10], [20, 10], [20, 20], [10, 20]]},
        {"type": "area", "id": "low", "depth": 12, "kind": "sand", "points": [[0, 0], [60, 0], [60, 60], [0, 60]]},
        {"type": "area", "id": "top", "depth": 5, "points": [[0, 0], [0, 60], [30, 60], [30, 0]]},
        {"type": "area", "id": "far", "depth": 7, "points": [[200, 0], [260, 0], [260, 60]]}]})");
    // The frame is 100 by 100. Low covers 3600 of it and loses 1800 to top, which leaves 6400 of
    // open water. Hidden lies under the two and far lies outside, so neither gets a band.
    SketchScene scene(sketch, nullptr, 400, 400, nullptr);
    scene.buildDepthBands();
    std::string bands;
    for (const DepthBand& band : scene.content().bands)
        bands += BaseString::stringWithFormat("%s %g %g%s; ", band.id, band.depth(), areaOf(band.rings),
                                              band.isOpenWater ? " open" : "")
                     ->text();
    EXPECT_EQ(bands, " 30 6400 open; low 12 1800; top 5 1800; ");
    EXPECT_EQ(scene.content().bands[1].color, scene.fillStyleColor("sand", 12));
}

// However areas lie, each place of the frame belongs to one band.
TEST(DepthBands, fillTheFrame) {
    std::minstd_rand random;
    // From -30 to 129.99, so that areas also reach past the frame, which runs from 0 to 100.
    const auto coordinate = [&random] { return static_cast<double>(random() % 16000) / 100 - 30; };
    for (const int count : {1, 5, 40, 200}) {
        std::vector<PlanPoints> areas(count);
        for (int i = 0; i < count; ++i) {
            const double x = coordinate(), y = coordinate(), spread = i % 7 ? 0.2 : 1;
            for (unsigned corner = 3 + random() % 5; corner > 0;
                 --corner) // either way round, and across itself
                areas[i].push_back({x + spread * (coordinate() - 50), y + spread * (coordinate() - 50)});
        }
        SketchScene scene = sceneOfAreas(areas);
        scene.buildDepthBands();
        // An overlap would add to the sum and a gap take from it.
        EXPECT_NEAR(areaOfBands(scene), 10000, 0.5) << count;
    }
}

// Those of large drawings are put together from parts, which must not show.
TEST(DepthBands, areWholeAmongManyAreas) {
    std::vector<PlanPoints> areas;
    for (int i = 0; i < 400; ++i) {
        // A grid of 20 by 20, 5 apart; the shapes are 3 wide, so that none touches another.
        const double x = 5 * (i % 20) + 1, y = 5 * (i / 20) + 1;
        areas.push_back({{x, y}, {x + 2, y + 0.25}, {x + 3, y + 3}, {x + 0.25, y + 2}});
    }
    SketchScene scene = sceneOfAreas(areas);
    scene.buildDepthBands();
    const std::vector<DepthBand>& bands = scene.content().bands;
    ASSERT_EQ(bands.size(), 401);
    EXPECT_EQ(bands[0].rings.size(), 401); // the frame and a hole for each area
    // A second ring would be a seam or a splinter.
    for (size_t i = 1; i < bands.size(); ++i)
        EXPECT_EQ(bands[i].rings.size(), 1) << i;
}

// It winds around each of its parts, which are no smaller for that.
TEST(DepthBands, keepTheFewPointsOfASpiral) {
    PlanPoints spiral;
    for (const double width : {0.0, 0.5})
        for (int i = 0; i < 800; ++i) {
            // Out along one side and back along the other, half a unit further out. One winding
            // adds 3.14 to the radius, so the strip never meets itself, and the greatest radius,
            // 40.45, stays inside the frame.
            const double turn = (width > 0 ? 799 - i : i) * 0.1, radius = turn / 2 + width;
            spiral.push_back({50 + radius * std::cos(turn), 50 + radius * std::sin(turn)});
        }
    SketchScene scene = sceneOfAreas({spiral});
    scene.buildDepthBands();
    size_t points = 0;
    for (const PlanPoints& ring : scene.content().bands.back().rings)
        points += ring.size();
    // The spiral has 1600 points, so the limit is 3200.
    EXPECT_LT(points, 2 * spiral.size());
}

TEST(DepthBands, endWhereNobodyCouldReadThem) {
    // Two combs of some 539 teeth, one standing and one lying across it. Neither crosses itself,
    // so the limit on corners applies: the upper one cuts the lower into about 290,000 pieces of
    // four corners.
    PlanPoints upright{{99, 1}, {1, 1}}, lying;
    for (double tooth = 1; tooth < 98; tooth += 0.18)
        upright.insert(upright.end(), {{tooth, 2}, {tooth, 99}, {tooth + 0.09, 99}, {tooth + 0.09, 2}});
    for (const PlanPoint& point : upright)
        lying.push_back({point.y, point.x});
    // In as many pieces as the product of their teeth.
    EXPECT_THROW(sceneOfAreas({upright, lying}).buildDepthBands(), TooManyShapes);

    std::minstd_rand random;
    // Makes about 8 million pairs of edges; random ones cross in nearly a quarter of the cases,
    // well over the million crossings allowed.
    PlanPoints scribble(4000);
    for (PlanPoint& point : scribble)
        point = {random() % 1000 / 10.0, random() % 1000 / 10.0};
    EXPECT_THROW(sceneOfAreas({scribble}).buildDepthBands(), TooManyShapes);
}

TEST(DepthBands, followARelief) {
    SeabedGrid seabed;
    seabed.cell = 10;
    seabed.columns = 10;
    seabed.rows = 6;
    for (size_t i = 0; i < seabed.cellCount(); ++i) {
        seabed.depths.push_back(i % 10 < 4 ? 4 : 12);
        seabed.nature.push_back(i == 0 ? SeabedNature::Rock : SeabedNature::None);
    }
    const auto bandsOf = [&](SeabedLook look, std::string_view theme, std::string_view kind,
                             std::string_view picture = {}) {
        seabed.look = look;
        // The frame is 5 narrower than the relief, so the deep part shows 55 by 60 = 3300. The
        // shallow one has 40 by 60 = 2400, or 2300 without the rock cell.
        const auto sketch = parsed(R"({"frame": {"width": 95, "height": 60}, "auto_bottom": false})");
        sketch->setObjectForKey(
            BaseDictionary::dictionaryWithKeysAndValues({{"file", BaseString::stringWithText(picture)}}),
            "background");
        sketch->setObjectForKey(seabed.encode(), "seabed");
        const auto view = BaseDictionary::dictionaryWithKeysAndValues(
            {{"theme", BaseString::stringWithText(theme)}, {"kind", BaseString::stringWithText(kind)}});
        SketchScene scene(sketch, view, 400, 400, nullptr);
        scene.buildDepthBands();
        std::string bands;
        for (const DepthBand& band : scene.content().bands)
            bands += BaseString::stringWithFormat("%s %g %.0f %g; ", band.kind, band.depth(),
                                                  areaOf(band.rings), band.depthKey.value_or(0))
                         ->text();
        // The levels include the lowest elevation, hence one more than the different depths of the
        // bands.
        return bands + std::to_string(scene.content().depthLevels.size());
    };
    EXPECT_EQ(bandsOf(SeabedLook::Blocks, "slate", "plan"), " 4 2300 4; rock 4 100 4;  12 3300 12; 3");
    // In steps of the contour lines, here 5 m.
    EXPECT_EQ(bandsOf(SeabedLook::Smooth, "chart", "plan"), " 4 2300 4; rock 4 100 4;  10 3300 10; 3");
    // The deepest band lies under everything, a nature on top and a little wider than its cell.
    EXPECT_EQ(bandsOf(SeabedLook::Smooth, "slate", "plan"),
              " 4 2400 4;  10 5700 10; rock 5.33333 200 -999998; 4");
    // Over a picture, which they would hide, none lies on another.
    EXPECT_EQ(bandsOf(SeabedLook::Smooth, "slate", "plan", "reef.jpg"),
              "rock 5.33333 200 -999998;  4 2200 4;  10 3300 10; 4");
    // No bands in this view, so only the lowest elevation is left.
    EXPECT_EQ(bandsOf(SeabedLook::Smooth, "slate", "iso"), "1");
}
