#include "foundation/serialization/Descriptor.h"

#include <algorithm>

namespace zell {

descriptor::descriptor(std::initializer_list<entry> entries) {
  for (const entry& field : entries) {
    if (field.identifier == 0)
      positional_.push_back(field);
    else if (!find(static_cast<uint64_t>(field.identifier)))
      identified_.push_back(field);
    composite_ = composite_ || field.serializer->is_composite();
  }
}

const descriptor::entry* descriptor::find(uint64_t identifier) const {
  const auto found = std::find_if(identified_.begin(), identified_.end(), [identifier](const entry& field) {
    return static_cast<uint64_t>(field.identifier) == identifier;
  });
  return found == identified_.end() ? nullptr : &*found;
}

uint64_t descriptor::get_size(OArchiveRegistry& archive, const void* value) const {
  return archive.descriptor_size(*this, value);
}

void descriptor::serialize(OArchiveRegistry& archive, const void* value) const {
  archive.write_descriptor(*this, value);
}

void descriptor::deserialize(IArchiveRegistry& archive, void* value, uint64_t length) const {
  archive.read_descriptor(*this, value, length);
}

}  // namespace zell
