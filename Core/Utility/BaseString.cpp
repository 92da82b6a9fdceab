/*
 * Makes immutable strings, keeps one string for each literal address, compares strings and edits
 * mutable ones. Text made at run time is copied into bytes directly behind its object, a literal's
 * string points at the literal, and a mutable string owns a separate heap buffer. Literals go
 * through a lock-free cache first and reach the locked map only on a miss. Edits that change a
 * mutable string's text pass through setLength, which makes room, ends the text with a zero byte
 * and drops the cached hash.
 */
#include "Core/Utility/BaseString.h"

#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/LightMutex.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <unordered_map>

const char BaseString::className[] = "BaseString";

// Makers

BaseString::BaseString(std::string_view text) : length_(static_cast<int64_t>(text.size())) {
    // The allocation must have text.size() + 1 bytes behind the object, as stringWithText
    // requests; the extra one holds the zero byte.
    char* behindObject = reinterpret_cast<char*>(this + 1);
    text.copy(behindObject, text.size());
    behindObject[text.size()] = 0;
    bytes_ = behindObject;
}

namespace {
// A negative length counts back from the zero byte: for "gas", -1 gives 3, -2 gives 2, and -5
// would give -1 and is raised to 0. Other lengths are taken as they are, without looking for a
// zero byte.
size_t resolveLength(const char* bytes, int64_t length) {
    if (length < 0)
        length = std::max<int64_t>(0, static_cast<int64_t>(std::strlen(bytes)) + 1 + length);
    return static_cast<size_t>(length);
}
} // namespace

NN<BaseString> BaseString::stringWithBytes(const char* bytes, int64_t length) {
    return bytes ? stringWithText({bytes, resolveLength(bytes, length)}) : emptyString();
}

NN<BaseString> BaseString::stringWithBytesInRange(const char* begin, const char* end) {
    return stringWithText({begin, static_cast<size_t>(end - begin)});
}

NN<BaseString> BaseString::stringWithText(TextView text) {
    if (text.empty())
        return emptyString();
    return makeObjectWithInlineBytes<BaseString>(text.size() + 1, std::string_view(text));
}

const NN<BaseString>& BaseString::emptyString() {
    return ""_S;
}

NN<BaseString> BaseString::stringWithDouble(double value) {
    return stringWithFormat("%.15g", value);
}

NN<BaseString> BaseString::stringWithBuffer(const PN<BaseBuffer>& buffer) {
    return buffer ? stringWithText(buffer->text()) : emptyString();
}

NN<BaseString> FormatBuffer::makeString() const {
    return BaseString::stringWithText(view());
}

// Literals

class LiteralStringInternalizer {
public:
    // The map is keyed by address, not content, so equal literals stored at two addresses get two
    // strings.
    const NN<BaseString>& stringFor(const char* literal) {
        {
            ReadGuard guard(lock_);
            const auto found = strings_.find(literal);
            if (found != strings_.end())
                return found->second;
        }
        // This constructor keeps the pointer without copying, so bytes() equals the literal's
        // address, which stringWithLiteral compares. The length stops at the first zero byte, even
        // one inside the literal.
        NN<BaseString> made =
            Owned<BaseString>::adopt(new BaseString(literal, static_cast<int64_t>(std::strlen(literal))));
        made->cachedHash();
        WriteGuard guard(lock_);
        // Another thread may have added the literal between the two locks. Its entry then stays,
        // and `made` is released after the lock because it was declared before the guard.
        // Rehashing leaves references to map entries valid, so they can be handed out.
        const auto [entry, isNew] = strings_.try_emplace(literal, std::move(made));
        if (isNew)
            entry->second->makeImmortal();
        return entry->second;
    }

private:
    LightMutex lock_; // guards the map
    std::unordered_map<const char*, NN<BaseString>> strings_;
};

const NN<BaseString>& BaseString::stringWithLiteral(LiteralString literal) {
    // Literals used often are found here without any lock. A literal's string points at the literal itself.
    static constinit std::array<std::atomic<const NN<BaseString>*>, 1024> cache{};

    const char* text = literal.text();
    // Multiplying by the golden ratio spreads neighbouring addresses over the top ten bits.
    auto& entry = cache[(reinterpret_cast<uint64_t>(text) * 0x9E3779B97F4A7C15) >> 54];
    const NN<BaseString>* string = entry.load(std::memory_order_acquire);
    // Two literals may fall on the same slot and replace each other there. Comparing the address
    // catches that, and the map then gives the right string, so a collision costs only time.
    if (!string || (*string)->bytes() != text) {
        static auto& internalizer = *new LiteralStringInternalizer; // outlives every thread
        string = &internalizer.stringFor(text);
        entry.store(string, std::memory_order_release);
    }
    return *string;
}

