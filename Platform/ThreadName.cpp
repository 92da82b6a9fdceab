/*
 * Cuts a name to what the system accepts, then sets it.
 */
#include "Platform/ThreadName.h"

#include <string>

#include <pthread.h>

namespace {
constexpr std::size_t maximumLength = 15; // bytes; the system refuses a longer name altogether

bool isContinuationByte(char byte) {
    return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}
} // namespace

void Platform::setThreadName(std::string_view name) {
    std::size_t length = name.size();
    if (length > maximumLength) {
        length = maximumLength;
        // Looks at the first byte left out: if it continues a character, the cut moves back to
        // where that character begins.
        while (length > 0 && isContinuationByte(name[length]))
            --length;
    }
    pthread_setname_np(pthread_self(), std::string(name.substr(0, length)).c_str());
}
