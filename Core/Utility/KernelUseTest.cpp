// Three pieces of code as they stand in every folder above this one: they show how objects, dictionaries and
// arrays are meant to be used, and fail when that gets harder.

#include "Core/Utility/BaseSerializableModuleAbstract.h"

#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

#include <thread>

namespace {
// Takes the depth, which it needs, and the diver's name, and answers a greeting and the pressure there.
PN<BaseDictionary> describeDepth(const PN<BaseDictionary>& parameters) {
    const double depth = BaseDictionary::doubleForKey(parameters, "depth"); // m
    if (std::isnan(depth))
        return nullptr;
    const PN<BaseString> name = BaseDictionary::stringForKeyWithDefault(parameters, "name", "diver"_S);
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"greeting", BaseString::stringWithFormat("Hello %S", name)},
        {"pressure", 1 + depth / 10},
    });
}
} // namespace

TEST(KernelUse, aHandlerReadsParametersAndAnswersADictionary) {
    BaseAutoreleasePool pool;
    EXPECT_EQ(json(describeDepth(parsed(R"({"depth": 15, "name": "Ama"})"))),
              R"({"greeting":"Hello Ama","pressure":2.5})");
    EXPECT_EQ(json(describeDepth(parsed(R"({"depth": "10 m"})"))),
              R"({"greeting":"Hello diver","pressure":2})");
    EXPECT_FALSE(describeDepth(parsed(R"({"name": "Ama"})")));
    EXPECT_FALSE(describeDepth(nullptr));
}

namespace {
// A place to dive: its name, its greatest depth in m and what is to be seen.
class DiveSite final : public BaseSerializableModuleAbstract {
public:
    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override {
        name_ = BaseDictionary::stringForKey(dictionary, "name");
        maximumDepth_ = BaseDictionary::doubleForKey(dictionary, "maximumDepth", 40);
        sights_->setArray(BaseDictionary::arrayForKey(dictionary, "sights"));
        return true;
    }
    NN<BaseDictionary> saveToDictionary() const override {
        return BaseDictionary::dictionaryWithKeysAndValues({
            {"name", name_},
            {"maximumDepth", maximumDepth_},
            {"sights", sights_},
        });
    }

private:
    Owned<BaseString> name_;
    double maximumDepth_ = 40;
    const Owned<BaseArray> sights_ = makeObject<BaseArray>();
};
} // namespace

TEST(KernelUse, aRecordLoadsItselfAndWritesItselfBack) {
    BaseAutoreleasePool pool;
    const NN<DiveSite> site = makeObject<DiveSite>();
    EXPECT_EQ(json(site->encodeToDictionary()), R"({"maximumDepth":40,"sights":[]})");
    const char* const stored = R"({"maximumDepth":18.5,"name":"Wreck","sights":["bow","propeller"]})";
    EXPECT_TRUE(site->decodeFromDictionary(parsed(stored)));
    EXPECT_EQ(json(site->encodeToDictionary()), stored);
}

namespace {
// The sum of all tank volumes, in litres.
double totalVolume(const NN<BaseDictionary>& tanks) {
    double sum = 0;
    for (const auto& [name, volume] : BaseDictionary::entries(tanks))
        sum += BaseObject::doubleValue(volume);
    return sum;
}
} // namespace

TEST(KernelUseThreads, aLoopRunsWhileAnotherThreadChangesTheContainer) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> tanks =
        BaseDictionary::dictionaryWithKeysAndValues({{"left", 12}, {"right", 12}});
    std::thread changer([&] {
        for (int i = 0; i < 5000; ++i) {
            BaseAutoreleasePool inner;
            tanks->setObjectForKey(7, BaseString::stringWithFormat("stage %d", i % 50));
            tanks->removeObjectForKey(BaseString::stringWithFormat("stage %d", (i + 25) % 50));
        }
    });
    for (int i = 0; i < 5000; ++i) {
        const double total = totalVolume(tanks);
        EXPECT_GE(total, 24);
        EXPECT_EQ(std::fmod(total - 24, 7), 0);
    }
    changer.join();
}
