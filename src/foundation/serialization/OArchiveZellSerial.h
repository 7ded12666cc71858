// Writes values in the tagged binary format.
#pragma once

#include <deque>
#include <unordered_map>

#include "foundation/serialization/OArchive.h"

namespace zell {

// Writes one root object, and the objects it refers to, to a stream that it borrows. A failed write throws.
class OArchiveZellSerial : public OArchiveRegistry {
 public:
  explicit OArchiveZellSerial(IOutputStream& stream) : OArchiveRegistry(stream) {}

  void write_bytes(const void* data, uint64_t count, bool with_count) override;
  void write_array(const void* data, uint64_t count, uint8_t element_size) override;
  // One byte; the reader takes any value but 0 as true.
  void write_bool(bool value) override { write_value(value); }
  void write_varint(uint64_t value) override;
  void write_f32(float value) override { write_value(value); }
  void write_f64(double value) override { write_value(value); }
  void write_f80(long double value) override { write_value(value); }

  uint64_t varint_size(uint64_t value) const override;
  uint64_t f32_size() const override { return 4; }
  uint64_t f64_size() const override { return 8; }
  // Has to match write_f80, which copies the whole long double with its padding: 16 bytes on
  // x86-64 Linux.
  uint64_t f80_size() const override { return 16; }
  uint64_t bool_size() const override { return 1; }
  uint64_t array_size(const void* data, uint64_t count, uint8_t element_size) const override;

  void write_reference(const field_serializer& serializer, const void* object) override;
  void write_root(const field_serializer& serializer, const void* object) override;
  void write_descriptor(const descriptor& type, const void* object) override;
  void write_sequence(const IArrayReader& sequence) override;
  void write_dictionary(IDictionaryReader& dictionary) override;

  // Numbers are fixed 32-bit values, not varints, so a size can be told before the object has a
  // number.
  uint64_t reference_size() const override { return 4; }
  uint64_t descriptor_size(const descriptor& type, const void* object) override;
  uint64_t sequence_size(const IArrayReader& sequence) override;
  uint64_t dictionary_size(IDictionaryReader& dictionary) override;

 private:
  // Keeps the number with the object, because it goes into the key of the record when its turn
  // comes.
  struct Pending {
    uint32_t number;
    const field_serializer* serializer;
    const void* object;
  };

  // The type of the argument sets the number of bytes, so counts are cast to uint32_t before the
  // call.
  template <class T>
  void write_value(T value) {
    write_raw(&value, sizeof(value));
  }
  void write_raw(const void* data, uint64_t count);
  uint32_t register_object(const field_serializer& serializer, const void* object);

  // The first object gets 1, the number under which the reader registers its root.
  uint32_t last_number_ = 0;
  // Entries stay for the life of the archive, so an object must not move or leave its address to
  // another before the writing is done.
  std::unordered_map<const void*, uint32_t> numbers_{{nullptr, 0}};
  std::deque<Pending> pending_;  // numbered, but not yet written
};

}  // namespace zell
