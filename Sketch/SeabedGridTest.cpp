/*
 * Checks the grid by itself, without sketch items: storing and reading it back, growing and
 * cutting it with the frame, depths under a point, coarser cells and the search for cells. The
 * grids are small and written out as rows of depths, so that the expected numbers can be worked
 * out by hand. gridOf leaves the cell size at 1 m, so metres and cells are the same unless a test
 * sets another size.
 */
#include "Sketch/SeabedGrid.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/BaseDictionary.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
// The number of depths must be a multiple of the columns, as the division drops a remainder.
// Natures stay empty.
SeabedGrid gridOf(uint32_t columns, std::vector<float> depths, SeabedLook look = SeabedLook::Blocks) {
    SeabedGrid grid;
    grid.columns = columns;
    grid.rows = static_cast<uint32_t>(depths.size() / columns);
    grid.look = look;
    grid.depths = std::move(depths);
    return grid;
}

NN<BaseDictionary> sketchWith(const NN<BaseDictionary>& seabed) {
    return BaseDictionary::dictionaryWithKeysAndValues({{"seabed", seabed}});
}
} // namespace

TEST(SeabedGrid, storesDecimetresWithinItsRange) {
    BaseAutoreleasePool pool;
    // 7.25 lies exactly halfway between two steps and goes away from zero to 7.3. 400.04 and -250
    // end at the limits of the range.
    SeabedGrid grid = gridOf(3, {12.34F, 400.04F, -250, 0, -0.05F, 7.25F}, SeabedLook::Smooth);
    grid.cell = 2.5;
    grid.step = 3;
    grid.nature.resize(6);
    EXPECT_FALSE(BaseDictionary::objectForKey(grid.encode(), "nature")); // nothing is known
    grid.nature[4] = SeabedNature::Kelp;

    const std::optional<SeabedGrid> decoded = SeabedGrid::decode(sketchWith(grid.encode()));
    ASSERT_TRUE(decoded);
    EXPECT_EQ(decoded->cell, 2.5);
    EXPECT_EQ(decoded->columns, 3);
    EXPECT_EQ(decoded->rows, 2);
    EXPECT_EQ(decoded->step, 3);
    EXPECT_EQ(decoded->look, SeabedLook::Smooth);
    EXPECT_THAT(decoded->depths, ElementsAre(12.3F, 400, -200, 0, -0.1F, 7.3F));
    EXPECT_EQ(decoded->nature, grid.nature);
}

TEST(SeabedGrid, growsWithItsFrame) {
    // A started cell counts: 2.5 m need three columns. A smaller frame takes nothing away, and a
    // larger one stops at 300 cells a side.
    const struct {
        PlanPoint frame;
        uint32_t columns;
        uint32_t rows;
    } cases[] = {
        {{3, 2}, 3, 2}, {{2, 1}, 3, 2}, {{5, 1}, 5, 2}, {{2.5, 300}, 3, 300}, {{20000, 301}, 300, 300},
    };
    for (const auto& [frame, columns, rows] : cases)
        for (const SeabedLook look : {SeabedLook::Blocks, SeabedLook::Smooth}) {
            const SeabedGrid old = gridOf(3, {4, 4, 8, 6, 6, 9}, look);
            SeabedGrid grid = old;
            grid.frame = frame;
            grid.coverFrame();
            EXPECT_EQ(grid.cell, old.cell);
            EXPECT_EQ(grid.columns, columns) << frame.x;
            EXPECT_EQ(grid.rows, rows) << frame.x;
            EXPECT_EQ(grid.depths.size(), grid.cellCount());
            // New cells repeat the border, so beside the old grid, too, each answer must equal the
            // old one, which comes from its nearest cell.
            for (const double x : {-1.0, 0.7, 2.9, 4.5, 400.0})
                for (const double y : {0.2, 1.4, 7.0})
                    EXPECT_DOUBLE_EQ(grid.depthAt(x, y), old.depthAt(x, y)) << x << " " << y;
        }
}

