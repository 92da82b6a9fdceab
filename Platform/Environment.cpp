#include "Platform/Environment.h"

#include <cstdlib>
#include <filesystem>
#include <system_error>

#include <dlfcn.h>
#include <link.h>

std::optional<std::string> Platform::environmentVariable(const std::string& name) {
    const char* const value = std::getenv(name.c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

std::string Platform::modulePathForAddress(const void* address) {
    Dl_info symbol;
    void* module = nullptr;
    if (!dladdr1(address, &symbol, &module, RTLD_DL_LINKMAP))
        return {};
    // The program itself has no name here, and the one it was started by need not lead to it.
    const std::string name = static_cast<const link_map*>(module)->l_name;
    return name.empty() ? programPath() : absolutePath(name);
}

std::string Platform::absolutePath(const std::string& path) {
    std::error_code error; // leaves the path empty
    return std::filesystem::absolute(path, error).string();
}

std::string Platform::programPath() {
    std::error_code error; // leaves the path empty
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}
