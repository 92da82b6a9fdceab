/*
 * Searches, compares, parses and cuts the text of a string, and builds new strings from it. Two
 * readings of the text are in use: text() with length_ covers it whole, while upToZeroByte() ends
 * it at the first zero byte, so the choice between them decides whether bytes after a zero count.
 * Static functions take a string that may be null and settle that case before they call the
 * member. Where nothing has to change, several functions hand back the same object; others gather
 * their result in a FormatBuffer or cut it out with substring.
 */
#include "Core/Utility/BaseString.h"

#include "Core/Utility/ASCII.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/PhysicalUnits.h"
#include "Core/Utility/TextFormat.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>

// Questions

namespace {
// Folds the ASCII letters alone, so the bytes of "É" and "é" stay different. The unsigned result
// sorts bytes from 0x80 up above ASCII: 0xC3 counts as 195, where a signed char would give -61.
uint8_t lowercaseByte(char byte) {
    return static_cast<uint8_t>(byte >= 'A' && byte <= 'Z' ? byte - 'A' + 'a' : byte);
}

int compareIgnoringCase(TextView a, TextView b) {
    a = a.upToZeroByte();
    b = b.upToZeroByte();
    const auto [inA, inB] = std::ranges::mismatch(a, b, {}, lowercaseByte, lowercaseByte);
    // One text ran out, so the shorter sorts first: "abc" against "abcd" gives 0 - 1 = -1, and two
    // that end together give 0. This must come before the last line, which reads a byte at both
    // positions.
    if (inA == a.end() || inB == b.end())
        return (inA != a.end()) - (inB != b.end());
    return lowercaseByte(*inA) < lowercaseByte(*inB) ? -1 : 1;
}

bool isSameText(TextView a, TextView b, BaseString::Case letterCase) {
    return letterCase == BaseString::Case::Insensitive ? compareIgnoringCase(a, b) == 0
                                                       : a.upToZeroByte() == b.upToZeroByte();
}
} // namespace

bool BaseString::hasPrefix(TextView prefix) const {
    return !prefix.isNull() && text().starts_with(prefix);
}

bool BaseString::hasSuffix(TextView suffix, Case letterCase) const {
    // The sizes are compared first because the subtraction is unsigned and would wrap for a suffix
    // longer than the text.
    return !suffix.isNull() && text().size() >= suffix.size() &&
           isSameText(text().substr(text().size() - suffix.size()), suffix, letterCase);
}

bool BaseString::hasPrefix(const PN<BaseString>& string, TextView prefix, Case letterCase) {
    if (!string || letterCase == Case::Sensitive)
        return string && string->hasPrefix(prefix);
    // substr stops at the end of the string, so "De" against "dep" compares "de" with "dep" and
    // fails without a length check.
    return !prefix.isNull() && isSameText(string->text().substr(0, prefix.size()), prefix, letterCase);
}

bool BaseString::hasSuffix(const PN<BaseString>& string, TextView suffix, Case letterCase) {
    return string && string->hasSuffix(suffix, letterCase);
}

int32_t BaseString::indexOfString(TextView other) const {
    if (other.isNull())
        return -1;
    // The offset counts bytes, not characters. An empty text is found at 0.
    const size_t offset = TextView(this).upToZeroByte().find(other.upToZeroByte());
    return offset == std::string_view::npos ? -1 : static_cast<int32_t>(offset);
}

bool BaseString::containsString(const PN<BaseString>& string, const PN<BaseString>& other, Case letterCase) {
    // A null string contains nothing, and a null text is contained in any string that is not null.
    if (!string || !other)
        return static_cast<bool>(string);
    // Unlike lowercaseByte, lowercaseString also folds letters beyond ASCII, so "ÉTÉ" contains
    // "té" here.
    if (letterCase == Case::Insensitive)
        return string->lowercaseString()->indexOfString(other->lowercaseString()) >= 0;
    return string->indexOfString(other) >= 0;
}

int BaseString::compareCaseInsensitive(const PN<BaseString>& other) const {
    return other ? compareIgnoringCase(this, other) : 1;
}

bool BaseString::isIdentifier() const {
    return ASCII::isIdentifier(text());
}

// Numbers

int32_t BaseString::intValue(const PN<BaseString>& string, int32_t defaultValue) {
    // Parsed at full width first, so a number too large for 32 bits gives the default instead of a
    // truncated value.
    const int64_t value = int64Value(string, defaultValue);
    return std::in_range<int32_t>(value) ? static_cast<int32_t>(value) : defaultValue;
}

int64_t BaseString::int64Value(const PN<BaseString>& string, int64_t defaultValue) {
    if (!string)
        return defaultValue;
    char* end = nullptr;
    // strtoll sets errno on failure but does not clear it; an ERANGE left by an earlier call would
    // turn a good number into the default.
    errno = 0;
    const int64_t value = std::strtoll(string->bytes(), &end, 10);
    // An end that has not moved means no digits were read, as in "x" or "-". On overflow strtoll
    // returns the largest or smallest value, which only errno tells from a real one. Text after
    // the digits is ignored: "12 m" gives 12.
    return end == string->bytes() || errno == ERANGE ? defaultValue : value;
}

double BaseString::doubleValue(const PN<BaseString>& string, double defaultValue, uint8_t expectedDimension) {
    double value = 0;
    uint8_t dimension = 0;
    if (!string || !parseValueWithUnit(string->bytes(), value, dimension))
        return defaultValue;
    // The units must agree only if both dimensions are nonzero, so a bare "12.5" passes as a
    // distance, and an expected dimension of 0 accepts any unit.
    return expectedDimension && dimension && expectedDimension != dimension ? defaultValue : value;
}

