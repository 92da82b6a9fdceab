#include "Briefings/DiveBriefingsTarget.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

// A host would show an empty picture.
TEST(SketchVerbs, refuseWhatHasTooManyShapes) {
    BaseAutoreleasePool pool;
    std::string areas; // each at a depth of its own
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
        EXPECT_EQ(statusOf(api, ""), HeadlessInterfaceStatus::None);
        EXPECT_EQ(statusOf(api, areas), HeadlessInterfaceStatus::API_InvalidOrMissingParameters);
    }
}
