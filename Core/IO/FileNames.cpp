/*
 * Turns any text into a file name, judges names from outside, and writes files under names that
 * are still free. safeFileName replaces single bytes and leaves the length to shortenedText.
 * isSafeFileName changes nothing and also refuses a leading dot and broken UTF-8, both of which
 * safeFileName lets through.
 */
#include "Core/IO/FileNames.h"

#include "Core/IO/BaseFile.h"
#include "Platform/TextEncoding.h"

#include <algorithm>
#include <mutex>

namespace {
bool isControlCharacter(char character) {
    // Where char is signed, bytes from 0x80 on would be negative and count as control characters
    // without the cast.
    return static_cast<unsigned char>(character) < 0x20 || character == 0x7F;
}
} // namespace

NN<BaseString> safeFileName(const NN<BaseString>& text) {
    constexpr std::string_view forbidden = "/\\:*?\"<>|";
    std::string name(text->text());
    // Working on bytes can't split a character: in UTF-8 those of a longer one are all 0x80 or
    // above.
    std::ranges::replace_if(
        name,
        [&](char character) {
            return isControlCharacter(character) || forbidden.find(character) != std::string_view::npos;
        },
        '-');
    constexpr size_t longest = 240; // bytes; file systems take 255
    return shortenedText(BaseString::stringWithText(name), longest);
}

NN<BaseString> shortenedText(const NN<BaseString>& text, size_t byteCount) {
    const std::string_view bytes = text->text();
    size_t end = std::min(bytes.size(), byteCount);
    // Bytes of the form 10xxxxxx continue a character. With 239 letters and then "é", a cut at 240
    // would fall on its second byte, so it moves back to 239.
    while (end > 0 && end < bytes.size() && (bytes[end] & 0xC0) == 0x80) // within a character
        --end;
    return text->substring(0, static_cast<int64_t>(end));
}

bool isSafeFileName(std::string_view name) {
    constexpr size_t longest = 255;
    return !name.empty() && name.size() <= longest && name[0] != '.' &&
           name.find_first_of("/\\:") == std::string_view::npos && Platform::isUTF8(name) &&
           std::ranges::none_of(name,
                                [](char character) { return static_cast<unsigned char>(character) < 0x20; });
}

PN<BaseString> writeFileWithFreeName(const NN<BaseString>& folder, const NN<BaseString>& name,
                                     const NN<BaseString>& extension, TextView separator,
                                     FunctionRef<bool(const NN<BaseString>& path)> write) {
    // Held until the file is written, because the name is free until then. The function must not
    // call this one again: the mutex is not recursive.
    static std::mutex naming;
    const std::scoped_lock lock(naming);
    const NN<BaseString> path = BaseFile::uniqueFilePath(folder, name, extension, separator);
    return write(path) ? PN<BaseString>(BaseFile::osPath(path)) : nullptr;
}
