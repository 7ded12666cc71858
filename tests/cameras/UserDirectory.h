// The settings directory of a test program. The process fixes it once, so each test starts by emptying it.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "foundation/paths/Directories.h"
#include "tests/TemporaryDirectory.h"

class UserDirectoryTest : public testing::Test {
 protected:
  UserDirectoryTest() {
    for (const auto& entry : std::filesystem::directory_iterator(directory())) std::filesystem::remove_all(entry);
  }

  static const std::filesystem::path& directory() { return temporary().path(); }

  static void write(const std::string& name, const std::string& text) { temporary().write(name, text); }

  static std::string read(const std::string& name) { return temporary().read(name); }

 private:
  static const TemporaryDirectory& temporary() {
    static const TemporaryDirectory temporary;
    static const bool is_set = (zell::SetUserAccessibleDirectory(temporary.path()), true);
    static_cast<void>(is_set);
    return temporary;
  }
};
