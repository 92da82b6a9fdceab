/*
 * Writes small containers with chosen format codes and compares the whole text with a literal, or
 * with a pattern where an address stands in it. Cases pass sortedKeys where several entries would
 * otherwise come in the order of the hash table. Silent stands for classes without a text, to
 * follow the steps that toStringWithFormat takes for them.
 */
#include "Core/Utility/TextFormat.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseSet.h"

#include <gmock/gmock.h>

#include <map>

using namespace TextFormat;

namespace {
std::string textOf(const PN<BaseObject>& object, uint16_t formatCode) {
    return std::string(BaseObject::toStringWithFormat(object, formatCode)->text());
}

// A class without a text of its own, which lets another object speak for it or doesn't.
struct Silent final : BaseObject {
    explicit Silent(const PN<BaseObject>& speaker = nullptr) : speaker_(speaker) {}
    NN<BaseObject> representation() const override {
        return speaker_ ? NN<BaseObject>(speaker_) : BaseObject::representation();
    }
    const Owned<BaseObject> speaker_;
};
} // namespace

TEST(TextFormat, everySyntaxHasItsPunctuation) {
    BaseAutoreleasePool pool;
    const auto sample = BaseDictionary::dictionaryWithKeysAndValues({
        {"a b", BaseArray::arrayWithObjects({1, 2.5})},
        {"name", "x"},
        {"none", ""},
    });
    // Lines break above 60 bytes: in SourceLiteral the entries count 37, 18 and 17, together 72,
    // and in JSON 20, 14 and 13, together 47.
    const struct {
        uint16_t syntax;
        const char* compactText;
        const char* text;
        const char* emptyText;
    } cases[] = {
        {Description, R"(DICTIONARY (a b->ARRAY (1,2.5),name->"x",none->""))",
         R"(DICTIONARY ( a b -> ARRAY ( 1, 2.5 ), name -> "x", none -> "" ))", "DICTIONARY (  )"},
        {JSON, R"({"a b":[1,2.5],"name":"x","none":""})",
         R"({ "a b" : [ 1, 2.5 ], "name" : "x", "none" : "" })", "{  }"},
        {Lua, R"({["a b"]={1,2.5},name="x",none=""})", R"({ ["a b"] = { 1, 2.5 }, name = "x", none = "" })",
         "{  }"},
        {PropertyList,
         "<dict><key>a "
         "b</key><array><integer>1</integer><real>2.5</real></array><key>name</key><string>x</string>"
         "<key>none</key><string></string></dict>",
         "<dict>\n  <key>a b</key>  <array> <integer>1</integer> <real>2.5</real> </array>\n"
         "  <key>name</key>  <string>x</string>\n  <key>none</key>  <string></string>\n</dict>",
         "<dict>  </dict>"},
        {Plain, "{a b:1,2.5,name:x,none:}", "{ a b :  1, 2.5 , name : x, none :  }", "{  }"},
        {SourceLiteral, R"(Dict("a b"_S,Array(NBR(1),NBR(2.5)),"name"_S,"x"_S,"none"_S,""_S))",
         "Dict(\n  \"a b\"_S , Array( NBR(1), NBR(2.5) ),\n  \"name\"_S , \"x\"_S,\n  \"none\"_S , \"\"_S\n)",
         "Dict(  )"},
        {XMLElements, "<a b>1 2.5</a b><name>x</name><none/>",
         "\n  <a b> 1  2.5 </a b>\n  <name>x</name>\n  <none/>\n", "  "},
        {Matlab, "struct('a b',{{1,2.5}},'name',{'x'},'none',{''})",
         "struct( 'a b' , {{ 1, 2.5 }}, 'name' , {'x'}, 'none' , {''} )", "struct(  )"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(textOf(sample, row.syntax | sortedKeys | compact), row.compactText);
        EXPECT_EQ(textOf(sample, row.syntax | sortedKeys), row.text);
        EXPECT_EQ(textOf(makeObject<BaseDictionary>(), row.syntax), row.emptyText);
    }
}

TEST(TextFormat, longListsTakeALineForEachItem) {
    BaseAutoreleasePool pool;
    // With separator and space an item of 18 bytes counts 20; the limit is 60.
    const char* const item = "sixteen letters.";
    const auto list = BaseArray::arrayWithObjects({item, item, item});
    EXPECT_EQ(textOf(list, JSON), R"([ "sixteen letters.", "sixteen letters.", "sixteen letters." ])");
    // One byte with its comma and space brings the count to 63, so the array breaks.
    list->addObject(1);
    const auto outer = BaseDictionary::dictionaryWithKeysAndValues({{"list", list}});
    // The array's items have two spaces from their own list and two more from the dictionary
    // around it.
    EXPECT_EQ(textOf(outer, fileJSON), R"({
  "list" : [
    "sixteen letters.",
    "sixteen letters.",
    "sixteen letters.",
    1
  ]
})");
}

