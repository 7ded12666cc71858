// Stands in for zelld where a test needs hands: sends the frames of a waving left hand to whoever connects. Says the
// settings for client_config.json on its output; ends with its input.
#include <iostream>
#include <thread>

#include "tests/client/ScriptedServer.h"
#include "wire/conversions/ZellCProtobuf.h"

int main() {
  using zell::ScriptedServer;
  ScriptedServer server;
  server.add_device("S1");
  std::cout << server.settings() << std::endl;

  std::jthread sender([&](const std::stop_token& stop) {
    ZellHand hand{};
    for (int64_t frame_id = 1; !stop.stop_requested(); ++frame_id) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      hand.palm.position = {static_cast<float>(frame_id % 100), 200, -1.5f};
      const ZellTrackingEvent event{nullptr, frame_id, ZellClockNow(), frame_id, 1, &hand, 100};
      zell::Message::Message message = ScriptedServer::event(ScriptedServer::Event::Frame);
      message.set_device_serial("S1");
      TrackingEvent_ToPB(*message.mutable_event()->mutable_frame(), event, 100);
      server.send(message);
    }
  });
  while (std::cin.get() != EOF) {
  }
}
