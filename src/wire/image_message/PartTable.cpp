/*
 * Writes and reads the part table as a row of 32-bit words in the machine's byte order: the magic,
 * a word with length and version, then the counted buffers and the counted sections. Decoding
 * checks each count before it is used, and yields a table only if everything fits exactly.
 */
#include "wire/image_message/PartTable.h"

#include <cstring>

namespace zell {

namespace {

constexpr uint32_t magic = 0x73A94127;
constexpr uint32_t version = 1;
constexpr size_t preamble_size = 8;  // the magic, then the size of the rest with the version above it
constexpr size_t largest_table = 260;  // less than the maxima of buffers and sections need together

}  // namespace

vek::net::DataBuffer PartTable::encode() const {
  // The second word stays 0 until the size of the whole part is known.
  std::vector<uint32_t> words{magic, 0, static_cast<uint32_t>(buffers.size())};
  for (const Buffer& buffer : buffers) words.insert(words.end(), {buffer.type, buffer.size});
  words.push_back(static_cast<uint32_t>(sections.size()));
  for (const Section& section : sections) words.insert(words.end(), {section.buffer, section.offset, section.size});

  vek::net::DataBuffer part(words.size() * sizeof(uint32_t));
  // One buffer and three sections make 15 words or 60 bytes, so the low half holds 52 and the word
  // is 52 + 65,536 = 65,588.
  words[1] = static_cast<uint32_t>(part.size() - preamble_size) | version << 16;
  std::memcpy(part.data(), words.data(), part.size());
  return part;
}

std::optional<PartTable> PartTable::decode(const vek::net::DataView& part) {
  // At least eight bytes ensure that words[0] and words[1] exist.
  if (part.size < preamble_size || part.size > largest_table || part.size % sizeof(uint32_t) != 0) return std::nullopt;
  std::vector<uint32_t> words(part.size / sizeof(uint32_t));
  std::memcpy(words.data(), part.data, part.size);
  if (words[0] != magic || words[1] != ((part.size - preamble_size) | version << 16)) return std::nullopt;

  size_t at = 2;
  const auto next = [&] { return at < words.size() ? words[at++] : 0; };  // 0 is a count that ends it, too
  PartTable table;
  const size_t buffer_count = next();
  if (buffer_count < 1 || buffer_count > kMaximumBuffers) return std::nullopt;
  for (size_t i = 0; i < buffer_count; ++i) {
    const uint32_t type = next();
    table.buffers.push_back({type, next()});
  }
  const size_t section_count = next();
  if (section_count < 1 || section_count > kMaximumSections) return std::nullopt;
  // Words left over are refused as well as missing ones, which keeps the indices below in range.
  if (words.size() - at != 3 * section_count) return std::nullopt;
  for (size_t i = 0; i < section_count; ++i) {
    const Section section{words[at + 3 * i], words[at + 3 * i + 1], words[at + 3 * i + 2]};
    if (section.buffer >= buffer_count) return std::nullopt;
    const uint32_t room = table.buffers[section.buffer].size;
    // The first test keeps the subtraction from wrapping, as offset + size might in 32 bits. With
    // room for 100, offset 60 allows size 40 but not 41.
    if (section.offset >= room || section.size > room - section.offset) return std::nullopt;
    table.sections.push_back(section);
  }
  return table;
}

}  // namespace zell
