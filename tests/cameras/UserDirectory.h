// The settings directory of a test program. The process fixes it once, so each test starts by emptying it.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "foundation/paths/Directories.h"
#include "tests/TemporaryDirectory.h"

class UserDirectoryTest : public testing::Test {
 protected:
  UserDirectoryTest() {
    for (const auto& entry : std::filesystem::directory_iterator(directory())) std::filesystem::remove_all(entry);
  }

  static const std::filesystem::path& directory() {
    static const TemporaryDirectory temporary;
    static const bool is_set = (zell::SetUserAccessibleDirectory(temporary.path()), true);
    static_cast<void>(is_set);
    return temporary.path();
  }

  static void write(const std::string& name, const std::string& text) {
    std::ofstream(directory() / name, std::ios::binary) << text;
  }

  static std::string read(const std::string& name) {
    std::ifstream file(directory() / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
};
