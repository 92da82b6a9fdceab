#include "Tides/TideModelGridTest.h"

#include <gtest/gtest.h>

namespace {
constexpr size_t M2 = 19;
constexpr uint16_t degrees10 = 1820; // in 1/65536 of a turn

void expectM2(const PN<TideStation>& station, double amplitude, double phase) {
    ASSERT_TRUE(station);
    EXPECT_NEAR(station->harmonics().amplitudes[M2], amplitude, 1e-4);
    EXPECT_NEAR(std::remainder(station->harmonics().phases[M2] - phase, 360), 0, 0.01);
}
} // namespace

TEST(TideModelGridTest, answersBetweenCells) {
    BaseAutoreleasePool pool;
    GridFile file;
    // The column at 180° W lags behind the others by 20°; the northern rows have twice the tide.
    file.constants = [](uint32_t column, uint32_t row) {
        return std::pair<uint16_t, uint16_t>(row < 2 ? 1000 : 2000, column ? 65536 - degrees10 : degrees10);
    };
    const PN<TideModelGrid> grid = file.grid();
    ASSERT_TRUE(grid);
    EXPECT_EQ(grid->attribution()->text(), "©");

    const PN<TideStation> station = grid->modelStationAt({30.1, -0.4}, 30000);
    expectM2(station, 1, -10);
    EXPECT_EQ(station->name()->text(), "TEST model");
    EXPECT_EQ(station->position(), (GeoPoint{30.1, -0.4}));
    EXPECT_EQ(station->harmonics().amplitudes[0], 0);
    expectM2(grid->modelStationAt({30.1, -0.125}, 30000), 1.5, -10);
    // Across the date line, in the middle between two cells; waves add up as points in the plane.
    for (const double longitude : {179.875, -180.125})
        expectM2(grid->modelStationAt({longitude, -0.5}, 30000), std::cos(10 * M_PI / 180), 0);
    expectM2(grid->modelStationAt({180, -0.5}, 30000), 1, 10); // in the centre of a cell
}

TEST(TideModelGridTest, answersForTheNearestCellAtACoast) {
    BaseAutoreleasePool pool;
    GridFile file;
    file.isOcean = [](uint32_t column, uint32_t) {
        return column >= 100 && column <= 1339;
    }; // 155° W to 154.75° E
    file.constants = [](uint32_t column, uint32_t row) {
        return std::pair<uint16_t, uint16_t>(column * 4 + row, 0);
    };
    const NN<TideModelGrid> grid = file.grid().nonNull();
    // Between sea and land the sea alone counts.
    expectM2(grid->modelStationAt({-155.2, 0}, 30000), 0.402, 0);
    // On land 0.26 degrees, 29 km, from the nearest cell.
    const PN<TideStation> station = grid->modelStationAt({155.01, 0.02}, 30000);
    expectM2(station, 5.358, 0);
    EXPECT_EQ(station->position(), (GeoPoint{154.75, 0}));
    EXPECT_FALSE(grid->modelStationAt({155.01, 0.02}, 20000));
    EXPECT_FALSE(grid->modelStationAt({170, 0}, 30000));
    EXPECT_FALSE(grid->modelStationAt({-155, 40}, 30000));
    // The nearest one may lie across the date line, where the grid begins.
    file.isOcean = [](uint32_t column, uint32_t) { return column == 1439; }; // 179.75° E
    const PN<TideStation> beyond = file.grid()->modelStationAt({-179.9, 0}, 50000);
    ASSERT_TRUE(beyond);
    EXPECT_EQ(beyond->position(), (GeoPoint{179.75, 0}));
    for (const GeoPoint nowhere : {GeoPoint{0, 91}, GeoPoint{NAN, 0}, GeoPoint{0, NAN}})
        EXPECT_FALSE(grid->modelStationAt(nowhere, 30000));
}

TEST(TideModelGridTest, refusesWhatWouldLeadOutOfTheFile) {
    BaseAutoreleasePool pool;
    const NN<BaseBuffer> whole = GridFile().buffer();
    ASSERT_TRUE(TideModelGrid::parse(whole));
    for (int64_t length = 0; length < whole->length(); length += length < 200 ? 1 : 977)
        EXPECT_FALSE(
            TideModelGrid::parse(BaseBuffer::bufferWithBytes(whole->bytes(), static_cast<uint64_t>(length))))
            << length;

    const GridFile damaged[] = {
        {.magic = "TIDEGRD2"},
        {.constituents = 0},
        {.constituents = 38},
        {.metresPerUnit = 0},
        {.metresPerUnit = INFINITY},
        {.levels = 0},
        {.levels = 5},
        {.longitude = NAN},
        {.longitude = 361},
        {.step = 0},
        {.step = 1e-6}, // more columns than 32 bits can number
        {.step = INFINITY},
        {.columnsInHead = 0},
        {.columnsInHead = 65537},
        {.cellsMissing = 1}, // the mask has a cell that the counts know nothing of
        {.cellsMissing = -1},
    };
    for (const GridFile& file : damaged)
        EXPECT_FALSE(file.grid()) << &file - damaged;
}
