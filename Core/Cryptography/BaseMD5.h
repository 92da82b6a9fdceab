#pragma once

#include "Core/Utility/BaseBuffer.h"

#include <nettle/md5.h>

class BaseFile;

// The MD5 digest, for checksums, fingerprints and file names; it protects nothing from people. One thread
// feeds it, and it is of no use after its digest has been taken.
class BaseMD5 final : public BaseObject {
public:
    BaseMD5() { md5_init(&state_); }

    void appendBytes(const void* bytes, uint64_t length);
    void appendString(const PN<BaseString>& string);
    void appendBuffer(const PN<BaseBuffer>& buffer);
    // All bytes of the file, which is closed afterwards. False when it can't be read.
    bool appendFile(BaseFile& file);

    NN<BaseString> hexDigest(); // 32 lower-case digits
    NN<BaseBuffer> digestBuffer();

    // The digest of an object's text in a format (TextFormat.h), of bytes and of files. What is missing or
    // can't be read gives 32 zeros.
    static NN<BaseString> hexDigestOfObject(const PN<BaseObject>& object, uint16_t formatCode);
    static NN<BaseString> hexDigestOfString(const PN<BaseString>& string);
    static NN<BaseString> hexDigestOfBuffer(const PN<BaseBuffer>& buffer);
    static NN<BaseString> hexDigestOfFile(const PN<BaseFile>& file);
    static NN<BaseString> hexDigestOfFileAtPath(const PN<BaseString>& path);

private:
    md5_ctx state_;
};
