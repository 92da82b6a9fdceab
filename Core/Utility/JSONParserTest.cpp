/*
 * Checks the parser by comparing text: describe turns a result into its class name and its JSON,
 * and LogCapture gives the lines logged on the way. Tables of cases cover strict and lenient
 * syntax, faults and their offsets, and the nesting limit. Others feed the same input through
 * streams with tiny refills, where a token may be split at any byte, and expect the same outcome
 * as from a text in memory. The last ones check what the JSON text alone can't show: closed files,
 * the order of keys, keys shared by address, and running time.
 */
#include "Core/Utility/JSONParser.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

#include <functional>

namespace {
using Syntax = JSONParser::Syntax;

PN<BaseObject> parse(std::string_view text, Syntax syntax = JSONParser::strict) {
    return JSONParser::parseString(BaseString::stringWithText(text), syntax);
}

// The class and the JSON text of what the text holds; "nothing" when it is refused.
std::string describe(const PN<BaseObject>& value) {
    if (!value)
        return "nothing";
    // The extras let numbers with a unit, non-finite numbers and buffers show up as what they are.
    // They also write keys bare where possible, which is why expected texts have {a:1} without
    // quotes.
    const NN<BaseString> json =
        BaseObject::toStringWithFormat(value, TextFormat::hostJSON | TextFormat::jsonExtras);
    return std::string(value->getRTIClass()->text()) + " " + std::string(json->text());
}

struct Case {
    std::string_view text;
    std::string_view expected;
};
} // namespace

TEST(JSONParser, readsValues) {
    BaseAutoreleasePool pool;
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {" \t\r\n\f1 ", "BaseNumber 1"},
             {"-0", "BaseNumber 0"},
             {"007", "BaseNumber 7"},
             {"9223372036854775807", "BaseNumber 9223372036854775807"},
             {"9223372036854775808", "BaseNumber 9.22337203685478e+18"},
             {"-9223372036854775808", "BaseNumber -9223372036854775808"},
             {"-12.5", "BaseNumber -12.5"},
             {"1.", "BaseNumber 1"},
             {"2.5E-3", "BaseNumber 0.0025"},
             {"1e999", "BaseNumber Infinity"},
             {"-1e-999", "BaseNumber -0"},
             {"false", "BaseNumber false"},
             {"null", "BaseNull null"},
             {"\"\"", "BaseString \"\""},
             {R"("a\"\\\/\b\f\n\r\t\u00e9")", R"(BaseString "a\"\\/\b\u000C\n\r\té")"},
             {R"("\uD83D\uDE00")", "BaseString \"\U0001F600\""},
             {R"("\uD83D-\uDE00-\uD83D\u0041")", "BaseString \"\uFFFD-\uFFFD-\uFFFDA\""},
             {"\"raw\ttab, \xFF and \x1BOBJ(0x1)\"", "BaseString \"raw\\ttab, \uFFFD and \\u001BOBJ(0x1)\""},
             {"\"\x1B"
              "B64(AQI=)\"",
              "BaseString \"\\u001BB64(AQI=)\""},
             {"[]", "BaseArray []"},
             {"[true,1]", "BaseTypedArray<BaseNumber> [true,1]"},
             {"[null]", "BaseTypedArray<BaseNull> [null]"},
             {"[1,null]", "BaseArray [1,null]"},
             {"[[1],[null]]", "BaseTypedArray<BaseArray> [[1],[null]]"},
             {"[ {} , { } ]", "BaseTypedArray<BaseDictionary> [{},{}]"},
             {"{}", "BaseTypedDictionary<BaseObject, BaseString> {}"},
             {"{ \"a\" : 1.5 }", "BaseTypedDictionary<BaseNumber, BaseString> {a:1.5}"},
             {"{\"a\":1,\"b\":\"\"}", "BaseTypedDictionary<BaseObject, BaseString> {a:1,b:\"\"}"},
             // Only the last value of a key counts.
             {"{\"a\":1,\"a\":\"x\"}", "BaseTypedDictionary<BaseString, BaseString> {a:\"x\"}"},
         })
        EXPECT_EQ(describe(parse(text)), expected) << text;
    // The length bounds the input, not a terminator: with 3 bytes, the x behind the array is out
    // of reach. Were it read, the result would be refused for an extra token.
    EXPECT_EQ(describe(JSONParser::parseBuffer(BaseBuffer::bufferWithBytes("[1]x", 3))),
              "BaseTypedArray<BaseNumber> [1]");
}

