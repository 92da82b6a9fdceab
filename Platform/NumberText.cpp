#include "Platform/NumberText.h"

#include <cstdarg>
#include <cstdio>

#include <locale.h>
#include <stdlib.h>

namespace {
locale_t plainLocale() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}
} // namespace

double Platform::parseDouble(const char* text, char** end) {
    return strtod_l(text, end, plainLocale());
}

int Platform::formatNumber(char* buffer, std::size_t size, const char* format, ...) {
    // Switching this thread's locale and back takes about 6 ns, hardly more than asking whether it is needed.
    const locale_t hostLocale = uselocale(plainLocale());
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    uselocale(hostLocale);
    return length;
}
