#pragma once

#include <optional>
#include <string>
#include <string_view>

// Texts in other encodings than UTF-8, as files of other programs hold them.
namespace Platform {
bool isUTF8(std::string_view bytes);
std::string withoutFaults(std::string_view bytes); // with U+FFFD in place of what is no UTF-8

// The text in UTF-8; none when the encoding, such as "ISO-8859-1", is unknown or the bytes aren't in it.
std::optional<std::string> textFromEncoding(std::string_view bytes, const char* encoding);
} // namespace Platform
