#include "Briefings/ExampleSites.h"

#include "Briefings/SiteBriefing.h"
#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchChecks.h"

#include <gtest/gtest.h>

TEST(ExampleSites, areCompleteAndValid) {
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
