/*
 * Maps a whole regular file into memory, shared with the file itself. A failure shows only as null
 * `bytes`.
 */
#include "Platform/FileMap.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

Platform::FileMap Platform::mapFile(const char* path, MapAccess access) {
    const bool isWritable = access == MapAccess::ReadWrite;
    FileMap map;
    const int file = open(path, (isWritable ? O_RDWR : O_RDONLY) | O_CLOEXEC);
    struct stat status;
    if (file < 0)
        return map;
    if (fstat(file, &status) == 0 && S_ISREG(status.st_mode)) {
        map.size = static_cast<uint64_t>(status.st_size);
        // `mmap` refuses a length of 0, so an empty file keeps size 0 and null. If no room can be
        // reserved, the size is still reported.
        if (map.size && (!isWritable || posix_fallocate(file, 0, status.st_size) == 0)) {
            void* const bytes =
                mmap(nullptr, map.size, isWritable ? PROT_READ | PROT_WRITE : PROT_READ, MAP_SHARED, file, 0);
            if (bytes != MAP_FAILED)
                map.bytes = static_cast<uint8_t*>(bytes);
        }
    }
    // The mapping stays valid without the open file.
    close(file);
    return map;
}

void Platform::unmapFile(const FileMap& map) {
    if (map.bytes)
        munmap(map.bytes, map.size);
}
