/*
 * Runs sketch verbs through DiveBriefingsTarget::callAPI, as a host would, and checks what reaches
 * the log and which status comes back. One test draws a relief in three kinds of view and then
 * sends misspelt names; the other compares a modest drawing with one that has too many shapes.
 */
#include "Briefings/DiveBriefingsTarget.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using ::testing::HasSubstr;

// Only what is misspelt stands in the log: a host's developer looks there, and a drawing of many cells and
// marks must not fill it.
TEST(SketchVerbs, tellMisspeltNamesAndNothingElse) {
    const BaseAutoreleasePool pool;
    const auto target = makeObject<DiveBriefingsTarget>();
    target->registerAPIs();
    // Expects success each time, so the misspelt names further down must be logged without failing
    // the call.
    const auto answer = [&](const NN<BaseString>& api, const PN<BaseDictionary>& parameters) {
        const BaseAutoreleasePool innerPool;
        auto status = HeadlessInterfaceStatus::None;
        PN<BaseDictionary> result = asBaseDictionary(target->callAPI(api, parameters, status));
        EXPECT_EQ(status, HeadlessInterfaceStatus::None);
        return result;
    };
    const LogCapture log;
    const PN<BaseDictionary> relief =
        answer("make_seabed"_S, parsed(R"({"cell": 1, "look": "smooth", "sketch": {
        "frame": {"width": 60, "height": 60}, "items": [
            {"type": "area", "kind": "sand", "depth": 9, "points": [[0, 0], [60, 0], [60, 60], [0, 60]]}]}})"));
    // The sections and exaggeration sent here are names that Canvas has to know; dropping one from
    // its lists would put text into the log.
    for (const char* kind : {"plan", "iso", "profile"}) {
        const PN<BaseDictionary> request =
            parsed(std::string(R"({"width": 900, "height": 900, "options": {"units": "metric", "section": []},
                                   "view": {"exaggeration": 0, "kind": ")") +
                   kind + "\"}}");
        request->setObjectForKey(BaseDictionary::objectForKey(relief, "sketch"), "sketch");
        answer("scene"_S, request);
    }
    // Has to come before the misspelt request, which fills the same capture.
    EXPECT_EQ(log.text(), "");

    // One slip on each level that Canvas checks: "option" among the parameters, "azimut" in the
    // view and "fontscale" in the options.
    answer("scene"_S, parsed(R"({"width": 99, "height": 99, "sketch": {"frame": {"width": 9, "height": 9}},
                                 "option": {}, "view": {"azimut": 9}, "options": {"fontscale": 2}})"));
    for (const char* name : {"option", "azimut", "fontscale"})
        EXPECT_THAT(log.text(), HasSubstr("scene: \"" + std::string(name) + "\" is no parameter"));
}

// A host would show an empty picture.
TEST(SketchVerbs, refuseWhatHasTooManyShapes) {
    BaseAutoreleasePool pool;
    std::string areas; // each at a depth of its own
    // Scatters small triangles over the frame. For i = 1 the corner is (37, 91) and the depth 3 +
    // 7 / 10 = 3.7. Corners reach at most 466 + 8 = 474, inside the frame of 500, and depths run
    // from 3 to 39.9.
    for (int i = 0; i < 1200; ++i) {
        const int x = i * 37 % 467, y = i * 91 % 463;
        const std::string left = std::to_string(x), right = std::to_string(x + 8), top = std::to_string(y),
                          bottom = std::to_string(y + 8);
        areas += std::string(i ? "," : "") + R"({"id": "a)" + std::to_string(i) +
                 R"(", "type": "area", "depth": )" + std::to_string(3 + i * 7 % 370 / 10.0) +
                 R"(, "points": [[)" + left + "," + top + "],[" + right + "," + top + "],[" + right + "," +
                 bottom + "]]}";
    }
    const auto target = makeObject<DiveBriefingsTarget>();
    target->registerAPIs();
    // One request serves both verbs; x and y are there for hit_test, which refuses a request
    // without them.
    const auto statusOf = [&](const NN<BaseString>& api, const std::string& items) {
        auto status = HeadlessInterfaceStatus::None;
        target->callAPI(api,
                        parsed(R"({"width": 400, "height": 300, "x": 1, "y": 1,
                                   "view": {"kind": "iso", "theme": "chart"},
                                   "sketch": {"frame": {"width": 500, "height": 500},
                                              "views": [{"kind": "plan"}], "items": [)" +
                               items + "]}}"),
                        status);
        return status;
    };
    for (const NN<BaseString>& api : {"scene"_S, "hit_test"_S}) {
        // Without items the same request succeeds, which shows that the refusal below is due to
        // the areas and not to another parameter.
        EXPECT_EQ(statusOf(api, ""), HeadlessInterfaceStatus::None);
        EXPECT_EQ(statusOf(api, areas), HeadlessInterfaceStatus::API_InvalidOrMissingParameters);
    }
}
