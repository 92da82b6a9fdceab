#include "Core/Utility/BaseSerializableModuleAbstract.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

namespace {
// A named depth; the name is required.
class Stop final : public BaseSerializableModuleAbstract {
public:
    explicit Stop(const PN<BaseString>& name = nullptr, double depth = 0) : name_(name), depth_(depth) {}

    double depth() const { return depth_; }

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override {
        name_ = BaseDictionary::stringForKey(dictionary, "name");
        depth_ = decodeDouble(dictionary, "depth", 3);
        return depth_ >= 0;
    }
    NN<BaseDictionary> saveToDictionary() const override {
        const NN<BaseDictionary> dictionary = makeObject<BaseDictionary>();
        dictionary->setObjectForKey(name_, "name");
        encodeDouble(depth_, dictionary, "depth");
        return dictionary;
    }
    NN<BaseStringArray> requiredKeys() const override {
        const NN<BaseStringArray> keys = makeObject<BaseStringArray>();
        keys->addObject("name"_S);
        return keys;
    }

    // BaseObject
    Owned<BaseObject> copy(CopyMode) const override { return makeObject<Stop>(name_, depth_); }

private:
    Owned<BaseString> name_;
    double depth_;
};
} // namespace

TEST(BaseSerializableModuleAbstract, refusesWhatLacksARequiredKey) {
    BaseAutoreleasePool pool;
    const Owned<Stop> nameless = makeObject<Stop>();
    EXPECT_FALSE(nameless->encodeToDictionary());
    EXPECT_FALSE(nameless->encodedMD5());
    EXPECT_FALSE(nameless->decodeFromDictionary(nullptr));
    EXPECT_FALSE(nameless->decodeFromDictionary(BaseDictionary::dictionaryWithKeysAndValues({{"depth", 6}})));
    EXPECT_TRUE(nameless->decodeFromDictionary(
        BaseDictionary::dictionaryWithKeysAndValues({{"name", BaseNull::sharedInstance()}})));
    EXPECT_EQ(nameless->depth(), 3);
}

TEST(BaseSerializableModuleAbstract, itsDigestDependsOnContentAlone) {
    BaseAutoreleasePool pool;
    const Owned<Stop> stop = makeObject<Stop>("deco"_S, 6), equal = makeObject<Stop>();
    equal->decodeFromDictionary(
        BaseDictionary::dictionaryWithKeysAndValues({{"depth", 6.0}, {"name", "deco"}, {"unknown", 1}}));
    EXPECT_EQ(stop->encodedMD5()->text(), equal->encodedMD5()->text());
    EXPECT_EQ(stop->encodedMD5()->length(), 32);
    EXPECT_NE(stop->encodedMD5()->text(), makeObject<Stop>("deco"_S, 7)->encodedMD5()->text());
}

TEST(BaseSerializableModuleAbstract, survivesAFile) {
    BaseAutoreleasePool pool;
    const NN<BaseString> path = BaseFile::temporaryDirectory()->stringByAppendingPathComponent("stop.json");
    EXPECT_TRUE(makeObject<Stop>("deco"_S, 4.5)->writeToFile(path));
    EXPECT_FALSE(makeObject<Stop>()->writeToFile(path)); // leaves the file as it is
    const Owned<Stop> read = makeObject<Stop>();
    EXPECT_TRUE(read->decodeFromFile(path));
    EXPECT_EQ(json(read->encodeToDictionary()), R"({"depth":4.5,"name":"deco"})");

    BaseFile::writeStringAtomically(path, R"([{"name": "deco"}])");
    EXPECT_FALSE(read->decodeFromFile(path));
    BaseFile::deleteFile(path);
    EXPECT_FALSE(read->decodeFromFile(path));
}

TEST(BaseSerializableModuleAbstract, storesLists) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> stored = makeObject<BaseDictionary>();
    Stop::encodeArray(nullptr, stored, "none");
    {
        const LogCapture log;
        Stop::encodeArray(
            BaseArray::arrayWithObjects({makeObject<Stop>("a"_S, 9), makeObject<Stop>(), "text",
                                         makeObject<Stop>("b"_S, -1), makeObject<Stop>("c"_S, NAN)}),
            stored, "stops");
        EXPECT_EQ(log.text(), "Warning: Some objects cannot be encoded \"text\"\n");
    }
    EXPECT_EQ(json(stored), R"({"stops":[{"depth":9,"name":"a"},{"depth":-1,"name":"b"},{"name":"c"}]})");

    const Owned<Stop> prototype = makeObject<Stop>();
    BaseDictionary::arrayForKey(stored, "stops")->addObject(BaseNull::sharedInstance());
    const NN<BaseArray> stops = BaseArray::arrayWithObjects({"old"});
    Stop::decodeArrayInto(stops, stored, "stops", *prototype);
    ASSERT_EQ(BaseArray::count(stops), 2u); // a depth below 0 does not load
    EXPECT_EQ(checkedCast<Stop>(BaseArray::objectAtIndex(stops, 0))->depth(), 9);
    EXPECT_EQ(checkedCast<Stop>(BaseArray::objectAtIndex(stops, 1))->depth(), 3);
    EXPECT_EQ(BaseArray::count(Stop::decodeArray(stored, "none", *prototype)), 0u);
}
