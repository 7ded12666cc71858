/*
 * Checks the rate measurement and then the network layer as a whole: which port it serves, how it
 * numbers its clients and reports their leaving, what it counts and how it tells of a failure.
 * Most effects happen on other threads, so tests wait for a log line, a counter or a flag before
 * they compare.
 */
#include "tests/CapturedLog.h"
#include "tests/server/network_layer/Support.h"

namespace zell {
namespace {

using testing::Contains;
using testing::ElementsAre;

// The rate is the number of gaps divided by the time they span. From 1.0 to 1.1 s there is one gap
// in 0.1 s, which makes 10; neither the 0 nor the repeated time adds to it. The last three times,
// 1.1, 1.15 and 1.2 s, have two gaps in 0.1 s, which makes 20.
TEST(RateWindow, MeasuresTheLatestEvents) {
  RateWindow<3> window;
  window.add(0);
  window.add(1'000'000'000);
  EXPECT_EQ(window.per_second(), 0u);
  window.add(1'100'000'000);
  window.add(1'100'000'000);
  EXPECT_EQ(window.per_second(), 10u);
  window.add(1'150'000'000);
  window.add(1'200'000'000);  // the first one is forgotten
  EXPECT_EQ(window.per_second(), 20u);
  for (const int64_t time : {5, 4, 3}) window.add(time);  // a clock that runs backwards has no rate
  EXPECT_EQ(window.per_second(), 0u);
}

TEST_F(NetworkLayerTest, ServesTheFirstPortThatIsFree) {
  CapturedLog log;
  // The fixture's network already listens on this port, so starting a server on it has to fail.
  const auto taken = make_server(address().port());
  const auto free = make_server(), spare = make_server();
  RecordingClientLayer other_layer;
  NetworkLayer other(other_layer, [] {});
  EXPECT_FALSE(other.start({}));
  EXPECT_FALSE(other.start({taken}));
  EXPECT_TRUE(other.start({taken, free, spare}));
  EXPECT_EQ(Peer(free->acceptor().local_endpoint()).authenticate().authenticate().client_id(), 1u);
  // Still port 0, so the spare was never opened: the search ended with the free one.
  EXPECT_EQ(spare->acceptor().local_endpoint().port(), 0);
  other.stop();
  other.stop();
  EXPECT_THAT(log.messages(), Contains(testing::StartsWith("Exception starting server: ")));
}

TEST_F(NetworkLayerTest, IdsAreNeverGivenTwiceAndOnlyKnownClientsAreMissed) {
  Peer(address()).authenticate();
  // Three lines from the introduction and one for the disconnection: the first client is gone
  // before the next one connects.
  layer.log.wait(4);
  { Peer silent(address()); }
  Peer third(address());
  // The silent peer used up id 2. It never introduced itself, so the client layer doesn't hear of
  // its leaving, and two disconnections are all there will be.
  EXPECT_EQ(third.authenticate().authenticate().client_id(), 3u);
  const auto gone = [](const std::vector<std::string>& lines) {
    return std::count_if(lines.begin(), lines.end(), [](const auto& line) { return line.ends_with(" disconnected"); });
  };
  EXPECT_TRUE(eventually([&] { return gone(layer.log.lines()) == 1; }));
  third.socket.close();
  EXPECT_TRUE(eventually([&] { return gone(layer.log.lines()) == 2; }));
  EXPECT_THAT(layer.log.lines(), testing::AllOf(Contains("1 disconnected"), Contains("3 disconnected")));
}

TEST_F(NetworkLayerTest, CountsEventsAndNotMessages) {
  const auto value = [](const char* name) { return StatsCounter::instance().counter(name).load(); };
  // The counters belong to the whole process and other tests may have raised them, so only the
  // difference counts.
  const uint64_t before = value("NetworkLayer::total_image_events");
  const uint64_t dark_before = value("NetworkLayer::total_dark_frames");
  Peer first(address()), second(address());
  first.authenticate();
  second.authenticate();
  const int64_t now = SteadyNanoseconds();
  for (int64_t i = 1; i <= 3; ++i) {
    const auto event = event_for<ClientImageEvent>({1, 2});
    event->event = example_image();
    // Events 100 ms apart: three of them have two gaps in 0.2 s, the rate of 10 expected below.
    // Sending each to two clients must raise the total by 3, not by 6.
    event->event.timestamp = now + kNeverStale + i * 100'000'000;
    event->event.dark_frame = i == 2;
    layer.out.push(event);
  }
  EXPECT_TRUE(eventually([&] { return value("NetworkLayer::total_image_events") == before + 3; }));
  EXPECT_EQ(value("NetworkLayer::total_dark_frames"), dark_before + 1);
  EXPECT_EQ(value("NetworkLayer::image_events_per_second"), 10u);
}

TEST_F(NetworkLayerTest, ReportsWhenItCannotGoOn) {
  // The next request for an event throws, and the network has to report that through its callback,
  // which sets the flag. Stopping must still work afterwards.
  layer.broken = true;
  EXPECT_TRUE(eventually([this] { return failed.load(); }));
  network.stop();
}

}  // namespace
}  // namespace zell
