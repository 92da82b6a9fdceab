/*
 * Checks documents against real files: what was written is read back under each protection,
 * saveIfChanged writes only when it has to, and the stored digest leaves itself out. Notes opens
 * the protected setters to the tests and counts the calls of didSave, which tells a write from a
 * skipped one. The scrambling functions are also tried directly on buffers.
 */
#include "Core/Configuration/BaseDocument.h"

#include "Core/Configuration/DocumentProtection.h"
#include "Core/Cryptography/BaseMD5.h"
#include "Core/IO/FileTest.h"
#include "Core/Utility/JSONTest.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using Mode = BaseDocument::DocumentEncryptionMode;

namespace {
class Notes final : public BaseDocument {
public:
    explicit Notes(const PN<BaseString>& path, Mode mode = Mode::None, Hash hash = Hash::None)
        : BaseDocument(Locking::Document, hash) {
        setPath(path);
        // The key is set in every mode, so that documents without encipherment have it too when
        // they meet an enciphered file in readsWhatWasEncipheredBefore.
        setProtection(mode, "key"_S);
        setAllowedKeys(BaseArray::arrayWithObjects({"text", "list"}));
    }
    int saves = 0;

protected:
    void didSave() override { ++saves; }
};

class BaseDocumentTest : public FileTest {};
} // namespace

TEST_F(BaseDocumentTest, readsWhatItHasWrittenInEveryForm) {
    for (const auto mode : {Mode::None, Mode::Scrambled, Mode::TEA}) {
        SCOPED_TRACE(static_cast<int>(mode));
        const auto notes = makeObject<Notes>(path("notes.json"), mode);
        EXPECT_EQ(notes->setValueForKey("Tiefe"_S, "text"_S), KeyObserverFlags::Added);
        EXPECT_TRUE(notes->save());
        // The word may be found in the file's bytes only when the mode is None; both sides of the
        // comparison have to agree.
        EXPECT_EQ(read("notes.json").find("Tiefe") != std::string::npos, mode == Mode::None);
        const auto again = makeObject<Notes>(path("notes.json"), mode);
        EXPECT_TRUE(again->load());
        EXPECT_EQ(TextView(asBaseString(again->valueForKey("text"_S))), "Tiefe");

        // The same object loads again, so the new content must also take the place of "Tiefe".
        write("notes.json", R"({"text": "plain"})"); // from before the document was protected
        EXPECT_TRUE(again->load());
        EXPECT_EQ(TextView(asBaseString(again->valueForKey("text"_S))), "plain");
    }
}

TEST_F(BaseDocumentTest, readsWhatWasEncipheredBefore) {
    const auto enciphered = makeObject<Notes>(path("notes.json"), Mode::TEA);
    enciphered->setValueForKey("Tiefe"_S, "text"_S);
    EXPECT_TRUE(enciphered->save());
    for (const auto mode : {Mode::None, Mode::Scrambled}) {
        const auto notes = makeObject<Notes>(path("notes.json"), mode);
        EXPECT_TRUE(notes->load());
        EXPECT_EQ(TextView(asBaseString(notes->valueForKey("text"_S))), "Tiefe");
    }
}

TEST_F(BaseDocumentTest, writesOnlyWhatHasChanged) {
    const auto notes = makeObject<Notes>(path("notes.json"));
    notes->setValueForKey("one"_S, "text"_S);
    // The count is the running total after each step. The first save writes because there is no
    // file yet, the second has nothing to do. A new value makes it 2; the same value again and a
    // key outside the allowed ones leave it there. Removing the file makes it 3 although the
    // content is the same.
    const struct {
        void (*change)(Notes& notes, const std::filesystem::path& file);
        int saves;
    } steps[] = {
        {[](Notes&, const auto&) {}, 1},
        {[](Notes&, const auto&) {}, 1},
        {[](Notes& changed, const auto&) { changed.setValueForKey("two"_S, "text"_S); }, 2},
        {[](Notes& changed, const auto&) { changed.setValueForKey("two"_S, "text"_S); }, 2},
        {[](Notes& changed, const auto&) { changed.setValueForKey("two"_S, "forbidden"_S); }, 2},
        {[](Notes&, const auto& file) { std::filesystem::remove(file); }, 3},
    };
    for (const auto& [change, saves] : steps) {
        change(*notes, folder_ / "notes.json");
        EXPECT_TRUE(notes->saveIfChanged());
        EXPECT_EQ(notes->saves, saves);
        // Holds after the steps without a write as well: the metadata carry the checksum of the
        // file as it is now.
        EXPECT_THAT(read("notes.meta"),
                    HasSubstr(BaseMD5::hexDigestOfFileAtPath(path("notes.json"))->bytes()));
    }
    const auto homeless = makeObject<Notes>(nullptr);
    EXPECT_FALSE(homeless->load());
    EXPECT_FALSE(homeless->saveIfChanged());
}

TEST_F(BaseDocumentTest, theHashCoversTheOtherEntries) {
    const auto notes = makeObject<Notes>(path("notes.json"), Mode::None, BaseDocument::Hash::Written);
    notes->setValueForKey("one"_S, "text"_S);
    // In the second round the content comes from a file that has a "hash" entry. If that were
    // digested too, the result would no longer be that of {"text":"one"}.
    for (int i = 0; i < 2; ++i) { // also when it was read from the file
        EXPECT_TRUE(notes->save());
        EXPECT_TRUE(notes->load());
        const NN<BaseDictionary> stored = parsed(read("notes.json"));
        EXPECT_EQ(TextView(BaseDictionary::stringForKey(stored, "hash")),
                  TextView(BaseMD5::hexDigestOfString(R"({"text":"one"})"_S)));
    }
}

TEST(DocumentProtection, unscramblesWhatItHasScrambled) {
    BaseAutoreleasePool pool;
    // Takes the first 0 to 11 characters of a text of 12, so the empty buffer and incomplete JSON
    // are covered.
    for (size_t length = 0; length < 12; ++length) {
        const NN<BaseBuffer> plain = BaseBuffer::bufferWithBytes("{\"a\": \"bcd\"}", length);
        const NN<BaseBuffer> scrambled = scrambleBuffer(*plain);
        // Scrambling adds eight bytes whatever the length: 0 becomes 8, and 11 becomes 19.
        EXPECT_EQ(scrambled->length(), plain->length() + 8);
        EXPECT_TRUE(BaseObject::isEqualObjects(unscrambleBuffer(*scrambled), plain));
        // Text that was not scrambled gives null instead of garbage.
        EXPECT_FALSE(unscrambleBuffer(*plain));
    }
}
