#include "Core/Utility/JSONParser.h"

#include "Core/Utility/ASCII.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/PhysicalUnits.h"
#include "Platform/NumberText.h"
#include "Platform/TextEncoding.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace {
constexpr uint32_t maxOpenContainers = 256; // bounds the stack that a hostile text can use
constexpr uint32_t replacementCharacter = 0xFFFD;

bool isWhitespace(char c) {
    return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f';
}
bool isHighSurrogate(uint32_t codeUnit) {
    return (codeUnit & 0xFFFFFC00) == 0xD800;
}
bool isLowSurrogate(uint32_t codeUnit) {
    return (codeUnit & 0xFFFFFC00) == 0xDC00;
}
} // namespace

PN<BaseObject> JSONParser::parseString(const PN<BaseString>& text, Syntax syntax) {
    if (!text || !text->length())
        return nullptr;
    return Parser(text->text(), syntax).parse();
}

PN<BaseObject> JSONParser::parseBuffer(const PN<BaseBuffer>& buffer, Syntax syntax) {
    if (!buffer)
        return nullptr;
    return Parser(buffer->text(), syntax).parse();
}

PN<BaseObject> JSONParser::parseStream(IOAbstract& stream, Syntax syntax, uint64_t refillSize) {
    return Parser(stream, refillSize, syntax).parse();
}

PN<BaseObject> JSONParser::Parser::parse() {
    BaseAutoreleasePool pool;
    Owned<BaseObject> value;
    if (parseValue(value) == JSONValueKind::kNone) {
        DebugManager::log(LogLevel::Error, "Invalid JSON string");
        return nullptr;
    }
    if (!isAtEnd()) {
        DebugManager::log(LogLevel::Error, "unknown extra token at offset %u", offset());
        return nullptr;
    }
    return value;
}

bool JSONParser::Parser::isAtEnd() {
    skipWhitespace();
    return !input_.has(1);
}

JSONValueKind JSONParser::Parser::parseValue(Owned<BaseObject>& value) {
    skipWhitespace();
    if (!input_.has(1))
        return JSONValueKind::kNone;
    switch (*input_.position()) {
    case '"':
        return parseString(value);
    case '\'':
        return syntax_ == lenient ? parseString(value) : JSONValueKind::kNone;
    case '[':
    case '{':
        return parseContainer(value);
    case 't':
    case 'f': {
        const bool isTrue = input_.take("true");
        if (!isTrue && !input_.take("false"))
            return JSONValueKind::kNone;
        value = BaseNumber::numberWithValue(BaseNumber::valueWithBool(isTrue));
        return JSONValueKind::kNumber;
    }
    case 'n':
        if (!input_.take("null"))
            return JSONValueKind::kNone;
        value = BaseNull::sharedInstance();
        return JSONValueKind::kNull;
    default:
        return parseNumber(value);
    }
}

// White space and comments

void JSONParser::Parser::skipSpacesAndComments() {
    do {
        do {
            const char* position = input_.position();
            while (position != input_.end() && isWhitespace(*position))
                ++position;
            input_.moveTo(position);
        } while (!input_.length() && input_.readMore());
    } while (syntax_ == lenient && skipComment());
}

bool JSONParser::Parser::skipComment() {
    if (input_.take("//"))
        input_.skipThrough("\n");
    else if (input_.take("/*"))
        input_.skipThrough("*/");
    else
        return false;
    return true;
}

// Containers