TEST(JSONParser, aTextThatIsNoUTF8SpoilsNoAnswer) {
    const BaseAutoreleasePool pool;
    // The key has no escape and the value has one, so both ways of reading a string are covered.
    // \xC3 announces a second byte, but the closing quote comes next and must still end the
    // string.
    constexpr char text[] = "{\"M\xFCller\":\"\\n\xC3\"}";
    EXPECT_EQ(describe(parse(text)),
              "BaseTypedDictionary<BaseString, BaseString> {\"M\uFFFDller\":\"\\n\uFFFD\"}");
    EXPECT_EQ(describe(parse(text, JSONParser::verbatim)),
              "BaseTypedDictionary<BaseString, BaseString> {\"M\xFCller\":\"\\n\xC3\"}");
}

TEST(JSONParser, readsWhatOnlyLenientSyntaxAllows) {
    BaseAutoreleasePool pool;
    // Units are converted while reading: 36 km/h is 36000 m in 3600 s, so 10 m/s. In the first
    // case, the star and the slash with a space between them don't end the comment.
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {"/* a * / */ 1 // b", "BaseNumber 1"},
             {"[1,//\n]", "BaseTypedArray<BaseNumber> [1]"},
             {"{a_1:1,}", "BaseTypedDictionary<BaseNumber, BaseString> {a_1:1}"},
             {R"('it\'s "so"')", R"(BaseString "it's \"so\"")"},
             {R"("\U0001F600\U0000D800")", "BaseString \"\U0001F600\uFFFD\""},
             {"[NaN,Infinity,-Infinity]", "BaseTypedArray<BaseNumber> [NaN,Infinity,-Infinity]"},
             {"[10_ft,20_degC]", "BaseTypedArray<BaseNumber> [3.048_m,293.15_K]"},
             {"{a:36_km/h}", "BaseTypedDictionary<BaseNumber, BaseString> {a:10_m/s}"},
             {"'aMOp'_b64", "BaseBuffer \"hé\""},
             {"'\x1B"
              "B64(aMOp)'",
              "BaseBuffer \"hé\""},
         }) {
        EXPECT_EQ(describe(parse(text, JSONParser::lenient)), expected) << text;
        EXPECT_FALSE(parse(text)) << text;
        // With one byte per refill, each comment, escape, unit and marker here is spread over
        // several reads.
        const NN<BaseBuffer> stream = BaseBuffer::bufferWithBytes(text.data(), text.size());
        EXPECT_EQ(describe(JSONParser::parseStream(*stream, JSONParser::lenient, 1)), expected) << text;
    }
    // No text is ever turned into a pointer.
    EXPECT_EQ(describe(parse("\"\x1BOBJ(0x1)\"", JSONParser::lenient)), "BaseString \"\\u001BOBJ(0x1)\"");
    // An unknown or empty unit refuses the whole text; the number in front of it isn't returned
    // alone. A code point above 10FFFF is refused as well, unlike the lone surrogate above, which
    // is replaced.
    for (const std::string_view text :
         {"[,]", "'a'_b65", "5_parsec", "5_", R"("\U00110000")", "{a b:1}", "-x"})
        EXPECT_FALSE(parse(text, JSONParser::lenient)) << text;
}

