/*
 * Compares the sections of the printed dive table with expected JSON. Each check feeds a results
 * dictionary, written as JSON, through buildContent and reads one section back, so labels, styles
 * and cell order are tested together. Short or malformed results show that cells keep their
 * places.
 */
#include "Planning/DiveTableToPDF.h"

#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

namespace {
// The rows of the table's only block.
std::string printed(const char* results, KeyRef section) {
    const auto parameters = makeObject<ComputationParameters>();
    // One dive in the parameters lets previousDiveCount reach 1, provided the results hold a
    // computed one too.
    parameters->addDive(makeObject<DiveParameters>());
    const auto dive = makeObject<DiveParameters>();
    // 5400 s are the 1:30 expected in the title.
    dive->setSurfaceIntervalDuration(5400);
    const NN<BaseDictionary> content =
        makeObject<DiveTableToPDF>(parameters, dive, parsed(results), "en"_S)->buildContent();
    const PN<BaseArray> blocks =
        BaseDictionary::arrayForKey(BaseDictionary::dictionaryForKey(content, "divetable"), "sections");
    const PN<BaseDictionary> block = asBaseDictionary(BaseArray::objectAtIndex(blocks, 0));
    return json(BaseDictionary::objectForKey(block, section));
}
} // namespace

TEST(DiveTableToPDF, colorsEachDiveAndNeverShiftsThem) {
    BaseAutoreleasePool pool;
    // Three dives for a table of four cells, so the last cell must come out as "-". The colour in
    // capitals is not recognized and prints as a warning, while the same one in lower case prints
    // as TableDeco.
    const char* const table =
        R"({"rows_titles": ["10 m", "20 m"], "columns_titles": ["5 min", "10 min"], "dives": [
        {"deco_value": "12", "advise_safety_stop": true, "color": "#b0e46e"}, {"deco_value": "3", "color": "#5CC7F7"},
        {"color": "#5cc7f7"}]})";
    EXPECT_EQ(printed(table, "header"), R"([["Depth","5 min","10 min"]])");
    EXPECT_EQ(printed(table, "values"),
              R"([[{"style":"TableDepth","value":"10 m"},{"style":"TableNoDeco","value":"12 *"},)"
              R"({"style":"TableWarning","value":"3"}],[{"style":"TableDepth","value":"20 m"},)"
              R"({"style":"TableDeco","value":"-"},{"style":"TableWarning","value":"-"}]])");
    EXPECT_EQ(printed(table, "remarks"),
              R"([["TABLE_PDF_VALUES"],["TABLE_PDF_COLORS"],["* TABLE_PDF_SAFETY_STOP"]])");
    EXPECT_EQ(printed("{}", "values"), "[]");
    EXPECT_EQ(printed("{}", "remarks"), R"([["TABLE_PDF_VALUES"],["TABLE_PDF_COLORS"]])");
}

TEST(DiveTableToPDF, showsTheDivesBefore) {
    BaseAutoreleasePool pool;
    // The second earlier dive is a number instead of a dictionary and still keeps its line, with
    // an empty title. Only one dive is computed, which makes the planned one dive 2.
    const char* const after =
        R"({"previous_dives": [{"title": "30 min @ 20 m"}, 5], "previous_dives_computed": [{}]})";
    EXPECT_EQ(printed(after, "title"), R"([["Dive 2 · after 1:30 at the surface"]])");
    EXPECT_EQ(printed(after, "previous"), R"([["Dive 1: 30 min @ 20 m"],["Dive 2: "]])");
    EXPECT_EQ(printed("{}", "title"), "[]");
}
