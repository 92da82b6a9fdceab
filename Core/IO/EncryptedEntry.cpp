/*
 * Reads an encrypted entry of a minizip archive in pieces of up to 16 KiB, decrypts them, drops
 * the random bytes at the start, and inflates the rest if it is compressed. The keys of the cipher
 * and the state of the inflater carry over from piece to piece, so every byte has to pass through
 * in order. Length and sum are gathered on the way and compared at the end, after the caller has
 * already received the contents.
 */
#include "Core/IO/EncryptedEntry.h"

#include <algorithm>

#include <minizip/unzip.h>
#include <zlib.h>

namespace {
using Piece = std::span<const uint8_t>;

class ZipCipher {
public:
    explicit ZipCipher(const char* password) {
        for (; *password; ++password)
            advance(static_cast<uint8_t>(*password));
    }
    // The shift binds tighter than the xor, so bits 8 to 15 of the product are what masks the
    // byte. The keys then advance by the plain byte, not the encrypted one.
    uint8_t decrypt(uint8_t byte) {
        const uint32_t mix = keys_[2] | 2;
        const auto plain = static_cast<uint8_t>(byte ^ (mix * (mix ^ 1)) >> 8);
        advance(plain);
        return plain;
    }

private:
    // The order matters: each key after the first takes in the new value of the one before it.
    void advance(uint8_t plain) {
        keys_[0] = nextSum(keys_[0], plain);
        keys_[1] = (keys_[1] + (keys_[0] & 0xFF)) * 134775813 + 1;
        keys_[2] = nextSum(keys_[2], keys_[1] >> 24);
    }
    // One step of CRC-32 with zlib's table, without the inversions that crc32 adds before and
    // after.
    static uint32_t nextSum(uint32_t sum, uint32_t byte) {
        return static_cast<uint32_t>(get_crc_table()[(sum ^ byte) & 0xFF]) ^ sum >> 8;
    }

    uint32_t keys_[3] = {0x12345678, 0x23456789, 0x34567890}; // where every password starts
};

// Decompresses without a header, as entries are stored.
class Inflater {
public:
    Inflater() { inflateInit2(&stream_, -MAX_WBITS); } // without memory every call on it fails
    ~Inflater() { inflateEnd(&stream_); }
    Inflater(const Inflater&) = delete;
    Inflater& operator=(const Inflater&) = delete;

    bool inflatePiece(Piece compressed, FunctionRef<bool(Piece)> use) {
        stream_.next_in = const_cast<Bytef*>(compressed.data());
        stream_.avail_in = static_cast<uInt>(compressed.size());
        // A full buffer may mean that more output waits, so the loop goes on until some room is
        // left.
        do {
            uint8_t bytes[16384];
            stream_.next_out = bytes;
            stream_.avail_out = sizeof(bytes);
            const int result = inflate(&stream_, Z_NO_FLUSH);
            // Z_BUF_ERROR says that no progress was possible, as when the previous round used up
            // the input and filled the buffer exactly. More input can follow.
            const bool isSound = result == Z_OK || result == Z_STREAM_END || result == Z_BUF_ERROR;
            if (!isSound || !use({bytes, sizeof(bytes) - stream_.avail_out}))
                return false;
        } while (!stream_.avail_out);
        return true;
    }

private:
    z_stream stream_{};
};

bool readInfo(void* archive, unz_file_info64& info) {
    return unzGetCurrentFileInfo64(archive, &info, nullptr, 0, nullptr, 0, nullptr, 0) == UNZ_OK;
}
} // namespace

bool isCurrentEntryEncrypted(void* archive) {
    unz_file_info64 info;
    return readInfo(archive, info) && info.flag & 1;
}

bool forEachDecryptedPiece(void* archive, const char* password, FunctionRef<bool(Piece piece)> use) {
    unz_file_info64 info;
    int method = 0, level = 0;
    // Raw reading makes minizip hand out the bytes as stored, neither decompressed nor checked, so
    // both happen here.
    constexpr int raw = 1;
    if (!readInfo(archive, info) || unzOpenCurrentFile2(archive, &method, &level, raw) != UNZ_OK)
        return false;

    uLong sum = 0;
    uint64_t length = 0;
    const auto pass = [&](Piece piece) {
        sum = crc32_z(sum, piece.data(), piece.size());
        length += piece.size();
        // Stops as soon as more comes out than the entry announces, however far the data would
        // still expand.
        return length <= info.uncompressed_size && use(piece);
    };
    ZipCipher cipher(password);
    Inflater inflater;
    size_t saltLeft = 12; // random bytes come first
    uint8_t bytes[16384];
    int count = 0;
    bool isSound = true;
    while (isSound && (count = unzReadCurrentFile(archive, bytes, sizeof(bytes))) > 0) {
        const std::span<uint8_t> piece(bytes, static_cast<size_t>(count));
        for (uint8_t& byte : piece)
            byte = cipher.decrypt(byte);
        // These bytes are decrypted too, since the keys depend on them. A first piece of 5 bytes
        // would be dropped whole and leave 7 for the next.
        const size_t salt = std::min(saltLeft, piece.size());
        saltLeft -= salt;
        const Piece content = piece.subspan(salt);
        isSound = method == Z_DEFLATED ? inflater.inflatePiece(content, pass) : pass(content);
    }
    unzCloseCurrentFile(archive);
    // A negative count is a read error, zero the end of the entry. A wrong password shows here at
    // the latest, in the sum.
    return isSound && count == 0 && length == info.uncompressed_size && sum == info.crc;
}
