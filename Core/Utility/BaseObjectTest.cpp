/*
 * Checks the behaviour that objects inherit from their root: equality, order, casts, conversions,
 * copies, side data and the count of owners. Small classes defined here either override nothing or
 * claim the name of another class, which separates identity by address from equality of text. Most
 * tests open an autorelease pool first, because references returned by the helpers may be left to
 * it. The last two use threads of their own to check the object counters and the release of shared
 * objects.
 */
#include "Core/Utility/BaseObject.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/WeakRefObject.h"

#include <gmock/gmock.h>

#include <thread>

// Overrides nothing, so the tests see the defaults; its getClass() still answers "BaseObject".
struct PlainObject : BaseObject {};
// Calls itself what another class is called, at another address.
struct Impostor : BaseObject {
    static constexpr char className[] = "BaseArray";
    LiteralString getClass() const override { return className; }
    // Answers true to everything, so a false from isEqual can come only from the comparison of
    // classes.
    bool isEqualToSameClass(const BaseObject&) const override { return true; }
};
// Its type name contains "BaseArray", which leads classDescription() to leave the type name out.
struct BaseArrayImpostor final : Impostor {};

namespace {
NN<BaseObject> text(const char* bytes) {
    return BaseString::stringWithBytes(bytes);
}
NN<BaseObject> number(double value) {
    return BaseNumber::numberWithValue(BaseNumber::valueWithDouble(value));
}
} // namespace

TEST(BaseObject, equalityAsksTheClassFirst) {
    BaseAutoreleasePool pool;
    const NN<BaseObject> impostor = makeObject<Impostor>(), other = makeObject<Impostor>();
    const NN<BaseObject> plain = makeObject<PlainObject>(), array = makeObject<BaseArray>();
    EXPECT_TRUE(impostor->isEqual(*other));
    // Both classes read "BaseArray", but the literals lie at different addresses.
    EXPECT_FALSE(impostor->isEqual(*array));
    // Same class, yet the default compares identity, so two separate objects differ.
    EXPECT_FALSE(plain->isEqual(*makeObject<PlainObject>()));
    EXPECT_TRUE(BaseObject::isEqualObjects(nullptr, nullptr));
    EXPECT_FALSE(BaseObject::isEqualObjects(plain, nullptr));
    EXPECT_FALSE(BaseObject::isEqualObjects(nullptr, plain));
    EXPECT_TRUE(BaseObject::isEqualObjects(text("a"), text("a")));
}

TEST(BaseObject, ordersNullThenClassNamesThenEachClass) {
    BaseAutoreleasePool pool;
    PN<BaseObject> low = makeObject<PlainObject>(), high = makeObject<PlainObject>();
    // The allocator decides which address is lower, and the default order goes by address, so the
    // two are sorted before they enter the table. They rank by the inherited name "BaseObject",
    // hence after the numbers and before the strings.
    if (std::less<>()(high.get(), low.get()))
        std::swap(low, high);
    // Each is less than all that follow.
    const PN<BaseObject> ascending[] = {nullptr,
                                        makeObject<BaseArray>(),
                                        makeObject<BaseDictionary>(),
                                        number(1),
                                        number(2),
                                        low,
                                        high,
                                        text("a"),
                                        text("b")};
    const size_t count = std::size(ascending);
    // Every pair is tried in both directions and each element against itself, 81 comparisons in
    // all, so antisymmetry is checked along with the order.
    for (size_t i = 0; i < count; ++i)
        for (size_t j = 0; j < count; ++j)
            EXPECT_EQ(BaseObject::compareObjects(ascending[i], ascending[j]), (i > j) - (i < j))
                << i << ", " << j;
}

TEST(BaseObject, castsByTheIdentityOfTheClass) {
    BaseAutoreleasePool pool;
    const NN<BaseObject> typedArray = makeObject<BaseStringArray>(), impostor = makeObject<Impostor>();
    // A typed array reports the class literal of BaseArray and passes, while the impostor with the
    // same text does not.
    EXPECT_EQ(asBaseArray(typedArray).get(), typedArray.get());
    EXPECT_FALSE(asBaseArray(impostor));
    EXPECT_TRUE(asBaseString(makeObject<BaseMutableString>()));
    EXPECT_FALSE(asBaseString(typedArray));
    EXPECT_FALSE(asBaseDictionary(nullptr));

    EXPECT_EQ(checkedCast<BaseArray>(typedArray).get(), typedArray.get());
    // Copies the text out of the exception, as the payload may not outlive the handler. When
    // nothing is thrown, the returned words match none of the expectations.
    const auto messageOf = [](const PN<BaseObject>& object) -> std::string {
        try {
            checkedCast<BaseArray>(object);
        } catch (const CastException& exception) {
            return std::string(asBaseString(exception.payload())->text());
        }
        return "no exception";
    };
    EXPECT_EQ(messageOf(nullptr), "Object of expected type BaseArray is NULL");
    // The address differs from run to run, so only its shape is matched.
    EXPECT_THAT(messageOf(makeObject<PlainObject>()),
                testing::MatchesRegex(
                    "Object at 0x[0-9a-f]+ of type PlainObject cannot be casted to type BaseArray"));
    // Neither name contains the other, so the message shows both; in the next case the type name
    // contains the class text and only that is shown.
    EXPECT_THAT(messageOf(impostor), testing::HasSubstr("of type BaseArray/Impostor cannot"));
    EXPECT_THAT(messageOf(makeObject<BaseArrayImpostor>()), testing::HasSubstr("of type BaseArray cannot"));
}

