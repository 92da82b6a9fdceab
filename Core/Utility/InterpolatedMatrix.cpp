#include "Core/Utility/InterpolatedMatrix.h"

#include <algorithm>
#include <cassert>

void InterpolatedMatrix::setTable(const double* values, uint64_t rows, uint64_t columns) {
    assert(columns >= 2);
    table_->allocate({rows, columns}, sizeof(double));
    std::copy_n(values, rows * columns, table_->data());
}

double InterpolatedMatrix::interpolate(double key, uint64_t keyColumn, uint64_t resultColumn) const {
    if (std::isnan(key) || table_->sizes()[0] < 2)
        return NAN;
    const uint64_t row = segmentFor(key, keyColumn);
    const double key0 = table_->at(row, keyColumn), key1 = table_->at(row + 1, keyColumn);
    const double result0 = table_->at(row, resultColumn), result1 = table_->at(row + 1, resultColumn);
    if (key == key0)
        return result0; // also where the key column is level and the formula would divide 0 by 0
    return (result1 - result0) * (key - key0) / (key1 - key0) + result0;
}

// The first of the two rows between which the key lies; beyond the ends, those of the nearer end.
uint64_t InterpolatedMatrix::segmentFor(double key, uint64_t column) const {
    const uint64_t lastSegment = table_->sizes()[0] - 2;
    uint64_t levelSegment = lastSegment + 1;
    for (uint64_t i = 0; i <= lastSegment; ++i) {
        const auto [low, high] = std::minmax(table_->at(i, column), table_->at(i + 1, column));
        if (low <= key && key <= high) {
            if (low < high)
                return i;
            levelSegment = std::min(levelSegment, i);
        }
    }
    if (levelSegment <= lastSegment)
        return levelSegment;
    const double first = table_->at(0, column), last = table_->at(lastSegment + 1, column);
    return (last >= first) == (key > first) ? lastSegment : 0;
}
