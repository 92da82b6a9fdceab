#pragma once

#include <cstddef>
#include <span>
#include <string>

// Call stacks in two steps: the capture is quick and knows addresses only; names are looked up when somebody
// asks.
namespace Platform {
constexpr std::size_t maximumStackDepth = 100;

// Fills in the return addresses of the calling thread, innermost first: the first one lies in the caller.
// Returns how many there are; a deeper stack is cut at its outer end.
std::size_t captureStack(std::span<void*, maximumStackDepth> returnAddresses);

// What the debugging information tells about a place in the code.
struct SourcePlace {
    std::string file;     // as the compiler recorded it; empty when unknown
    int line = 0;         // 0 when unknown
    std::string function; // empty when unknown
};

// The call that returns to `returnAddress`; the innermost function where the compiler has inlined some.
// The first look-up reads the debugging information of all loaded modules, which takes a while; modules
// loaded later stay unknown. Safe from any thread.
SourcePlace resolveReturnAddress(const void* returnAddress);
} // namespace Platform
