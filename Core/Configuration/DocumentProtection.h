#pragma once

#include "Core/Utility/BaseBuffer.h"

// Keeps a document from being read or changed in passing. It is no secret: whoever knows the format reads it.
// The scrambled form is 8 bytes longer than the bytes; null for bytes that aren't scrambled.
NN<BaseBuffer> scrambleBuffer(const BaseBuffer& buffer);
PN<BaseBuffer> unscrambleBuffer(const BaseBuffer& buffer);
