// Reads values in the tagged binary format.
#pragma once

#include <deque>
#include <istream>
#include <unordered_map>

#include "foundation/serialization/IArchive.h"

namespace zell {

class IInputStream;

// Reads one root object, and the objects it refers to. The input may be damaged or hostile: no count or length is
// believed beyond the bytes that are left.
class IArchiveZellSerial : public IArchiveRegistry {
 public:
  // Borrows the stream.
  explicit IArchiveZellSerial(IInputStream& stream);
  explicit IArchiveZellSerial(std::istream& stream);
  // Destroys the objects behind plain pointers that nobody has taken over.
  ~IArchiveZellSerial() override;

  void skip(uint64_t count) override;
  uint64_t position() const override { return position_; }
  void read_bytes(void* data, uint64_t count) override;
  void read_array(const std::function<void*(uint32_t)>& allocate, uint8_t element_size) override;
  bool read_bool() override { return read_value<uint8_t>() != 0; }
  uint64_t read_varint() override;
  void read_f32(float* value) override { read_bytes(value, sizeof(*value)); }
  void read_f64(double* value) override { read_bytes(value, sizeof(*value)); }
  void read_f80(long double* value) override { read_bytes(value, sizeof(*value)); }

  void deserialize_into(const field_serializer& serializer, void* object, CleanupList* cleanups) override;
  SharedReference read_shared_reference(const std::function<SharedReference()>& factory,
                                        const field_serializer& serializer, bool unique) override;
  void* read_reference(const ReferenceAllocator& allocator, const field_serializer& serializer) override;
  void read_descriptor(const descriptor& type, void* object, uint64_t length) override;
  void read_sequence(IArrayAppender& sequence) override;
  void read_dictionary(IDictionaryInserter& dictionary) override;

 private:
  struct Object {
    const field_serializer* serializer = nullptr;  // null only for number 0
    void* object = nullptr;
    std::shared_ptr<void> owner;        // empty when no shared pointer owns the object
    CleanupFunction cleanup = nullptr;  // set while the archive answers for the object
  };
  struct Pending {
    const field_serializer* serializer;
    void* object;
  };

  explicit IArchiveZellSerial(std::unique_ptr<IInputStream> stream);

  template <class T>
  T read_value() {
    T value;
    read_bytes(&value, sizeof(value));
    return value;
  }
  // Throws when fewer bytes than that are known to be left.
  void require(uint64_t count) const;
  uint64_t read_length_after(uint64_t key);
  void skip_exactly(uint64_t count);
  Object* find_object(uint32_t number, const field_serializer& serializer);
  bool run_cleanups();

  std::unique_ptr<IInputStream> owned_;  // empty when the stream is borrowed
  IInputStream* stream_;
  uint64_t position_ = 0;
  int64_t size_;  // of the whole input from where the archive started, -1 when unknown
  std::unordered_map<uint32_t, Object> objects_;
  std::deque<Pending> pending_;  // known, but not yet read
};

}  // namespace zell
