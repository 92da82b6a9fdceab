#include "Tides/TidesData.h"

#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"
#include "Tides/TidesTarget.h"

#include <gmock/gmock.h>

namespace {
NN<BaseBuffer> file(const char* text) {
    return BaseBuffer::bufferWithBytes(text, strlen(text));
}
} // namespace

TEST(TidesDataTest, goesOnWithoutDamagedFiles) {
    BaseAutoreleasePool pool;
    for (const char* stations : {"", "{", "[]", R"({"stations": []})", R"({"stations": [1, {"id": "a"}]})"}) {
        const LogCapture log;
        const auto data = makeObject<TidesData>(file(stations), file("TIDEGRD1"));
        EXPECT_FALSE(data->stations()) << stations;
        EXPECT_FALSE(data->grid());
        EXPECT_THAT(log.text(), testing::HasSubstr("noaa_tide_stations.json is damaged")) << stations;
        EXPECT_THAT(log.text(), testing::HasSubstr("eot20_tides.bin is damaged"));
    }
    const LogCapture log;
    EXPECT_FALSE(makeObject<TidesData>(nullptr, nullptr)->grid());
    EXPECT_EQ(log.text(), "");
}

// The gauge has no MLLW of its own.
TEST(TidesDataThreads, threadsThatAskForTheSameNewDatumGetTheSameWaters) {
    BaseAutoreleasePool pool;
    const auto target = makeObject<TidesTarget>();
    target->registerAPIs();
    const NN<BaseDictionary> parameters = BaseDictionary::dictionaryWithKeysAndValues(
        {{"id", "AES"}, {"start", 1790380800}, {"end", 1790467200}, {"datum", "MLLW"}});
    std::array<std::string, 8> answers;
    {
        std::vector<std::jthread> threads;
        for (std::string& answer : answers)
            threads.emplace_back([&] {
                BaseAutoreleasePool threadPool;
                HeadlessInterfaceStatus status;
                const PN<BaseObject> result = target->callAPI("predict"_S, parameters, status);
                const PN<BaseObject> samples =
                    BaseDictionary::objectForKey(asBaseDictionary(result), "samples");
                answer = BaseObject::toStringWithFormat(samples, TextFormat::hostJSON)->text();
            });
    }
    EXPECT_GT(answers[0].size(), 1000u);
    EXPECT_THAT(answers, testing::Each(answers[0]));
}
