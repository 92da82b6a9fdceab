/*
 * Keeps one dictionary of paths by key for the whole process and creates the folders they need.
 * Paths are set by setPathForKey or, for a key without one, made below "root_dir" when first asked
 * for and then stored. shortcutForPath goes the other way, from a path to the key of the innermost
 * folder that holds it.
 */
#include "Core/IO/StoragePaths.h"

#include "Core/IO/TreeWalk.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"
#include "Platform/Files.h"

namespace {
constexpr uint32_t ownerOnly = Platform::Files::privateFolder; // dives tell where people are, and with whom

constinit LazyStaticPointer<BaseDictionary> paths([] {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"sp_path_key_temp", Platform::temporaryFolder().c_str()}});
});

NN<BaseString> defaultPathForKey(const NN<BaseString>& key) {
    // Runs within objectForKeyOrInsert on the same dictionary, which must therefore allow this
    // lookup from its callback.
    const PN<BaseString> root = BaseDictionary::stringForKey(paths.get(), "root_dir");
    if (!root || !root->length()) {
        DebugManager::log(LogLevel::Warning, "Path was not set for %q", key);
        return BaseString::emptyString();
    }
    const NN<BaseString> path = root->stringByAppendingPathComponent(key);
    BaseFile::createDirectoryAtPath(path, true, ownerOnly);
    return path;
}
} // namespace

void StoragePaths::setPathForKey(const NN<BaseString>& path, const NN<BaseString>& key) {
    // Replaces an earlier path of the key, and stays set even when the folder below can't be
    // created.
    paths.get()->setObjectForKey(path, key);
    if (!BaseFile::existsAtPath(path))
        BaseFile::createDirectoryAtPath(
            path->pathExtension()->length() ? path->stringByDeletingLastPathComponent() : path, true,
            ownerOnly);
}

// The empty text for a key without a folder is stored as well. The warning therefore comes once
// per key, and a "root_dir" that is set later no longer changes that key.
NN<BaseString> StoragePaths::getPathForKey(const NN<BaseString>& key) {
    return checkedCast<BaseString>(
        paths.get()->objectForKeyOrInsert(key, [&] { return PN<BaseObject>(defaultPathForKey(key)); }));
}

PN<BaseString> StoragePaths::shortcutForPath(const NN<BaseString>& path) {
    PN<BaseString> shortcut;
    size_t longest = 0;
    for (const auto& [key, value] : BaseDictionary::entries(paths.get(), KeyOrder::Sorted)) {
        const NN<BaseString> folder = static_cast<BaseString&>(*value).stringByRemovingTrailingSlash();
        const size_t length = folder->text().size();
        // An empty path has length 0 and never matches. Of keys with the same folder the first in
        // sorted order stays, since a later one must be longer.
        if (length <= longest || !path->hasPrefix(folder))
            continue;
        const std::string_view rest = path->text().substr(length);
        // The folder must end where a name ends: "/r/Documents" is a prefix of
        // "/r/Documents-old/a", but the rest "-old/a" has no slash in front, so only "/r" fits.
        if (rest.empty() || rest[0] == '/') {
            longest = length;
            shortcut = BaseString::stringWithFormat("%S%S", key, BaseString::stringWithText(rest));
        }
    }
    return shortcut;
}

NN<BaseDictionary> StoragePaths::listRelativeTreeFiles(const NN<BaseString>& root) {
    // The empty component is there to end the prefix with a slash, so that keys read "Documents/a"
    // without one in front.
    const NN<BaseString> prefix = root->stringByAppendingPathComponent("");
    NN<BaseDictionary> files = makeObject<BaseDictionary>();
    for (const auto& file :
         BaseFile::treeWalk(root, TreeWalk::SkipHidden | TreeWalk::SkipFolders | TreeWalk::SkipOthers))
        files->setObjectForKey(file->attributes(),
                               BaseFile::osFileNameToGeneric(file->path())->stringByRemovingPrefix(prefix));
    return files;
}
