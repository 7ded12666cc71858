#include "cameras/recording/Mp4Reader.h"

#include <strings.h>

#include <array>
#include <initializer_list>
#include <span>
#include <stdexcept>

#include "foundation/streams/BigEndian.h"

namespace kr {
namespace {

// No frame and no metadata comes near it.
constexpr uint32_t kLargestSample = 256u << 20;

template <typename T>
std::optional<T> read_number(const InputFile& file, uint64_t offset) {
  std::array<uint8_t, sizeof(T)> bytes;
  if (!file.read(offset, bytes)) return std::nullopt;
  return zell::load_big_endian<T>(bytes.data());
}

struct Box {
  std::array<char, 4> type;
  Mp4Range content;

  bool is(std::string_view name) const { return std::string_view(type.data(), type.size()) == name; }
};

// The box at the start of the range, which then begins behind it. None at the end, or when the box does not fit.
std::optional<Box> take_box(const InputFile& file, Mp4Range& range) {
  std::array<uint8_t, 16> head;
  const uint64_t left = range.end - range.begin;
  if (left < 8 || !file.read(range.begin, std::span(head).first(8))) return std::nullopt;
  uint64_t size = zell::load_big_endian<uint32_t>(head.data());
  uint64_t head_size = 8;
  if (size == 1) {
    head_size = 16;
    if (left < 16 || !file.read(range.begin, head)) return std::nullopt;
    size = zell::load_big_endian<uint64_t>(head.data() + 8);
  } else if (size == 0) {
    size = left;  // up to the end
  }
  if (size < head_size || size > left) return std::nullopt;

  Box box{{}, {range.begin + head_size, range.begin + size}};
  for (size_t i = 0; i < 4; ++i) box.type[i] = static_cast<char>(head[4 + i]);
  range.begin += size;
  return box;
}

// The content of the range's first box of the type; the range then begins behind it.
std::optional<Mp4Range> take_box(const InputFile& file, Mp4Range& range, std::string_view type) {
  while (const std::optional<Box> box = take_box(file, range)) {
    if (box->is(type)) return box->content;
  }
  return std::nullopt;
}

// The first box under the path of nested types.
std::optional<Mp4Range> find_box(const InputFile& file, Mp4Range range, std::initializer_list<std::string_view> path) {
  for (const std::string_view type : path) {
    const std::optional<Mp4Range> content = take_box(file, range, type);
    if (!content) return std::nullopt;
    range = *content;
  }
  return range;
}

}  // namespace

Mp4Track::Mp4Track(const InputFile& file, Mp4Range sample_tables) : file_(&file) {
  chunks_ = find_table(sample_tables, "stco", 4);
  if (chunks_.count == 0) {
    chunks_ = find_table(sample_tables, "co64", 8);
    wide_offsets_ = true;
  }
  runs_ = find_table(sample_tables, "stsc", 12);

  // The size table has one more field, and no entries when all samples are of one size.
  const std::optional<Mp4Range> sizes = find_box(file, sample_tables, {"stsz"});
  if (!sizes || sizes->end - sizes->begin < 12) return;
  common_size_ = read_number<uint32_t>(file, sizes->begin + 4).value_or(0);
  sizes_ = {sizes->begin + 12, read_number<uint32_t>(file, sizes->begin + 8).value_or(0)};
  if (common_size_ == 0 && sizes_.count > (sizes->end - sizes_.entries) / 4) sizes_.count = 0;
}

Mp4Track::Table Mp4Track::find_table(Mp4Range sample_tables, std::string_view type, uint64_t entry_size) const {
  const std::optional<Mp4Range> box = find_box(*file_, sample_tables, {type});
  if (!box || box->end - box->begin < 8) return {};
  const Table table{box->begin + 8, read_number<uint32_t>(*file_, box->begin + 4).value_or(0)};
  return table.count <= (box->end - table.entries) / entry_size ? table : Table{};
}

std::optional<uint32_t> Mp4Track::next_size() const {
  if (common_size_ != 0) return common_size_;
  return read_number<uint32_t>(*file_, sizes_.entries + uint64_t{4} * sample_);
}

bool Mp4Track::enter_next_chunk() {
  if (chunk_ == chunks_.count) return false;
  if (wide_offsets_)
    offset_ = read_number<uint64_t>(*file_, chunks_.entries + uint64_t{8} * chunk_).value_or(0);
  else
    offset_ = read_number<uint32_t>(*file_, chunks_.entries + uint64_t{4} * chunk_).value_or(0);
  ++chunk_;
  // A run begins at the chunk that it names, counted from 1.
  while (run_ < runs_.count) {
    const uint64_t run = runs_.entries + uint64_t{12} * run_;
    if (read_number<uint32_t>(*file_, run).value_or(0) > chunk_) break;
    samples_per_chunk_ = read_number<uint32_t>(*file_, run + 4).value_or(0);
    ++run_;
  }
  left_in_chunk_ = samples_per_chunk_;
  return left_in_chunk_ != 0;
}

bool Mp4Track::read_next(std::vector<uint8_t>& sample) {
  if (sample_ == sizes_.count) return false;
  while (left_in_chunk_ == 0) {
    if (!enter_next_chunk()) return false;
  }
  const uint32_t size = next_size().value_or(0);
  if (size == 0 || size > kLargestSample || offset_ > file_->size() || size > file_->size() - offset_) return false;
  // Samples that overlap would let a small file stand for any amount of images.
  if (delivered_ + size > file_->size()) return false;
  sample.resize(size);
  if (!file_->read(offset_, sample)) return false;
  ++sample_;
  --left_in_chunk_;
  offset_ += size;
  delivered_ += size;
  return true;
}

Mp4Reader::Mp4Reader(const std::string& path) : file_(path) {
  const std::optional<Mp4Range> index = find_box(file_, {0, file_.size()}, {"moov"});
  if (!index) throw std::runtime_error("Recording file without an index: " + path);
  index_ = *index;
}

Mp4Track Mp4Reader::find_track(const char* handler) const {
  Mp4Range rest = index_;
  while (const std::optional<Mp4Range> track = take_box(file_, rest, "trak")) {
    std::array<uint8_t, 12> description{};  // the last four bytes are the type
    const std::optional<Mp4Range> box = find_box(file_, *track, {"mdia", "hdlr"});
    if (!box || box->end - box->begin < description.size() || !file_.read(box->begin, description)) continue;
    if (::strncasecmp(reinterpret_cast<const char*>(description.data() + 8), handler, 4) != 0) continue;
    const std::optional<Mp4Range> tables = find_box(file_, *track, {"mdia", "minf", "stbl"});
    return tables ? Mp4Track(file_, *tables) : Mp4Track();
  }
  return {};
}

}  // namespace kr
