#include "Core/Utility/SmartEnumBase.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/SmartEnumValues.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

enum class Severity : uint8_t { Ok, Info, Warning, Error };
constexpr SmartEnumBase namesOf(Severity) {
    return "ok, info, warning, error,U8";
}

TEST(SmartEnumBase, readsDefinitions) {
    BaseAutoreleasePool pool;
    const struct {
        SmartEnumBase definition;
        const char* items;
    } rows[] = {
        {"ok, info, warning,U8", R"([0,"ok",1,"info",2,"warning"])"},
        {"only,U8", R"([0,"only"])"},
        {"a, b = 5, c,U8", R"([0,"a",5,"b",6,"c"])"},
        {"a = 0x10 , b,c=010,U8", R"([16,"a",17,"b",8,"c"])"},
        {"Undefined = -1, Letter = 0, Legal,S8", R"([-1,"Undefined",0,"Letter",1,"Legal"])"},
        {"None,ExceptionWhenComputingValue,,U8", R"([0,"None",1,"ExceptionWhenComputingValue"])"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(
            BaseObject::toStringWithFormat(row.definition.values()->list(), TextFormat::hostJSON)->text(),
            row.items);
}

TEST(SmartEnumBase, convertsBothWays) {
    BaseAutoreleasePool pool;
    EXPECT_EQ(nameOf(Severity::Warning)->text(), "warning");
    EXPECT_EQ(valueNamed("error"_S, Severity::Ok), Severity::Error);
    EXPECT_EQ(valueNamed("Error"_S, Severity::Info), Severity::Info);
    EXPECT_EQ(valueNamed(nullptr, Severity::Info), Severity::Info);

    constexpr SmartEnumBase names = "ok, info, warning, error,U8";
    EXPECT_EQ(names.convertWithFallback(7, 3)->text(), "error");
    EXPECT_FALSE(names.convertWithFallback(7, 8));
}

TEST(SmartEnumBase, valuesMayHaveAliases) {
    BaseAutoreleasePool pool;
    constexpr SmartEnumBase names = "x = 1, y = 1, w = 1, z,U8";
    EXPECT_EQ(names.nameForValue(1)->text(), "x");
    EXPECT_EQ(names.nameForValue(1, 1)->text(), "y");
    EXPECT_EQ(names.nameForValue(1, 2)->text(), "w");
    EXPECT_EQ(names.nameForValue(1, 9)->text(), "w");
    EXPECT_EQ(names.convert("y"_S), 1);
    EXPECT_EQ(names.convert("z"_S), 2);
}

TEST(SmartEnumBase, throwsWhatItDoesNotKnow) {
    BaseAutoreleasePool pool;
    const auto payloadOf = [](auto convert) -> std::string {
        try {
            convert();
        } catch (const BaseException& exception) {
            return json(exception.payload());
        }
        return "no exception";
    };
    constexpr SmartEnumBase names = "left, right,U8";
    EXPECT_EQ(payloadOf([&] { names.convertToName(7); }),
              R"({"definition":"left, right,U8","error":"unknown value for enum","value":7})");
    EXPECT_EQ(payloadOf([&] { names.convert("up"_S); }),
              R"({"definition":"left, right,U8","error":"unknown value for enum","value":"up"})");
    EXPECT_EQ(payloadOf([&] { names.convert(nullptr); }),
              R"({"definition":"left, right,U8","error":"unknown value for enum"})");
    EXPECT_EQ(payloadOf([&] { nameOf(static_cast<Severity>(9)); }),
              R"({"definition":"ok, info, warning, error,U8","error":"unknown value for enum","value":9})");
}
