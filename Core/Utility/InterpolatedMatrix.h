#pragma once

#include "Core/Utility/BaseMatrixCommon.h"

// A function given by a table of points: x in the first column, y in the second, linear between two rows and
// beyond the ends. Each column may rise or fall. Further columns are stored only. Once filled, safe from any
// thread.
class InterpolatedMatrix final : public BaseObject {
public:
    void setTable(const double* values, uint64_t rows, uint64_t columns); // row by row; at least two columns

    // Both answer NaN for NaN and for a table of fewer than two rows.
    double valueAt(double x) const { return interpolate(x, 0, 1); }
    double inverseValueAt(double y) const { return interpolate(y, 1, 0); }

private:
    // The value of the result column where the key column has `key`.
    double interpolate(double key, uint64_t keyColumn, uint64_t resultColumn) const;
    uint64_t segmentFor(double key, uint64_t column) const;

    const Owned<BaseMatrixStorage<double, 2>> table_ = makeObject<BaseMatrixStorage<double, 2>>();
};