namespace {
// Calls `make` with a pointer to the class of all values of a kind; to BaseObject for a kind without one.
template <class Make>
auto withClassOfKind(JSONValueKind kind, Make make) {
    switch (kind) {
    case JSONValueKind::kNumber:
        return make(static_cast<BaseNumber*>(nullptr));
    case JSONValueKind::kNull:
        return make(static_cast<BaseNull*>(nullptr));
    case JSONValueKind::kString:
        return make(static_cast<BaseString*>(nullptr));
    case JSONValueKind::kBuffer:
        return make(static_cast<BaseBuffer*>(nullptr));
    case JSONValueKind::kArray:
        return make(static_cast<BaseArray*>(nullptr));
    case JSONValueKind::kDictionary:
        return make(static_cast<BaseDictionary*>(nullptr));
    default:
        return make(static_cast<BaseObject*>(nullptr));
    }
}

Owned<BaseArray> makeArray(JSONValueKind kind, std::span<Owned<BaseObject>> items) {
    return withClassOfKind(kind, [&]<class T>(T*) -> Owned<BaseArray> {
        if constexpr (std::is_same_v<T, BaseObject>)
            return makeObject<BaseArray>(items);
        else
            return makeObject<BaseTypedArray<T>>(items);
    });
}

Owned<BaseDictionary> makeDictionary(JSONValueKind kind, BaseDictionary::Builder& entries) {
    return withClassOfKind(kind, [&]<class T>(T*) -> Owned<BaseDictionary> {
        return makeObject<BaseTypedDictionary<T>>(entries);
    });
}

JSONValueKind kindOf(const NN<BaseObject>& object) {
    if (BaseObject::hasClass(object, BaseNumber::className))
        return JSONValueKind::kNumber;
    if (BaseObject::hasClass(object, BaseNull::className))
        return JSONValueKind::kNull;
    if (BaseObject::hasClass(object, BaseString::className))
        return JSONValueKind::kString;
    if (isBuffer(object))
        return JSONValueKind::kBuffer;
    if (BaseObject::hasClass(object, BaseArray::className))
        return JSONValueKind::kArray;
    if (BaseObject::hasClass(object, BaseDictionary::className))
        return JSONValueKind::kDictionary;
    return JSONValueKind::kOther;
}

// The kind of both, kOther when they differ; kNone, with nothing so far, leaves the other.
JSONValueKind commonKind(JSONValueKind soFar, JSONValueKind next) {
    return soFar == next || soFar == JSONValueKind::kNone ? next : JSONValueKind::kOther;
}
} // namespace

JSONValueKind JSONParser::Parser::parseContainer(Owned<BaseObject>& value) {
    const bool isArray = *input_.position() == '[';
    input_.skip(1);
    skipWhitespace();
    if (depth_ == maxOpenContainers) {
        DebugManager::log(LogLevel::Error, "nesting deeper than %u at offset %d", maxOpenContainers,
                          offset());
        return JSONValueKind::kNone;
    }
    ++depth_;
    const JSONValueKind kind = isArray ? parseArray(value) : parseDictionary(value);
    --depth_;
    return kind;
}

// What follows a member that ends at the position.
JSONParser::Parser::Next JSONParser::Parser::findNextMember(char closing) {
    skipWhitespace();
    if (input_.take(closing))
        return Next::End;
    if (!input_.take(','))
        return Next::Fault;
    skipWhitespace();
    if (!input_.has(1) || *input_.position() != closing)
        return Next::Member;
    return syntax_ == lenient && input_.take(closing) ? Next::End : Next::Fault;
}

JSONValueKind JSONParser::Parser::parseArray(Owned<BaseObject>& value) {
    const size_t firstItem = items_.size();
    auto kind = JSONValueKind::kNone;
    for (Next next = input_.take(']') ? Next::End : Next::Member; next != Next::End;
         next = findNextMember(']')) {
        Owned<BaseObject> item;
        const JSONValueKind itemKind = next == Next::Member ? parseValue(item) : JSONValueKind::kNone;
        if (itemKind == JSONValueKind::kNone) {
            DebugManager::log(LogLevel::Error, "unexpected end of array at offset %d", offset());
            return JSONValueKind::kNone;
        }
        items_.push_back(std::move(item));
        kind = commonKind(kind, itemKind);
    }
    value = makeArray(kind, std::span(items_).subspan(firstItem));
    items_.resize(firstItem);
    return JSONValueKind::kArray;
}

