#pragma once

#include <string>
#include <typeinfo>

namespace Platform {
// The name of a type as the source code writes it, for messages.
std::string runtimeTypeName(const std::type_info& type);

// The signature of a function from its name in a symbol table; a name that the compiler hasn't encoded stays.
std::string readableSymbolName(const char* symbol);
} // namespace Platform
