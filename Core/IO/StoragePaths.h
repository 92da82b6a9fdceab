#pragma once

#include "Core/Utility/BaseBuffer.h"

class SQLWrapper;

// The engine's folders by key: the host gives its root folder once, when it starts the engine, and all other
// code asks here. Safe from any thread.
//
//   sp_path_key_home       the host's root folder
//   sp_path_key_private    "Private Documents" in it, "Documents" and "Caches"
//   sp_path_key_documents
//   sp_path_key_cache
//   sp_path_key_temp       the system's temporary folder, which other users may share; set from the beginning
//   sp_path_key_resources  the path of the engine's library
//   root_dir               where folders lie whose keys were never set
class StoragePaths {
public:
    // Creates the folder when nothing is at the path; for a path with an extension, the folder above.
    static void setPathForKey(const NN<BaseString>& path, const NN<BaseString>& key);
    // An empty text, and an error in the log, when nothing was set.
    static NN<BaseString> getPathForKey(const NN<BaseString>& key);

    static void setUserHomeDirectory(const NN<BaseString>& path) {
        setPathForKey(path, "sp_path_key_home"_S);
    }
    static NN<BaseString> userHomeDirectory() { return getPathForKey("sp_path_key_home"_S); }
    static NN<BaseString> privateDirectory() { return getPathForKey("sp_path_key_private"_S); }
    static NN<BaseString> documentsDirectory() { return getPathForKey("sp_path_key_documents"_S); }
    static NN<BaseString> cacheDirectory() { return getPathForKey("sp_path_key_cache"_S); }
    static NN<BaseString> temporaryDirectory() { return getPathForKey("sp_path_key_temp"_S); }
    static NN<BaseString> resourcesDirectory() { return getPathForKey("sp_path_key_resources"_S); }

    // The path with a key in place of the folder that holds it, such as "sp_path_key_documents/plans/a.json";
    // null when it lies in none.
    static PN<BaseString> shortcutForPath(const NN<BaseString>& path);
    // The attributes (BaseFile::attributes) of the files in a tree that aren't hidden, by their paths below
    // the root.
    static NN<BaseDictionary> listRelativeTreeFiles(const NN<BaseString>& root);

    // Resources: the engine's read-only data. An entry of exactly that name comes first, when the host's
    // program file ends with a zip archive, then a file that was built into the library, then one below the
    // path of sp_path_key_resources, or beside it and in "Templates" there when it is the library's own; the
    // case of their names doesn't matter. Null when there is none.
    static PN<BaseBuffer> bufferFromResource(const PN<BaseString>& name);
    static PN<BaseString> stringFromResource(const PN<BaseString>& name);
    // Read-only, whatever the SQLMode says.
    static PN<SQLWrapper> databaseFromResource(const PN<BaseString>& name, uint16_t mode = 0);
    // For readers that need a file: data from the program or the library is copied into the temporary folder
    // once.
    static PN<BaseString> filePathFromResource(const PN<BaseString>& name);
    static PN<BaseBuffer> resourceInMemory(const PN<BaseString>& name); // from the program or the library
    static PN<BaseBuffer> archiveResourceBuffer(const PN<BaseString>& name); // only from the program
    static PN<BaseBuffer> moduleResourceBuffer(const PN<BaseString>& name);  // only from the library
};