TEST(JSONParser, tellsWhereTheTextIsFaulty) {
    BaseAutoreleasePool pool;
    // An offset is that of the first byte that doesn't fit, behind any white space: in "[1 2]" it
    // is 3, the place of the 2. The innermost fault is logged first and the general line last.
    // Only the empty text fails without a line.
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {"", ""},
             {" ", "Error: Invalid JSON string\n"},
             {"1 2", "Error: unknown extra token at offset 2\n"},
             {"nullx", "Error: unknown extra token at offset 4\n"},
             {"12abc", "Error: unknown extra token at offset 2\n"},
             {"nul", "Error: Invalid JSON string\n"},
             {"+1", "Error: Invalid JSON string\n"},
             {".5", "Error: Invalid JSON string\n"},
             {"-", "Error: Invalid JSON string\n"},
             {"NaN", "Error: Invalid JSON string\n"},
             {"\v1", "Error: Invalid JSON string\n"},
             {R"("\u12G4")", "Error: Invalid JSON string\n"},
             {"[", "Error: unexpected end of array at offset 1\nError: Invalid JSON string\n"},
             {"[1 2]", "Error: unexpected end of array at offset 3\nError: Invalid JSON string\n"},
             {"[1,]", "Error: unexpected end of array at offset 3\nError: Invalid JSON string\n"},
             {"{\"a\":1", "Error: unexpected end of dictionary at offset 6\nError: Invalid JSON string\n"},
             {"{\"a\":1, }", "Error: unexpected end of dictionary at offset 8\nError: Invalid JSON string\n"},
             {"{a:1}", "Error: Invalid JSON string\n"},
             {"{\"a\" 1}", "Error: Invalid JSON string\n"},
             {"\"abc", "Error: unexpected end of constant string at offset 4\nError: Invalid JSON string\n"},
             {"\"a\\", "Error: unexpected end of escape sequence in constant string at offset 3\n"
                       "Error: Invalid JSON string\n"},
             {R"("\'")", "Error: unexpected esc sequence in constant string\nError: Invalid JSON string\n"},
         }) {
        // A new capture for each case, so that the lines of one don't show up in the next.
        const LogCapture log;
        EXPECT_FALSE(parse(text));
        EXPECT_EQ(log.text(), expected) << text;
    }
}

TEST(JSONParser, limitsTheNesting) {
    BaseAutoreleasePool pool;
    EXPECT_TRUE(parse(std::string(256, '[') + std::string(256, ']')));

    const LogCapture log;
    // The 257th bracket is the first one too many. It has been consumed when the fault is logged,
    // hence offset 257, and nothing behind it is read.
    EXPECT_FALSE(parse(std::string(100000, '[')));
    std::string expected = "Error: nesting deeper than 256 at offset 257\n";
    // Each of the 256 open arrays adds its own line as the parser backs out. The offset stays the
    // same, since none of them reads on.
    for (int i = 0; i < 256; ++i)
        expected += "Error: unexpected end of array at offset 257\n";
    EXPECT_EQ(log.text(), expected + "Error: Invalid JSON string\n");
}

TEST(JSONParser, readsStreamsLikeTexts) {
    const std::string document =
        R"( {"escaped \"text\" \uD83D\uDE00 \uD83D": [1.25e-3, -12345678901234567890, 17],
        "nested": [[[{"a": {"b": [null, true, false]}}]]], "long": 3.)" +
        std::string(300, '3') + "}  ";
    for (const std::string& text :
         {document, document + "x", document.substr(0, 90), "[\"" + document, document.substr(0, 24)}) {
        BaseAutoreleasePool pool;
        const LogCapture expectedLog;
        // The result from memory is the yardstick, for the value as well as for the messages; the
        // streams below must match both, offsets included.
        const std::string expected = describe(parse(text));
        const std::string expectedMessages = expectedLog.text();
        // The small sizes split tokens at ever different places. At 64, the number with 300 digits
        // still spans several refills, while 65536 takes the whole document at once.
        for (const uint64_t refillSize : {1, 2, 3, 7, 64, 65536}) {
            const LogCapture log;
            const NN<BaseBuffer> stream = BaseBuffer::bufferWithBytes(text.data(), text.size());
            EXPECT_EQ(describe(JSONParser::parseStream(*stream, JSONParser::strict, refillSize)), expected);
            EXPECT_EQ(log.text(), expectedMessages) << refillSize;
        }
    }
}

