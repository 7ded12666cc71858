// Images on their way from the server's parts into the application's memory.
#include <gmock/gmock.h>

#include "client/ApiException.h"
#include "client/images/ImageReceiver.h"
#include "tests/client/ScriptedServer.h"
#include "wire/image_message/ImageMessage.h"

namespace zell {
namespace {

// Plays a server that sends camera images in parts, and checks that an application gets them in
// memory from its own allocator and that this memory is given back. The fixture builds the parts
// from two cameras filled with one value each, sends them, and polls the connection until the
// image event arrives. Each camera has its own fill value, so the frame id and two first pixels
// are enough to recognise an image.
constexpr uint32_t kWidth = 32, kHeight = 24;

// Counts what the application has to give, and refuses more when told to.
struct CountedMemory {
  // The lambdas capture nothing, as they must become plain C function pointers, and find the
  // counters through `state`. The object must therefore stay where it is for as long as the
  // allocator is in use.
  ZellAllocator allocator() {
    return {.allocate = [](uint32_t size, eZellAllocatorType, void* state) -> void* {
              auto& self = *static_cast<CountedMemory*>(state);
              if (self.refuses) return nullptr;
              ++self.held;
              ++self.taken;
              return std::malloc(size);
            },
            .deallocate =
                [](void* memory, void* state) {
                  --static_cast<CountedMemory*>(state)->held;
                  std::free(memory);
                },
            .state = this};
  }
  int held = 0;
  int taken = 0;
  bool refuses = false;
};

class Images : public testing::Test {
 protected:
  Images() {
    server.add_device("S1");
    const ZellAllocator allocator = memory.allocator();
    // The allocator is set before the connection opens, so that no image can arrive without it.
    EXPECT_EQ(ZellSetAllocator(application.connection, &allocator), eZellResult_Success);
    ZellOpenConnection(application.connection);
    application.wait_for(eZellEventType_Device);
    EXPECT_EQ(ZellSetPolicyFlags(application.connection, eZellPolicyFlag_Images, 0), eZellResult_Success);
  }

  static ImageMessageParts image(uint64_t frame_id, uint8_t left, uint8_t right) {
    const auto bytes = [](size_t count, uint8_t value) {
      const auto buffer = std::make_shared<const vek::net::DataBuffer>(count, value);
      return vek::net::share(buffer, *buffer);
    };
    std::array<CameraImage, 2> cameras;
    for (const size_t i : {0, 1}) {
      cameras[i] = {kWidth, kHeight, 1, bytes(kWidth * kHeight, i ? right : left), bytes(undistortion_table_bytes, 0)};
    }
    return BuildImageMessage(cameras, "S1", frame_id, std::nullopt);
  }
  void send(const ImageMessageParts& parts, size_t count = 100) {
    for (size_t i = 0; i < std::min(count, parts.size()); ++i) send_part(parts, i);
    // A count above the number of parts sends the whole image and then an empty part. A smaller
    // count stops early and leaves the image unfinished.
    if (count > parts.size()) server.send(4, {});
  }
  void send_part(const ImageMessageParts& parts, size_t i) { server.send(i + 1 == parts.size() ? 4 : 2, parts[i]); }
  // The frame id of the next image, and the first pixel of its cameras.
  std::vector<int64_t> next_image() {
    const auto* event = application.wait_for<ZellImageEvent>(eZellEventType_Image);
    std::vector<int64_t> seen{event->frame_id};
    for (const ZellImage& picture : event->images) {
      EXPECT_EQ(picture.properties.width, kWidth);
      EXPECT_EQ(picture.properties.height, kHeight);
      // The first pixel is at `data` plus `offset`; `data` alone is not enough, as pixels can lie
      // further inside a buffer.
      seen.push_back(static_cast<const uint8_t*>(picture.data)[picture.offset]);
    }
    return seen;
  }

  // Members are destroyed in reverse order, so the memory and the server outlive the application
  // that uses them.
  CountedMemory memory;
  ScriptedServer server;
  Application application{server.settings()};
};

TEST_F(Images, ArriveInTheApplicationsMemoryAndGoBack) {
  send(image(1, 10, 11));
  EXPECT_EQ(next_image(), (std::vector<int64_t>{1, 10, 11}));
  EXPECT_EQ(memory.taken, 3) << "the table, one buffer for pixels and a table, and the last table";
  EXPECT_EQ(ZellSetAllocator(application.connection, nullptr), eZellResult_Success);
  // The image from the last poll stays valid until the next one, so this poll is what gives its
  // memory back.
  EXPECT_EQ(ZellPollConnection(application.connection, 0, &application.message), eZellResult_Timeout);
  EXPECT_EQ(memory.held, 0) << "returned to the function that was set when it was taken";
}

TEST_F(Images, ThatBreakOffDontHarmTheNext) {
  const auto whole = image(2, 20, 21);
  // Three parts arrive and then a new image begins, so the receiver has to drop what it had
  // collected.
  send(image(1, 10, 11), 3);
  send(whole);
  EXPECT_EQ(next_image(), (std::vector<int64_t>{2, 20, 21}));

  send(image(3, 30, 31), 2);
  // This time the unfinished image is ended by a part that does not belong to it.
  server.send(4, {"cut", 3});
  send(image(4, 40, 41));
  EXPECT_EQ(next_image(), (std::vector<int64_t>{4, 40, 41}));

  for (const size_t i : {0, 5}) send_part(whole, i);  // the pixels got lost
  eZellResult result;
  // The error comes out of a poll, and several polls may time out before the parts have arrived.
  do {
    result = ZellPollConnection(application.connection, 100, &application.message);
  } while (result == eZellResult_Timeout);
  EXPECT_EQ(result, eZellResult_ProtocolError);
  send(image(5, 50, 51));
  EXPECT_EQ(next_image(), (std::vector<int64_t>{5, 50, 51}));
}

TEST_F(Images, AreMissedWhileThereIsNoMemory) {
  memory.refuses = true;
  // The first part is enough, since memory is already needed for it.
  send(image(1, 10, 11), 1);
  eZellResult result;
  do {
    result = ZellPollConnection(application.connection, 100, &application.message);
  } while (result == eZellResult_Timeout);
  EXPECT_EQ(result, eZellResult_BufferTooSmall);
  memory.refuses = false;
  send(image(2, 20, 21));
  EXPECT_EQ(next_image(), (std::vector<int64_t>{2, 20, 21}));
}

TEST_F(Images, GoBackWithTheConnection) {
  send(image(1, 10, 11));
  next_image();
  // The last image is still held here, with no further poll to release it, so closing has to do
  // so.
  ZellCloseConnection(application.connection);
  EXPECT_EQ(memory.held, 0);
}

}  // namespace
}  // namespace zell
