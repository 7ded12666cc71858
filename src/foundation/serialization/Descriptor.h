// The list of fields of a record type.
#pragma once

#include <vector>

#include "foundation/serialization/FieldSerializer.h"

namespace zell {

// Positional fields (identifier 0) are written in order and without keys: every version of the record has them. A field
// that was added later, or may be missing, has an identifier of its own, so that readers can pass over it. A descriptor
// serializes the body of its record.
class descriptor : public field_serializer {
 public:
  struct entry {
    const field_serializer* serializer;
    const char* name;    // may be null; never on the wire
    int32_t identifier;  // below 2^28
    uint64_t offset;     // of the field in the record, in bytes
  };

  // Of several entries with one identifier only the first counts.
  descriptor(std::initializer_list<entry> entries);

  const std::vector<entry>& positional() const { return positional_; }
  const std::vector<entry>& identified() const { return identified_; }
  // Null for an unknown identifier.
  const entry* find(uint64_t identifier) const;

  bool is_composite() const override { return composite_; }
  SerialAtom atom() const override {
    return identified_.empty() ? SerialAtom::plain_record : SerialAtom::tagged_record;
  }
  uint64_t get_size(OArchiveRegistry& archive, const void* value) const override;
  void serialize(OArchiveRegistry& archive, const void* value) const override;
  void deserialize(IArchiveRegistry& archive, void* value, uint64_t length) const override;
  bool is_dynamic() const override { return false; }

 private:
  bool composite_ = false;  // whether any field is
  std::vector<entry> positional_;
  std::vector<entry> identified_;
};

}  // namespace zell
