#pragma once

#include "Core/Utility/BaseBuffer.h"

#include <array>

// The cipher of passwords in settings and of protected documents: TEA by Wheeler and Needham, 32 cycles over
// blocks of 8 bytes, each for itself, so that equal texts give equal bytes. Nothing tells a wrong key: it
// gives wrong bytes. Safe to share between threads.
class BaseTEA final : public BaseObject {
public:
    explicit BaseTEA(const NN<BaseString>& key); // any text

    // The blocks, filled up with zeros, then the length of the plain bytes, which is below 4 GiB.
    NN<BaseBuffer> encryptBuffer(const NN<BaseBuffer>& buffer) const { return encrypt(buffer->text()); }
    NN<BaseBuffer> encryptString(const NN<BaseString>& string) const { return encrypt(string->text()); }
    // Null when the bytes can't have come from above. A buffer may have stray bytes behind its last block.
    PN<BaseBuffer> decryptBuffer(const NN<BaseBuffer>& buffer) const;
    PN<BaseString> decryptToString(const NN<BaseBuffer>& buffer) const;

private:
    NN<BaseBuffer> encrypt(std::string_view plain) const;

    std::array<uint32_t, 4> key_;
};
