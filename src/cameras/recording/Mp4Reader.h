// Reads the samples of MP4 files, whoever wrote them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cameras/recording/InputFile.h"

namespace kr {

// A range of the file: the content of a box.
struct Mp4Range {
  uint64_t begin = 0, end = 0;
};

// The samples of one track, first to last. The tables that find them stay in the file and are read entry by entry, so
// that a hostile file cannot ask for memory.
class Mp4Track {
 public:
  Mp4Track() = default;  // without samples
  Mp4Track(const InputFile& file, Mp4Range sample_tables);

  // False when there is no further sample, or when it is empty or not in the file.
  bool read_next(std::vector<uint8_t>& sample);

 private:
  struct Table {
    uint64_t entries = 0;  // where they begin
    uint32_t count = 0;
  };
  Table find_table(Mp4Range sample_tables, std::string_view type, uint64_t entry_size) const;
  std::optional<uint32_t> next_size() const;
  bool enter_next_chunk();

  const InputFile* file_ = nullptr;
  Table sizes_, chunks_, runs_;  // a run is a row of chunks with equally many samples
  uint32_t common_size_ = 0;     // of all samples; 0 when the table holds the sizes
  bool wide_offsets_ = false;

  uint32_t sample_ = 0, chunk_ = 0, run_ = 0;  // how many were entered so far
  uint32_t left_in_chunk_ = 0, samples_per_chunk_ = 0;
  uint64_t offset_ = 0;     // of the next sample
  uint64_t delivered_ = 0;  // bytes
};

class Mp4Reader {
 public:
  explicit Mp4Reader(const std::string& path);  // throws when the file is missing or has no index

  uint64_t size() const { return file_.size(); }
  // The first track of the type, a four-character handler in any letter case. A missing one has no samples.
  Mp4Track find_track(const char* handler) const;

 private:
  InputFile file_;
  Mp4Range index_;
};

}  // namespace kr
