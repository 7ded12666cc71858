// Which kinds of execution engines this process may use.
#pragma once

#include <cstdlib>
#include <string>
#include <vector>

namespace zell {

// "tflite" and "aot", without those that ZELL_NO_TFLITE and ZELL_NO_AOT switch off. The environment is read once, by
// the server's start-up code.
inline const std::vector<std::string>& available_execution_engines() {
  static const std::vector<std::string> engines = [] {
    std::vector<std::string> names;
    if (!std::getenv("ZELL_NO_TFLITE")) names.emplace_back("tflite");
    if (!std::getenv("ZELL_NO_AOT")) names.emplace_back("aot");
    return names;
  }();
  return engines;
}

}  // namespace zell
