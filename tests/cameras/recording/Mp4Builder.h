// Builds MP4 files in the many layouts that the format allows, apart from the code under test.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

namespace kr {

using Sample = std::string;

// Turns lists of samples into the bytes of an MP4 file, with Mp4Layout choosing among equivalent
// arrangements. build() writes the type box, then samples and index in either order. Chunk offsets
// count from the start of the file, so index() must be told where the samples will lie. It walks
// the tracks in the same order as all_samples(), which the offsets rely on.
struct Mp4Layout {
  bool index_first = false;
  uint32_t samples_per_chunk = 1;  // the last chunk may hold fewer
  bool wide_offsets = false;
  bool wide_boxes = false;     // 64-bit sizes
  bool unknown_boxes = false;  // before every known one
  bool reversed_boxes = false;
};

class Mp4Builder {
 public:
  explicit Mp4Builder(Mp4Layout layout) : layout_(layout) {}

  void add_track(const std::string& handler, const std::vector<Sample>& samples) {
    tracks_.push_back({handler, samples});
  }

  std::string build() const {
    const std::string type = box("ftyp", "mp42" + word(0) + "isom");
    if (!layout_.index_first) {
      const std::string data = box("mdat", all_samples());
      // The samples end the data box, so subtracting their size leaves its header and any unknown
      // box before it counted. In the plain layout that is 20 + 8 = byte 28.
      return type + data + index(type.size() + data.size() - all_samples().size());
    }
    // Offsets have a fixed width, so an index made for offset 0 is as long as the final one.
    const size_t data_start = type.size() + index(0).size() + box("mdat", "").size();
    return type + index(data_start) + box("mdat", all_samples());
  }

 private:
  struct Track {
    std::string handler;
    std::vector<Sample> samples;
  };

  static std::string word(uint32_t value) {
    return {static_cast<char>(value >> 24), static_cast<char>(value >> 16), static_cast<char>(value >> 8),
            static_cast<char>(value)};
  }

  std::string box(const std::string& type, const std::string& content) const {
    // 13 bytes in all: size, type and five bytes that look like a known name, which mislead a
    // reader that searches instead of skipping by size.
    const std::string unknown = layout_.unknown_boxes && type != "ftyp" ? word(13) + "what" + "moov!" : "";
    const auto size = static_cast<uint32_t>(content.size());
    // A size of 1 announces a 64-bit size after the type, here with its upper half 0; the header
    // grows from 8 to 16 bytes.
    if (layout_.wide_boxes) return unknown + word(1) + type + word(0) + word(size + 16) + content;
    return unknown + word(size + 8) + type + content;
  }

  std::string boxes(std::vector<std::string> parts) const {
    if (layout_.reversed_boxes) std::reverse(parts.begin(), parts.end());
    std::string joined;
    for (const std::string& part : parts) joined += part;
    return joined;
  }

  // Track after track, so that chunks of one track lie side by side.
  std::string all_samples() const {
    std::string bytes;
    for (const Track& track : tracks_) {
      for (const Sample& sample : track.samples) bytes += sample;
    }
    return bytes;
  }

  std::string index(size_t offset) const {
    std::vector<std::string> parts;
    for (const Track& track : tracks_) {
      const std::string handler = box("hdlr", word(0) + word(0) + track.handler + std::string(13, '\0'));
      const std::string media = box("minf", box("stbl", boxes(tables(track, offset))));
      parts.push_back(box("trak", box("mdia", boxes({handler, media}))));
      for (const Sample& sample : track.samples) offset += sample.size();
    }
    return box("moov", boxes(parts));
  }

  std::vector<std::string> tables(const Track& track, size_t offset) const {
    const auto count = static_cast<uint32_t>(track.samples.size());
    const uint32_t per_chunk = layout_.samples_per_chunk;
    const uint32_t full_chunks = count / per_chunk, rest = count % per_chunk;

    // Each run holds its first chunk, the samples per chunk and a description number. Five samples
    // in chunks of two give (1, 2, 1) and (3, 1, 1); a lone sample gives just (1, 1, 1).
    // samples_per_chunk must not be 0.
    std::string runs = word(1) + word(per_chunk) + word(1);
    if (rest != 0 && full_chunks != 0) runs += word(full_chunks + 1) + word(rest) + word(1);
    if (rest != 0 && full_chunks == 0) runs = word(1) + word(rest) + word(1);

    std::string offsets, sizes;
    bool same_size = true;
    for (uint32_t i = 0; i < count; ++i) {
      if (i % per_chunk == 0) offsets += (layout_.wide_offsets ? word(0) : "") + word(static_cast<uint32_t>(offset));
      offset += track.samples[i].size();
      sizes += word(static_cast<uint32_t>(track.samples[i].size()));
      same_size &= track.samples[i].size() == track.samples[0].size();
    }
    // A common size replaces the list. Since 0 means that a list follows, samples that are all
    // empty are listed.
    const uint32_t common_size = same_size && count != 0 ? static_cast<uint32_t>(track.samples[0].size()) : 0;
    return {box("stsz", word(0) + word(common_size) + word(count) + (common_size == 0 ? sizes : "")),
            box("stsc", word(0) + word(static_cast<uint32_t>(runs.size() / 12)) + runs),
            box(layout_.wide_offsets ? "co64" : "stco", word(0) + word(full_chunks + (rest != 0)) + offsets)};
  }

  Mp4Layout layout_;
  std::vector<Track> tracks_;
};

}  // namespace kr
