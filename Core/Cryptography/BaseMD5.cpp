/*
 * Wraps nettle's MD5 state: the append methods all end in appendBytes(), and digestBuffer() closes
 * the calculation. The static helpers each feed a fresh object, so they share no state between
 * calls.
 */
#include "Core/Cryptography/BaseMD5.h"

namespace {
// Marks a null input; empty text is not null and gets its real digest.
NN<BaseString> noDigest() {
    return "00000000000000000000000000000000"_S;
}
} // namespace

void BaseMD5::appendBytes(const void* bytes, uint64_t length) {
    // Only the order of the bytes counts, not how they are cut into calls: "a" and then "bc" gives
    // the digest of "abc".
    md5_update(&state_, length, static_cast<const uint8_t*>(bytes));
}

void BaseMD5::appendString(const PN<BaseString>& string) {
    if (string)
        appendBytes(string->bytes(), static_cast<uint64_t>(string->length()));
}

void BaseMD5::appendBuffer(const PN<BaseBuffer>& buffer) {
    if (buffer)
        appendBytes(buffer->bytes(), static_cast<uint64_t>(buffer->length()));
}

NN<BaseBuffer> BaseMD5::digestBuffer() {
    return BaseBuffer::bufferWithLength(MD5_DIGEST_SIZE,
                                        [this](uint8_t* digest) {
                                            md5_digest(&state_, MD5_DIGEST_SIZE, digest);
                                            // Always true, since md5_digest() has no failure to
                                            // report; nonNull() relies on that.
                                            return true;
                                        })
        .nonNull();
}

NN<BaseString> BaseMD5::hexDigest() {
    const NN<BaseBuffer> digest = digestBuffer();
    FormatBuffer text;
    // Without the cast a byte such as 0xE4 could be a negative char and print as "ffffffe4". The
    // width of two keeps leading zeros, so 0x0A gives "0a" and 16 bytes give 32 digits.
    for (const char byte : digest->text())
        text.appendFormat("%02x", static_cast<uint8_t>(byte));
    return text.makeString();
}

NN<BaseString> BaseMD5::hexDigestOfObject(const PN<BaseObject>& object, uint16_t formatCode) {
    return hexDigestOfString(object ? BaseObject::toStringWithFormat(object, formatCode)
                                    : BaseString::emptyString());
}

NN<BaseString> BaseMD5::hexDigestOfString(const PN<BaseString>& string) {
    if (!string)
        return noDigest();
    const auto digest = makeObject<BaseMD5>();
    digest->appendString(string);
    return digest->hexDigest();
}

NN<BaseString> BaseMD5::hexDigestOfBuffer(const PN<BaseBuffer>& buffer) {
    if (!buffer)
        return noDigest();
    const auto digest = makeObject<BaseMD5>();
    digest->appendBuffer(buffer);
    return digest->hexDigest();
}
