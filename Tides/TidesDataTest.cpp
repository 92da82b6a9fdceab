/*
 * Feeds the constructor station texts that are damaged in different ways and a grid of eight
 * bytes, and expects null members and a warning that names each file. Absent files must leave the
 * log empty.
 */
#include "Tides/TidesData.h"

#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

namespace {
NN<BaseBuffer> file(const char* text) {
    return BaseBuffer::bufferWithBytes(text, strlen(text));
}
} // namespace

TEST(TidesDataTest, goesOnWithoutDamagedFiles) {
    BaseAutoreleasePool pool;
    for (const char* stations : {"", "{", "[]", R"({"stations": []})", R"({"stations": [1, {"id": "a"}]})"}) {
        // A new capture in each round keeps an earlier warning from passing the checks.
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
