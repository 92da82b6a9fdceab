/*
 * Checks that a mapping is the file itself, for reading and writing, and that a missing file, an
 * empty one and a folder give none.
 */
#include "Core/IO/BaseMemoryMap.h"

#include "Core/IO/FileTest.h"

class BaseMemoryMapTest : public FileTest {};

TEST_F(BaseMemoryMapTest, isTheFile) {
    write("pixels", "abc");
    write("empty", "");
    {
        const auto map = makeObject<BaseMemoryMap>(path("pixels"), BaseMemoryMap::Access::ReadWrite);
        ASSERT_TRUE(map->data());
        EXPECT_EQ(map->size(), 3u);
        map->data()[1] = 'B';
        // Made while the first mapping is still there, so the change has to show before anything
        // is unmapped.
        const auto reader = makeObject<BaseMemoryMap>(path("pixels"), BaseMemoryMap::Access::Read);
        ASSERT_TRUE(reader->data());
        EXPECT_EQ(reader->data()[1], 'B');
    }
    EXPECT_EQ(read("pixels"), "aBc");
    for (const char* name : {"missing", "empty", "."}) {
        const auto map = makeObject<BaseMemoryMap>(path(name), BaseMemoryMap::Access::ReadWrite);
        EXPECT_FALSE(map->data()) << name;
        EXPECT_EQ(map->size(), 0u) << name;
    }
}
