#pragma once

#include "Core/Utility/BaseImmutableObject.h"
#include "Core/Utility/FormatBuffer.h"
#include "Core/Utility/FunctionRef.h"
#include "Core/Utility/TextView.h"
#include "Platform/Characters.h"

#include <cstdint>

class BaseBuffer;
class BaseMutableString;
template <class T>
class BaseTypedArray;
using BaseStringArray = BaseTypedArray<BaseString>;

// The text value of the whole engine: immutable UTF-8 bytes with their length, followed by a zero byte. Text
// is not checked when a string is made; walking its characters turns faults into U+FFFD. Operations that
// derive a string answer the string itself when nothing changes. Those marked "up to a zero byte" see no
// further.
class BaseString : public BaseImmutableObject {
public:
    static const char className[];

    // Makers. A length of -1 means up to the zero byte, -2 all but the last byte before it, and so on. No
    // bytes give the one empty string.
    static NN<BaseString> stringWithBytes(const char* bytes, int64_t length = -1);
    static NN<BaseString> stringWithBytesInRange(const char* begin, const char* end);
    static NN<BaseString> stringWithText(TextView text);
    // The one string of a literal: asked again for the same literal, it is the same object, and it never
    // dies.
    static const NN<BaseString>& stringWithLiteral(LiteralString literal);
    template <class... T>
    static NN<BaseString> stringWithFormat(LiteralString format, const T&... arguments) {
        FormatBuffer buffer;
        buffer.appendFormat(format, arguments...);
        return buffer.makeString();
    }
    static NN<BaseString> stringWithDouble(double value); // "%.15g"
    static NN<BaseString> stringWithBuffer(const PN<BaseBuffer>& buffer);
    static const NN<BaseString>& emptyString();

    const char* bytes() const { return bytes_; }
    int64_t length() const { return length_; }
    std::string_view text() const { return {bytes_, static_cast<size_t>(length_)}; }

    // Characters. A negative index counts from the end.
    char characterAtIndex(int64_t index) const { return *bytesAtIndex(index); }
    const char* bytesAtIndex(int64_t index) const { return bytes_ + (index < 0 ? index + length_ : index); }
    enum class Warn { No, Yes }; // whether a fault is logged
    // The code point at the byte index, which moves past it; 0 at the end, U+FFFD for a fault.
    uint32_t nextUnicodeCharacter(int64_t& index, Warn warn = Warn::Yes) const;
    bool isValidUTF8() const;
    static int64_t characterCount(const PN<BaseString>& string); // up to a zero byte; 0 for null
    int64_t byteOffsetOfCharacter(int64_t index) const;

    // Escaping.
    NN<BaseString> escapeXML() const;
    NN<BaseString> unescapeXML() const;
    // In double quotes with escapes; control characters by `byteFormat`, such as "\\u%04X".
    void appendQuotedWithEscapes(FormatBuffer& buffer, LiteralString byteFormat) const;

    // Questions. A null text is no part of any string.
    enum class Case { Sensitive, Insensitive }; // ASCII letters only, but for containsString
    bool hasPrefix(TextView prefix) const;
    bool hasSuffix(TextView suffix, Case letterCase = Case::Sensitive) const;
    static bool hasPrefix(const PN<BaseString>& string, TextView prefix, Case letterCase = Case::Sensitive);
    static bool hasSuffix(const PN<BaseString>& string, TextView suffix, Case letterCase = Case::Sensitive);
    int32_t indexOfString(TextView other) const; // byte offset or -1; up to a zero byte
    static bool containsString(const PN<BaseString>& string, const PN<BaseString>& other,
                               Case letterCase = Case::Sensitive); // every string contains null
    int compareCaseInsensitive(const PN<BaseString>& other) const;
    bool isIdentifier() const; // a letter or '_', then letters, digits and '_'

    // Numbers read from the start of the text; the default when there is none.
    static int32_t intValue(const PN<BaseString>& string, int32_t defaultValue = 0);
    static int64_t int64Value(const PN<BaseString>& string, int64_t defaultValue = 0);
    // With an optional unit, converted to SI.
    static double doubleValue(const PN<BaseString>& string, double defaultValue = NAN,
                              uint8_t expectedDimension = 0);

