/*
 * Tests the cipher against bytes computed elsewhere, then with input that is cut short, forged or
 * padded. Two small tests for UUIDs and the device's identity follow. The expected bytes fix the
 * stored format: a change that breaks them would also make existing passwords and documents
 * unreadable.
 */
#include "Core/Cryptography/BaseTEA.h"

#include "Core/Cryptography/BaseDeviceIdentifier.h"
#include "Core/Cryptography/BaseUUID.h"

#include <gtest/gtest.h>

TEST(BaseTEA, enciphersAndDeciphers) {
    BaseAutoreleasePool pool;
    // The keys differ only in the case of one letter.
    const auto cipher = makeObject<BaseTEA>("key"_S), other = makeObject<BaseTEA>("Key"_S);
    // By a separate program that also gives the published result for the key and the block of zeros.
    const std::pair<std::string, std::string> cases[] = {
        {"", std::string(4, '\0')},
        {"dive log!",
         "\x4A\xAC\xDB\xCA\x2B\x67\xE2\xA6\xE5\x9B\xD4\xBF\xE1\x0E\x9A\xC2" + std::string("\0\0\0\x09", 4)},
    };
    for (const auto& [plain, enciphered] : cases) {
        const NN<BaseBuffer> bytes = cipher->encryptString(BaseString::stringWithText(plain));
        EXPECT_EQ(bytes->text(), enciphered);
        EXPECT_EQ(cipher->decryptToString(bytes)->text(), plain);
        EXPECT_EQ(cipher->decryptBuffer(bytes)->text(), plain);
    }
    const NN<BaseBuffer> secret = cipher->encryptString("secret"_S);
    // The length isn't enciphered, so a wrong key still gives a text, only a different one.
    EXPECT_NE(other->decryptToString(secret)->text(), "secret");
}

// Files come from other people: a length of 4 GiB in the last bytes takes no memory.
TEST(BaseTEA, refusesWhatItCannotHaveWritten) {
    BaseAutoreleasePool pool;
    const auto cipher = makeObject<BaseTEA>("key"_S);
    // 17 characters give 24 bytes of blocks and 4 of length, 28 in all.
    const std::string enciphered(cipher->encryptString("seventeen letters"_S)->text());
    const auto buffer = [](const std::string& bytes) {
        return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size());
    };
    // In a shortened buffer the last four bytes begin with cipher text, and read as a length they
    // exceed the blocks that are left.
    for (size_t length = 0; length < enciphered.size(); ++length) {
        EXPECT_FALSE(cipher->decryptToString(buffer(enciphered.substr(0, length)))) << length;
        EXPECT_FALSE(cipher->decryptBuffer(buffer(enciphered.substr(0, length)))) << length;
    }
    // 24 bytes leave room for two blocks, 16 bytes, while the length reads 4294967295.
    EXPECT_FALSE(cipher->decryptBuffer(buffer(std::string(24, '\xFF'))));
    // With 29 bytes the size still rounds down to 24, so decryptBuffer() succeeds; the remainder
    // of 5 makes decryptToString() refuse.
    const NN<BaseBuffer> stray = buffer(enciphered.substr(0, 24) + '?' + enciphered.substr(24));
    EXPECT_EQ(cipher->decryptBuffer(stray)->text(), "seventeen letters");
    EXPECT_FALSE(cipher->decryptToString(stray));
}

TEST(BaseUUID, isNewAtEachCall) {
    BaseAutoreleasePool pool;
    const NN<BaseString> first = BaseUUID::create();
    // 32 hexadecimal digits and four hyphens.
    EXPECT_EQ(first->length(), 36);
    EXPECT_NE(first->text(), BaseUUID::create()->text());
}

TEST(BaseDeviceIdentifier, knowsLittle) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> identity = BaseDeviceIdentifier::getDeviceFullIdentity();
    EXPECT_EQ(BaseDictionary::stringForKey(identity, "deviceFormat")->text(), "Unknown");
    // Changes only the copy, so the answer below must stay the same.
    identity->setObjectForKey("id", "app_uniqueId");
    EXPECT_EQ(BaseDeviceIdentifier::appUniqueId()->text(), "Unknown");
}