TEST(BaseObject, convertsToPlainValues) {
    BaseAutoreleasePool pool;
    // The column integer serves both the 32-bit and the 64-bit conversion. Each column converts on
    // its own terms: "FALSE" is false as a boolean, yet as a number it gives the default 7, and
    // 2.5 becomes 3 as an integer but stays 2.5 as a real.
    const struct {
        PN<BaseObject> object;
        bool boolean;
        int64_t integer;
        double real;
        const char* string;
    } rows[] = {
        // The defaults are 7 and "none".
        {nullptr, false, 7, 7, "none"},
        {makeObject<PlainObject>(), true, 7, 7, "none"},
        {makeObject<BaseDictionary>(), true, 7, 7, "none"},
        {BaseNull::sharedInstance(), false, 7, 7, "none"},
        {number(0), false, 0, 0, "0"},
        {number(2.5), true, 3, 2.5, "2.5"},
        {text("12"), true, 12, 12, "12"},
        {text("FALSE"), false, 7, 7, "FALSE"},
        {text("0"), false, 0, 0, "0"},
        {text("no"), true, 7, 7, "no"},
    };
    for (const auto& row : rows) {
        // Names the row in a failure message; it works for the null row too, since
        // toStringWithFormat accepts null.
        SCOPED_TRACE(BaseObject::toStringWithFormat(row.object, 0)->bytes());
        EXPECT_EQ(BaseObject::boolValue(row.object), row.boolean);
        EXPECT_EQ(BaseObject::intValue(row.object, 7), row.integer);
        EXPECT_EQ(BaseObject::int64Value(row.object, 7), row.integer);
        EXPECT_EQ(BaseObject::doubleValue(row.object, 7), row.real);
        EXPECT_EQ(BaseObject::stringValue(row.object, "none"_S)->text(), row.string);
    }
}

TEST(BaseObject, numbersFromOutsideAreFiniteAndNothingElse) {
    BaseAutoreleasePool pool;
    // An ordinary number rather than the usual NAN, which equals nothing, itself included, and
    // would fail every EXPECT_EQ.
    constexpr double none = -1;
    // The last two columns are the results with texts refused and accepted. The quoted "-3e2" is
    // therefore none at first and -300 once texts count, while a bare 12.5 is the same in both.
    const struct {
        const char* json;
        double number;
        double numberOrText;
    } rows[] = {
        {"12.5", 12.5, 12.5},       {"9e9999", none, none},    {"true", none, none},
        {"null", none, none},       {R"("-3e2")", none, -300}, {R"(".5")", none, 0.5},
        {R"("10 ft")", none, none}, {R"(" 1")", none, none},   {R"("1 ")", none, none},
        {R"("nan")", none, none},   {R"("inf")", none, none},  {R"("0x10")", none, none},
        {R"("1e999")", none, none}, {R"("")", none, none},     {R"("e")", none, none},
        {"[1]", none, none},
    };
    for (const auto& row : rows) {
        // Parsing real JSON yields the same kinds of objects that outside data brings, with quoted
        // numbers arriving as strings.
        const PN<BaseObject> value = parsedValue(row.json);
        EXPECT_EQ(BaseObject::numberValue(value, none), row.number) << row.json;
        EXPECT_EQ(BaseObject::numberValue(value, none, BaseObject::NumberTexts::Accept), row.numberOrText)
            << row.json;
    }
}

TEST(BaseObject, copiesHaveTheTypeOfTheirOriginal) {
    BaseAutoreleasePool pool;
    const auto dive = BaseDictionary::dictionaryWithKeysAndValues({{"depth", 12}});
    const Owned<BaseDictionary> copy = copyOf(*dive);
    EXPECT_NE(copy.get(), dive.get());
    EXPECT_TRUE(copy->isEqual(*dive));
    // PlainObject inherits the copy that answers BaseNull, which is no PlainObject, so the cast
    // inside copyOf fails.
    EXPECT_THROW(copyOf(*makeObject<PlainObject>()), CastException);
}

