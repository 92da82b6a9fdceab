// What objects of lower folders do with files.

#include "Core/Cryptography/BaseMD5.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseSerializableModuleAbstract.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

// Writes into the file at the path itself, so a failure on the way can leave a part of the bytes
// there. The result of close counts too, since a write error may show only then.
bool BaseBuffer::writeToFile(const PN<BaseBuffer>& buffer, const NN<BaseString>& path) {
    const PN<BaseFile> file = BaseFile::openAtPath(path, BaseFile::CreateReadWrite);
    return file && file->writeBuffer(buffer) && file->close();
}

bool BaseDictionary::writeToFile(const NN<BaseString>& path) const {
    return BaseFile::writeStringAtomically(path, toStringWithFormat(borrow(this), TextFormat::fileJSON));
}

PN<BaseObject> JSONParser::parseFile(const PN<BaseString>& path, Syntax syntax, uint64_t refillSize) {
    // Closed at once: a request may read more files than a process can have open.
    const Owned<BaseFile> file = BaseFile::openAtPath(path, BaseFile::OpenRead);
    return file ? parseStream(*file, syntax, refillSize) : nullptr;
}

bool BaseSerializableModuleAbstract::decodeFromFile(const NN<BaseString>& path) {
    constexpr uint64_t refillSize = 65536;
    // Objects that parsing leaves to the pool go when this call ends, instead of waiting for the
    // caller's pool.
    BaseAutoreleasePool pool;
    return decodeFromDictionary(asBaseDictionary(JSONParser::parseFile(path, refillSize)));
}

// When the module can't be encoded, nothing is written and a file already at the path stays as it
// is.
bool BaseSerializableModuleAbstract::writeToFile(const NN<BaseString>& path) const {
    BaseAutoreleasePool pool;
    const PN<BaseDictionary> dictionary = encodeToDictionary();
    return dictionary &&
           BaseFile::writeStringAtomically(path, toStringWithFormat(dictionary, TextFormat::JSON));
}

// Digests the digestJSON text, while writeToFile writes JSON, so the result needn't match the MD5
// of a written file.
PN<BaseString> BaseSerializableModuleAbstract::encodedMD5() const {
    BaseAutoreleasePool pool;
    const PN<BaseDictionary> dictionary = encodeToDictionary();
    if (!dictionary)
        return nullptr;
    return BaseMD5::hexDigestOfObject(dictionary, TextFormat::digestJSON);
}

// Starts from offset 0 wherever the file stood, and doesn't go back there afterwards. After a
// failure the digest may already hold some chunks, so it has to be thrown away, as hexDigestOfFile
// does.
bool BaseMD5::appendFile(BaseFile& file) {
    return file.openStream(BaseFile::Access::Read) && file.setOffset(0) &&
           file.forEachChunk([this](std::span<const uint8_t> chunk) {
               appendBytes(chunk.data(), chunk.size());
               return true;
           });
}

// A null or unreadable file gives the digest of a null buffer, so the result doesn't tell of the
// failure; appendFile does.
NN<BaseString> BaseMD5::hexDigestOfFile(const PN<BaseFile>& file) {
    const auto digest = makeObject<BaseMD5>();
    return file && digest->appendFile(*file) ? digest->hexDigest() : hexDigestOfBuffer(nullptr);
}

NN<BaseString> BaseMD5::hexDigestOfFileAtPath(const PN<BaseString>& path) {
    return hexDigestOfFile(BaseFile::openAtPath(path, BaseFile::OpenExisting));
}
