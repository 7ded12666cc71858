/*
 * Turns a CBOR sample into named fields whose values are converted on demand. The constructor
 * first walks the bytes with AnnouncedSizeCheck, then lets libcbor build the item tree, and keeps
 * one MetaField for each pair of the root map. The fields point into the tree that root_ owns, so
 * they must not be used after the map is gone. The conversions check an item's type before they
 * read its value, and their errors name the field's key.
 */
#include "cameras/recording/CborMetaMap.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <utility>

namespace kr {
namespace {

constexpr size_t kMatrixSize = 16;

[[noreturn]] void refuse_sample(size_t bytes_read) {
  throw std::runtime_error(fmt::format("Failed to load CBOR root. Bytes read: {}", bytes_read));
}

// Walks the first item of a sample. libcbor allocates what an array or map announces before it reads the elements, so
// that nine bytes could take gigabytes; the announced numbers must therefore fit the sample.
class AnnouncedSizeCheck {
 public:
  explicit AnnouncedSizeCheck(std::span<const uint8_t> sample) : sample_(sample) {}

  // Decodes one item per round with libcbor's streaming decoder, which reports containers through
  // the callbacks instead of building them. The walk ends when the outermost item is complete. For
  // the bytes 82 01 02, an array of two integers, missing_ goes from {1} to {0, 2}, then {0, 1},
  // then empty.
  void run() {
    cbor_callbacks callbacks = cbor_empty_callbacks;
    callbacks.array_start = [](void* self, size_t count) { static_cast<AnnouncedSizeCheck*>(self)->open(count, 1); };
    callbacks.map_start = [](void* self, size_t pairs) { static_cast<AnnouncedSizeCheck*>(self)->open(pairs, 2); };
    callbacks.indef_array_start = open_endless;
    callbacks.indef_map_start = open_endless;
    callbacks.byte_string_start = open_endless;
    callbacks.string_start = open_endless;
    // A tag is followed by exactly one item, so it is handled like a container of one.
    callbacks.tag = [](void* self, uint64_t) { static_cast<AnnouncedSizeCheck*>(self)->open(1, 1); };
    // A break closes the innermost container: the zero lets the loop in run remove it.
    callbacks.indef_break = [](void* self) { static_cast<AnnouncedSizeCheck*>(self)->missing_.back() = 0; };

    while (!missing_.empty()) {
      // Taken off before decoding, because the callback may put a new container on top, and the
      // count would then come off the wrong one.
      if (missing_.back() != kEndless) --missing_.back();
      const cbor_decoder_result result =
          cbor_stream_decode(sample_.data() + position_, sample_.size() - position_, &callbacks, this);
      // The sum runs over all containers, nested ones included, since each announced element needs
      // at least one byte of its own in the sample.
      const bool has_room = announced_ <= sample_.size() && ++items_ <= kMostItems;
      if (result.status != CBOR_DECODER_FINISHED || !has_room) refuse_sample(position_);
      position_ += result.read;
      while (!missing_.empty() && missing_.back() == 0) missing_.pop_back();
    }
  }

 private:
  static constexpr uint64_t kEndless = std::numeric_limits<uint64_t>::max();

  static void open_endless(void* self) { static_cast<AnnouncedSizeCheck*>(self)->missing_.push_back(kEndless); }

  void open(uint64_t count, uint64_t items_each) {
    if (count > sample_.size()) count = sample_.size() + 1;  // refused, without an overflow
    announced_ += count;
    missing_.push_back(count * items_each);
  }

  static constexpr uint64_t kMostItems = 100'000;  // each takes far more memory than its byte in the file

  std::span<const uint8_t> sample_;
  size_t position_ = 0;
  uint64_t announced_ = 0;
  uint64_t items_ = 0;
  std::vector<uint64_t> missing_{1};  // how many items each open container still waits for, the innermost last
};

}  // namespace

void MetaField::refuse_type() const {
  throw std::runtime_error(fmt::format("Unexpected value type for key: {}", key_));
}

// The limit keeps the callers' narrowing casts from losing bits. as_bool passes 255, so 0 is false
// and 1 to 255 are true, while CBOR's own true and false are no integers and are refused.
uint64_t MetaField::as_integer(uint64_t largest) const {
  if (!cbor_isa_uint(value_)) refuse_type();
  const uint64_t value = cbor_get_int(value_);
  if (value > largest) refuse_type();
  return value;
}

std::string MetaField::as_string() const {
  // libcbor keeps a string of indefinite length as separate chunks, so there would be no single
  // text to copy.
  if (!cbor_isa_string(value_) || !cbor_string_is_definite(value_)) refuse_type();
  return {reinterpret_cast<const char*>(cbor_string_handle(value_)), cbor_string_length(value_)};
}

std::array<float, 16> MetaField::as_matrix() const {
  return as_matrix(value_);
}

std::array<float, 16> MetaField::as_matrix(const cbor_item_t* item) const {
  if (!cbor_isa_array(item)) refuse_type();
  if (cbor_array_size(item) != kMatrixSize) {
    throw std::runtime_error(
        fmt::format("Unexpected cbor array size: expecting: {}, received: {}", kMatrixSize, cbor_array_size(item)));
  }
  std::array<float, 16> matrix;
  for (size_t i = 0; i < kMatrixSize; ++i) {
    const cbor_item_t* value = cbor_array_handle(item)[i];
    // libcbor gives simple values such as true and null the same type as floats, so the second
    // test sorts them out. Floats of each width pass and are narrowed to float.
    if (!cbor_isa_float_ctrl(value) || cbor_float_ctrl_is_ctrl(value)) refuse_type();
    matrix[i] = static_cast<float>(cbor_float_get_float(value));
  }
  return matrix;
}

std::vector<std::array<float, 16>> MetaField::as_matrices() const {
  if (!cbor_isa_array(value_)) refuse_type();
  std::vector<std::array<float, 16>> matrices;
  for (size_t i = 0; i < cbor_array_size(value_); ++i) matrices.push_back(as_matrix(cbor_array_handle(value_)[i]));
  return matrices;
}

CborMetaMap::CborMetaMap(std::span<const uint8_t> sample) {
  AnnouncedSizeCheck(sample).run();
  cbor_load_result result{};
  root_.reset(cbor_load(sample.data(), sample.size(), &result));
  if (!root_) refuse_sample(result.read);
  if (!cbor_isa_map(root_.get()) || !cbor_map_is_definite(root_.get()))
    throw std::runtime_error("CBOR root is not a map");

  for (const cbor_pair& pair : std::span(cbor_map_handle(root_.get()), cbor_map_size(root_.get()))) {
    if (!cbor_isa_string(pair.key) || !cbor_string_is_definite(pair.key))
      throw std::runtime_error("CBOR key is not a string");
    std::string key(reinterpret_cast<const char*>(cbor_string_handle(pair.key)), cbor_string_length(pair.key));
    if (pair.value == nullptr) throw std::runtime_error(fmt::format("MetaField value not present for key: {}", key));
    fields_.emplace_back(std::move(key), pair.value);
  }
}

// The result points into fields_ and is valid only as long as this map.
const MetaField* CborMetaMap::find(std::string_view key) const {
  const auto field = std::ranges::find(fields_, key, &MetaField::key);
  return field == fields_.end() ? nullptr : &*field;
}

const MetaField& CborMetaMap::at(std::string_view key) const {
  if (const MetaField* field = find(key)) return *field;
  throw std::runtime_error(fmt::format("Field not found: {}", key));
}

}  // namespace kr
