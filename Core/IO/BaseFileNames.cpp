#include "Core/IO/BaseFile.h"

#include <algorithm>
#include <string>

// The byte b of a name that not every system accepts is stored as the character U+F000 + b, in UTF-8 EF 80 or
// 81 and one byte more.

namespace {
// Without regard to case and extension.
bool isDeviceName(std::string_view name) {
    name = name.substr(0, name.rfind('.'));
    std::string lower(name);
    std::ranges::transform(lower, lower.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    if (lower == "con" || lower == "prn" || lower == "aux" || lower == "nul")
        return true;
    return lower.size() == 4 && (lower.starts_with("com") || lower.starts_with("lpt")) && lower[3] >= '0' &&
           lower[3] <= '9';
}

// Appends the stored form of a file name.
void appendStoredName(std::string& path, std::string_view name) {
    const size_t devicePosition = isDeviceName(name) ? 2 : std::string_view::npos;
    for (size_t i = 0; i < name.size(); ++i) {
        const auto byte = static_cast<unsigned char>(name[i]);
        const bool isLast = i + 1 == name.size();
        const bool isForbidden = byte < 0x20 ||
                                 std::string_view("\\:*?\"<>|").find(name[i]) != std::string_view::npos ||
                                 (isLast && (byte == ' ' || (byte == '.' && name.size() > 2)));
        if (isForbidden || i == devicePosition)
            path += {'\xEF', static_cast<char>(0x80 | byte >> 6), static_cast<char>(0x80 | (byte & 0x3F))};
        else
            path += name[i];
    }
}

NN<BaseString> stringOrSame(const NN<BaseString>& string, const std::string& changed) {
    return string->text() == changed ? string : BaseString::stringWithText(changed);
}

std::string storedPath(std::string_view path, bool beginsPath) {
    std::string stored;
    for (size_t begin = 0;;) {
        const size_t end = std::min(path.find_first_of("/\\", begin), path.size());
        const std::string_view component = path.substr(begin, end - begin);
        const bool isDrive = beginsPath && begin == 0 && component.size() == 2 && component[1] == ':';
        if (isDrive)
            stored += component;
        else
            appendStoredName(stored, component);
        if (end == path.size())
            return stored;
        stored += '/';
        begin = end + 1;
    }
}
} // namespace

NN<BaseString> BaseFile::genericFileNameToOS(const NN<BaseString>& name) {
    std::string stored;
    appendStoredName(stored, name->text());
    return stringOrSame(name, stored);
}

NN<BaseString> BaseFile::genericPathToOS(const NN<BaseString>& path) {
    return stringOrSame(path, storedPath(path->text(), true));
}

NN<BaseString> BaseFile::osFileNameToGeneric(const NN<BaseString>& nameOrPath) {
    const std::string_view stored = nameOrPath->text();
    std::string generic;
    for (size_t i = 0; i < stored.size(); ++i) {
        const std::string_view rest = stored.substr(i);
        if (rest.size() >= 3 && (rest.starts_with("\xEF\x80") || rest.starts_with("\xEF\x81"))) {
            generic += static_cast<char>((rest[1] & 1) << 6 | (rest[2] & 0x3F));
            i += 2;
        } else {
            generic += stored[i];
        }
    }
    return stringOrSame(nameOrPath, generic);
}

NN<BaseString> BaseFile::osPath(const NN<BaseString>& path) {
    const std::string_view given = path->text();
    const std::string stored = storedPath(given, true);
    const auto exists = [](std::string_view prefix) {
        const Platform::FileStatus status = Platform::files().status(std::string(prefix).c_str());
        // The system would see no further than a zero byte.
        return (status.mode || status.isLink) && prefix.find('\0') == std::string_view::npos;
    };
    if (stored == given || exists(given))
        return path;
    for (size_t end = given.find_last_of("/\\"); end != std::string_view::npos && end > 0;
         end = given.find_last_of("/\\", end - 1))
        if (exists(given.substr(0, end)))
            return BaseString::stringWithText(std::string(given.substr(0, end)) +
                                              storedPath(given.substr(end), false));
    return BaseString::stringWithText(stored);
}
