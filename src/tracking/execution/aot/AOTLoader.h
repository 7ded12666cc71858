// Opens the bytes of a model library with the dynamic loader, which takes only files.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace zell::aot {

// Deletes the library files that processes which ended early have left in the temporary directory. A library that is
// open does not need its file any more.
void remove_stale_temporary_files();

// An open model library. Its functions must not be used after it is gone. Each library has a file of its own: two over
// one file would share their global variables.
class AOTLibrary {
 public:
  // False when the file can't be written. Throws std::runtime_error when it can't be opened as a library.
  bool load_from_data(const std::vector<uint8_t>& bytes);

  // 3, or 1 for the first generation; -1 when nothing is open. Throws std::runtime_error for anything but a model
  // library.
  int32_t get_api_version() const;
  int32_t get_abi_version() const;  // of the first generation; -1 without one

  // Null when the library exports no such function.
  template <typename Function>
  Function* find_symbol(const char* name) const {
    return reinterpret_cast<Function*>(find_address(name));
  }

 private:
  struct RemoveFile {
    void operator()(const std::filesystem::path* path) const;
  };
  struct CloseLibrary {
    void operator()(void* handle) const;
  };
  void* find_address(const char* name) const;

  std::unique_ptr<const std::filesystem::path, RemoveFile> file_;
  std::unique_ptr<void, CloseLibrary> handle_;  // closes before the file goes
};

}  // namespace zell::aot
