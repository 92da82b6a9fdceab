/*
 * Checks the dictionary through its public methods: the order its entries come in, what writes
 * answer, how copies and literals behave, and that reads cope with a null dictionary. No method
 * tells the size of a table, so the tests infer it from the order of the keys, measured against
 * two known orders of the same eight keys. A long random run beside std::map covers insertion,
 * removal and growth in combination.
 */
#include "Core/Utility/BaseDictionary.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace {
// Makes the table order comparable as one string, with a space between keys; a null or empty
// dictionary gives an empty string. The cast is unchecked, so this is only for dictionaries whose
// keys are strings.
std::string keysOf(const PN<BaseDictionary>& dictionary, KeyOrder order = KeyOrder::Table) {
    std::string result;
    for (const auto& [key, value] : BaseDictionary::entries(dictionary, order))
        result += (result.empty() ? "" : " ") + std::string(static_cast<BaseString&>(*key).text());
    return result;
}

// Stores the keys by single writes in the given order, so that the table grows as it would in use;
// setObjectsForKeys could size it differently.
NN<BaseDictionary> dictionaryOf(std::initializer_list<const char*> keys) {
    NN<BaseDictionary> result = makeObject<BaseDictionary>();
    for (const char* key : keys)
        result->setObjectForKey(1, BaseString::stringWithBytes(key));
    return result;
}

const std::initializer_list<const char*> eightKeys = {"depth", "time", "temperature", "pressure",
                                                      "gas",   "tank", "notes",       "buddy"};
// In the 16 slots of a new dictionary, and after it has grown to 32. Computed apart from the engine.
constexpr char orderIn16Slots[] = "depth tank buddy pressure temperature gas notes time";
// Growing moves gas, notes and time from the end to the front, while the other five keep their
// relative order. One look at the first key thus tells the two sizes apart.
constexpr char orderIn32Slots[] = "gas notes time depth tank buddy pressure temperature";
} // namespace

TEST(BaseDictionary, tableSizeAndHashesDecideTheOrder) {
    BaseAutoreleasePool pool;
    // Two insertion orders of the same keys must give one order. The literal below gives another,
    // so nobody may expect a literal and a dictionary filled key by key to list their entries
    // alike unless sorted keys are asked for.
    EXPECT_EQ(keysOf(dictionaryOf({"target", "api", "parameters"})), "api parameters target");
    EXPECT_EQ(keysOf(dictionaryOf({"parameters", "target", "api"})), "api parameters target");
    const auto literal =
        BaseDictionary::dictionaryWithKeysAndValues({{"target", 1}, {"api", 2}, {"parameters", 3}});
    EXPECT_EQ(keysOf(literal), "parameters api target");
    EXPECT_EQ(keysOf(literal, KeyOrder::Sorted), "api parameters target");
}

TEST(BaseDictionary, aWriteToAHalfFullTableDoublesIt) {
    BaseAutoreleasePool pool;
    // Eight entries fill exactly half of 16 slots, so the next write has to grow the table. One
    // dictionary gets a ninth key, the other only a new value for a key it has.
    const NN<BaseDictionary> added = dictionaryOf(eightKeys), replaced = dictionaryOf(eightKeys);
    EXPECT_EQ(keysOf(added), orderIn16Slots);
    added->setObjectForKey(1, "site");
    EXPECT_EQ(keysOf(added), std::string("site ") + orderIn32Slots);

    // Asking for a key that is there is no write; replacing its value is one.
    replaced->objectForKeyOrInsert("depth", [] { return PN<BaseObject>(BaseNull::sharedInstance()); });
    EXPECT_EQ(keysOf(replaced), orderIn16Slots);
    // The count stays at 8, yet the order changes: growth is decided before it matters whether the
    // key is new.
    replaced->setObjectForKey(2, "depth");
    EXPECT_EQ(keysOf(replaced), orderIn32Slots);

    // A copy is as large as its entries need; taking another's entries over keeps that one's order.
    EXPECT_EQ(keysOf(asBaseDictionary(replaced->copy())), orderIn16Slots);
    const NN<BaseDictionary> taken = dictionaryOf({"other"});
    // The answer is 9 because the one old entry, which is dropped, counts along with the eight
    // that are taken over.
    EXPECT_EQ(taken->setDictionary(replaced), 9u);
    EXPECT_EQ(keysOf(taken), orderIn32Slots);
    // Eight more at once leave room in the table.
    const NN<BaseDictionary> merged = makeObject<BaseDictionary>();
    // Eight entries would fit into 16 slots, as in the copy above, but adding them in bulk ends
    // with 32. Only the order shows it, since the answer is 8 either way.
    EXPECT_EQ(merged->addEntriesFromDictionary(dictionaryOf(eightKeys)), 8u);
    EXPECT_EQ(keysOf(merged), "gas notes time depth tank buddy pressure temperature");
}

