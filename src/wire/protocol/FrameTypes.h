// The message types of the frames between the server and its applications.
#pragma once

#include <cstdint>

namespace zell {

enum FrameType : uint16_t {
  EnvelopeFrame = 1,       // one Message::Message
  ImagePartFrame = 2,      // a part of an image message
  LastImagePartFrame = 4,  // its last part, and an empty frame after it
};

}  // namespace zell
