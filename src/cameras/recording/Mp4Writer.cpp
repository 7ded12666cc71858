/*
 * Writes an MP4 file in one pass: a type box, one data box that takes the samples of all tracks as
 * they come, and behind it the index. Only sizes and offsets of the samples stay in memory, and
 * the index is built from them. Tracks are added first, then samples are written, and write_index
 * follows the last sample. The size of the data box is unknown until then and is filled in
 * afterwards.
 */
#include "cameras/recording/Mp4Writer.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "foundation/streams/BigEndian.h"

namespace kr {
namespace {

using namespace std::string_view_literals;

constexpr uint32_t kMovieTicksPerSecond = 1000;
constexpr uint8_t kJpegObjectType = 0x6C;
// The letters "und" as 21, 14 and 4, in five bits each, make 0x55C4; the lower half of the word
// stays zero.
constexpr uint32_t kLanguageUndetermined = 0x55C40000;

// Each sample lasts one tick of its track. 45 samples at 90 ticks per second give 500 at 1000;
// dividing first would give 0. Longer times stop at the largest 32-bit value.
uint32_t duration(uint64_t samples, uint32_t ticks_per_second, uint32_t wanted_ticks_per_second) {
  const uint64_t ticks = samples * wanted_ticks_per_second / ticks_per_second;
  return static_cast<uint32_t>(std::min<uint64_t>(ticks, std::numeric_limits<uint32_t>::max()));
}

}  // namespace

// Bytes of nested boxes. A box's size is filled in when it ends.
class Mp4Writer::Boxes {
 public:
  template <typename Content>
  void box(std::string_view type, Content&& content) {
    // A position and not a pointer, since the content may make the vector reallocate. Nested calls
    // each keep their own start, and a size counts its eight head bytes and all inner boxes.
    const size_t start = bytes_.size();
    word(0);
    text(type);
    content();
    if (bytes_.size() - start > std::numeric_limits<uint32_t>::max()) throw std::runtime_error("MP4 box too large");
    const auto size = static_cast<uint32_t>(bytes_.size() - start);
    for (size_t i = 0; i < 4; ++i) bytes_[start + i] = static_cast<uint8_t>(size >> (24 - 8 * i));
  }
  // A box that begins with version 0 and flags.
  template <typename Content>
  void full_box(std::string_view type, uint32_t flags, Content&& content) {
    box(type, [&] {
      // The version is the top byte of this word, so flags must stay below 2^24.
      word(flags);
      content();
    });
  }

  void byte(uint8_t value) { bytes_.push_back(value); }
  void half(uint16_t value) { zell::append_big_endian(bytes_, value); }
  void word(uint32_t value) { zell::append_big_endian(bytes_, value); }
  void wide(uint64_t value) { zell::append_big_endian(bytes_, value); }
  void zeros(size_t count) { bytes_.resize(bytes_.size() + count); }
  void text(std::string_view value) {
    for (const char character : value) byte(static_cast<uint8_t>(character));
  }
  void unit_matrix() {
    for (const uint32_t value : {0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000}) word(value);
  }

  std::vector<uint8_t> take() { return std::move(bytes_); }