// Forty keys in tables of up to 128 slots collide all the time. With fewer the table stays a packed one.
TEST(BaseDictionary, agreesWithAModelAfterAnySequenceOfWrites) {
    for (const uint32_t keyCount : {3, 8, 14, 40}) {
        std::mt19937 random(1);
        // The smallest hint makes the table pass through its small sizes too. The dictionary lives
        // outside the pool of each step, so it must keep its own references to keys and values.
        const auto owned = makeObject<BaseDictionary>(0);
        std::map<std::string, int> model;
        for (int step = 0; step < 20000; ++step) {
            // Drained after every step, so that temporaries of 20000 steps don't pile up and an
            // entry that lacked a reference would not be kept alive by the pool.
            BaseAutoreleasePool pool;
            const std::string name = "key" + std::to_string(random() % keyCount);
            const NN<BaseString> key = BaseString::stringWithText(name);
            // Taken before the switch, because the cases change the model and the expected answers
            // depend on the state before the write.
            const bool isPresent = model.contains(name);
            switch (random() % 8) {
            case 0:
            case 1:
            case 2:
                EXPECT_EQ(owned->setObjectForKey(step, key),
                          isPresent ? KeyObserverFlags::Replaced : KeyObserverFlags::Added);
                model[name] = step;
                break;
            case 3:
            case 4:
            case 5:
                EXPECT_EQ(owned->removeObjectForKey(key), isPresent);
                model.erase(name);
                break;
            case 6:
                // Like try_emplace on the model, this must leave a present value alone; the step
                // number would betray a wrong replacement.
                owned->objectForKeyOrInsert(key, [&] { return PN<BaseObject>(ValueRef(step).get()); });
                model.try_emplace(name, step);
                break;
            default:
                PN<BaseImmutableObject> removedKey;
                // Which entry goes is up to the table, so the model can't predict it. The returned
                // key is looked up there instead, and its value has to match.
                const PN<BaseObject> removed = owned->removeAnyObject(removedKey);
                EXPECT_EQ(static_cast<bool>(removed), !model.empty());
                if (removed) {
                    const auto found = model.find(std::string(static_cast<BaseString&>(*removedKey).text()));
                    ASSERT_NE(found, model.end());
                    EXPECT_EQ(BaseObject::intValue(removed), found->second);
                    model.erase(found);
                }
            }
            // Equal counts together with every model key found prove that there is no extra entry
            // either. The default of -1 can't be mistaken for a value, as steps start at 0.
            // Comparing after each step names the very write that went wrong.
            ASSERT_EQ(BaseDictionary::count(owned), model.size());
            for (const auto& [modelKey, value] : model)
                ASSERT_EQ(BaseDictionary::intForKey(owned, BaseString::stringWithText(modelKey), -1), value)
                    << step;
        }
    }
}

TEST(BaseDictionary, writesTellWhatTheyDid) {
    BaseAutoreleasePool pool;
    const auto dictionary = makeObject<BaseDictionary>();
    EXPECT_EQ(dictionary->setObjectForKey(1, nullptr), KeyObserverFlags::Refused);
    // Removing a key that was never there changes nothing, hence not Removed.
    EXPECT_EQ(dictionary->setObjectForKey(nullptr, "a"), KeyObserverFlags::Unchanged);
    EXPECT_EQ(dictionary->setObjectForKey(1, "a"), KeyObserverFlags::Added);
    EXPECT_EQ(dictionary->setObjectForKey(1, "a"), KeyObserverFlags::Replaced);
    dictionary->reportEqualReplacements();
    EXPECT_EQ(dictionary->setObjectForKey(1, "a"), KeyObserverFlags::Unchanged);
    EXPECT_EQ(dictionary->setObjectForKey(2, "a"), KeyObserverFlags::Replaced);
    // This also clears the way for the next line, where "a" must count as new again: "a" and "c"
    // make 2, the repeated "a" and the null "b" add nothing.
    EXPECT_EQ(dictionary->setDoubleForKey(NAN, "a"), KeyObserverFlags::Removed);
    EXPECT_EQ(dictionary->setObjectsForKeys({{"a", 1}, {"a", 2}, {"b", nullptr}, {"c", 3}}), 2u);
    EXPECT_EQ(BaseDictionary::intForKey(dictionary, "a"), 2); // the last of equal keys
    EXPECT_EQ(dictionary->objectForKeyOrInsert("b", [] { return PN<BaseObject>(); }).get(), nullptr);
    EXPECT_EQ(dictionary->removeAllObjects(), 2u);
    EXPECT_EQ(dictionary->setDictionary(nullptr), 0u);
}

