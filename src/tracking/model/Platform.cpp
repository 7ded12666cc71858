#include "tracking/model/Platform.h"

#include "tracking/execution/AvailableEngines.h"

namespace zell {

Platform Platform::Current() {
  Platform platform{"Linux", "2.31", "arm64", {}, available_execution_engines()};
#ifdef __x86_64__
  platform.arch = "x86_64";
  if (__builtin_cpu_supports("avx")) platform.extensions.emplace_back("avx");
#endif
  return platform;
}

}  // namespace zell
