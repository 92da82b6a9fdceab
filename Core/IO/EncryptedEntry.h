#pragma once

#include "Core/Utility/FunctionRef.h"

#include <cstdint>
#include <span>

// What minizip leaves out here: entries under the cipher that zip archives have always had. It keeps no
// secret from anybody who tries, but others still send such archives.

// Whether the current entry of an open archive (of minizip) is encrypted.
bool isCurrentEntryEncrypted(void* archive);
// Hands on its decrypted contents piece by piece. False for a wrong password, a damaged entry, or once the
// function answers false; what came before is then not to be used.
bool forEachDecryptedPiece(void* archive, const char* password,
                           FunctionRef<bool(std::span<const uint8_t> piece)> use);