// Derived strings

NN<BaseString> BaseString::substring(int64_t from, int64_t to) const {
    from = std::clamp<int64_t>(from, 0, length_);
    // Clamping against the new "from" turns a reversed range into an empty one: (2, 1) on "a b"
    // becomes (2, 2). It also keeps the lower bound of clamp from exceeding the upper.
    to = std::clamp(to, from, length_);
    if (from == 0 && to == length_)
        return NN<BaseString>(*this);
    return stringWithBytesInRange(bytes_ + from, bytes_ + to);
}

NN<BaseString> BaseString::stringByAppendingString(TextView other) const {
    return stringByAppendingString(borrow(this), other);
}

NN<BaseString> BaseString::stringByAppendingString(const PN<BaseString>& string, TextView other) {
    FormatBuffer result;
    result.appendString(string);
    result.appendString(other);
    return result.makeString();
}

NN<BaseString> BaseString::stringByJoiningArray(const PN<BaseArray>& array, const char* separator,
                                                const char* prefix, const char* suffix) {
    FormatBuffer result;
    result.appendString(prefix);
    if (array) {
        // A copy, since the text of an item may be foreign code, which must not run under the array's lock.
        const Owned<BaseObject> items = array->copy(CopyMode::Shared);
        // Empty before the first item; the exchange below then leaves the real separator for the
        // later ones, so none follows the last.
        const char* separatorBefore = "";
        for (const auto& item : BaseArray::items(borrow(static_cast<const BaseArray*>(items.get())))) {
            // Keeps the temporary texts of the items from piling up over a long array.
            BaseAutoreleasePool pool;
            result.appendString(std::exchange(separatorBefore, separator));
            result.appendString(toStringWithFormat(item, TextFormat::Plain));
        }
    }
    result.appendString(suffix);
    return result.makeString();
}

NN<BaseStringArray> BaseString::componentsSeparatedByString(TextView separator, uint32_t maxCount,
                                                            uint32_t minCount) const {
    Owned<BaseStringArray> result = makeObject<BaseStringArray>();
    const TextView searched = TextView(this).upToZeroByte();
    int64_t position = 0;
    // The rest of the text takes one place of maxCount, so at most maxCount - 1 cuts are made:
    // with 2, "a,b,c" gives "a" and "b,c". An empty separator would be found at the same position
    // again and again, so it makes no cut.
    for (; maxCount >= 2 && !separator.empty(); --maxCount) {
        const size_t found = searched.find(separator, static_cast<size_t>(position));
        if (found == std::string_view::npos)
            break;
        result->addObject(substring(position, static_cast<int64_t>(found)));
        position = static_cast<int64_t>(found + separator.size());
    }
    // Runs to length_, so a zero byte and what follows it stay in the last item although they are
    // not searched. Without any cut this is the string itself.
    result->addObject(substring(position, length_));
    while (BaseArray::count(result) < minCount)
        result->addObject(emptyString());
    return result;
}

PN<BaseStringArray> BaseString::componentsSeparatedByString(const PN<BaseString>& string, TextView separator,
                                                            uint32_t maxCount, uint32_t minCount) {
    if (!string || separator.isNull())
        return nullptr;
    return string->componentsSeparatedByString(separator, maxCount, minCount);
}

NN<BaseString> BaseString::stringByReplacingOccurrencesOfString(TextView target, TextView replacement) const {
    if (target.empty())
        return NN<BaseString>(*this);
    FormatBuffer result;
    std::string_view rest = TextView(this).upToZeroByte();
    // The search goes on behind the replaced text and does not look at the replacement again:
    // "aaaa" with "aa" turned into "a" gives "aa", not "a".
    for (size_t found; (found = rest.find(target)) != std::string_view::npos;
         rest.remove_prefix(found + target.size())) {
        result.appendString(rest.substr(0, found));
        result.appendString(replacement);
    }
    result.appendString(rest);
    return result.makeString();
}

PN<BaseString> BaseString::replacingOccurrencesOf(const PN<BaseString>& string, TextView target,
                                                  TextView replacement) {
    // An empty target gives null if there is something to put in its place, but the unchanged
    // string if there is not.
    if (!string || (target.empty() && !replacement.empty()))
        return nullptr;
    return string->stringByReplacingOccurrencesOfString(target, replacement);
}

PN<BaseString> BaseString::stringByReplacingCharacter(const PN<BaseString>& string, char from, char to) {
    if (!string || string->text().find(from) == std::string_view::npos)
        return string;
    FormatBuffer result;
    // Exactly as many bytes as the text has, all filled by the copy below, so zero bytes inside
    // the text survive.
    char* bytes = result.appendSpace(string->text().size());
    std::ranges::replace_copy(string->text(), bytes, from, to);
    return result.makeString();
}

NN<BaseString> BaseString::replacingCharacterOf(const PN<BaseString>& string, char from, char to) {
    return string ? stringByReplacingCharacter(string, from, to).nonNull() : emptyString();
}

NN<BaseString> BaseString::stringByTrimmingWhitespace() const {
    constexpr char whitespace[] = " \t\n\v\f\r";
    const size_t first = text().find_first_not_of(whitespace);
    if (first == std::string_view::npos)
        return emptyString();
    // At least one byte is not whitespace here, so the second search cannot fail; the 1 added
    // makes its position an exclusive end.
    return substring(static_cast<int64_t>(first),
                     static_cast<int64_t>(text().find_last_not_of(whitespace) + 1));
}

NN<BaseString> BaseString::stringByRemovingPrefix(TextView prefix) const {
    return hasPrefix(prefix) ? substring(static_cast<int64_t>(prefix.size()), length_)
                             : NN<BaseString>(*this);
}
