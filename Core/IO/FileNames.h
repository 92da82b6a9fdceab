#pragma once

#include "Core/Utility/BaseString.h"

// Names of files that come from people and from other devices.

// A file name made of any text: separators, control characters and what some systems forbid become '-', and
// it has at most 240 bytes, so that an extension finds room.
NN<BaseString> safeFileName(const NN<BaseString>& text);

// The text, or as many of its characters as have room in that many bytes.
NN<BaseString> shortenedText(const NN<BaseString>& text, size_t byteCount);

// Whether a name from outside, joined to a folder, is that of a file in this folder: 1 to 255 bytes of UTF-8
// without separators, colons and control characters, and not hidden.
bool isSafeFileName(std::string_view name);

// Finds a free name in the folder (BaseFile::uniqueFilePath) and has the function write the file. No other
// call chooses a name meanwhile, so that two exports at once don't take the same one. Answers the path under
// which the host finds the file; null when the function fails.
PN<BaseString> writeFileWithFreeName(const NN<BaseString>& folder, const NN<BaseString>& name,
                                     const NN<BaseString>& extension, TextView separator,
                                     FunctionRef<bool(const NN<BaseString>& path)> write);
