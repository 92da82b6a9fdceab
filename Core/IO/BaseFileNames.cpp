#include "Core/IO/BaseFile.h"

#include "Platform/TextEncoding.h"

#include <algorithm>
#include <string>

using Platform::files;

// In the earlier form of a name the byte b that not every system accepts is the character U+F000 + b, in
// UTF-8 EF 80 or 81 and one byte more.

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

// Appends the earlier form of a file name.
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

// Finding files

namespace {
bool exists(const std::string& path) {
    const Platform::FileStatus status = files().status(path.c_str());
    return status.mode || status.isLink;
}

// The path with '/' between its components, but for what is there with a '\\' in its name. A zero byte, which
// would end the path, keeps its earlier form.
std::string withSlashes(std::string_view given) {
    std::string path;
    for (const char character : given)
        path += character ? std::string_view(&character, 1) : "\uF000";
    if (path.find('\\') == std::string::npos)
        return path;
    size_t kept = path.size();
    while (kept > 0 && !exists(path.substr(0, kept))) {
        const size_t separator = path.find_last_of("/\\", kept - 1);
        kept = separator == std::string::npos ? 0 : separator;
    }
    std::replace(path.begin() + static_cast<std::ptrdiff_t>(kept), path.end(), '\\', '/');
    return path;
}

// What the folder, a text that ends with '/', holds under another form of the name: the earlier one, or one
// with bytes that are no UTF-8. Empty when there is nothing, or when several files could be meant.
std::string findOtherForm(const std::string& folder, const std::string& name) {
    std::string earlier = folder;
    appendStoredName(earlier, name);
    if (earlier != folder + name && exists(earlier))
        return earlier;
    if (name.find("\uFFFD") == std::string::npos)
        return "";
    std::vector<std::string> names =
        files().namesInFolder(folder.empty() ? "." : folder.c_str()).value_or(std::vector<std::string>());
    std::erase_if(names, [&](const std::string& entry) {
        return entry == name || Platform::withoutFaults(entry) != name;
    });
    return names.size() == 1 ? folder + names[0] : "";
}

enum class Purpose : uint8_t { Find, Make };

std::string resolvedPath(const std::string& path, Purpose purpose) {
    if (purpose == Purpose::Find && exists(path))
        return path;
    const size_t nameBegin = path.rfind('/') + 1;
    const std::string name = path.substr(nameBegin);
    const std::string folder = nameBegin > 1 ? resolvedPath(path.substr(0, nameBegin - 1), purpose) + '/'
                                             : path.substr(0, nameBegin);
    const std::string given = folder + name, other = findOtherForm(folder, name);
    if (other.empty())
        return given;
    // An empty folder gives way: a host that missed its own may have made it.
    const bool isFree = !exists(given) || files().status(given.c_str()).isDirectory();
    if (purpose == Purpose::Make && isFree && files().rename(other.c_str(), given.c_str()))
        files().syncEntry(given.c_str());
    return exists(given) ? given : other;
}

NN<BaseString> resolved(const NN<BaseString>& path, Purpose purpose) {
    const bool hasOtherForms = storedPath(path->text(), false) != path->text() ||
                               path->text().find("\uFFFD") != std::string_view::npos;
    return hasOtherForms ? stringOrSame(path, resolvedPath(withSlashes(path->text()), purpose)) : path;
}
} // namespace

NN<BaseString> BaseFile::osPath(const NN<BaseString>& path) {
    return resolved(path, Purpose::Find);
}

NN<BaseString> BaseFile::osPathToWrite(const NN<BaseString>& path) {
    return resolved(path, Purpose::Make);
}
