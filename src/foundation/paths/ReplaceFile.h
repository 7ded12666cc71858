// Writing files that must survive: settings, calibrations and the like.
#pragma once

#include <filesystem>
#include <mutex>
#include <string_view>

namespace zell {

// Replaces the whole file in one step: whoever reads it, also after a crash, finds the old text or the new one.
// Follows links and keeps the mode of an existing file, and its owner where allowed. The folder must exist.
// Throws std::runtime_error "failed to open: " or "failed to update: " and the path; the old file is then untouched.
void WriteTextFile(const std::filesystem::path& path, std::string_view text);

// Everybody in this process who reads a file, changes the content and writes it back holds this lock meanwhile, so that
// no change is lost. It is one lock per file, whatever links and relative names lead there, and the thread that has it
// may take it again. WriteTextFile takes it by itself.
[[nodiscard]] std::unique_lock<std::recursive_mutex> LockFile(const std::filesystem::path& path);

}  // namespace zell
