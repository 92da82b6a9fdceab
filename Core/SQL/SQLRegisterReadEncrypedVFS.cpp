/*
 * Puts a deciphering layer on top of SQLite's default file system. openFile lets the default one
 * open the file, then derives a Cipher from two secrets and the file's salt, stores it behind the
 * default file's own data and swaps in a method table whose xRead is readFile. Each read then goes
 * through the default method first and is deciphered in place. Files other than main databases
 * keep the default methods.
 */
#include "Core/SQL/SQLRegisterReadEncrypedVFS.h"

#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Cryptography/BaseMD5.h"

#include <nettle/chacha.h>
#include <sqlite3.h>

#include <algorithm>

using Cipher = SQLRegisterReadEncrypedVFS::Cipher;

// Each half of the key is the 16-byte MD5 of one secret followed by the salt; the iterator that
// copy returns starts the second half where the first ended.
Cipher::Cipher(const NN<BaseString>& firstSecret, const NN<BaseString>& secondSecret, const Salt& salt) {
    auto half = key_.begin();
    for (const NN<BaseString>& secret : {firstSecret, secondSecret}) {
        const Owned<BaseMD5> digest = makeObject<BaseMD5>();
        digest->appendString(secret);
        digest->appendBytes(salt.data(), salt.size());
        half = std::ranges::copy(digest->digestBuffer()->text(), half).out;
    }
}

void Cipher::apply(uint8_t* bytes, size_t count, uint64_t offset) const {
    constexpr size_t blockSize = CHACHA_BLOCK_SIZE;
    chacha_ctx state;
    chacha_set_key(&state, key_.data());
    std::array<uint8_t, CHACHA_NONCE_SIZE> nonce = {}; // the key is used for one file only
    chacha_set_nonce(&state, nonce.data());
    std::array<uint8_t, CHACHA_COUNTER_SIZE> counter;
    // The counter is the number of the 64-byte block, lowest byte first, so that a read can start
    // anywhere in the file.
    for (size_t i = 0; i < counter.size(); ++i)
        counter[i] = static_cast<uint8_t>(offset / blockSize >> 8 * i);
    chacha_set_counter(&state, counter.data());

    // For 50 bytes at offset 100, block 1 is entered at position 36 and gives 28 bytes; the next
    // block gives the other 22 from position 0.
    size_t position = offset % blockSize;
    for (size_t done = 0; done < count; position = 0) {
        // Enciphering zeros yields the bare key stream, and each call moves the counter on by one
        // block.
        std::array<uint8_t, blockSize> stream = {};
        chacha_crypt(&state, blockSize, stream.data(), stream.data());
        for (; position < blockSize && done < count; ++position)
            bytes[done++] ^= stream[position];
    }
}

namespace {
const sqlite3_vfs& defaultFileSystem() {
    return *sqlite3_vfs_find(nullptr);
}

// Each file is one of the default file system's with its cipher behind it.
size_t cipherOffset() {
    // Rounds up to a multiple of the alignment: with 8, a size of 121 would give 128. Cipher holds
    // only bytes, so its alignment is 1 and the size stays.
    constexpr size_t alignment = alignof(Cipher);
    return (static_cast<size_t>(defaultFileSystem().szOsFile) + alignment - 1) / alignment * alignment;
}
Cipher* cipherOf(sqlite3_file* file) {
    return reinterpret_cast<Cipher*>(reinterpret_cast<char*>(file) + cipherOffset());
}

const sqlite3_io_methods* plainMethods = nullptr; // of the default file system; set before any file is read

int readFile(sqlite3_file* file, void* bytes, int count, sqlite3_int64 offset) {
    const int code = plainMethods->xRead(file, bytes, count, offset);
    if (code == SQLITE_OK)
        cipherOf(file)->apply(static_cast<uint8_t*>(bytes), static_cast<size_t>(count),
                              static_cast<uint64_t>(offset));
    return code;
}

const sqlite3_io_methods& decipheringMethods(const sqlite3_io_methods& methods) {
    // Built once, from the methods of the first file; later calls get the same table whatever they
    // pass.
    static const sqlite3_io_methods deciphering = [&] {
        plainMethods = &methods;
        sqlite3_io_methods copy = methods;
        copy.iVersion = std::min(copy.iVersion, 2); // later ones read through mapped memory
        copy.xRead = readFile;
        return copy;
    }();
    return deciphering;
}

int openFile(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* outFlags) {
    sqlite3_vfs* const plain = sqlite3_vfs_find(nullptr);
    const int code = plain->xOpen(plain, name, file, flags, outFlags);
    if (code != SQLITE_OK || !(flags & SQLITE_OPEN_MAIN_DB))
        return code;

    const NN<ConfigurationManager> settings = ConfigurationManager::getGlobals();
    const PN<BaseString> firstSecret = settings->getString("database.firstSecret");
    const PN<BaseString> secondSecret = settings->getString("database.secondSecret");
    // The salt is read with the default xRead, before the methods are swapped, as it isn't
    // enciphered.
    Cipher::Salt salt;
    if (!firstSecret || !secondSecret || firstSecret->text().empty() || secondSecret->text().empty() ||
        file->pMethods->xRead(file, salt.data(), salt.size(), Cipher::saltOffset) != SQLITE_OK) {
        // The default file system has already opened the file, so it is closed here; the null then
        // keeps SQLite from closing it again.
        file->pMethods->xClose(file);
        file->pMethods = nullptr;
        return SQLITE_NOTADB;
    }
    // The cipher must exist before readFile can be called. It needs no destructor, so the default
    // xClose is enough at the end.
    std::construct_at(cipherOf(file), firstSecret.nonNull(), secondSecret.nonNull(), salt);
    file->pMethods = &decipheringMethods(*file->pMethods);
    return SQLITE_OK;
}
} // namespace

const char* SQLRegisterReadEncrypedVFS::name() {
    static sqlite3_vfs fileSystem = [] {
        sqlite3_vfs copy = defaultFileSystem();
        copy.szOsFile = static_cast<int>(cipherOffset() + sizeof(Cipher));
        copy.pNext = nullptr;
        copy.zName = "read-encrypted";
        copy.xOpen = openFile;
        return copy;
    }();
    // This must not become the default: sqlite3_vfs_find(nullptr) would then return it, and
    // openFile would call itself without end.
    [[maybe_unused]] static const int result = sqlite3_vfs_register(&fileSystem, false);
    return fileSystem.zName;
}
