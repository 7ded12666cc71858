/*
 * Collects the parts of an image message so that parts meant for one buffer lie in the same
 * allocation. A part table starts a message and brings a list of sections; the parts after it take
 * these in order of arrival.
 */
#include "client/images/ImageReceiver.h"

#include <cstring>

#include "client/ApiException.h"

namespace zell {

void ImageReceiver::Release() {
  parts_.clear();
  buffers_.clear();
  sections_.clear();
  next_section_ = 0;
  finished_ = false;
}

void ImageReceiver::AddPart(const vek::net::DataView& part, ApplicationAllocator& allocator) {
  if (part.size == 0) return;
  auto table = PartTable::decode(part);
  if (table || finished_) Release();  // an image that broke off never gets its last part

  // Placed before the table's sections are stored, so the table itself uses up none of them and
  // gets memory of its own.
  ImagePart place = make_place(static_cast<uint32_t>(part.size), allocator);
  std::memcpy(place.data(), part.data, part.size);
  parts_.push_back(std::move(place));
  if (table) {
    for (const PartTable::Buffer& buffer : table->buffers) buffers_.push_back({buffer});
    sections_ = std::move(table->sections);
  }
}

ImagePart ImageReceiver::make_place(uint32_t size, ApplicationAllocator& allocator) {
  ImagePart part;
  part.size = size;
  if (next_section_ < sections_.size()) {
    const PartTable::Section& section = sections_[next_section_++];
    if (section.size != size) {
      sections_.clear();  // the table describes some other message
    } else if (place_in_section(section, part, allocator)) {
      return part;
    }
  }
  part.owned = allocator.Allocate(size, eZellAllocatorType_Bytes);
  if (!part.owned) throw api_exception(eZellResult_BufferTooSmall);
  part.buffer = part.owned.get();
  return part;
}

bool ImageReceiver::place_in_section(const PartTable::Section& section, ImagePart& part,
                                     ApplicationAllocator& allocator) {
  Buffer& buffer = buffers_[section.buffer];
  // With two sections in buffer 0 at offsets 0 and 1000, the first part allocates and owns the
  // buffer; the second only points 1000 bytes into it.
  if (!buffer.memory) {
    part.owned = allocator.Allocate(buffer.description.size, buffer.description.type);
    if (!part.owned) return false;
    buffer.memory = part.owned.get();
  }
  part.buffer = buffer.memory;
  part.offset = section.offset;
  return true;
}

}  // namespace zell
