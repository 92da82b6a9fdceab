#include "Platform/StackTrace.h"

#include "Platform/RuntimeTypeName.h"

#include <cstdint>
#include <mutex>

#include <backtrace.h>
#include <unwind.h>

namespace {
// Missing information leaves the place empty, which is all that a caller needs to know.
void ignoreError(void*, const char*, int) {}

int takeInnermost(void* place, std::uintptr_t, const char* file, int line, const char* function) {
    auto& result = *static_cast<Platform::SourcePlace*>(place);
    if (file) {
        result.file = file;
        result.line = line;
    }
    if (function)
        result.function = Platform::readableSymbolName(function);
    return 1; // ends the walk to the functions around it
}

void takeSymbol(void* place, std::uintptr_t, const char* symbol, std::uintptr_t, std::uintptr_t) {
    if (symbol)
        static_cast<Platform::SourcePlace*>(place)->function = Platform::readableSymbolName(symbol);
}

struct Capture {
    std::span<void*, Platform::maximumStackDepth> returnAddresses;
    std::size_t count = 0;
    bool inCaller = false;
};

_Unwind_Reason_Code takeFrame(_Unwind_Context* frame, void* data) {
    auto& capture = *static_cast<Capture*>(data);
    if (!capture.inCaller) { // The first frame is that of captureStack itself.
        capture.inCaller = true;
        return _URC_NO_REASON;
    }
    const auto address = _Unwind_GetIP(frame);
    if (!address) // stands behind the outermost function
        return _URC_END_OF_STACK;
    capture.returnAddresses[capture.count++] = reinterpret_cast<void*>(address);
    return capture.count < capture.returnAddresses.size() ? _URC_NO_REASON : _URC_END_OF_STACK;
}
} // namespace

// Not inlined, because it leaves out one frame as its own. The C library's backtrace() would do the same
// work, but the sanitizers replace it by one that adds a frame.
[[gnu::noinline]] std::size_t Platform::captureStack(std::span<void*, maximumStackDepth> returnAddresses) {
    Capture capture{returnAddresses};
    _Unwind_Backtrace(takeFrame, &capture);
    return capture.count;
}

Platform::SourcePlace Platform::resolveReturnAddress(const void* returnAddress) {
    // The library may be called from several threads, but reads the debug information once for each of them.
    static std::mutex mutex;
    const std::scoped_lock lock(mutex);
    // The library has no way to release it.
    static backtrace_state* const state = backtrace_create_state(nullptr, true, ignoreError, nullptr);
    SourcePlace place;
    if (!state || !returnAddress)
        return place;
    // The return address may already belong to the next line, the byte before it belongs to the call.
    const std::uintptr_t call = reinterpret_cast<std::uintptr_t>(returnAddress) - 1;
    backtrace_pcinfo(state, call, takeInnermost, ignoreError, &place);
    if (place.function.empty())
        backtrace_syminfo(state, call, takeSymbol, ignoreError, &place);
    return place;
}
