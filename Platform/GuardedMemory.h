#pragma once

#include <cstddef>

namespace Platform {
// Zeroed memory for one object that ends where readable memory ends, so that whatever reads past the object
// faults. `size` is a multiple of `alignment`, as the size of every object is. The memory is never released.
// Throws std::bad_alloc when the system gives none.
void* guardedMemory(std::size_t size, std::size_t alignment);
} // namespace Platform
