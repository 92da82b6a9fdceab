#include "Platform/RuntimeTypeName.h"

#include <cstdlib>
#include <memory>
#include <string_view>

#include <cxxabi.h>

namespace {
std::string decodedName(const char* name) {
    const std::unique_ptr<char, decltype(&std::free)> decoded(
        abi::__cxa_demangle(name, nullptr, nullptr, nullptr), &std::free);
    return decoded ? decoded.get() : name;
}
} // namespace

std::string Platform::runtimeTypeName(const std::type_info& type) {
    return decodedName(type.name());
}

std::string Platform::readableSymbolName(const char* symbol) {
    // Without the prefix, the C function `f` would be decoded as the type `float`.
    return std::string_view(symbol).starts_with("_Z") ? decodedName(symbol) : symbol;
}
