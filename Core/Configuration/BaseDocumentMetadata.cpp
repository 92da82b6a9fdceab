/*
 * Reads, refreshes and stores the record kept beside a document's file. The constructor fills the
 * fields from an existing record, and writeForDocument puts them back under the names that
 * loadFromDictionary looks for. The document is held weakly and asked for its path each time, so
 * nothing is written once it is gone or while it has no path.
 */
#include "Core/Configuration/BaseDocumentMetadata.h"

#include "Core/Configuration/BaseDocument.h"
#include "Core/Cryptography/BaseMD5.h"
#include "Core/Cryptography/BaseUUID.h"
#include "Core/IO/BaseFile.h"

namespace {
// "notes.json" gives "notes.meta" in the same folder.
NN<BaseString> metadataPath(const NN<BaseString>& documentPath) {
    return documentPath->stringByReplacingPathExtension("meta");
}
} // namespace

BaseDocumentMetadata::BaseDocumentMetadata(const BaseDocument& document)
    : document_(document.getWeakReference()) {
    if (document.path())
        decodeFromFile(metadataPath(document.path().nonNull()));
    // Comes after reading, so that a stored uuid stays. loadFromDictionary leaves an empty one
    // when the entry is missing.
    if (!uuid_ || !uuid_->length())
        uuid_ = BaseUUID::create();
}

PN<BaseString> BaseDocumentMetadata::documentPath() const {
    const PN<BaseDocument> document = WeakRefObject::getAs<BaseDocument>(document_);
    return document ? document->path() : nullptr;
}

void BaseDocumentMetadata::refreshChecksum() {
    const PN<BaseString> path = documentPath();
    checksum_ = path ? PN<BaseString>(BaseMD5::hexDigestOfFileAtPath(path)) : nullptr;
}

void BaseDocumentMetadata::writeForDocument() {
    const PN<BaseString> path = documentPath();
    if (!path)
        return;
    const NN<BaseString> ownPath = metadataPath(path.nonNull());
    if (BaseFile::isFileAtPath(path)) {
        // A checksum that is already there is written as it stands, so whoever has rewritten the
        // document's file calls refreshChecksum first.
        if (!checksum_)
            refreshChecksum();
        writeToFile(ownPath);
    } else if (!BaseFile::existsAtPath(path)) {
        // Reached only when nothing at all is at the path. If a folder is there, the metadata file
        // is left alone.
        BaseFile::deleteFile(ownPath, BaseFile::MissingIsDeleted);
    }
}

bool BaseDocumentMetadata::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    uuid_ = BaseDictionary::stringForKeyWithDefault(dictionary, "uuid", BaseString::emptyString());
    checksum_ = BaseDictionary::stringForKey(dictionary, "checksum");
    description_ = BaseDictionary::stringForKey(dictionary, "description");
    bookmarked_ =
        valueNamed(BaseDictionary::stringForKey(dictionary, "bookmarked"), BookmarkState::NotDefined);
    optionalData_->addEntriesFromDictionary(BaseDictionary::dictionaryForKey(dictionary, "optionalData"));
    return true;
}

NN<BaseDictionary> BaseDocumentMetadata::saveToDictionary() const {
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"uuid", uuid_},
        {"checksum", checksum_},
        {"description", description_},
        {"bookmarked", nameOf(bookmarked_)},
        {"optionalData", BaseDictionary::count(optionalData_) ? optionalData_.get() : nullptr},
    });
}
