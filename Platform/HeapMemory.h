#pragma once

namespace Platform {
// Gives the memory of objects that are gone back to the system. Else the process stays as large as it was at
// its largest. It takes some seconds for a gigabyte: for the end of work that made and dropped many objects,
// such as an import.
void returnFreedMemory();
} // namespace Platform
