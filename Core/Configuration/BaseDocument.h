#pragma once

#include "Core/Configuration/BaseUndoManager.h"

#include <mutex>

class BaseBuffer;
class BaseDocumentMetadata;

// A dictionary that belongs to a file of JSON text. It knows whether anything changed since it was last
// written, and keeps a small file with facts about the document beside it (BaseDocumentMetadata).
class BaseDocument : public BaseUndoManager {
public:
    enum class Locking : uint8_t {
        ContentOnly, // the content guards itself
        Document,    // one thread at a time reads, changes, loads or saves the document
    };
    // Whether the file holds a digest of its other entries under "hash".
    enum class Hash : uint8_t { None, Written };
    BaseDocument(Locking locking, Hash hash);

    // What the file holds becomes the content. False, with the content as it was, when there is no file or
    // it can't be used.
    bool load();
    // Replaces the file by the content in one step.
    bool save();
    // The same when something changed or the file is missing. True when the file holds the content.
    bool saveIfChanged();
    bool hasUnsavedChanges(PN<BaseString>* fingerprint = nullptr);
    // Equal as long as content and path stay the same; empty for a document that can't be written.
    NN<BaseString> fingerprint();

    const PN<BaseString>& path() const { return path_; }

    // How the file's text is stored. TEA needs a key, any text.
    enum class DocumentEncryptionMode : uint32_t { None, Scrambled, TEA };

    // BaseKeyPathStorageObject; a null value is refused
    uint32_t setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key) override;
    PN<BaseObject> valueForKey(const NN<BaseString>& key) const override;

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override { return content_; }

    // BaseObject
    LiteralString getClass() const override;

protected:
    virtual void prepareForFingerprint() {} // before every fingerprint
    virtual void didSave() {}               // after saveIfChanged has written the file

    PN<BaseDictionary> readDocumentFile(const NN<BaseString>& path) const;
    bool writeDocumentFile(const NN<BaseDictionary>& dictionary, const NN<BaseString>& path) const;

    void setPath(const PN<BaseString>& path) { path_ = path; } // while nobody else knows the document
    void setAllowedKeys(const PN<BaseArray>& keys) { allowedKeys_ = keys; }               // the same
    void setProtection(DocumentEncryptionMode mode, const PN<BaseString>& key = nullptr); // the same
    const NN<BaseDictionary>& content() const { return content_; }

private:
    using Lock = std::unique_lock<std::recursive_mutex>;
    Lock lock() const { return locking_ == Locking::Document ? Lock(mutex_) : Lock(); }
    bool isAllowed(const NN<BaseString>& key) const;
    PN<BaseBuffer> readProtectedText(const NN<BaseString>& path) const;

    const Locking locking_;
    const Hash hash_;
    Owned<BaseString> path_;
    Owned<BaseArray> allowedKeys_; // the only ones to be read and written; null for all
    DocumentEncryptionMode protection_ = DocumentEncryptionMode::None;
    Owned<BaseString> documentKey_;
    mutable std::recursive_mutex mutex_;
    const Owned<BaseDictionary> content_ = makeObject<BaseDictionary>();
    const Owned<BaseDocumentMetadata> metadata_;
    Owned<BaseString> savedFingerprint_; // null until the first successful write
};
