#include "tracking/model/ArchiveEntry.h"

#include <algorithm>
#include <array>
#include <stdexcept>

namespace zell {

namespace {

constexpr char key_mask = 0x5a;

template <size_t size>
consteval std::array<char, size> scramble(const char (&text)[size]) {
  std::array<char, size> scrambled{};
  for (size_t i = 0; i < size; ++i) scrambled[i] = static_cast<char>(text[i] ^ key_mask ^ i);
  return scrambled;
}

// Scrambled, so that a look through the program's texts doesn't show it.
constexpr auto scrambled_key_text = scramble("vek.hand.models");

std::vector<uint8_t> load_resource_data(const ZellResource& resource) {
  const auto stream = resource.OpenStream(ArchivePayloadKey().data());
  if (!stream) throw std::runtime_error("failed to load resource data with provided key");
  const int64_t size = stream->available();
  if (size < 0) throw std::length_error("cannot create std::vector larger than max_size()");
  const std::string cut = "The archive ends before its entry " + resource.GetIdentity();
  if (static_cast<uint64_t>(size) < resource.size) throw std::runtime_error(cut);

  constexpr size_t piece_size = 16384;
  std::vector<uint8_t> data(static_cast<size_t>(size));
  for (size_t done = 0; done < data.size();) {
    const size_t piece = std::min(piece_size, data.size() - done);
    const int64_t count = stream->read(reinterpret_cast<char*>(data.data() + done), piece);
    if (count < 1) throw std::runtime_error(cut);
    done += static_cast<size_t>(count);
  }
  return data;
}

}  // namespace

const ResourceKey& ArchivePayloadKey() {
  static const ResourceKey key = [] {
    std::array<char, scrambled_key_text.size()> text;
    const volatile char mask = key_mask;  // or the compiler would unscramble it
    for (size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(scrambled_key_text[i] ^ mask ^ i);
    return ResourceKeyFromString(text.data());
  }();
  return key;
}

std::vector<uint8_t> ReadArchiveEntry(const IZellResourceLoader& loader, const std::string& name) {
  const std::shared_ptr<ZellResource> resource = loader.GetResource(name);
  return resource ? load_resource_data(*resource) : std::vector<uint8_t>();
}

}  // namespace zell