 private:
  std::vector<uint8_t> bytes_;
};

Mp4Writer::Mp4Writer(const std::string& path) : file_(path) {
  Boxes boxes;
  boxes.box("ftyp", [&] {
    boxes.text("mp42");
    boxes.word(0);
    boxes.text("mp42isom");
  });
  const std::vector<uint8_t> file_type = boxes.take();
  file_.append(file_type);
  // Where the data box begins: at 24, behind a type box of 8 + 4 + 4 + 8 bytes. Its own head takes
  // 16 more, so the first sample lies at 40.
  data_start_ = file_.size();

  std::vector<uint8_t> data_box;
  zell::append_big_endian<uint32_t>(data_box, 1);  // the size follows the type, in 64 bits
  for (const char letter : "mdat"sv) data_box.push_back(static_cast<uint8_t>(letter));
  // The size of the head alone, which makes a valid empty box until write_index puts in the real
  // one.
  zell::append_big_endian<uint64_t>(data_box, 16);
  file_.append(data_box);
}

size_t Mp4Writer::add_jpeg_track(uint32_t ticks_per_second, uint32_t width, uint32_t height) {
  tracks_.push_back({ticks_per_second, "vide", width, height, {}, {}});
  return tracks_.size() - 1;
}

// The width of 0 marks the track as metadata for write_media and write_sample_entry. The handler
// field has four bytes, so a type of three letters gets a zero behind it.
size_t Mp4Writer::add_metadata_track(uint32_t ticks_per_second, const std::string& type) {
  tracks_.push_back({ticks_per_second, type + '\0', 0, 0, {}, {}});
  return tracks_.size() - 1;
}

void Mp4Writer::write_sample(size_t track, std::span<const uint8_t> sample) {
  Track& target = tracks_.at(track);
  if (sample.size() > std::numeric_limits<uint32_t>::max()) throw std::runtime_error("MP4 sample too large");
  // Taken before the append, which moves the end. The tables grow only after it succeeds, so a
  // failed write leaves no entry for the sample.
  const uint64_t offset = file_.size();
  file_.append(sample);
  target.offsets.push_back(offset);
  target.sizes.push_back(static_cast<uint32_t>(sample.size()));
}

// Cuts the file at the first sample to go, and with it whatever any track wrote later. The caller
// must therefore shorten the other tracks to match.
void Mp4Writer::keep_samples(size_t track, size_t count) {
  Track& target = tracks_.at(track);
  if (count >= target.sizes.size()) return;
  // A call for another track may already have cut the file further down; truncating to a later
  // offset would lengthen it again.
  if (target.offsets[count] < file_.size()) file_.truncate(target.offsets[count]);
  target.sizes.resize(count);
  target.offsets.resize(count);
}

void Mp4Writer::write_index() {
  // The data box ends where the index begins. With 1000 bytes of samples the end is 1040 and the
  // size 1016, head included.
  const uint64_t data_end = file_.size();
  file_.append(make_index());
  std::vector<uint8_t> size;
  zell::append_big_endian<uint64_t>(size, data_end - data_start_);
  // Skips the 32-bit size and the type. Written last, when the index is already in the file.
  file_.overwrite(data_start_ + 8, size);
}

std::vector<uint8_t> Mp4Writer::make_index() const {
  // The movie lasts as long as its longest track, so all are first brought to the same ticks.
  uint32_t longest = 0;
  for (const Track& track : tracks_)
    longest = std::max(longest, duration(track.sizes.size(), track.ticks_per_second, kMovieTicksPerSecond));

  Boxes boxes;
  boxes.box("moov", [&] {
    boxes.full_box("mvhd", 0, [&] {
      boxes.zeros(8);  // creation and modification time
      boxes.word(kMovieTicksPerSecond);
      boxes.word(longest);
      boxes.word(0x10000);  // normal rate
      boxes.half(0x100);    // full volume
      boxes.zeros(10);
      boxes.unit_matrix();
      boxes.zeros(24);
      boxes.word(static_cast<uint32_t>(tracks_.size()) + 1);  // the next track's id
    });
    // An object descriptor that asks nothing of the player.
    boxes.full_box("iods", 0, [&] { boxes.text("\x10\x07\x00\x4F\xFF\xFF\xFF\x7F\xFF"sv); });
    // Ids in the file count from 1, while the numbers that callers hold are positions from 0.
    uint32_t id = 0;
    for (const Track& track : tracks_) write_track(boxes, ++id, track);
  });
  return boxes.take();
}

void Mp4Writer::write_track(Boxes& boxes, uint32_t id, const Track& track) const {
  boxes.box("trak", [&] {
    constexpr uint32_t kEnabled = 1, kInMovie = 2;
    boxes.full_box("tkhd", kEnabled | kInMovie, [&] {
      boxes.zeros(8);  // creation and modification time
      boxes.word(id);
      boxes.zeros(4);
      boxes.word(duration(track.sizes.size(), track.ticks_per_second, kMovieTicksPerSecond));
      boxes.zeros(16);
      boxes.unit_matrix();
      // Fixed point with 16 bits behind the point: 640 becomes 0x02800000.
      boxes.word(track.width << 16);
      boxes.word(track.height << 16);
    });
    boxes.box("mdia", [&] { write_media(boxes, track); });
  });
}

void Mp4Writer::write_media(Boxes& boxes, const Track& track) {
  boxes.full_box("mdhd", 0, [&] {
    boxes.zeros(8);  // creation and modification time
    boxes.word(track.ticks_per_second);
    // In the track's own ticks, unlike the duration in tkhd, so it equals the number of samples.
    boxes.word(duration(track.sizes.size(), track.ticks_per_second, track.ticks_per_second));
    boxes.word(kLanguageUndetermined);
  });
  boxes.full_box("hdlr", 0, [&] {
    boxes.zeros(4);
    boxes.text(track.handler);
    boxes.zeros(13);  // and an empty name
  });
  boxes.box("minf", [&] {
    if (track.width != 0)
      boxes.full_box("vmhd", 1, [&] { boxes.zeros(8); });
    else
      boxes.full_box("nmhd", 0, [] {});
    boxes.box("dinf", [&] {
      boxes.full_box("dref", 0, [&] {
        boxes.word(1);
        boxes.full_box("url ", 1, [] {});  // the samples are in this file
      });
    });
    boxes.box("stbl", [&] {
      boxes.full_box("stsd", 0, [&] {
        boxes.word(1);
        write_sample_entry(boxes, track);
      });
      write_sample_tables(boxes, track);
    });
  });
}

void Mp4Writer::write_sample_entry(Boxes& boxes, const Track& track) {
  if (track.width == 0) {
    boxes.box("mett", [&] {
      boxes.zeros(6);
      // Points to the first and only entry of dref, which says that the data is in this file.
      boxes.half(1);
      // An empty encoding comes before the type. The sv suffix keeps the zeros; a plain literal
      // would end at the first.
      boxes.text("\0application/cbor\0"sv);
    });
    return;
  }
  boxes.box("mp4v", [&] {
    boxes.zeros(6);
    boxes.half(1);
    boxes.zeros(16);
    boxes.half(static_cast<uint16_t>(track.width));
    boxes.half(static_cast<uint16_t>(track.height));
    boxes.word(0x480000);  // 72 dots per inch, both ways
    boxes.word(0x480000);
    boxes.zeros(4);
    boxes.half(1);  // frame per sample
    boxes.zeros(32);
    boxes.half(24);  // bits per pixel, as the format demands
    boxes.half(0xFFFF);
    boxes.full_box("esds", 0, [&] {
      // The lengths are counted by hand: 3 bytes here, 15 for the decoder part with its own head,
      // and 3 at the end make 21. The decoder's 13 are 1 + 1 + 11. A change to either part must
      // correct them.
      boxes.text("\x03\x15\x00\x00\x00"sv);  // stream descriptor, 21 bytes
      boxes.text("\x04\x0D"sv);              // decoder, 13 bytes
      boxes.byte(kJpegObjectType);
      boxes.byte(0x11);  // a visual stream
      boxes.zeros(11);   // buffer size and bit rates unknown
      boxes.text("\x06\x01\x02"sv);
    });
  });
}

// One sample in each chunk.
void Mp4Writer::write_sample_tables(Boxes& boxes, const Track& track) {
  // Stands for the offsets too, since write_sample and keep_samples change both lists together.
  const auto count = static_cast<uint32_t>(track.sizes.size());
  boxes.full_box("stts", 0, [&] {
    boxes.word(count == 0 ? 0 : 1);
    if (count == 0) return;
    // One run covers the whole track: all samples last one tick.
    boxes.word(count);
    boxes.word(1);
  });
  boxes.full_box("stsc", 0, [&] {
    boxes.word(count == 0 ? 0 : 1);
    if (count == 0) return;
    // From chunk 1 on, one sample per chunk, with the first description. This single entry serves
    // any number of chunks.
    boxes.word(1);
    boxes.word(1);
    boxes.word(1);
  });
  boxes.full_box("stsz", 0, [&] {
    boxes.word(0);  // the sizes differ
    boxes.word(count);
    for (const uint32_t size : track.sizes) boxes.word(size);
  });
  // Samples of one track are not neighbours in the file, so each needs its own offset, in 64 bits
  // for files beyond 4 GiB.
  boxes.full_box("co64", 0, [&] {
    boxes.word(count);
    for (const uint64_t offset : track.offsets) boxes.wide(offset);
  });
}

}  // namespace kr
