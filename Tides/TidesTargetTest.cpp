#include "Tides/TidesTarget.h"

#include "Core/Utility/JSONTest.h"
#include "Core/Utility/LockedPointer.h"
#include "Tides/TideModelGridTest.h"

#include <gmock/gmock.h>

#include <thread>

namespace {
// The answer as JSON, or the name of the status.
std::string call(const NN<TidesTarget>& target, const char* api, const char* parameters) {
    HeadlessInterfaceStatus status;
    const PN<BaseObject> result =
        target->callAPI(BaseString::stringWithBytes(api), parsed(parameters), status);
    return status == HeadlessInterfaceStatus::None ? json(result) : std::string(nameOf(status)->text());
}
} // namespace

// With an ocean model, which the engine's own data lack: sea west of 155° E, land behind it.
TEST(TidesTargetTest, offersTheOceanModelAtAnyPlaceAtSea) {
    BaseAutoreleasePool pool;
    static constinit LazyStaticPointer<TidesData> data([] {
        GridFile file;
        file.isOcean = [](uint32_t column, uint32_t) { return column < 1340; };
        return makeObject<TidesData>(nullptr, file.buffer());
    });
    const auto target = makeObject<TidesTarget>([] { return data.get(); });
    target->registerAPIs();
    using testing::HasSubstr, testing::Not;

    EXPECT_EQ(call(target, "sources", "{}"), R"({"attributions":["©"],"model":"TEST","stations":0})");
    EXPECT_THAT(call(target, "near", R"({"lat": 0, "lon": 30})"),
                HasSubstr(R"("heights":[],"model":{"datums":{},"distance":0,"id":"TEST","kind":"height")"));
    EXPECT_THAT(call(target, "near", R"({"lat": 0, "lon": 170})"), Not(HasSubstr("model")));

    // The lowest tide is computed for the first station at a place, which then lists it.
    constexpr char atSea[] = R"({"id": "TEST", "lat": 0, "lon": 30, "start": 1790380800, "end": 1790467200})";
    const std::string first = call(target, "predict", atSea), second = call(target, "predict", atSea);
    EXPECT_THAT(first, HasSubstr(R"("datums":{"LAT":-1.03)")); // M2 of 1 m at the most favourable node
    EXPECT_THAT(second, HasSubstr(R"("datums":{})"));
    EXPECT_THAT(second, HasSubstr(R"("datum":"LAT")"));
    const auto samples = [](const std::string& answer) { return answer.substr(answer.find("\"samples\"")); };
    EXPECT_EQ(samples(first).substr(0, 2000), samples(second).substr(0, 2000));

    EXPECT_EQ(call(target, "predict", R"({"id": "TEST", "lat": 0, "lon": 170, "start": 0, "end": 600})"),
              R"({"status":"NOT_FOUND"})");
    EXPECT_EQ(call(target, "predict", R"({"id": "TEST", "start": 0, "end": 600})"),
              "API_InvalidOrMissingParameters");
}

// The gauge has no MLLW of its own.
TEST(TidesTargetThreads, askForTheSameNewDatumAndGetTheSameWaters) {
    BaseAutoreleasePool pool;
    const NN<TidesTarget> target = makeObject<TidesTarget>();
    target->registerAPIs();
    std::array<std::string, 8> answers;
    {
        std::vector<std::jthread> threads;
        for (std::string& answer : answers)
            threads.emplace_back([&] {
                BaseAutoreleasePool threadPool;
                answer = call(target, "predict",
                              R"({"id": "AES", "start": 1790380800, "end": 1790467200, "datum": "MLLW"})");
                answer.erase(0, answer.find("\"samples\"")); // before them, one answer alone lists the datum
                answer.erase(answer.find("\"station\""));
            });
    }
    EXPECT_GT(answers[0].size(), 1000u);
    EXPECT_THAT(answers, testing::Each(answers[0]));
}
