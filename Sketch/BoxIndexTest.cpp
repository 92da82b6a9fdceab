/*
 * Compares the index with a plain test of each box, for lists of 0 to 200 random boxes and 100
 * searches in each.
 */
#include "Sketch/BoxIndex.h"

#include <gtest/gtest.h>

#include <random>

// Every fifth box is large, and many begin at the same place.
TEST(BoxIndex, findsWhatALookAtAllBoxesFinds) {
    std::minstd_rand random;
    const auto randomBox = [&random] {
        const double left = random() % 20, top = random() % 100, size = random() % 5 == 0 ? 60 : 4;
        return CanvasBox{left, top, left + random() % 5, top + size};
    };
    for (const size_t count : {0, 1, 2, 3, 200}) {
        std::vector<CanvasBox> boxes(count);
        std::ranges::generate(boxes, randomBox);
        const BoxIndex index(boxes);
        for (int i = 0; i < 100; ++i) {
            const CanvasBox box = randomBox();
            // Counts the visits, so that a box visited twice fails as well as one left out.
            std::vector<int> visits(count), expected;
            index.forEachOverlapping(box, [&](uint32_t place) { ++visits[place]; });
            for (const CanvasBox& other : boxes)
                expected.push_back(other.overlaps(box));
            EXPECT_EQ(visits, expected);
        }
    }
}