TEST(SeabedGrid, endsWithItsFrameForReaders) {
    SeabedGrid grid = gridOf(3, {4, 4, 8, 6, 6, 9});
    grid.frame = {1.5, 3};
    grid.fitFrame();
    EXPECT_THAT(grid.depths, ElementsAre(4, 4, 6, 6, 6, 6));
    // Readers get up to 1200 cells a side, where coverFrame ends at 300: here all 301 rows are
    // there.
    grid.frame = {20000, 301};
    grid.fitFrame();
    EXPECT_EQ(grid.columns, 1200U);
    EXPECT_EQ(grid.rows, 301U);
}

TEST(SeabedGrid, usesNoPartOfAReliefThatIsDamaged) {
    BaseAutoreleasePool pool;
    SeabedGrid grid = gridOf(2, {1, 2, 3, 4});
    grid.nature.assign(4, SeabedNature::Sand);
    const auto decodeWith = [&](KeyRef key, const ValueRef& value) {
        // Encoded anew for each case, so that one damaged key doesn't remain for the next. A null
        // value stands for a missing key.
        const NN<BaseDictionary> stored = grid.encode();
        if (value.get())
            stored->setObjectForKey(value, key);
        else
            stored->removeObjectForKey(key);
        return SeabedGrid::decode(sketchWith(stored));
    };
    struct Case {
        KeyRef key;
        ValueRef value;
        bool isAccepted;
    };
    const NN<BaseDictionary> larger = gridOf(3, {1, 2, 3, 4, 5, 6}).encode();
    // A number may come as a text. An encoding or nature that isn't a text counts as missing,
    // while a text that can't be used rejects the whole relief.
    const Case cases[] = {
        {"cell", 0.4, false},
        {"cell", 100, true},
        {"cell", 100.5, false},
        {"cell", "2", true},
        {"cell", nullptr, false},
        {"columns", 1.5, false},
        {"columns", 301, false},
        {"columns", 1, false}, // four depths for two cells
        {"rows", 3, false},
        {"rows", nullptr, false},
        {"encoding", nullptr, true},
        {"encoding", 7, true},
        {"encoding", "dm16", false},
        {"depths", nullptr, false},
        {"depths", "", false},
        {"depths", "AAAA", false},
        {"depths", BaseDictionary::objectForKey(larger, "depths"), false},
        {"depths", "eJxbwM/IAIIABX0Asw==", true},  // 4000 dm
        {"depths", "eJxbyM/IAIIABYUAtA==", false}, // 4001 dm
        {"nature", nullptr, true},
        {"nature", 7, true},
        {"nature", "AAAA", false},
    };
    for (const Case& row : cases)
        EXPECT_EQ(decodeWith(row.key, row.value).has_value(), row.isAccepted) << &row - cases;
    EXPECT_EQ(decodeWith("step", 10)->step, 5);
    EXPECT_EQ(decodeWith("step", 0.1)->step, 0.5);
    EXPECT_EQ(decodeWith("step", nullptr)->step, 1);
    EXPECT_FALSE(SeabedGrid::decode(nullptr));
}

TEST(SeabedGrid, answersTerracesOrSlopesUnderAPoint) {
    SeabedGrid grid = gridOf(2, {13, 12.9F, 4, 5});
    // 13 is 6.5 steps and becomes 7, 12.9 is 6.45 steps and becomes 6.
    grid.step = 2;
    EXPECT_EQ(grid.depthAt(0.5, 0.5), 14); // halves go away from zero
    EXPECT_EQ(grid.depthAt(1.5, 0.5), 12);
    EXPECT_EQ(grid.depthAt(-1e300, 1e300), 4);
    grid.step = 0.2; // counts as 0.5
    EXPECT_EQ(grid.depthAt(1.5, 0.5), 13);

    // At (0.75, 1.25) the place is a quarter of the way to the right centre and three quarters to
    // the lower one: 12.5 above, 32.5 below, and 12.5 + 0.75 * 20 = 27.5.
    grid = gridOf(2, {10, 20, 30, 40}, SeabedLook::Smooth);
    EXPECT_EQ(grid.depthAt(0.5, 0.5), 10);
    EXPECT_EQ(grid.depthAt(1, 0.5), 15);
    EXPECT_EQ(grid.depthAt(0.75, 1.25), 27.5);
    EXPECT_EQ(grid.depthAt(-9, 99), 30);
    EXPECT_EQ(gridOf(1, {7}, SeabedLook::Smooth).depthAt(0.9, NAN), 7);

    EXPECT_EQ(SeabedGrid().depthAt(1, 1), 0);
    EXPECT_EQ(SeabedGrid().depthRange().maximum, 0);
    EXPECT_EQ(grid.natureAt(1, 1), SeabedNature::None);
    grid.nature = {SeabedNature::Sand, SeabedNature::Rock, SeabedNature::Mud, SeabedNature::Land};
    EXPECT_EQ(grid.natureAt(9, 0), SeabedNature::Rock);
}

