// Feeds the package reader and opens every payload of what it accepts.
#include <cstdlib>
#include <stdexcept>

#include "foundation/packages/ZellResourceLoader.h"

namespace {

void read_payload(const ZellResource& resource, size_t package_size) {
  // Static, so that the key is derived once and not again for each payload.
  static const zell::ResourceKey key = zell::ResourceKeyFromString("key");
  // A small compressed payload can unpack to far more than its input, so reading stops after 1
  // MiB.
  constexpr size_t enough = 1 << 20;
  const auto stream = resource.OpenStream(key.data());
  char buffer[4096];
  size_t total = 0;
  int64_t got;
  while (total < enough && (got = stream->read(buffer, sizeof(buffer))) > 0) total += static_cast<size_t>(got);
  // Only an uncompressed payload has to deliver exactly the size in its header, which also cannot
  // exceed the package. Abort makes the fuzzer report a mismatch.
  if (resource.compression == ZellResource::CompressionNone && total < enough &&
      (total != resource.size || total > package_size))
    std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  ZellResourceLoader loader(std::make_shared<std::vector<std::string>>());
  try {
    loader.LoadFromMemory(data, size);
  } catch (const std::runtime_error&) {
    return 0;
  }
  // At most 20 payloads are opened, which bounds the time for an input with many resources.
  int left = 20;
  for (const auto& resource : loader.GetResources("*")) {
    if (left-- == 0) break;
    try {
      read_payload(*resource, size);
    } catch (const std::runtime_error&) {
    }
  }
  return 0;
}