TEST(BaseDictionary, literalsKeepTheFirstOfEqualKeysAndLeaveNullsOut) {
    BaseAutoreleasePool pool;
    // The opposite of setObjectsForKeys, where the last of equal keys wins.
    const auto dictionary = BaseDictionary::dictionaryWithKeysAndValues({{"a", 1}, {"a", 2}, {"b", nullptr}});
    EXPECT_EQ(BaseDictionary::count(dictionary), 1u);
    EXPECT_EQ(BaseDictionary::intForKey(dictionary, "a"), 1);
}

TEST(BaseDictionary, keysDoNotChangeWithTheStringsTheyCameFrom) {
    BaseAutoreleasePool pool;
    const auto dictionary = makeObject<BaseDictionary>();
    const auto key = makeObject<BaseMutableString>("depth");
    dictionary->setObjectForKey(1, key);
    dictionary->objectForKeyOrInsert(key, [] { return PN<BaseObject>(); });
    // The caller's string now reads "depths". Had the dictionary kept that object as its key, the
    // entry would lie in the slot of its old hash and "depth" would no longer be found.
    key->appendString("s");
    EXPECT_EQ(BaseDictionary::intForKey(dictionary, "depth"), 1);
    EXPECT_FALSE(BaseDictionary::objectForKey(dictionary, key));
}

TEST(BaseDictionary, copiesShareValuesOrCopyThemToo) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> inner = dictionaryOf({"a"});
    const auto outer = makeObject<BaseTypedDictionary<BaseDictionary>>();
    outer->setObjectForKey(inner, "inner");
    const PN<BaseDictionary> shared = asBaseDictionary(outer->copy(CopyMode::Shared));
    const PN<BaseDictionary> deep = asBaseDictionary(outer->copy());
    EXPECT_EQ(BaseDictionary::objectForKey(shared, "inner").get(), inner.get());
    EXPECT_NE(BaseDictionary::objectForKey(deep, "inner").get(), inner.get());
    EXPECT_TRUE(deep->isEqual(*outer));
    EXPECT_TRUE(dynamic_cast<BaseTypedDictionary<BaseDictionary>*>(deep.get()));
    // The change reaches outer through the shared inner dictionary but not the deep copy, so the
    // two stop being equal.
    inner->setObjectForKey(2, "a");
    EXPECT_FALSE(deep->isEqual(*outer));
}

TEST(BaseDictionary, writesItselfToAFile) {
    BaseAutoreleasePool pool;
    const auto dictionary = BaseDictionary::dictionaryWithKeysAndValues({{"b", 1}, {"a", 2}});
    const PN<BaseFile> file = BaseFile::createTemporaryFile();
    ASSERT_TRUE(file);
    EXPECT_TRUE(dictionary->writeToFile(file->path()));
    EXPECT_EQ(BaseFile::readStringAtPath(file->path())->text(), R"({ "a" : 2, "b" : 1 })");
    // A path below a regular file can't be created, so the write has to fail and say so.
    EXPECT_FALSE(dictionary->writeToFile(file->path()->stringByAppendingPathComponent("below a file")));
}

TEST(BaseDictionary, aMissingDictionaryAnswersTheDefaults) {
    BaseAutoreleasePool pool;
    const PN<BaseDictionary> none;
    EXPECT_EQ(BaseDictionary::count(none), 0u);
    EXPECT_FALSE(BaseDictionary::objectForKey(none, "a"));
    EXPECT_EQ(BaseDictionary::doubleForKey(none, "a", 10), 10);
    EXPECT_EQ(BaseArray::count(BaseDictionary::allKeys(none)), 0u);
    // The loop must have no rounds at all; its body runs only to report a failure.
    for (const auto& [key, value] : BaseDictionary::entries(none))
        ADD_FAILURE() << key.get() << value.get();
}

// A dive has thousands of numbers, and each reading would else wait in the pool.
TEST(BaseDictionary, readingNumbersFillsNoPool) {
    const BaseAutoreleasePool pool;
    const LogCapture log;
    const auto sample = BaseDictionary::dictionaryWithKeysAndValues({{"depth", 12.5}});
    double sum = 0;
    for (int i = 0; i < 1000; ++i)
        sum += BaseDictionary::numberForKey(sample, "depth") + BaseDictionary::doubleForKey(sample, "depth");
    // 1000 rounds of 12.5 + 12.5. These values are exact in binary, so the sum can be compared
    // without a tolerance.
    EXPECT_EQ(sum, 25000);
    EXPECT_EQ(log.text(), "");
}