TEST(BaseObject, withoutACopyOfItsOwnCopiesToNull) {
    EXPECT_EQ(makeObject<PlainObject>()->copy().get(), BaseNull::sharedInstance().get());
}

TEST(BaseObject, sideDataIsMadeOnceAndDiesWithIt) {
    BaseAutoreleasePool pool;
    // Declared before the object, so that the counter is still there when the probe dies with it.
    std::atomic<int> deaths = 0;
    Owned<BaseObject> object = makeObject<PlainObject>();
    object->getStoredValues()->setObjectForKey(makeObject<LifetimeProbe>(deaths), "probe");
    EXPECT_EQ(BaseDictionary::count(object->getStoredValues()), 1u);
    // Equal pointers from two calls show that the second finds the array made by the first.
    EXPECT_EQ(object->getSubscriptions().get(), object->getSubscriptions().get());
    EXPECT_EQ(object->getNotificationThread(), NotificationThread::Default);
    object->setNotificationThread(NotificationThread::EventLoop);
    EXPECT_EQ(object->getNotificationThread(), NotificationThread::EventLoop);
    // The pool may still hold references from the calls above. Draining it leaves the dictionary
    // as the probe's owner, so dropping the object must end the probe as well.
    pool.drain();
    object = nullptr;
    EXPECT_EQ(deaths, 1);
}

TEST(BaseObject, dyingRefusesNewOwners) {
    struct Dying final : BaseObject {
        // Taking the weak reference here installs the side data while the object is whole, and the
        // member keeps the reference at hand for the destructor.
        explicit Dying(PN<BaseObject>& itsAnswer) : answer(itsAnswer), reference(getWeakReference()) {}
        ~Dying() override {
            { const NN<BaseObject> itself(*this); } // as when a destructor hands it to a function
            // The base destructor, which makes the weak reference forget its target, has not run
            // yet. The refusal must therefore come from the negative count of owners.
            answer = WeakRefObject::get(reference);
        }
        PN<BaseObject>& answer;
        const Owned<WeakRefObject> reference;
    };
    // Starts as an object, so that null at the end proves that the destructor ran and was refused.
    PN<BaseObject> answer = BaseNull::sharedInstance();
    BaseAutoreleasePool pool;
    { const Owned<BaseObject> object = makeObject<Dying>(answer); }
    EXPECT_FALSE(answer);
}

TEST(BaseObjectThreads, countsReachTheProcessInThousands) {
    // A new thread starts with counts of its own at zero, untouched by what earlier tests left
    // unflushed.
    std::thread([] {
        const auto made = [](int count) {
            for (int i = 0; i < count; ++i)
                makeObject<PlainObject>();
        };
        BaseObject::flushObjectCounters();
        const int constructed = BaseObject::getConstructorCount(),
                  destroyed = BaseObject::getDestructorCount();
        // The thousandth construction brings the count to 1000, which does not yet exceed the
        // limit.
        made(1000);
        EXPECT_EQ(BaseObject::getConstructorCount(), constructed);
        // The 1001st constructor flushes while its object is still alive, so 1001 constructions
        // but only 1000 destructions arrive. The last destruction waits for the explicit flush
        // below.
        made(1);
        EXPECT_EQ(BaseObject::getConstructorCount(), constructed + 1001);
        EXPECT_EQ(BaseObject::getDestructorCount(), destroyed + 1000);
        BaseObject::flushObjectCounters();
        EXPECT_EQ(BaseObject::getDestructorCount(), destroyed + 1001);
    }).join();
}

TEST(BaseObjectThreads, theLastOfManyOwnersDestroys) {
    // Many objects give the threads many chances to let go of the same one at the same moment.
    constexpr int count = 20000;
    std::atomic<int> deaths = 0;
    std::vector<Owned<BaseObject>> objects;
    for (int i = 0; i < count; ++i)
        objects.push_back(makeObject<LifetimeProbe>(deaths));
    std::vector<std::thread> threads;
    // Each thread captures a copy of the vector, so every object has four owners: three threads
    // and the vector here. The stored count is then 3, and the owner that finds it at 0 destroys
    // the object.
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([held = objects]() mutable {
            for (Owned<BaseObject>& object : held)
                object = nullptr;
        });
    // Runs before the joins, so that this thread competes with the others.
    for (Owned<BaseObject>& object : objects)
        object = nullptr;
    for (std::thread& thread : threads)
        thread.join();
    // A smaller number would mean objects left behind, a larger one objects destroyed twice.
    EXPECT_EQ(deaths, count);
}