TEST(TextFormat, keysAreWrittenAsTheSyntaxWantsThem) {
    BaseAutoreleasePool pool;
    const auto one = BaseNumber::numberWithValue(BaseNumber::valueWithInteger(1));
    const auto sample = BaseDictionary::dictionaryWithKeysAndValues({{one, 1}, {"1a", 2}, {"ok_1", 3}});
    EXPECT_EQ(textOf(sample, storedJSON), R"({"1":1,"1a":2,"ok_1":3})");
    // Only ok_1 is an identifier: 1a begins with a digit, and so does the text of the number key.
    EXPECT_EQ(textOf(sample, storedJSON | jsonExtras), R"({"1":1,"1a":2,ok_1:3})");
    // In Lua the number key goes without quotes, while the string 1a keeps them.
    EXPECT_EQ(textOf(sample, Lua | compact | sortedKeys), R"({[1]=1,["1a"]=2,ok_1=3})");
    // A value that already is the element named by its key isn't wrapped a second time.
    const auto element = BaseDictionary::dictionaryWithKeysAndValues({{"name", "<name>x</name>"}});
    EXPECT_EQ(textOf(element, XMLElements | compact), "<name>x</name>");
}

// A handful of plain entries is written by a shorter way than many are, or those among which a list stands.
TEST(TextFormat, dictionariesOfEverySizeAreWrittenAlike) {
    // The short way takes at most 32 entries, so counts up to 39 reach both sides of the limit.
    for (int count = 0; count < 40; ++count) {
        BaseAutoreleasePool pool;
        const auto dictionary = makeObject<BaseDictionary>();
        // Sorts by bytes, k10 before k2, as the dictionary must.
        std::map<std::string, std::string> entries;
        for (int i = 0; i < count; ++i) {
            // 7 and 40 have no common factor, so the keys are distinct, and they come out of
            // order: 0, 7, 14, 21, 28, 35, 2.
            const std::string key = "k" + std::to_string(i * 7 % 40);
            dictionary->setObjectForKey(i, BaseString::stringWithText(key));
            entries[key] = std::to_string(i);
        }
        const auto expected = [&] {
            std::string text;
            for (const auto& [key, value] : entries)
                text += (text.empty() ? "{\"" : ",\"") + key + "\":" + value;
            return text + "}";
        };
        EXPECT_EQ(textOf(dictionary, storedJSON), count ? expected() : "{}");
        // An array among the values makes the short way give up, and the same entries must then
        // come out of the general one; k sorts before every longer key.
        dictionary->setObjectForKey(BaseArray::arrayWithObjects({"x"}), "k");
        entries["k"] = "[\"x\"]";
        EXPECT_EQ(textOf(dictionary, storedJSON), expected());
    }
}

TEST(TextFormat, setsAreLists) {
    BaseAutoreleasePool pool;
    const auto set = makeObject<BaseSet>();
    // Added in falling order; sorted as texts, 10 would stand before 9.
    for (int number : {10, 9, 1})
        set->addObject(BaseNumber::numberWithValue(BaseNumber::valueWithInteger(number)));
    EXPECT_EQ(textOf(set, storedJSON), "[1,9,10]");
    EXPECT_EQ(textOf(set, Description | sortedKeys), "SET ( 1, 9, 10 )");
    EXPECT_EQ(textOf(set, PropertyList | compact | sortedKeys),
              "<set><integer>1</integer><integer>9</integer><integer>10</integer></set>");
}

TEST(TextFormat, containersDoNotWriteThemselvesForEver) {
    BaseAutoreleasePool pool;
    const auto dictionary = makeObject<BaseDictionary>();
    dictionary->setObjectForKey(dictionary, "me");
    EXPECT_EQ(textOf(dictionary, hostJSON), R"({"me":[self reference detected]})");
    // Emptied because the dictionary holds itself and would otherwise never be destroyed.
    dictionary->removeAllObjects();
    const auto array = makeObject<BaseArray>();
    array->addObject(array);
    EXPECT_EQ(textOf(array, SourceLiteral | compact), "Array([self reference detected])");
    array->removeAllObjects();
}

TEST(TextFormat, objectsWithoutTextAreRepresentedOrNamed) {
    BaseAutoreleasePool pool;
    EXPECT_EQ(textOf(nullptr, hostJSON), "null");
    // The outer object names the inner one, which names the array, so two representations are
    // followed.
    EXPECT_EQ(textOf(makeObject<Silent>(makeObject<Silent>(BaseArray::arrayWithObjects({1}))), hostJSON),
              "[1]");
    // Silent declares no class name and so reports that of BaseObject; the name in parentheses
    // tells which class it really is.
    EXPECT_THAT(
        textOf(makeObject<Silent>(), hostJSON),
        testing::MatchesRegex(R"("Unknown object of class BaseObject \(.*Silent.*\) at 0x[0-9a-f]+")"));
    const auto list = BaseArray::arrayWithObjects({"x"});
    // The flag spares the array but not the string in it, and JSON escapes the ESC byte.
    EXPECT_THAT(textOf(list, hostJSON | objectsByReference),
                testing::MatchesRegex(R"regex(\["\\u001BOBJ\(0x[0-9a-f]+\)"\])regex"));
}
