#pragma once

#include "Core/IO/BaseFile.h"
#include "Platform/UniqueIdentifier.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

// The base of tests that work with files: a folder of its own for each test, read and written without the
// engine.
class FileTest : public testing::Test {
protected:
    FileTest() { std::filesystem::create_directories(folder_); }
    ~FileTest() override { std::filesystem::remove_all(folder_); }

    NN<BaseString> path(const std::string& name) const {
        return BaseString::stringWithText((folder_ / name).string());
    }
    void write(const std::string& name, const std::string& contents) const {
        std::filesystem::create_directories((folder_ / name).parent_path());
        std::ofstream(folder_ / name, std::ios::binary) << contents;
    }
    // "(none)" when there is no file.
    std::string read(const std::string& name) const {
        std::ifstream file(folder_ / name, std::ios::binary);
        return file ? std::string(std::istreambuf_iterator(file), {}) : "(none)";
    }
    // Every path below the folder, sorted, each with a space behind it; folders end in '/'.
    std::string tree() const {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_))
            names.insert(entry.path().string().substr(folder_.string().size() + 1) +
                         (entry.is_directory() && !entry.is_symlink() ? "/" : ""));
        std::string text;
        for (const std::string& name : names)
            text += name + ' ';
        return text;
    }

    const std::filesystem::path folder_ =
        std::filesystem::path(testing::TempDir()) / ("halcyra-" + Platform::uniqueIdentifier());

private:
    BaseAutoreleasePool pool_;
};