// A member in angle brackets is read in the same way.
TEST(JSONParser, readsContainersMemberByMember) {
    // In the expected texts, each member is its key, "=" and its value; members of an array have
    // no key, so "=" stands alone. "[] x" gives an empty text because the array is read without a
    // fault but something follows it.
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {R"( { "a" : [ 1 , {"b":2} ] , "<c>":[3, "x"], "<d>": {"":[]}, "<e>":[] } )",
              R"(a=[1,{"b":2}] <c>=(=3 ="x" ) <d>=(=[] ) <e>=() and the end)"},
             {"[] x", ""},
             {"5", "a fault"},
             {"[1", "=1 a fault"},
             {"[1,]", "=1 a fault"},
             {R"({"a" 1})", "a fault"},
             {R"({"a":1,2})", "a=1 a fault"},
             {R"({"<a>":2})", "<a>=(a fault"},
         })
        for (const uint64_t refillSize : {1, 65536}) {
            BaseAutoreleasePool pool;
            const LogCapture log;
            const NN<BaseBuffer> stream = BaseBuffer::bufferWithBytes(text.data(), text.size());
            JSONParser::Parser parser(*stream, refillSize);
            std::string found;
            // A std::function rather than a plain lambda, since it passes itself on to
            // parseMembers for nested containers. It captures itself by reference, so it must not
            // outlive this turn of the loop.
            const std::function<bool(const PN<BaseString>&)> readMember = [&](const PN<BaseString>& key) {
                found += std::string(TextView(key)) + "=";
                if (key && key->hasPrefix("<")) {
                    found += "(";
                    const bool isRead = parser.parseMembers(readMember);
                    found += isRead ? ") " : "";
                    // A fault inside must be passed on, or the outer parseMembers would carry on
                    // from the middle of a broken member. For {"<a>":2} the inner call finds no
                    // container and answers false, which leaves "<a>=(a fault".
                    return isRead;
                }
                Owned<BaseObject> value;
                if (parser.parseValue(value) == JSONValueKind::kNone)
                    return false;
                found += BaseObject::toStringWithFormat(value, TextFormat::hostJSON)->text();
                found += " ";
                return true;
            };
            // isAtEnd is asked only after a successful read, as the position means little after a
            // fault.
            found += !parser.parseMembers(readMember) ? "a fault" : parser.isAtEnd() ? "and the end" : "";
            EXPECT_EQ(found, expected) << text;
        }
}

TEST(JSONParser, readsFiles) {
    BaseAutoreleasePool pool;
    const PN<BaseFile> file = BaseFile::createTemporaryFile();
    ASSERT_TRUE(BaseFile::writeStringAtomically(file->path(), "[1, 2 /**/]"));
    const auto openFiles = [] { return Platform::files().namesInFolder("/proc/self/fd").value(); };
    // Taken once the temporary file exists, so that anything it holds open itself is in both
    // lists.
    const auto before = openFiles();
    EXPECT_EQ(describe(JSONParser::parseFile(file->path(), JSONParser::lenient, 65536)),
              "BaseTypedArray<BaseNumber> [1,2]");
    // The comment makes strict syntax fail in mid-file. This path and that of the missing file
    // must leave no descriptor open, just like the successful one.
    EXPECT_FALSE(JSONParser::parseFile(file->path(), 65536));
    EXPECT_FALSE(JSONParser::parseFile("/missing"_S, 65536));
    EXPECT_EQ(openFiles(), before) << "one request may read thousands";
}

