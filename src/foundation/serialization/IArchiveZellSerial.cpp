/*
 * Decodes one root object, and the objects reachable from it, out of a byte stream into memory
 * that the caller and the allocators supply. deserialize_into registers and queues the root, then
 * reads one record for each queued object; the serializers call back into the read methods, and a
 * reference with a new number queues its object in turn. objects_ maps numbers to addresses and
 * notes what the archive still has to destroy, while position_ counts the bytes consumed. An
 * archive serves one root: deserialize_into ends by emptying the registry, with the constructor's
 * entry for null.
 */
#include "foundation/serialization/IArchiveZellSerial.h"

#include <algorithm>
#include <stdexcept>
#include <string>

#include "foundation/serialization/Descriptor.h"
#include "foundation/serialization/WireType.h"
#include "foundation/streams/StreamAdapters.h"

namespace zell {

namespace {

constexpr size_t piece_size = 64 * 1024;
constexpr uint32_t root_number = 1;

[[noreturn]] void throw_end_of_file() {
  throw std::runtime_error("End of file reached prematurely");
}

void* field_address(void* object, const descriptor::entry& field) {
  return static_cast<char*>(object) + field.offset;
}

}  // namespace

IArchiveZellSerial::IArchiveZellSerial(IInputStream& stream) : stream_(&stream), size_(stream.available()) {
  // Number 0 finds this entry, so a null reference takes the path of a known object and yields a
  // null pointer.
  objects_.try_emplace(0);
}

// The stream is used before owned_ takes it over; the move changes its owner, not its address, so
// stream_ stays valid.
IArchiveZellSerial::IArchiveZellSerial(std::unique_ptr<IInputStream> stream) : IArchiveZellSerial(*stream) {
  owned_ = std::move(stream);
}

IArchiveZellSerial::IArchiveZellSerial(std::istream& stream)
    : IArchiveZellSerial(std::make_unique<InputStreamAdapter>(stream)) {}

IArchiveZellSerial::~IArchiveZellSerial() {
  run_cleanups();
}

// Reading bytes

void IArchiveZellSerial::require(uint64_t count) const {
  if (size_ < 0) return;
  const auto size = static_cast<uint64_t>(size_);
  // With position_ > size ruled out, the difference cannot wrap, whereas position_ + count could
  // for a huge count.
  if (position_ > size || count > size - position_) throw_end_of_file();
}

void IArchiveZellSerial::read_bytes(void* data, uint64_t count) {
  uint64_t done = 0;
  // A stream may hand over less than was asked, so this goes on until the count is met; 0 or less
  // means the end.
  while (done < count) {
    const int64_t got = stream_->read(static_cast<char*>(data) + done, count - done);
    if (got <= 0) throw_end_of_file();
    done += static_cast<uint64_t>(got);
    position_ += static_cast<uint64_t>(got);
  }
}

void IArchiveZellSerial::skip(uint64_t count) {
  stream_->skip(count);
  position_ += count;
}

void IArchiveZellSerial::skip_exactly(uint64_t count) {
  const int64_t skipped = std::max<int64_t>(stream_->skip(count), 0);
  position_ += static_cast<uint64_t>(skipped);
  count -= static_cast<uint64_t>(skipped);
  // Some streams, such as decompressing ones, can only be read.
  char scratch[1024];
  while (count > 0) {
    const uint64_t piece = std::min<uint64_t>(count, sizeof(scratch));
    read_bytes(scratch, piece);
    count -= piece;
  }
}

uint64_t IArchiveZellSerial::read_varint() {
  uint64_t value = 0;
  // Ten groups of seven bits, lowest first; the tenth is shifted by 63, so just its lowest bit
  // still fits.
  for (int shift = 0; shift < 70; shift += 7) {
    const auto byte = read_value<uint8_t>();
    value |= uint64_t{byte & 0x7Fu} << shift;
    if (byte < 0x80) return value;
  }
  throw std::runtime_error("A number has more than ten bytes");
}

uint64_t IArchiveZellSerial::read_length_after(uint64_t key) {
  switch (wire_type_of(key)) {
    case WireType::counted:
      return read_varint();
    case WireType::eight_bytes:
      return 8;
    case WireType::four_bytes:
      return 4;
    default:
      return 0;
  }
}

void IArchiveZellSerial::read_array(const std::function<void*(uint32_t)>& allocate, uint8_t element_size) {
  const auto count = read_value<uint32_t>();
  require(uint64_t{count} * element_size);
  // When the input's length is unknown, the count has to earn its memory piece by piece.
  const uint64_t piece = size_ >= 0 ? count : piece_size;
  uint64_t done = 0;
  // The body runs once even for count 0, so that allocate(0) can empty the destination.
  do {
    const uint64_t next = std::min<uint64_t>(count, done + piece);
    auto* data = static_cast<char*>(allocate(static_cast<uint32_t>(next)));
    read_bytes(data + done * element_size, (next - done) * element_size);
    done = next;
  } while (done < count);
}

// Reading values that consist of others

void IArchiveZellSerial::read_descriptor(const descriptor& type, void* object, uint64_t length) {
  require(length);
  const uint64_t start = position_;
  for (const auto& field : type.positional()) field.serializer->deserialize(*this, field_address(object, field), 0);
  if (length == 0) return;

  while (position_ - start < length) {
    const uint64_t key = read_varint();
    if (!is_wire_type(wire_type_of(key))) throw std::runtime_error("Unexpected type field encountered");
    const uint64_t field_length = read_length_after(key);
    require(field_length);
    // Unknown identifiers are stepped over. A varint announces no length, so it has to be read to
    // find its end.
    if (const auto* field = type.find(key >> 3))
      field->serializer->deserialize(*this, field_address(object, *field), field_length);
    else if (wire_type_of(key) == WireType::varint)
      read_varint();
    else
      skip_exactly(field_length);
  }
  const uint64_t read = position_ - start;
  if (read > length)
    throw std::runtime_error("Deserialization error, read " + std::to_string(read) + " bytes and expected to read " +
                             std::to_string(length) + " bytes");
}

void IArchiveZellSerial::read_sequence(IArrayAppender& sequence) {
  const auto word = read_value<uint32_t>();
  const uint32_t count = word & ~elements_have_lengths;
  // An element costs at least one byte, of its own or of its length, so a count above the bytes
  // left cannot be true.
  require(count);
  sequence.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    const uint64_t length = word & elements_have_lengths ? read_varint() : 0;
    require(length);
    sequence.serializer.deserialize(*this, sequence.append(), length);
  }
}

