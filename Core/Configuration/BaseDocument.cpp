/*
 * Keeps a dictionary of values in memory and in a JSON file, which can be plain, scrambled or
 * enciphered with a key. load() and save() pass through decodeFromDictionary and
 * encodeToDictionary, while values are read and set under the document's lock. saveIfChanged()
 * compares a fingerprint of content and storage settings with that of its last successful save,
 * and writes only on a difference or when the file is gone.
 */
#include "Core/Configuration/BaseDocument.h"

#include "Core/Configuration/BaseDocumentMetadata.h"
#include "Core/Configuration/DocumentProtection.h"
#include "Core/Cryptography/BaseTEA.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

BaseDocument::BaseDocument(Locking locking, Hash hash)
    : locking_(locking), hash_(hash), metadata_(makeObject<BaseDocumentMetadata>(*this)) {
    content_->reportEqualReplacements();
}

LiteralString BaseDocument::getClass() const {
    return "BaseDocument";
}

// Values

bool BaseDocument::isAllowed(const NN<BaseString>& key) const {
    // Without a list of allowed keys, each key is admitted.
    return !allowedKeys_ || BaseArray::containsObject(allowedKeys_, key);
}

uint32_t BaseDocument::setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key) {
    // Null is refused and doesn't remove the key.
    if (!value || !isAllowed(key))
        return KeyObserverFlags::Refused;
    const Lock guard = lock();
    return content_->setObjectForKey(value, key);
}

PN<BaseObject> BaseDocument::valueForKey(const NN<BaseString>& key) const {
    if (!isAllowed(key))
        return nullptr;
    const Lock guard = lock();
    return BaseDictionary::objectForKey(content_, key);
}

bool BaseDocument::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    content_->setDictionary(dictionary);
    return true;
}

// The file

void BaseDocument::setProtection(DocumentEncryptionMode mode, const PN<BaseString>& key) {
    // The mode decides how the file is written. Reading tries the key whatever the mode, so a
    // document switched from TEA to Scrambled still opens its old file if it keeps the key.
    protection_ = mode;
    documentKey_ = key;
}

// Null when the file holds plain text. A document with a key also reads what it enciphered before it was
// stored in another form.
PN<BaseBuffer> BaseDocument::readProtectedText(const NN<BaseString>& path) const {
    if (protection_ == DocumentEncryptionMode::None && !documentKey_)
        return nullptr;
    // Byte by byte: what looks like a byte order mark belongs to the protected text.
    const NN<BaseMutableBuffer> bytes = BaseMutableBuffer::buffer();
    const PN<BaseFile> file = BaseFile::openAtPath(path, BaseFile::OpenRead);
    if (!file || !file->forEachChunk([&](std::span<const uint8_t> chunk) {
            bytes->appendBytes(chunk.data(), chunk.size());
            return true;
        }))
        return nullptr;
    // A failed decryption isn't the end: a scrambled file is unscrambled next, and otherwise null
    // makes readDocumentFile parse the file as plain text.
    if (documentKey_)
        if (PN<BaseBuffer> text = BaseTEA(documentKey_).decryptBuffer(bytes))
            return text;
    return protection_ == DocumentEncryptionMode::Scrambled ? unscrambleBuffer(*bytes) : nullptr;
}

PN<BaseDictionary> BaseDocument::readDocumentFile(const NN<BaseString>& path) const {
    const PN<BaseBuffer> text = readProtectedText(path);
    return asBaseDictionary(
        JSONParser::parseBuffer(text ? text : BaseFile::readContentsAtPath(path), JSONParser::verbatim));
}

bool BaseDocument::writeDocumentFile(const NN<BaseDictionary>& dictionary, const NN<BaseString>& path) const {
    // The hash goes into a copy, so the caller's dictionary doesn't gain one.
    const NN<BaseDictionary> written = makeObject<BaseDictionary>(CopyMode::Shared, *dictionary);
    if (hash_ == Hash::Written) {
        // An old hash must go first, or the digest would cover it and differ from that of the same
        // content without one.
        written->removeObjectForKey("hash");
        written->setObjectForKey(digestOfObject(written), "hash");
    }
    const NN<BaseString> text = toStringWithFormat(written, TextFormat::fileJSON);
    switch (protection_) {
    case DocumentEncryptionMode::None:
        break;
    case DocumentEncryptionMode::Scrambled:
        return BaseFile::writeBufferAtomically(
            path, scrambleBuffer(*BaseBuffer::bufferWithBytes(text->bytes(), text->text().size())));
    case DocumentEncryptionMode::TEA:
        return BaseFile::writeBufferAtomically(path, BaseTEA(documentKey_).encryptString(text));
    }
    return BaseFile::writeStringAtomically(path, text);
}

bool BaseDocument::load() {
    BaseAutoreleasePool pool;
    if (!path_)
        return false;
    // The file is read and parsed before the lock is taken, so other threads aren't held up by the
    // disk.
    const PN<BaseDictionary> dictionary = readDocumentFile(path_);
    if (!dictionary)
        return false;
    const Lock guard = lock();
    return decodeFromDictionary(dictionary);
}

bool BaseDocument::save() {
    BaseAutoreleasePool pool;
    const Lock guard = lock();
    if (!path_)
        return false;
    const PN<BaseDictionary> dictionary = encodeToDictionary();
    return dictionary && writeDocumentFile(dictionary.nonNull(), path_);
}

NN<BaseString> BaseDocument::fingerprint() {
    prepareForFingerprint();
    // A hash that came in from a file is no change of content and would alter the fingerprint.
    if (hash_ == Hash::Written)
        content_->removeObjectForKey("hash");
    const PN<BaseDictionary> dictionary = encodeToDictionary();
    // Path, key and mode count as well: after setProtection with another mode, saveIfChanged
    // rewrites the file even though no value changed.
    return dictionary ? digestOfObject(BaseArray::arrayWithObjects(
                            {dictionary, path_, documentKey_, static_cast<uint32_t>(protection_)}))
                      : BaseString::emptyString();
}

bool BaseDocument::hasUnsavedChanges(PN<BaseString>* fingerprint) {
    const NN<BaseString> current = this->fingerprint();
    if (fingerprint)
        *fingerprint = current;
    // A missing file counts as unsaved, even with an equal fingerprint.
    return (path_ && !BaseFile::existsAtPath(path_)) || !isEqualObjects(current, savedFingerprint_);
}

bool BaseDocument::saveIfChanged() {
    BaseAutoreleasePool pool;
    // save() takes the lock again while this one is held, so lock() has to allow the same thread
    // to enter twice.
    const Lock guard = lock();
    PN<BaseString> fingerprint;
    if (!path_)
        return false;
    // Taken before the content is written: a change that comes in between is written once more.
    if (!hasUnsavedChanges(&fingerprint))
        return true;
    if (!save())
        return false;
    // Set only after a successful save; after a failure the old fingerprint stays, and the next
    // call tries again.
    savedFingerprint_ = fingerprint;
    didSave();
    metadata_->refreshChecksum();
    metadata_->writeForDocument();
    return true;
}
