#include "Core/Cryptography/BaseMD5.h"
#include "Core/IO/BaseFile.h"
#include "Core/IO/BaseUnzip.h"
#include "Core/IO/ResourceBuffer.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"
#include "Platform/Environment.h"

#include <mutex>

namespace {
// Most hosts have no archive in their program file: then it isn't open and finds nothing.
constinit LazyStaticPointer<BaseUnzip> hostArchive([] {
    return makeObject<BaseUnzip>(BaseString::stringWithText(Platform::programPath()));
});
constinit std::mutex hostArchiveReading; // moves the archive's current entry

// The path of the resources is that of the library: its files lie beside it, and layouts with their fonts in
// a folder of their own.
std::vector<NN<BaseString>> resourceFolders() {
    const NN<BaseString> resources = StoragePaths::resourcesDirectory();
    if (!resources->length())
        return {};
    if (!BaseFile::isFileAtPath(resources))
        return {resources};
    const NN<BaseString> folder = resources->stringByDeletingLastPathComponent();
    return {folder, folder->stringByAppendingPathComponent("Templates")};
}

PN<BaseString> fileInResourcesFolder(const NN<BaseString>& name) {
    // A name stays within the folders, which lie beside the library of any host.
    if (BaseString::stringWithFormat("/%S/", name)->text().find("/../") != std::string_view::npos)
        return nullptr;
    for (const NN<BaseString>& resources : resourceFolders()) {
        const NN<BaseString> path = resources->stringByAppendingPathComponent(name);
        if (BaseFile::isFileAtPath(path))
            return path;
        const NN<BaseString> folder = path->stringByDeletingLastPathComponent();
        for (const NN<BaseString>& other :
             BaseStringArray::items(BaseFile::listFilesWithExtensions(folder, nullptr))) {
            if (other->compareCaseInsensitive(path->lastPathComponent()) == 0)
                return folder->stringByAppendingPathComponent(other);
        }
    }
    return nullptr;
}

// A file with these bytes in the temporary folder, named after the bytes so that the next run finds it.
PN<BaseString> temporaryCopy(const NN<BaseString>& name, const NN<BaseBuffer>& bytes) {
    const NN<BaseString> folder = StoragePaths::temporaryDirectory(),
                         base = name->lastPathComponent()->stringByDeletingPathExtension(),
                         digest = BaseMD5::hexDigestOfBuffer(bytes), extension = name->pathExtension();
    NN<BaseString> path = BaseString::stringWithFormat("%S%P_%S.%S", folder, base, digest, extension);
    Platform::FileStatus status = Platform::files().status(path->bytes());
    // Other users may share the folder. What they have put there is not to be trusted and can't be replaced.
    if (status.isLink || (status.mode && status.owner != Platform::currentUser())) {
        path = BaseString::stringWithFormat("%S%P_%S_%u.%S", folder, base, digest, Platform::currentUser(),
                                            extension);
        status = Platform::files().status(path->bytes());
    }
    if (status.isRegularFile() && !status.isLink && status.owner == Platform::currentUser() &&
        status.size == bytes->length())
        return path;
    const PN<BaseFile> copy = BaseFile::createTemporaryFile();
    return copy && copy->writeContents(bytes) && BaseFile::movePath(copy->path(), path) ? PN<BaseString>(path)
                                                                                        : nullptr;
}
} // namespace

PN<BaseBuffer> StoragePaths::archiveResourceBuffer(const PN<BaseString>& name) {
    const NN<BaseUnzip> archive = hostArchive.get();
    const std::lock_guard guard(hostArchiveReading);
    return name ? archive->bufferForEntry(name.nonNull()) : nullptr;
}

PN<BaseBuffer> StoragePaths::moduleResourceBuffer(const PN<BaseString>& name) {
    PN<BaseBuffer> resource = name ? ResourceBuffer::find(name.nonNull()) : nullptr;
    if (resource)
        DebugManager::log(LogLevel::Debug, "Loaded DLL resource '%S' of length %u", name, resource->length());
    return resource;
}

PN<BaseBuffer> StoragePaths::resourceInMemory(const PN<BaseString>& name) {
    const PN<BaseBuffer> resource = archiveResourceBuffer(name);
    return resource ? resource : moduleResourceBuffer(name);
}

PN<BaseBuffer> StoragePaths::bufferFromResource(const PN<BaseString>& name) {
    if (PN<BaseBuffer> resource = resourceInMemory(name))
        return resource;
    return BaseFile::readContentsAtPath(filePathFromResource(name));
}

PN<BaseString> StoragePaths::stringFromResource(const PN<BaseString>& name) {
    const PN<BaseBuffer> resource = bufferFromResource(name);
    return resource ? PN<BaseString>(BaseString::stringWithBuffer(resource)) : nullptr;
}

PN<BaseString> StoragePaths::filePathFromResource(const PN<BaseString>& name) {
    if (!name || !name->length()) {
        DebugManager::log(LogLevel::Warning, "Empty resource name.");
        return nullptr;
    }
    const PN<BaseBuffer> resource = resourceInMemory(name);
    if (!resource)
        return fileInResourcesFolder(name.nonNull());
    PN<BaseString> path = temporaryCopy(name.nonNull(), resource.nonNull());
    if (path)
        DebugManager::log(LogLevel::Debug, "Resource '%S' returned as temporary file '%S'", name, path);
    return path;
}
