// Writes the small part of the MP4 format that recordings use.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "cameras/recording/OutputFile.h"

namespace kr {

// The samples follow one another in the file as they are written. The index that finds them is kept in memory and goes
// to the end of the file; without it the file cannot be read. Sizes and offsets are 64 bits wide, since an hour of
// recording passes 4 GiB. Every sample lasts one tick of its track's clock.
class Mp4Writer {
 public:
  explicit Mp4Writer(const std::string& path);

  // Both give the number of the new track. Metadata tracks are told apart by a type of three letters.
  size_t add_jpeg_track(uint32_t ticks_per_second, uint32_t width, uint32_t height);
  size_t add_metadata_track(uint32_t ticks_per_second, const std::string& type);

  void write_sample(size_t track, std::span<const uint8_t> sample);
  // Drops the later samples of the track, which must be the last ones in the file.
  void keep_samples(size_t track, size_t count);
  void write_index();  // last; after a failure samples may be dropped and the call repeated
  void close() { file_.close(); }

 private:
  struct Track {
    uint32_t ticks_per_second;
    std::string handler;  // four characters
    uint32_t width = 0, height = 0;
    std::vector<uint32_t> sizes;
    std::vector<uint64_t> offsets;
  };
  class Boxes;
  std::vector<uint8_t> make_index() const;
  void write_track(Boxes& boxes, uint32_t id, const Track& track) const;
  static void write_media(Boxes& boxes, const Track& track);
  static void write_sample_entry(Boxes& boxes, const Track& track);
  static void write_sample_tables(Boxes& boxes, const Track& track);

  OutputFile file_;
  uint64_t data_start_ = 0;  // of the box that holds all samples
  std::vector<Track> tracks_;
};

}  // namespace kr
