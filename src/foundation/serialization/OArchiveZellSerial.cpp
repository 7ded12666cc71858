/*
 * Encodes a root object, and what it refers to, as a chain of records, each object once.
 * write_root numbers the root and empties a queue; serializing a record may reach register_object
 * through a reference, and a new address joins the end, so records come out in the order of their
 * numbers, as the reader expects. Counted values stand behind their length, so the size methods
 * walk a value before the write methods do, and both must agree to the byte.
 */
#include "foundation/serialization/OArchiveZellSerial.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

#include "foundation/serialization/Descriptor.h"
#include "foundation/serialization/WireType.h"
#include "foundation/streams/IOutputStream.h"

namespace zell {

static_assert(std::endian::native == std::endian::little, "numbers are written as they lie in memory");

namespace {

const void* field_address(const void* object, const descriptor::entry& field) {
  return static_cast<const char*>(object) + field.offset;
}

// The wire type in the key tells a reader that does not know the identifier how to step over the
// field.
uint64_t key_of(const descriptor::entry& field) {
  return make_key(static_cast<uint32_t>(field.identifier), wire_type_of(field.serializer->atom()));
}

// Calls `visit` for every entry and checks that there are as many as the dictionary says.
template <class Visit>
void for_each_entry(IDictionaryReader& dictionary, Visit visit) {
  uint64_t entries = 0;
  for (; dictionary.next(); ++entries) visit();
  // write_dictionary has put size() in front of the entries by now, so a mismatch would lead the
  // reader astray.
  if (entries != dictionary.size())
    throw std::runtime_error(
        "Dictionary size function reported a count inconsistent with the number of entries enumerated");
}

}  // namespace

void OArchiveZellSerial::write_raw(const void* data, uint64_t count) {
  if (!stream_.write(static_cast<const char*>(data), count))
    throw std::runtime_error("Failed to write to the output stream");
}

void OArchiveZellSerial::write_bytes(const void* data, uint64_t count, bool with_count) {
  if (with_count) return write_array(data, count, 1);
  write_raw(data, count);
}

void OArchiveZellSerial::write_array(const void* data, uint64_t count, uint8_t element_size) {
  // Checked before the cast, which would turn 2^32 + 1 into 1.
  if (count > UINT32_MAX) throw std::runtime_error("Cannot serialize more than 0xFFFFFFFF elements");
  write_value(static_cast<uint32_t>(count));
  write_raw(data, count * element_size);
}

void OArchiveZellSerial::write_varint(uint64_t value) {
  uint8_t bytes[10];
  size_t size = 0;
  // 300 gives 0xAC, its low seven bits with the mark for more, then 0x02; 64 bits need at most ten
  // such bytes.
  for (; value >= 0x80; value >>= 7) bytes[size++] = static_cast<uint8_t>(value | 0x80);
  bytes[size++] = static_cast<uint8_t>(value);
  write_raw(bytes, size);
}

uint64_t OArchiveZellSerial::varint_size(uint64_t value) const {
  // 300 has 9 bits, and (9 + 6) / 7 = 2 bytes. 0 has width 0 but still takes a byte, hence the
  // max.
  return std::max<uint64_t>(1, (static_cast<uint64_t>(std::bit_width(value)) + 6) / 7);
}

uint64_t OArchiveZellSerial::array_size(const void*, uint64_t count, uint8_t element_size) const {
  return count * element_size + sizeof(uint32_t);
}

uint32_t OArchiveZellSerial::register_object(const field_serializer& serializer, const void* object) {
  // Identity is the address alone. Null is in the map from the start, so it gets 0 and is not
  // queued.
  const auto [entry, is_new] = numbers_.try_emplace(object, last_number_ + 1);
  if (is_new) pending_.push_back({++last_number_, &serializer, object});
  return entry->second;
}

void OArchiveZellSerial::write_reference(const field_serializer& serializer, const void* object) {
  write_value(register_object(serializer, object));
}

void OArchiveZellSerial::write_root(const field_serializer& serializer, const void* object) {
  register_object(serializer, object);
  while (!pending_.empty()) {
    // Taken off as a copy first, because serialize may append to pending_.
    const Pending next = pending_.front();
    pending_.pop_front();
    write_varint(make_key(next.number, WireType::counted));
    write_varint(next.serializer->get_size(*this, next.object));
    next.serializer->serialize(*this, next.object);
  }
  // The stream may buffer: only now it is known whether everything has arrived.
  if (!stream_.flush()) throw std::runtime_error("Failed to write to the output stream");
}

// Identified fields go out in reverse order of the descriptor; files that exist have them so.
void OArchiveZellSerial::write_descriptor(const descriptor& type, const void* object) {
  for (const auto& field : type.positional()) field.serializer->serialize(*this, field_address(object, field));
  for (auto next = type.identified().rbegin(); next != type.identified().rend(); ++next) {
    const descriptor::entry& field = *next;
    const void* value = field_address(object, field);
    write_varint(key_of(field));
    if (wire_type_of(field.serializer->atom()) == WireType::counted)
      write_varint(field.serializer->get_size(*this, value));
    field.serializer->serialize(*this, value);
  }
}

// Mirrors write_descriptor; the order differs, but the sum does not. A counted field of 200 bytes
// adds its key, 2 bytes of length and the 200.
uint64_t OArchiveZellSerial::descriptor_size(const descriptor& type, const void* object) {
  uint64_t total = 0;
  for (const auto& field : type.positional()) total += field.serializer->get_size(*this, field_address(object, field));
  for (const auto& field : type.identified()) {
    const uint64_t size = field.serializer->get_size(*this, field_address(object, field));
    total += varint_size(key_of(field)) + size;
    if (wire_type_of(field.serializer->atom()) == WireType::counted) total += varint_size(size);
  }
  return total;
}

void OArchiveZellSerial::write_sequence(const IArrayReader& sequence) {
  const uint64_t count = sequence.count();
  const bool with_lengths = sequence.element_size() == 0;
  // The bit of the flag must stay free in the count.
  if (count >= elements_have_lengths)
    throw std::runtime_error("Cannot serialize fixed arrays of more than 0x7FFFFFFF bytes");
  write_value(static_cast<uint32_t>(count) | (with_lengths ? elements_have_lengths : 0));
  for (uint64_t i = 0; i < count; ++i) {
    const void* element = sequence.element(i);
    // A string "ab" has length 6 here: its own 32-bit count and two characters.
    if (with_lengths) write_varint(sequence.serializer.get_size(*this, element));
    sequence.serializer.serialize(*this, element);
  }
}

uint64_t OArchiveZellSerial::sequence_size(const IArrayReader& sequence) {
  uint64_t total = sizeof(uint32_t);
  for (uint64_t i = 0; i < sequence.count(); ++i) {
    const uint64_t size = sequence.serializer.get_size(*this, sequence.element(i));
    total += size + (sequence.element_size() == 0 ? varint_size(size) : 0);
  }
  return total;
}

void OArchiveZellSerial::write_dictionary(IDictionaryReader& dictionary) {
  write_value(static_cast<uint32_t>(dictionary.size()));
  for_each_entry(dictionary, [&] {
    dictionary.key_serializer.serialize(*this, dictionary.key());
    dictionary.value_serializer.serialize(*this, dictionary.value());
  });
}

// Uses the reader up, since next() goes forward through the entries; writing them takes a new
// reader.
uint64_t OArchiveZellSerial::dictionary_size(IDictionaryReader& dictionary) {
  uint64_t total = sizeof(uint32_t);
  for_each_entry(dictionary, [&] {
    total += dictionary.key_serializer.get_size(*this, dictionary.key()) +
             dictionary.value_serializer.get_size(*this, dictionary.value());
  });
  return total;
}

}  // namespace zell
