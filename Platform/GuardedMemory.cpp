/*
 * Reserves two pages, opens only the first and puts the object at its end, right against the
 * closed second one.
 */
#include "Platform/GuardedMemory.h"

#include <cassert>
#include <new>

#include <sys/mman.h>
#include <unistd.h>

void* Platform::guardedMemory(std::size_t size, [[maybe_unused]] std::size_t alignment) {
    const auto pageSize = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    assert(size <= pageSize && size % alignment == 0);
    void* const pages = mmap(nullptr, 2 * pageSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages == MAP_FAILED || mprotect(pages, pageSize, PROT_READ | PROT_WRITE) != 0)
        throw std::bad_alloc();
    // With pages of 4096 bytes, an object of 16 begins at 4080.
    return static_cast<std::byte*>(pages) + pageSize - size;
}