JSONValueKind JSONParser::Parser::parseDictionary(Owned<BaseObject>& value) {
    // How often the entries are copied decides the order in which they will be read, which reaches the host.
    constexpr uint32_t countToBecomeTyped = 16;
    BaseDictionary::Builder entries;
    auto kind = JSONValueKind::kNone; // of all values so far; kOther when they differ
    bool isTyped = false;
    bool hasReplacedValues = false;
    for (Next next = input_.take('}') ? Next::End : Next::Member; next != Next::End;
         next = findNextMember('}')) {
        if (next == Next::Fault) {
            DebugManager::log(LogLevel::Error, "unexpected end of dictionary at offset %d", offset());
            return JSONValueKind::kNone;
        }
        Owned<BaseString> key = parseKey(entries.count());
        if (!key)
            return JSONValueKind::kNone;
        Owned<BaseObject> entry;
        const JSONValueKind entryKind = parseValue(entry);
        if (entryKind == JSONValueKind::kNone)
            return JSONValueKind::kNone;

        hasReplacedValues |= !entries.setObjectForKey(std::move(entry), std::move(key));
        kind = commonKind(kind, entryKind);
        const bool becomesTyped =
            isTyped ? kind != JSONValueKind::kOther
                    : kind != JSONValueKind::kOther && entries.count() == countToBecomeTyped;
        if (becomesTyped != isTyped)
            entries.copyToNewTable();
        isTyped = becomesTyped;
    }
    if (!isTyped && kind != JSONValueKind::kOther && entries.count())
        entries.copyToNewTable();
    Owned<BaseDictionary> dictionary = makeDictionary(kind, entries);
    if (kind == JSONValueKind::kOther && hasReplacedValues) {
        // The values that are left may be of one kind after all.
        auto leftKind = JSONValueKind::kNone;
        for (const auto& [key, left] : BaseDictionary::entries(dictionary))
            leftKind = commonKind(leftKind, kindOf(left));
        if (leftKind != JSONValueKind::kOther) {
            BaseDictionary::Builder none;
            Owned<BaseDictionary> typed = makeDictionary(leftKind, none);
            typed->addEntriesFromDictionary(dictionary);
            dictionary = std::move(typed);
        }
    }
    value = std::move(dictionary);
    return JSONValueKind::kDictionary;
}

bool JSONParser::Parser::parseMembers(FunctionRef<bool(const PN<BaseString>& key)> readMember) {
    skipWhitespace();
    const bool isArray = input_.take('[');
    if (!isArray && !input_.take('{'))
        return false;
    const char closing = isArray ? ']' : '}';
    skipWhitespace();
    for (Next next = input_.take(closing) ? Next::End : Next::Member; next != Next::End;
         next = findNextMember(closing)) {
        const BaseAutoreleasePool pool;
        const Owned<BaseString> key = next == Next::Member && !isArray ? parseKey(0) : nullptr;
        if (next == Next::Fault || (!key && !isArray) || !readMember(key))
            return false;
    }
    return true;
}

Owned<BaseString> JSONParser::Parser::parseKey(size_t index) {
    if (lastKeys_.size() <= depth_)
        lastKeys_.resize(depth_ + 1);
    Owned<BaseString>& expected = lastKeys_[depth_][index % lastKeys_[depth_].size()];
    Owned<BaseString> key;
    if (const std::string_view next = input_.text(), text = TextView(expected);
        expected && next.size() > text.size() + 1 && next.front() == '"' && next[text.size() + 1] == '"' &&
        next.substr(1, text.size()) == text) {
        input_.skip(text.size() + 2);
        key = expected;
    } else {
        key = readKey(expected);
    }
    if (!key)
        return nullptr;
    skipWhitespace();
    return input_.take(':') ? std::move(key) : nullptr;
}

// Sets what is to be expected next time: a key without escapes, which stands between double quotes as it is.
Owned<BaseString> JSONParser::Parser::readKey(Owned<BaseString>& expected) {
    if (!input_.has(1))
        return nullptr;
    std::string_view text;
    FormatBuffer unescaped;
    const char first = *input_.position();
    if (first == '"' || (first == '\'' && syntax_ == lenient)) {
        if (!readQuoted(text, unescaped))
            return nullptr;
    } else if (syntax_ == lenient && ASCII::isWordCharacter(first)) {
        const size_t length = input_.endOfRun(ASCII::isWordCharacter); // may move the window
        text = {input_.position(), length};
        input_.skip(length);
    } else {
        return nullptr;
    }
    Owned<BaseString> key = recentKeys_.stringWithText(text);
    expected = first == '"' && !unescaped.length() ? key : nullptr;
    return key;
}