void IArchiveZellSerial::read_dictionary(IDictionaryInserter& dictionary) {
  const auto count = read_value<uint32_t>();
  for (uint32_t i = 0; i < count; ++i) {
    // The key has to be complete before insert(), which files the value under it.
    dictionary.key_serializer.deserialize(*this, dictionary.key_storage(), 0);
    dictionary.value_serializer.deserialize(*this, dictionary.insert(), 0);
  }
}

// Objects that refer to each other

void IArchiveZellSerial::deserialize_into(const field_serializer& serializer, void* object, CleanupList* cleanups) {
  objects_[root_number] = {&serializer, object, nullptr, nullptr};
  pending_.push_back({&serializer, object});
  while (!pending_.empty()) {
    // The entry's length is not checked against the input: a package counts payloads that are not read here.
    const uint64_t length = read_length_after(read_varint());
    // Copied and removed first, since deserialize may append to the queue. The number in the key
    // is not used: records match queued objects by order alone.
    const Pending next = pending_.front();
    pending_.pop_front();
    next.serializer->deserialize(*this, next.object, length);
  }

  if (cleanups) {
    for (auto& [number, entry] : objects_) {
      if (!entry.cleanup) continue;
      cleanups->add(entry.object, entry.cleanup);
      entry.cleanup = nullptr;
    }
  }
  // True means that no list was given and plain pointers led to new objects; these are destroyed
  // before the throw.
  if (run_cleanups())
    throw std::runtime_error(
        "Attempted to perform an allocator-free deserialization on a stream whose types are not completely responsible "
        "for their own cleanup");
}

// Empties the registry. Returns whether there was an object that only the archive answered for.
bool IArchiveZellSerial::run_cleanups() {
  bool any = false;
  for (auto& [number, entry] : objects_) {
    if (!entry.cleanup) continue;
    entry.cleanup(entry.object);
    any = true;
  }
  objects_.clear();
  return any;
}

// Null when the number is new. The same number must not stand for objects of two types.
IArchiveZellSerial::Object* IArchiveZellSerial::find_object(uint32_t number, const field_serializer& serializer) {
  const auto found = objects_.find(number);
  if (found == objects_.end()) return nullptr;
  // Serializers are compared by address, so a type needs a single serializer object. Number 0 fits
  // every type.
  if (number != 0 && found->second.serializer != &serializer)
    throw std::runtime_error("A reference leads to an object of another type");
  return &found->second;
}

void* IArchiveZellSerial::read_reference(const ReferenceAllocator& allocator, const field_serializer& serializer) {
  const auto number = read_value<uint32_t>();
  if (const Object* known = find_object(number, serializer)) return known->object;

  // Registered before its record is read, so a cycle leads back to the same address. cleanup is
  // set after allocate: if that throws, there is nothing to destroy.
  Object& entry = objects_[number];
  entry.serializer = &serializer;
  entry.object = allocator.allocate();
  entry.cleanup = allocator.cleanup;
  pending_.push_back({&serializer, entry.object});
  return entry.object;
}

SharedReference IArchiveZellSerial::read_shared_reference(const std::function<SharedReference()>& factory,
                                                          const field_serializer& serializer, bool unique) {
  const auto number = read_value<uint32_t>();
  if (number == 0) return {};

  if (Object* known = find_object(number, serializer)) {
    // Without a cleanup the object is the root or was already given to an owning pointer, so a
    // unique pointer cannot take it.
    if (unique && !known->cleanup)
      throw std::runtime_error("Attempted to map the same object into two distinct unique pointers");
    // The archive's duty to destroy the object passes to the new pointer.
    if (!unique && known->cleanup) known->owner = {known->object, known->cleanup};
    known->cleanup = nullptr;
    return {known->object, known->owner};
  }

  Object& entry = objects_[number];
  entry.serializer = &serializer;
  SharedReference made = factory();
  // cleanup stays null, as the new pointer answers for the object; a second unique pointer to this
  // number is thus refused.
  entry.object = made.object;
  entry.owner = made.owner;
  pending_.push_back({&serializer, made.object});
  return made;
}

}  // namespace zell
