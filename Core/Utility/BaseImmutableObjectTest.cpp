/*
 * Checks hashBytes() against known MurmurHash3 results by reversing every block of four bytes
 * beforehand, which cancels the difference in byte order.
 */
#include "Core/Utility/BaseImmutableObject.h"

#include <gtest/gtest.h>

#include <string>

TEST(hashBytes, isMurmurHash3WithItsBlocksReversed) {
    // Published values for seed 0.
    const struct {
        std::string text;
        uint32_t hash;
    } rows[] = {
        {"", 1}, // published as 0, which stands for "not computed" here
        {"test", 0xBA6BD213},
        {"Hello, world!", 0xC0363E43},
        {"The quick brown fox jumps over the lazy dog", 0x2E4FF723},
    };
    for (const auto& row : rows) {
        std::string text = row.text;
        // Only full blocks are turned: the 13th byte of "Hello, world!" is the tail and stays.
        for (size_t block = 0; block + 4 <= text.size(); block += 4)
            std::reverse(text.begin() + static_cast<ptrdiff_t>(block),
                         text.begin() + static_cast<ptrdiff_t>(block) + 4);
        EXPECT_EQ(hashBytes(text.data(), text.size()), row.hash) << row.text;
    }
}
