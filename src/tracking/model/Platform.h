// What a model may ask of the machine that it runs on.
#pragma once

#include <string>
#include <vector>

namespace zell {

struct Platform {
  std::string os;
  std::string os_api_version;  // shown in messages; no model is measured against it
  std::string arch;            // "arm64" or "x86_64"
  std::vector<std::string> extensions;
  std::vector<std::string> engines;

  // The machine that this process runs on.
  static Platform Current();
};

}  // namespace zell
