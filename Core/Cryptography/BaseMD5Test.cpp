/*
 * Checks the digests against published values, through strings and through files, and then the
 * feeding in pieces and the missing file.
 */
#include "Core/Cryptography/BaseMD5.h"

#include "Core/IO/FileTest.h"

class BaseMD5Test : public FileTest {};

TEST_F(BaseMD5Test, digests) {
    // From RFC 1321.
    const std::pair<const char*, const char*> cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
    };
    // The same text goes in from memory and from disk, so both ways must agree with the table.
    for (const auto& [text, digest] : cases) {
        write("file", text);
        EXPECT_EQ(BaseMD5::hexDigestOfString(BaseString::stringWithBytes(text))->text(), digest);
        EXPECT_EQ(BaseMD5::hexDigestOfFileAtPath(path("file"))->text(), digest);
    }
    // "a" and "bc" together are the "abc" of the second case.
    const auto pieces = makeObject<BaseMD5>();
    pieces->appendString("a"_S);
    pieces->appendBuffer(BaseBuffer::bufferWithBytes("bc", 2));
    EXPECT_EQ(pieces->hexDigest()->text(), cases[1].second);
    EXPECT_EQ(BaseMD5::hexDigestOfFileAtPath(path("missing"))->text(), std::string(32, '0'));
}
