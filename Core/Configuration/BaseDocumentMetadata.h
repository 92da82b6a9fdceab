#pragma once

#include "Core/Utility/BaseSerializableModuleAbstract.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Core/Utility/WeakRefObject.h"

class BaseDocument;

enum class BookmarkState : uint8_t { NotDefined, NotBookmarked, Bookmarked };
constexpr SmartEnumBase namesOf(BookmarkState) {
    return "NotDefined, NotBookmarked, Bookmarked,U8";
}

// Facts about a document, kept beside its file under the same name with the extension "meta": its identity, a
// checksum of the file as it was last written, and what users note about it. Used by the document's thread.
class BaseDocumentMetadata final : public BaseSerializableModuleAbstract {
public:
    // Reads the metadata file when the document has a path already. A document without one gets a new uuid.
    explicit BaseDocumentMetadata(const BaseDocument& document);

    void refreshChecksum();
    // Writes the metadata file, or deletes it when the document's file is gone.
    void writeForDocument();

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    PN<BaseString> documentPath() const;

    const Owned<WeakRefObject> document_;
    Owned<BaseString> uuid_;
    const Owned<BaseDictionary> optionalData_ = makeObject<BaseDictionary>();
    Owned<BaseString> checksum_;
    Owned<BaseString> description_;
    BookmarkState bookmarked_ = BookmarkState::NotDefined;
};
