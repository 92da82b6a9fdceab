/*
 * Has glibc's malloc return its free pages, keeping no spare top.
 */
#include "Platform/HeapMemory.h"

#include <malloc.h>

namespace Platform {
void returnFreedMemory() {
    malloc_trim(0);
}
} // namespace Platform