Owned<BaseString> JSONParser::Parser::RecentTexts::stringWithText(std::string_view text) {
    constexpr size_t greatestLength = 32; // identifiers and notes are longer, and hardly come again
    if (text.empty() || text.size() > greatestLength)
        return BaseString::stringWithText(text);
    const size_t choice =
        text.size() + 3 * static_cast<uint8_t>(text.front()) + 7 * static_cast<uint8_t>(text.back());
    auto& row = rows_[choice % rows_.size()];
    for (const Owned<BaseString>& recent : row)
        if (recent && recent->text() == text)
            return recent;
    std::rotate(row.begin(), row.end() - 1, row.end()); // the oldest goes
    return row.front() = BaseString::stringWithText(text);
}

// Strings

bool JSONParser::Parser::readQuoted(std::string_view& text, FormatBuffer& unescaped) {
    const char quote = *input_.position();
    input_.skip(1);
    for (uint8_t allBits = 0;;) {
        const char* const start = input_.position();
        const char* position = start;
        while (position != input_.end() && *position != quote && *position != '\\')
            allBits |= static_cast<uint8_t>(*position++);
        const std::string_view plain(start, static_cast<size_t>(position - start));
        input_.moveTo(position);
        if (position == input_.end()) {
            unescaped.appendString(plain);
            if (!input_.readMore()) {
                DebugManager::log(LogLevel::Error, "unexpected end of constant string at offset %d",
                                  offset());
                return false;
            }
        } else if (*position == quote) {
            input_.skip(1);
            if (unescaped.length())
                unescaped.appendString(plain);
            text = unescaped.length() ? std::string_view(unescaped.view()) : plain;
            if (allBits >= 0x80 && syntax_ != verbatim && !Platform::isUTF8(text)) {
                const std::string sound = Platform::withoutFaults(text);
                unescaped.setLength(0);
                unescaped.appendString(sound);
                text = unescaped.view();
            }
            return true;
        } else {
            unescaped.appendString(plain);
            input_.skip(1);
            if (!readEscape(unescaped))
                return false;
        }
    }
}

// Reads what stands behind a backslash.
bool JSONParser::Parser::readEscape(FormatBuffer& text) {
    if (!input_.has(1)) {
        DebugManager::log(LogLevel::Error,
                          "unexpected end of escape sequence in constant string at offset %d", offset());
        return false;
    }
    const char letter = *input_.position();
    input_.skip(1);
    switch (letter) {
    case '"':
    case '\\':
    case '/':
        text.appendByte(letter);
        return true;
    case 'b':
        text.appendByte('\b');
        return true;
    case 'f':
        text.appendByte('\f');
        return true;
    case 'n':
        text.appendByte('\n');
        return true;
    case 'r':
        text.appendByte('\r');
        return true;
    case 't':
        text.appendByte('\t');
        return true;
    case 'u':
        return readUnicodeEscape(text);
    }
    if (syntax_ == lenient && letter == '\'') {
        text.appendByte(letter);
        return true;
    }
    if (syntax_ == lenient && letter == 'U') {
        uint32_t codePoint;
        if (!readHexadecimal(8, codePoint) || codePoint > 0x10FFFF)
            return false;
        const bool isSurrogate = isHighSurrogate(codePoint) || isLowSurrogate(codePoint);
        text.appendUnicodeCharacter(isSurrogate ? replacementCharacter : codePoint);
        return true;
    }
    DebugManager::log(LogLevel::Error, "unexpected esc sequence in constant string");
    return false;
}

bool JSONParser::Parser::readUnicodeEscape(FormatBuffer& text) {
    uint32_t codePoint;
    if (!readHexadecimal(4, codePoint))
        return false;
    if (isHighSurrogate(codePoint)) {
        // An escape that doesn't complete the pair is read again as a character of its own.
        uint32_t low = 0;
        if (input_.has(6) && input_.text().starts_with("\\u")) {
            std::from_chars(input_.position() + 2, input_.position() + 6, low, 16);
        }
        if (isLowSurrogate(low)) {
            input_.skip(6);
            codePoint = 0x10000 + ((codePoint - 0xD800) << 10) + (low - 0xDC00);
        } else {
            codePoint = replacementCharacter;
        }
    } else if (isLowSurrogate(codePoint)) {
        codePoint = replacementCharacter;
    }
    text.appendUnicodeCharacter(codePoint);
    return true;
}

bool JSONParser::Parser::readHexadecimal(size_t digitCount, uint32_t& value) {
    if (!input_.has(digitCount))
        return false;
    const char* const end = input_.position() + digitCount;
    const bool isNumber = std::from_chars(input_.position(), end, value, 16).ptr == end;
    input_.moveTo(end);
    return isNumber;
}

