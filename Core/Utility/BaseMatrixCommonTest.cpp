/*
 * These tests pin the memory layout of number matrices, the refusal of sizes that overflow, and
 * comparison, copying and JSON text by content. They fill elements through data() in memory order,
 * then read them back by index or byte offset.
 */
#include "Core/Utility/BaseMatrixCommon.h"

#include "Core/Utility/BaseString.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

TEST(BaseMatrixCommon, laysOutRowByRow) {
    BaseAutoreleasePool pool;
    const auto matrix = makeObject<BaseMatrixStorage<unsigned short, 3>>(2, 3, 4);
    for (unsigned short i = 0; i < 24; ++i)
        matrix->data()[i] = i;
    EXPECT_EQ(matrix->totalSize(), 48U);
    EXPECT_EQ(matrix->strides(), (std::vector<uint64_t>{24, 8, 2}));
    EXPECT_EQ(matrix->at(1, 2, 3), 23);
    // Offsets count bytes: 24 skips one plane and 8 one row, so 32 / 2 is element 16, the same as
    // at(1, 1, 0).
    EXPECT_EQ(matrix->valueAtOffset(24 + 8), 16);

    const auto pointers = makeObject<BaseMatrixStorage<unsigned char*, 1>>(1);
    EXPECT_TRUE(std::isnan(pointers->valueAtOffset(0)));
    EXPECT_EQ(pointers->objectAtOffset(0).get(), BaseNull::sharedInstance().get());
    // The byte count 2^40 * 2^40 * 2 doesn't fit 64 bits and must throw, not wrap to a small
    // block.
    EXPECT_THROW(matrix->allocate({1ULL << 40, 1ULL << 40, 1}, 2), std::bad_array_new_length);
}

TEST(BaseMatrixCommon, isAValue) {
    BaseAutoreleasePool pool;
    const auto matrix = makeObject<BaseMatrixStorage<float, 2>>(2, 3),
               otherShape = makeObject<BaseMatrixStorage<float, 2>>(3, 2);
    for (int i = 0; i < 6; ++i)
        matrix->data()[i] = otherShape->data()[i] = static_cast<float>(i) / 2;
    // Both hold the same six floats in the same order, so only the shape tells them apart.
    EXPECT_FALSE(matrix->isEqual(*otherShape));
    const Owned<BaseObject> copy = matrix->copy();
    EXPECT_TRUE(matrix->isEqual(*copy));
    matrix->at(1, 2) = 7;
    EXPECT_FALSE(matrix->isEqual(*copy));
    EXPECT_EQ(BaseObject::toStringWithFormat(matrix->representation(), TextFormat::hostJSON)->text(),
              "[[0,0.5,1],[1.5,2,7]]");
}
