#include "Core/Utility/BaseRPC.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

TEST(BaseRPC, readsSignatures) {
    BaseAutoreleasePool pool;
    const struct {
        const char *signature, *key;
        int parameters, required;
        bool isStatic;
        const char* defaults;
    } rows[] = {
        {"BaseStringArray* getAPIList()", "getAPIList", 0, 0, false, "[]"},
        {"BaseString(Time time)", "new BaseString", 1, 1, true, "[]"},
        {"static bool deleteFile(BaseString* path, int flags=0)", "deleteFile", 2, 1, true, "[0]"},
        {"void notify(BaseString* message, BaseDictionary*data=null, BaseObject*sender=null, bool "
         "wait=false)",
         "notify", 4, 1, false, "[null,null,false]"},
        {"void setTime(Time time, double factor=1.5);", "setTime", 2, 1, false, "[1.5]"},
    };
    const auto registry = makeObject<BaseRPC>();
    const NN<BaseRPC::ClassInfoAbstract> classInfo =
        makeObject<BaseRPC::ClassInfo<BaseString>>("BaseString"_S);
    for (const auto& row : rows) {
        registry->addMethod(classInfo, BaseString::stringWithBytes(row.signature), nullptr);
        const PN<BaseArray> entries = registry->methodsNamed(BaseString::stringWithBytes(row.key));
        ASSERT_EQ(BaseArray::count(entries), 1U) << row.key;
        const auto entry = checkedCast<BaseRPC::MethodEntry>(BaseArray::objectAtIndex(entries, 0));
        EXPECT_EQ(entry->parameterCount, row.parameters) << row.key;
        EXPECT_EQ(entry->requiredParameterCount, row.required) << row.key;
        EXPECT_EQ(entry->isStatic, row.isStatic) << row.key;
        EXPECT_EQ(BaseObject::toStringWithFormat(entry->defaultValues, TextFormat::hostJSON)->text(),
                  row.defaults);
    }
    EXPECT_TRUE(classInfo->cast(makeObject<BaseMutableString>()));
    EXPECT_FALSE(classInfo->cast(registry));
}