    // Derived strings.
    NN<BaseString> substring(int64_t from, int64_t to) const; // the bytes [from, to)
    NN<BaseString> stringByAppendingString(TextView other) const;
    static NN<BaseString> stringByAppendingString(const PN<BaseString>& string, TextView other);
    // The items in plain syntax with the separator between them.
    static NN<BaseString> stringByJoiningArray(const PN<BaseArray>& array, const char* separator,
                                               const char* prefix = "", const char* suffix = "");
    NN<BaseStringArray> componentsSeparatedByString(TextView separator, uint32_t maxCount = 0xFFFFFFFF,
                                                    uint32_t minCount = 1) const;
    static PN<BaseStringArray> componentsSeparatedByString(const PN<BaseString>& string, TextView separator,
                                                           uint32_t maxCount = 0xFFFFFFFF,
                                                           uint32_t minCount = 1);
    NN<BaseString> stringByReplacingOccurrencesOfString(TextView target, TextView replacement) const;
    static PN<BaseString> replacingOccurrencesOf(const PN<BaseString>& string, TextView target,
                                                 TextView replacement);
    static PN<BaseString> stringByReplacingCharacter(const PN<BaseString>& string, char from, char to);
    static NN<BaseString> replacingCharacterOf(const PN<BaseString>& string, char from, char to);
    NN<BaseString> stringByTrimmingWhitespace() const;
    NN<BaseString> lowercaseString() const;
    NN<BaseString> uppercaseString() const;
    NN<BaseString> stringByRemovingPrefix(TextView prefix) const;
    NN<BaseString> replaceCommonScriptLettersToLatin() const;
    NN<BaseString> stringByRemovingDiacritics() const;
    NN<BaseString> stringByNormalizing(Platform::NormalizationForm form) const;

    // Regular expressions; a pattern is compiled once and kept with its string object, so literals are best.
    bool matchesRegex(const NN<BaseString>& pattern) const;
    // The whole match and its groups; null when nothing matches.
    static PN<BaseStringArray> matchRegexGroups(const PN<BaseString>& string, const NN<BaseString>& pattern);
    NN<BaseString> stringByReplacingRegex(const NN<BaseString>& pattern, TextView replacement) const;
    // Null from the function keeps the match as it is.
    NN<BaseString>
    stringByReplacingRegexWithCallback(const NN<BaseString>& pattern,
                                       FunctionRef<PN<BaseString>(const NN<BaseStringArray>&)> replace) const;

    // Paths, with '/' between their components.
    enum class Extension { Drop, Keep };
    NN<BaseString> lastPathComponent(Extension extension = Extension::Keep) const;
    static PN<BaseString> lastPathComponentOf(const PN<BaseString>& string,
                                              Extension extension = Extension::Keep);
    NN<BaseString> pathExtension() const;
    NN<BaseString> stringByDeletingPathExtension() const;
    NN<BaseString> stringByReplacingPathExtension(const char* extension) const;
    NN<BaseString> stringByAppendingPathComponent(TextView component) const;
    NN<BaseString> stringByDeletingLastPathComponent() const;
    static PN<BaseString> deletingLastPathComponentOf(const PN<BaseString>& string);
    NN<BaseString> stringByRemovingTrailingSlash() const;

    // BaseImmutableObject
    uint32_t hash() const override { return hashBytes(bytes_, static_cast<size_t>(length_)); }
    NN<BaseImmutableObject> mutableCopy() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject&) const override { return false; }
    bool isEqual(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override; // byte by byte, up to a zero byte
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const final;
    void appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const override;

protected:
    BaseString(const char* bytes, int64_t length) : bytes_(bytes), length_(length) {}

    const char* bytes_;
    int64_t length_; // without the zero byte

private:
    friend class LiteralStringInternalizer;
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);
    template <class T, class... Arguments>
    friend Owned<T> makeObjectWithInlineBytes(size_t, Arguments&&...);

    // Copies the text into the bytes behind the object.
    explicit BaseString(std::string_view text);
};

// The string of a literal: "target"_S.
const NN<BaseString>& operator""_S(const char* literal, size_t length);

// A string that grows. One thread at a time changes it; once shared it is treated as read-only.
class BaseMutableString final : public BaseString {
public:
    explicit BaseMutableString(TextView text = nullptr);
    ~BaseMutableString() override;

    void reserve(int64_t capacity);
    uint64_t capacity() const { return capacity_; }
    void appendCharacter(char character) { appendBytes(&character, 1); }
    void appendBytes(const char* bytes, int64_t length = -1);
    void appendString(TextView text); // may be this string's own text
    template <class... T>
    void appendFormat(LiteralString format, const T&... arguments) {
        FormatBuffer buffer;
        buffer.appendFormat(format, arguments...);
        appendString(buffer.view());
    }
    void appendUnicodeCharacter(uint32_t codePoint);
    void setLength(int64_t length);
    void setLengthWithFill(int64_t length, char fill);

    // BaseImmutableObject
    NN<BaseImmutableObject> immutableCopy() const override;
    NN<BaseImmutableObject> mutableCopy() const override { return NN<BaseImmutableObject>(*this); }

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    char* buffer() { return const_cast<char*>(bytes_); }
    void ensureCapacity(uint64_t index);

    uint64_t capacity_; // of the buffer in bytes, always more than the length
};

inline TextView::TextView(const BaseString* string)
    : std::string_view(string ? string->text() : std::string_view()) {}
inline PN<BaseString> asBaseString(PN<BaseObject> object) {
    return asClass<BaseString>(std::move(object));
}
