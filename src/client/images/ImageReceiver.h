// Puts image messages together, in memory of the application.
#pragma once

#include <vector>

#include "client/images/ImageParts.h"
#include "wire/image_message/PartTable.h"

namespace zell {

// Each part is copied into the buffer that the message's part table has for it. Only the polling thread uses this.
class ImageReceiver {
 public:
  // Throws eZellResult_BufferTooSmall when there is no memory for the part.
  void AddPart(const vek::net::DataView& part, ApplicationAllocator& allocator);

  // The last part has come: the others wait for the next poll, or the next image, to be released.
  void Finish() { finished_ = true; }
  bool IsFinished() const { return finished_; }
  void Release();

  const ImageParts& parts() const { return parts_; }

 private:
  struct Buffer {
    PartTable::Buffer description;
    void* memory = nullptr;  // once the first part in it has come
  };

  ImagePart make_place(uint32_t size, ApplicationAllocator& allocator);
  bool place_in_section(const PartTable::Section& section, ImagePart& part, ApplicationAllocator& allocator);

  ImageParts parts_;
  std::vector<Buffer> buffers_;
  std::vector<PartTable::Section> sections_;
  size_t next_section_ = 0;
  bool finished_ = false;
};

}  // namespace zell
