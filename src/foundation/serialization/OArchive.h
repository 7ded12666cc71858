// What serializers write values to.
#pragma once

#include <cstdint>

namespace zell {

class IOutputStream;
class IArrayReader;
class IDictionaryReader;
class descriptor;
class field_serializer;

// The scalar encodings and their sizes.
class OArchive {
 public:
  explicit OArchive(IOutputStream& stream) : stream_(stream) {}
  virtual ~OArchive() = default;
  OArchive(const OArchive&) = delete;
  OArchive& operator=(const OArchive&) = delete;

  // For bytes that follow a value outside of the format.
  IOutputStream& stream() { return stream_; }

  // The bytes as they are, behind their 32-bit count when `with_count` is set.
  virtual void write_bytes(const void* data, uint64_t count, bool with_count) = 0;
  // A 32-bit count and `count` times `element_size` bytes.
  virtual void write_array(const void* data, uint64_t count, uint8_t element_size) = 0;
  virtual void write_bool(bool value) = 0;
  virtual void write_varint(uint64_t value) = 0;
  void write_i8(int8_t value) { write_signed(value); }
  void write_u8(uint8_t value) { write_varint(value); }
  void write_i16(int16_t value) { write_signed(value); }
  void write_u16(uint16_t value) { write_varint(value); }
  void write_i32(int32_t value) { write_signed(value); }
  void write_u32(uint32_t value) { write_varint(value); }
  void write_i64(int64_t value) { write_signed(value); }
  void write_u64(uint64_t value) { write_varint(value); }
  virtual void write_f32(float value) = 0;
  virtual void write_f64(double value) = 0;
  virtual void write_f80(long double value) = 0;

  virtual uint64_t varint_size(uint64_t value) const = 0;
  virtual uint64_t f32_size() const = 0;
  virtual uint64_t f64_size() const = 0;
  virtual uint64_t f80_size() const = 0;
  virtual uint64_t bool_size() const = 0;
  virtual uint64_t array_size(const void* data, uint64_t count, uint8_t element_size) const = 0;

 protected:
  IOutputStream& stream_;

 private:
  void write_signed(int64_t value) { write_varint(static_cast<uint64_t>(value)); }
};

// Adds the encodings that consist of other values, and references between objects.
class OArchiveRegistry : public OArchive {
 public:
  using OArchive::OArchive;

  // Writes the object's number, 0 for null. The object itself is written later, once, however often it is referenced.
  virtual void write_reference(const field_serializer& serializer, const void* object) = 0;
  // Writes an object and everything that it refers to.
  virtual void write_root(const field_serializer& serializer, const void* object) = 0;
  virtual void write_descriptor(const descriptor& type, const void* object) = 0;
  virtual void write_sequence(const IArrayReader& sequence) = 0;
  virtual void write_dictionary(IDictionaryReader& dictionary) = 0;

  virtual uint64_t reference_size() const = 0;
  virtual uint64_t descriptor_size(const descriptor& type, const void* object) = 0;
  virtual uint64_t sequence_size(const IArrayReader& sequence) = 0;
  virtual uint64_t dictionary_size(IDictionaryReader& dictionary) = 0;
};

}  // namespace zell
