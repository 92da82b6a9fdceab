/*
 * Checks the example sites in two ways: that they pass validation with the expected items and
 * depths, and that their routes could be swum. Both tests start from the list, which builds each
 * site through the lookup by key. The second walks each route in small steps against the decoded
 * seabed and the hull, and so notices when a changed template or corner leads a route into the
 * ground.
 */
#include "Briefings/ExampleSites.h"

#include "Briefings/SiteBriefing.h"
#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchChecks.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

TEST(ExampleSites, areCompleteAndValid) {
    // In the order of the list, as the two are compared by index. The depths are loose: the least
    // may be 5 m smaller and the greatest 3 m off either way, so the reef wall passes with 31 to
    // 37 m.
    const struct {
        const char* key;
        size_t items;
        double shallowest, deepest;
    } cases[] = {{"reef_wall", 15, 6, 34}, {"wreck", 13, 27, 33}, {"shore_bay", 11, 0, 16}};
    const auto list = BaseArray::dictionaries(listExampleSites());
    ASSERT_EQ(list.size(), std::size(cases));
    for (size_t i = 0; i < list.size(); ++i) {
        EXPECT_EQ(BaseDictionary::stringForKey(list[i], "id")->text(), cases[i].key);
        const PN<SiteBriefing> site =
            SiteBriefing::fromDictionary(BaseDictionary::dictionaryForKey(list[i], "site"));
        ASSERT_TRUE(site);
        EXPECT_EQ(json(site->validate()), "{}");
        // A dollar sign would be a placeholder that found no text.
        EXPECT_EQ(json(site->record()).find('$'), std::string::npos);
        const auto sketches = BaseDictionary::dictionariesForKey(site->record(), "sketches");
        EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(sketches.at(0), "items")), cases[i].items);
        const DepthRange range = SeabedGrid::decode(sketches.at(0))->depthRange();
        EXPECT_GE(range.minimum, cases[i].shallowest - 5) << cases[i].key;
        EXPECT_NEAR(range.maximum, cases[i].deepest, 3) << cases[i].key;
    }
    EXPECT_FALSE(makeExampleSite("wreck_sand"_S));
    EXPECT_FALSE(makeExampleSite(nullptr));
}

TEST(ExampleSites, haveRoutesThatCanBeDived) {
    struct Place {
        double x, y, depth;
    };
    for (const auto& example : BaseArray::dictionaries(listExampleSites())) {
        const std::string key(BaseDictionary::stringForKey(example, "id")->text());
        const PN<BaseDictionary> site = BaseDictionary::dictionaryForKey(example, "site");
        const auto sketch = BaseDictionary::dictionariesForKey(site, "sketches").at(0);
        const auto seabed = SeabedGrid::decode(sketch);
        std::vector<Place> corners;
        PN<BaseDictionary> hull;
        // Only routes have "points" in the examples; other items have a single "point" and add no
        // corners. Two routes in one sketch would run together into one way.
        for (const auto& item : BaseDictionary::dictionariesForKey(sketch, "items")) {
            if (BaseDictionary::stringForKey(item, "id")->text() == "hull")
                hull = item;
            for (const auto& corner : BaseArray::items(BaseDictionary::arrayForKey(item, "points"))) {
                const std::vector<double> place = BaseArray::numbers(asBaseArray(corner));
                corners.push_back({place.at(0), place.at(1), place.at(2)});
            }
        }
        const auto ofHull = [&](KeyRef name) { return BaseDictionary::numberForKey(hull, name, 0); };
        // Turns the offset from the middle into the axes of the hull, where heading 0 lies along
        // y. With heading 70 the corner [63, 71, 26] is 34.4 m along, within the half length of
        // 40, but 13.6 m across, outside the half width of 7. The top of the hull is at 30 - 9 =
        // 21 m.
        const auto isInHull = [&](const Place& place) {
            const std::vector<double> middle = BaseArray::numbers(BaseDictionary::arrayForKey(hull, "point"));
            const double heading = ofHull("heading") * std::numbers::pi / 180, x = place.x - middle.at(0),
                         y = place.y - middle.at(1);
            return std::abs(x * std::sin(heading) + y * std::cos(heading)) < ofHull("length") / 2 &&
                   std::abs(x * std::cos(heading) - y * std::sin(heading)) < ofHull("width") / 2 &&
                   place.depth > ofHull("depth") - ofHull("height");
        };
        const auto route = BaseDictionary::dictionariesForKey(site, "routes").at(0);
        const double deepest = BaseDictionary::numberForKey(route, "max_depth", 0);
        double turns = 0; // twice the area to the left of the way
        ASSERT_GT(corners.size(), 2u);
        for (size_t i = 1; i < corners.size(); ++i) {
            const Place &from = corners[i - 1], &to = corners[i];
            turns += from.x * to.y - to.x * from.y;
            // Goes along the leg in twentieths, as two good corners can still have a rock or the
            // hull between them.
            for (double part = 0; part <= 1; part += 0.05) {
                const Place place{std::lerp(from.x, to.x, part), std::lerp(from.y, to.y, part),
                                  std::lerp(from.depth, to.depth, part)};
                EXPECT_LT(place.depth, seabed->depthAt(place.x, place.y) - 0.4)
                    << key << " " << place.x << " " << place.y;
                EXPECT_LE(place.depth, deepest) << key;
                EXPECT_FALSE(hull && isInHull(place)) << key << " " << place.x << " " << place.y;
            }
        }
        // Below zero is clockwise, as y grows towards heading 0. The sum has no closing leg, so
        // such a route must end where it began; the one round the wreck does and gives -5038.
        if (BaseDictionary::stringForKey(route, "direction_code")->text() == "clockwise") {
            EXPECT_LT(turns, 0) << key;
        }
    }
}