TEST(SeabedGrid, coarserCellsKeepTerracesAndTheCommonestNature) {
    SeabedGrid grid = gridOf(5, {1, 2, 9, 9, 5, 4, 3, 9, 9, 6, 7, 8, 1, 2, 3});
    using enum SeabedNature;
    grid.nature = {Rock, Sand, Mud, Mud, Mud, Sand, Rock, Mud, Mud, Mud, Mud, Mud, Mud, Mud, Mud};
    // The first block holds 1, 2, 4 and 3. Blocks takes 2, a depth that occurs there, while Smooth
    // takes the mean, 2.5. The blocks at the right and lower border are smaller.
    SeabedGrid coarse = grid.coarsened(2);
    EXPECT_EQ(coarse.cell, 2);
    EXPECT_EQ(coarse.columns, 3);
    EXPECT_THAT(coarse.depths, ElementsAre(2, 9, 5, 7, 1, 3));
    EXPECT_EQ(coarse.nature[0], Sand); // as many as rock
    grid.look = SeabedLook::Smooth;
    EXPECT_THAT(grid.coarsened(2).depths, ElementsAre(2.5F, 9, 5.5F, 7.5F, 1.5F, 3));
    EXPECT_EQ(grid.coarsened(1).depths, grid.depths);

    // From here the columns don't match the depths, so only the size may be asked for. 300 / 160
    // rounds up to 2.
    grid.columns = 300;
    EXPECT_EQ(grid.strideFor(100), 3);
    EXPECT_EQ(grid.strideFor(160), 2);
    EXPECT_EQ(grid.strideFor(0), 300);
    EXPECT_EQ(SeabedGrid().strideFor(100), 1);
}

TEST(SeabedGrid, choosesACellForTheFrame) {
    // The longer side decides. 150 / 300 is exactly 0.5, and an excess as small as a rounding
    // error doesn't lead to the next size.
    EXPECT_EQ(seabedCellForExtent(150, 80), 0.5);
    EXPECT_EQ(seabedCellForExtent(150.0000000001, 10), 0.5);
    EXPECT_EQ(seabedCellForExtent(10, 400), 2);
    EXPECT_EQ(seabedCellForExtent(40000, 10), 100);
}

TEST(SeabedGrid, findsCellsForAnyPosition) {
    const SeabedLattice lattice{2, 5, 3};
    EXPECT_EQ(lattice.cellAt(9.9, 0), 4);
    EXPECT_EQ(lattice.cellAt(0, 5.9), 10);
    for (const PlanPoint outside :
         {PlanPoint{-0.1, 0}, {10, 0}, {0, 6}, {NAN, 0}, {0, INFINITY}, {-1e300, 0}})
        EXPECT_FALSE(lattice.cellAt(outside.x, outside.y));
    EXPECT_EQ(lattice.columnsBetween(-INFINITY, 1e300).end, 5);
    // The column that starts at 4 is included, so the range is 1 to 3 with its end left out.
    EXPECT_EQ(lattice.columnsBetween(2, 4).begin, 1);
    EXPECT_EQ(lattice.columnsBetween(2, 4).end, 3);
    EXPECT_EQ(lattice.columnsBetween(10, 20).end, 0);
}
