/*
 * Checks reads and writes by path through dictionaries and arrays, and values kept by an object
 * that is neither. Results are compared as JSON text of the whole container, which also shows
 * levels created or left behind on the way. Writes check the returned code too, since it is how a
 * refusal is told from a success.
 */
#include "Core/Utility/BaseKeyPathStorageObject.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

using Storage = BaseKeyPathStorageObject;

namespace {
// Overrides nothing, so it shows the behaviour of the base class alone.
struct ModelObject final : BaseKeyPathStorageObject {};

// Starts at the first component and creates missing levels unless told otherwise. A nullptr value
// arrives as a null reference and so removes the key.
uint32_t write(const Owned<BaseDictionary>& dictionary, const char* path, const ValueRef& value,
               Storage::MissingLevels missingLevels = Storage::MissingLevels::Create) {
    return dictionary->setValueForKeyPathComponents(
        PN<BaseObject>(value.get()), Storage::keyPathComponents(BaseString::stringWithBytes(path)), 0,
        missingLevels);
}
} // namespace

TEST(BaseKeyPathStorageObject, readsThroughDictionariesAndArrays) {
    BaseAutoreleasePool pool;
    // The empty key is reached by a path that ends in its separator, "a." or "/a/". The key "a/b"
    // competes with the nested a and b, and the leading slash decides between them.
    const auto dictionary = BaseDictionary::dictionaryWithKeysAndValues({
        {"a", BaseDictionary::dictionaryWithKeysAndValues({{"b", 1}, {"", 2}})},
        {"a/b", 3},
        {"list", BaseArray::arrayWithObjects({4, 5})},
        {"name", "text"},
    });
    // The null rows cover an index past the end, a key that is no index, a step into a text, an
    // empty path, which looks for an empty key at the top, and a missing first key.
    const struct {
        const char* path;
        const char* value;
    } cases[] = {
        {"a.b", "1"},       {"/a/b", "1"},      {"a.", "2"},      {"/a/", "2"},
        {"a/b", "3"},       {"list.1", "5"},    {"/list/0", "4"}, {"list.2", "null"},
        {"list.x", "null"}, {"name.x", "null"}, {"", "null"},     {"x.y", "null"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(json(Storage::valueForKeyPath(dictionary, BaseString::stringWithBytes(row.path))),
                  row.value)
            << row.path;
    EXPECT_FALSE(Storage::valueForKeyPath(nullptr, "a"_S));
}

TEST(BaseKeyPathStorageObject, createsMissingLevelsWhenAsked) {
    BaseAutoreleasePool pool;
    const auto dictionary = makeObject<BaseDictionary>();
    EXPECT_EQ(write(dictionary, "a.b.c", 5, Storage::MissingLevels::Refuse), KeyObserverFlags::Refused);
    EXPECT_EQ(json(dictionary), "{}");
    // The code speaks of the last key only: a and b are created on the way, and the answer is
    // Added for c.
    EXPECT_EQ(write(dictionary, "a.b.c", 5), KeyObserverFlags::Added);
    EXPECT_EQ(write(dictionary, "a.b.c", 6, Storage::MissingLevels::Refuse), KeyObserverFlags::Replaced);
    EXPECT_EQ(write(dictionary, "list.0.name", "x"), KeyObserverFlags::Added);
    EXPECT_EQ(write(dictionary, "map.1.name", "x"), KeyObserverFlags::Added);
    EXPECT_EQ(json(dictionary), R"({"a":{"b":{"c":6}},"list":[{"name":"x"}],"map":{"1":{"name":"x"}}})");
    // Removing takes the last key alone; the containers it empties, b and list, stay in place.
    EXPECT_EQ(write(dictionary, "a.b.c", nullptr), KeyObserverFlags::Removed);
    EXPECT_EQ(write(dictionary, "list.0", nullptr), KeyObserverFlags::Removed);
    EXPECT_EQ(json(dictionary), R"({"a":{"b":{}},"list":[],"map":{"1":{"name":"x"}}})");
}

// A value that has nowhere to go is no success.
TEST(BaseKeyPathStorageObject, refusesPathsThatLeadNowhere) {
    BaseAutoreleasePool pool;
    const auto dictionary = BaseDictionary::dictionaryWithKeysAndValues({
        {"list", makeObject<BaseArray>()},
        {"name", "text"},
    });
    EXPECT_EQ(write(dictionary, "name.x", 1), KeyObserverFlags::Refused);
    EXPECT_EQ(write(dictionary, "list.x", 1), KeyObserverFlags::UnreadableIndex);
    // The array refuses the level that would be created for x, and its own code is passed on in
    // place of Refused.
    EXPECT_EQ(write(dictionary, "list.x.y", 1), KeyObserverFlags::UnreadableIndex);
    // The first slash picks the separator and the other 99999 part 100000 empty keys. That is far
    // beyond the limit on levels, so nothing is created.
    EXPECT_EQ(write(dictionary, std::string(100000, '/').c_str(), 1), KeyObserverFlags::Refused);
    EXPECT_EQ(json(dictionary), R"({"list":[],"name":"text"})");
}

TEST(BaseKeyPathStorageObject, otherObjectsKeepValuesBesideTheirFields) {
    BaseAutoreleasePool pool;
    const auto object = makeObject<ModelObject>();
    EXPECT_FALSE(object->valueForKey("depth"_S));
    EXPECT_EQ(object->setValueForKey("deep"_S, "depth"_S), KeyObserverFlags::Added);
    EXPECT_EQ(json(object->valueForKey("depth"_S)), R"("deep")");
    // The value is the only entry among the object's stored values.
    EXPECT_EQ(BaseDictionary::count(object->getStoredValues()), 1u);
}
