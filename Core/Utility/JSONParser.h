#pragma once

#include "Core/Utility/FunctionRef.h"
#include "Core/Utility/InputWindow.h"
#include "Core/Utility/SmartEnumBase.h"

#include <array>

// What a parsed value is.
enum class JSONValueKind : uint8_t {
    kNone, // no value: the parse failed
    kNumber,
    kNull,
    kString,
    kBuffer,
    kArray,
    kDictionary,
    kOther,
};
constexpr SmartEnumBase namesOf(JSONValueKind) {
    return "kNone, kNumber, kNull, kString, kBuffer, kArray, kDictionary, kOther,U8";
}

// JSON text as objects. What is no JSON value, or has more than white space behind it, gives null and lines
// in the log that tell where it fails; nothing is thrown. A container whose members are all of one kind comes
// back as the typed container of that kind, so that one look at its class replaces a look at every member.
//
// Lenient syntax also reads what TextFormat::jsonExtras writes: bare keys, non-finite numbers, numbers with a
// unit and base64 buffers. It allows comments, single quotes and trailing commas, too.
//
// Bytes that are no UTF-8 become U+FFFD, or one such record would spoil every answer that it is part of.
class JSONParser {
public:
    enum class Syntax : uint8_t {
        strict,
        lenient,
        verbatim, // strict, with all bytes as they are: for files with a checksum
    };
    using enum Syntax;

    // Null, without a line in the log, for a null or empty text.
    static PN<BaseObject> parseString(const PN<BaseString>& text, Syntax syntax = strict);
    static PN<BaseObject> parseBuffer(const PN<BaseBuffer>& buffer, Syntax syntax = strict);
    // Read `refillSize` bytes at a time. Null, without a line in the log, for a file that can't be opened.
    static PN<BaseObject> parseFile(const PN<BaseString>& path, Syntax syntax, uint64_t refillSize);
    static PN<BaseObject> parseFile(const PN<BaseString>& path, uint64_t refillSize) {
        return parseFile(path, strict, refillSize);
    }
    // The rest of the stream.
    static PN<BaseObject> parseStream(IOAbstract& stream, Syntax syntax, uint64_t refillSize);

    class Parser;
};

// Reads values one after the other from a text or a stream, which outlives the parser.
class JSONParser::Parser {
public:
    explicit Parser(std::string_view text, Syntax syntax = strict) : input_(text), syntax_(syntax) {}
    Parser(IOAbstract& stream, uint64_t refillSize, Syntax syntax = strict)
        : input_(stream, refillSize), syntax_(syntax) {}

    // The value that the whole input is.
    PN<BaseObject> parse();
    // Reads the next value and stops behind it; kNone when there is none.
    JSONValueKind parseValue(Owned<BaseObject>& value);
    // Reads the next value, an array or an object, one member at a time, so that they needn't all be in
    // memory as objects. `readMember` reads the value that comes next, with one of these functions; its key
    // is null in an array. False when there is no such value, and when `readMember` answers false.
    bool parseMembers(FunctionRef<bool(const PN<BaseString>& key)> readMember);
    // Whether only white space is left.
    bool isAtEnd();
    // The current position in bytes from the start of the input.
    uint64_t offset() const { return input_.offset(); }

private:
    enum class Next { Member, End, Fault };

    // Most texts have no white space: a look at the next byte is all that it costs then.
    void skipWhitespace() {
        if (!input_.length() || *input_.position() <= ' ' || *input_.position() == '/')
            skipSpacesAndComments();
    }
    void skipSpacesAndComments();
    bool skipComment();

    JSONValueKind parseContainer(Owned<BaseObject>& value);
    JSONValueKind parseArray(Owned<BaseObject>& value);
    JSONValueKind parseDictionary(Owned<BaseObject>& value);
    Next findNextMember(char closing);
    // With the colon behind it. `index` is that of the key in its dictionary.
    Owned<BaseString> parseKey(size_t index);
    Owned<BaseString> readKey(Owned<BaseString>& expected);

    JSONValueKind parseString(Owned<BaseObject>& value);
    // The text between the quotes: in the window, or in `unescaped` when it has escapes.
    bool readQuoted(std::string_view& text, FormatBuffer& unescaped);
    bool readEscape(FormatBuffer& text);
    bool readUnicodeEscape(FormatBuffer& text);
    bool readHexadecimal(size_t digitCount, uint32_t& value);

    JSONValueKind parseNumber(Owned<BaseObject>& value);
    JSONValueKind parseNonFiniteNumber(Owned<BaseObject>& value);
    JSONValueKind parseUnit(double number, Owned<BaseObject>& value);

    InputWindow input_;
    const Syntax syntax_;
    uint32_t depth_ = 0;                   // containers open at the position
    std::vector<Owned<BaseObject>> items_; // of the open arrays, those of the innermost last

    // Has equal texts share one string when they come close to each other.
    class RecentTexts {
    public:
        Owned<BaseString> stringWithText(std::string_view text);

    private:
        // Each text has a row of places to go, the one that came last in front.
        std::array<std::array<Owned<BaseString>, 4>, 16> rows_;
    };
    RecentTexts recentKeys_;
    RecentTexts recentValues_;
    // Of the last dictionary at each depth, by their index: the next one in a list mostly has the same.
    std::vector<std::array<Owned<BaseString>, 32>> lastKeys_;
};
