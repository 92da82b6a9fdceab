#include "Core/Utility/InterpolatedMatrix.h"

#include <gtest/gtest.h>

TEST(InterpolatedMatrix, interpolatesBothWays) {
    const struct {
        std::vector<double> table; // x, y, x, y, …
        double x, y;
        bool isInverse;
    } rows[] = {
        {{0, 10, 1, 20, 2, 40}, 0.5, 15, false},
        {{0, 10, 1, 20, 2, 40}, 1, 20, false},
        {{0, 10, 1, 20, 2, 40}, 3, 60, false},
        {{0, 10, 1, 20, 2, 40}, -1, 0, false},
        {{0, 10, 1, 20, 2, 40}, 1.5, 30, true},
        {{2, 0, 1, 10, 0, 20}, 1.5, 5, false},
        {{2, 0, 1, 10, 0, 20}, 3, -10, false},
        {{2, 0, 1, 10, 0, 20}, -1, 30, false},
        {{0, 30, 1, 20, 2, 0}, 2.5, -10, true},
        {{3, 5, 4, 5}, 3, 5, true},             // a level column
        {{0, 1, 1, 5, 2, 5, 3, 6}, 1, 5, true}, // the rise before the level part comes first
        {{0, 1, 1, 2}, NAN, NAN, false},
        {{0, 1}, NAN, 1, true},
        {{}, NAN, 1, true},
    };
    for (const auto& row : rows) {
        const auto matrix = makeObject<InterpolatedMatrix>();
        matrix->setTable(row.table.data(), row.table.size() / 2, 2);
        const double expected = row.isInverse ? row.x : row.y;
        const double found = row.isInverse ? matrix->inverseValueAt(row.y) : matrix->valueAt(row.x);
        EXPECT_TRUE(found == expected || (std::isnan(found) && std::isnan(expected)))
            << found << " for " << expected;
    }
    const auto matrix = makeObject<InterpolatedMatrix>();
    EXPECT_TRUE(std::isnan(matrix->valueAt(1)));
    const double wide[] = {0, 10, 7, 1, 20, 8};
    matrix->setTable(wide, 2, 3);
    EXPECT_EQ(matrix->valueAt(0.5), 15);
}
