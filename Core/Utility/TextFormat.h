#pragma once

#include "Core/Utility/BaseObject.h"

#include <vector>

// The format code of an object's text: a syntax in the low four bits, and flags.
namespace TextFormat {
enum Syntax : uint16_t {
    Description = 0, // diagnostic text
    JSON = 1,
    Lua = 2,
    PropertyList = 3,
    Plain = 4,
    SourceLiteral = 5,
    XMLElements = 6,
    Matlab = 7,
};
constexpr uint16_t syntaxMask = 0xF;

constexpr uint16_t compact = 0x100;    // no spaces and no line breaks added
constexpr uint16_t sortedKeys = 0x200; // entries of dictionaries and sets sorted by key
constexpr uint16_t datesAsText = 0x400;
constexpr uint16_t objectsByReference = 0x1000; // every object but arrays as an ESC-marked address
constexpr uint16_t jsonExtras = 0x2000;         // bare keys, non-finite numbers, "_b64" buffers
constexpr uint16_t base64Buffers = 0x4000;

constexpr uint16_t hostJSON = JSON | compact;                // what the host receives
constexpr uint16_t fileJSON = JSON | sortedKeys;             // what files hold
constexpr uint16_t storedJSON = JSON | compact | sortedKeys; // records in databases
constexpr uint16_t digestJSON = storedJSON | base64Buffers;  // what digests are taken of

constexpr Syntax syntaxOf(uint16_t formatCode) {
    return static_cast<Syntax>(formatCode & syntaxMask);
}
} // namespace TextFormat

// Lays out the texts of a list's items: in one line, or a line each when they are long. Dictionaries, arrays,
// sets and XML nodes share it.
NN<BaseString> formatList(const std::vector<Owned<BaseString>>& items, uint16_t formatCode,
                          const char* opening, const char* closing, const char* separator);