JSONValueKind JSONParser::Parser::parseString(Owned<BaseObject>& value) {
    constexpr std::string_view bufferMark = "\x1B"
                                            "B64(";
    std::string_view text;
    FormatBuffer unescaped;
    if (!readQuoted(text, unescaped))
        return JSONValueKind::kNone;
    Owned<BaseString> string = recentValues_.stringWithText(text);
    if (syntax_ == lenient) {
        if (input_.take('_')) {
            if (input_.endOfRun(ASCII::isWordCharacter) != 3 || !input_.take("b64"))
                return JSONValueKind::kNone;
            value = base64Decode(string);
            return JSONValueKind::kBuffer;
        }
        if (string->hasPrefix(bufferMark) && string->hasSuffix(")")) {
            value = base64Decode(string->substring(std::ssize(bufferMark), string->length() - 1));
            return JSONValueKind::kBuffer;
        }
    }
    value = std::move(string);
    return JSONValueKind::kString;
}

// Numbers

namespace {
bool isNumberCharacter(char c) {
    return ASCII::isDigit(c) || c == '.' || c == '-' || c == '+' || c == 'e' || c == 'E';
}

// Reads a number that may be too large or too small for a double, which std::from_chars refuses.
const char* readDouble(const char* start, const char* end, double& number) {
    const auto [behind, error] = std::from_chars(start, end, number);
    if (error == std::errc::result_out_of_range)
        number = Platform::parseDouble(std::string(start, behind).c_str(), nullptr);
    return behind;
}
} // namespace

JSONValueKind JSONParser::Parser::parseNumber(Owned<BaseObject>& value) {
    // A stream's window may end within the number.
    if (input_.canReadMore())
        input_.endOfRun(isNumberCharacter);
    const char* const start = input_.position();
    const char* const end = input_.end();
    const char* const firstDigit = start + (*start == '-');
    if (firstDigit == end || !ASCII::isDigit(*firstDigit))
        return syntax_ == lenient ? parseNonFiniteNumber(value) : JSONValueKind::kNone;

    int64_t integer;
    const auto [behind, error] = std::from_chars(start, end, integer);
    const bool isInteger =
        error == std::errc() && (behind == end || !std::strchr(".eE_", *behind) || !*behind);
    if (isInteger) {
        input_.moveTo(behind);
        value = BaseNumber::numberWithValue(BaseNumber::valueWithInteger(integer));
        return JSONValueKind::kNumber;
    }
    double number;
    input_.moveTo(readDouble(start, end, number));
    if (syntax_ == lenient && input_.take('_'))
        return parseUnit(number, value);
    value = BaseNumber::numberWithValue(BaseNumber::valueWithDouble(number));
    return JSONValueKind::kNumber;
}

JSONValueKind JSONParser::Parser::parseNonFiniteNumber(Owned<BaseObject>& value) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    double number;
    if (input_.take("NaN"))
        number = NAN;
    else if (input_.take("Infinity"))
        number = infinity;
    else if (input_.take("-Infinity"))
        number = -infinity;
    else
        return JSONValueKind::kNone;
    value = BaseNumber::numberWithValue(BaseNumber::valueWithDouble(number));
    return JSONValueKind::kNumber;
}

// The name runs to the next separator; a '/' belongs to it when a letter follows, as in "m/s".
JSONValueKind JSONParser::Parser::parseUnit(double number, Owned<BaseObject>& value) {
    const auto isInName = [](char c) { return c && !std::strchr(",]}/", c) && !isWhitespace(c); };
    size_t length = input_.endOfRun(isInName);
    while (input_.has(length + 2) && input_.position()[length] == '/' &&
           ASCII::isLetter(input_.position()[length + 1]))
        length = input_.endOfRun(isInName, length + 1);
    const PhysicalUnit* unit;
    const uint8_t dimension = unitForName(input_.text().substr(0, length), unit);
    if (!dimension)
        return JSONValueKind::kNone;
    input_.skip(length);
    value = BaseNumber::numberWithValue(BaseNumber::valueWithDouble(unit->toSI(number), dimension));
    return JSONValueKind::kNumber;
}
