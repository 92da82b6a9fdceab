#pragma once

#include "Core/Utility/BaseString.h"

#include <array>
#include <cstdint>

// A file system for SQLite that reads enciphered databases from the disk, read-only. The two secrets come
// from the host, for the time of the run, as the global settings "database.firstSecret" and
// "database.secondSecret"; without them every file is refused as no database.
class SQLRegisterReadEncrypedVFS {
public:
    static const char* name(); // registers the file system first

    // The key stream (ChaCha20) of one file, which enciphers and deciphers.
    class Cipher {
    public:
        // Random bytes of each file, which stand in the clear where SQLite's header has room to spare.
        static constexpr int saltOffset = 72;
        using Salt = std::array<uint8_t, 16>;

        Cipher(const NN<BaseString>& firstSecret, const NN<BaseString>& secondSecret, const Salt& salt);
        // Changes bytes that stand at an offset of the file.
        void apply(uint8_t* bytes, size_t count, uint64_t offset) const;

    private:
        std::array<uint8_t, 32> key_;
    };
};