const NN<BaseString>& operator""_S(const char* literal, size_t) {
    return BaseString::stringWithLiteral(LiteralString(literal, LiteralString::FromLiteralOperator()));
}

// BaseImmutableObject and BaseObject

NN<BaseImmutableObject> BaseString::mutableCopy() const {
    return makeObject<BaseMutableString>(text());
}

// Mutable strings report the same class name, so they can equal immutable ones. The class test
// must precede the cast; length and hash then rule out most differences before the bytes are
// compared.
bool BaseString::isEqual(const BaseObject& other) const {
    if (other.getClass().text() != className)
        return false;
    const auto& string = static_cast<const BaseString&>(other);
    return length_ == string.length_ && cachedHash() == string.cachedHash() && text() == string.text();
}

// The other object must be a string, since nothing checks it here. "a" and "a\0b" compare as 0
// although isEqual tells them apart.
int BaseString::compare(const BaseObject& other) const {
    const int order = std::strcmp(bytes_, static_cast<const BaseString&>(other).bytes_);
    return (order > 0) - (order < 0);
}

LiteralString BaseString::getClass() const {
    return className;
}

// BaseMutableString

namespace {
constexpr uint64_t defaultCapacity = 65;
}

BaseMutableString::BaseMutableString(TextView text)
    : BaseString(new char[text.isNull() ? defaultCapacity : text.size() + 1],
                 static_cast<int64_t>(text.size())),
      capacity_(text.isNull() ? defaultCapacity : text.size() + 1) {
    text.copy(buffer(), text.size());
    buffer()[text.size()] = 0;
}

BaseMutableString::~BaseMutableString() {
    delete[] bytes_;
}

// Makes `index` a valid position, so the capacity ends up above it. A request for less than half
// as much again doubles the buffer, which keeps repeated short appends cheap: from 65, index 65
// gives 130, while index 200 gives exactly 201.
void BaseMutableString::ensureCapacity(uint64_t index) {
    if (index < capacity_)
        return;
    const uint64_t needed = std::max<uint64_t>(index + 1, 16);
    const bool growsLittle =
        static_cast<uint64_t>(length_) != capacity_ && (needed - capacity_) * 2 < capacity_;
    capacity_ = growsLittle ? 2 * capacity_ : needed;
    char* larger = new char[capacity_]();
    std::memcpy(larger, bytes_, static_cast<size_t>(length_) + 1);
    delete[] std::exchange(bytes_, larger);
}

void BaseMutableString::reserve(int64_t capacity) {
    ensureCapacity(static_cast<uint64_t>(capacity));
}

void BaseMutableString::appendBytes(const char* bytes, int64_t length) {
    if (bytes)
        appendString({bytes, resolveLength(bytes, length)});
}

void BaseMutableString::appendString(TextView text) {
    if (text.empty())
        return;
    // Growing may free the buffer that the argument points into, so its offset is kept and applied
    // to the new one. std::less orders pointers into unrelated buffers, where a plain < is
    // unspecified.
    const bool isOwnText =
        !std::less<>()(text.data(), bytes_) && std::less<>()(text.data(), bytes_ + length_);
    const ptrdiff_t ownOffset = isOwnText ? text.data() - bytes_ : 0;
    const int64_t oldLength = length_;
    setLength(length_ + static_cast<int64_t>(text.size())); // may move the bytes
    std::memcpy(buffer() + oldLength, isOwnText ? bytes_ + ownOffset : text.data(), text.size());
}

void BaseMutableString::appendUnicodeCharacter(uint32_t codePoint) {
    FormatBuffer character;
    character.appendUnicodeCharacter(codePoint);
    appendString(character.view());
}

void BaseMutableString::setLength(int64_t length) {
    // Must run before length_ changes, because a move copies length_ + 1 bytes from the old
    // buffer.
    ensureCapacity(static_cast<uint64_t>(length));
    length_ = length;
    buffer()[length] = 0;
    forgetHash();
}

void BaseMutableString::setLengthWithFill(int64_t length, char fill) {
    const int64_t oldLength = length_;
    setLength(length);
    if (length > oldLength)
        std::memset(buffer() + oldLength, fill, static_cast<size_t>(length - oldLength));
}

NN<BaseImmutableObject> BaseMutableString::immutableCopy() const {
    return stringWithText(text());
}
Owned<BaseObject> BaseMutableString::copy(CopyMode) const {
    return makeObject<BaseMutableString>(text());
}