// The order of a parsed object's keys reaches the host. It is that of a dictionary filled key by key, which
// is copied into a new one when it gets or loses the type of its values: at the 16th, at one of another kind,
// or at the end.
TEST(JSONParser, ordersKeysAsCopiedDictionariesDo) {
    for (int count = 1; count < 40; ++count) {
        BaseAutoreleasePool pool;
        std::string text = "{";
        // The model that the parser has to match. It gets the same keys in the same order as the
        // text, and is copied at the points where the parser is expected to copy.
        auto filled = makeObject<BaseDictionary>();
        const auto add = [&](const std::string& key, int value) {
            text += (text == "{" ? "\"" : ",\"") + key + "\":" + std::to_string(value);
            filled->setObjectForKey(value, BaseString::stringWithText(key));
        };
        const auto copied = [&] {
            auto copy = makeObject<BaseDictionary>();
            copy->addEntriesFromDictionary(filled);
            return copy;
        };
        const auto keysOf = [](const PN<BaseDictionary>& dictionary) {
            const NN<BaseStringArray> keys = BaseDictionary::allKeyStrings(dictionary);
            return std::string(BaseObject::toStringWithFormat(keys, TextFormat::hostJSON)->text());
        };
        for (int i = 1; i <= count; ++i) {
            add("k" + std::to_string(i), i);
            if (i == 16)
                filled = copied();
        }
        // Below 16 keys, the only copy is the one at the end, when the dictionary gets its type.
        // From 16 on, that copy was already made in the loop above.
        EXPECT_EQ(keysOf(asBaseDictionary(parse(text + "}"))), keysOf(count < 16 ? copied() : filled));

        text += ",\"other\":null";
        // A null among numbers takes the type away. With 15 numbers, no typed dictionary has been
        // made yet, so nothing is copied; with 16, the typed one has to be copied back into an
        // untyped one.
        filled->setObjectForKey(BaseNull::sharedInstance(), "other");
        EXPECT_EQ(keysOf(asBaseDictionary(parse(text + "}"))), keysOf(count < 16 ? filled : copied()));
    }
}

// A log has a dozen keys in each of a million samples.
TEST(JSONParser, sharesTheKeysOfNeighbours) {
    BaseAutoreleasePool pool;
    const std::string sample =
        R"({"t":1,"depth":2,"temperature":3,"ppo2":4,"cns":5,"gas":6,"ndl":7,"tts":8})";
    const PN<BaseArray> samples = asBaseArray(parse("[" + sample + "," + sample + "]"));
    // Collects addresses, not texts: equal texts in separate strings would fail the comparison
    // below. The samples stay alive meanwhile, so no address can be used twice.
    const auto keysOf = [&](uint32_t index) {
        std::vector<const BaseObject*> keys;
        for (const auto& [key, value] :
             BaseDictionary::entries(asBaseDictionary(BaseArray::objectAtIndex(samples, index))))
            keys.push_back(key.get());
        return keys;
    };
    // Without this check, two empty lists would pass as equal.
    EXPECT_EQ(keysOf(0).size(), 8u);
    EXPECT_EQ(keysOf(0), keysOf(1));
}

// A search that runs past a string's closing quote would take hours here.
TEST(JSONParser, readsManyShortStringsInLinearTime) {
    std::string text = "[\"\"";
    // Each turn adds 8 bytes, so the loop makes 2,500,000 strings behind the empty one. No time is
    // checked: a search to the end of the text for each of them would simply keep the test from
    // finishing.
    while (text.size() < 20'000'000)
        text += ",\"short\"";
    text += "]";
    BaseAutoreleasePool pool;
    // Brackets and the empty string take 4 bytes, the rest is 8 for each string: (20,000,004 - 4)
    // / 8 + 1 = 2,500,001.
    EXPECT_EQ(BaseArray::count(asBaseArray(parse(text))), (text.size() - 4) / 8 + 1);
}
