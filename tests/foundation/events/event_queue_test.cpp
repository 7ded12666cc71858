// What a queue between two threads keeps, drops and counts.
#include "foundation/events/EventQueue.h"

#include <gtest/gtest.h>

#include <thread>

using namespace std::chrono_literals;

namespace {

// An event whose remaining lifetime is a plain field, so that a test can let it go stale without
// waiting.
struct Numbered : zell::Event {
  Numbered(int number, int64_t lifetime) : number(number), lifetime(lifetime) {}
  int64_t remaining_lifetime() const override { return lifetime; }

  int number;
  int64_t lifetime;
};

constexpr int64_t kForever = std::numeric_limits<int64_t>::max();

}  // namespace

TEST(EventQueue, APushDropsAndCountsWhateverIsStaleAndKeepsTheOrder) {
  zell::EventQueue<Numbered> queue("test_order");
  // The counter is found by the queue's name and lives outside the queue; a name of its own keeps
  // the drops of other tests out of the count.
  const auto dropped = [] { return StatsCounter::instance().counter("queue::test_order::dropped_events").load(); };
  const auto soon_stale = std::make_shared<Numbered>(1, 1);
  queue.push(soon_stale);
  queue.push(std::make_shared<Numbered>(2, kForever));
  // A lifetime of 0 is already stale, while 1 is not: this push raises the count to 1 and event 1
  // stays.
  queue.push(std::make_shared<Numbered>(3, 0));
  EXPECT_EQ(dropped(), 1u);
  // Event 1 turns stale inside the queue. The next push drops it, which makes 2, and leaves events
  // 2 and 4 in order.
  soon_stale->lifetime = -5;
  queue.push(std::make_shared<Numbered>(4, kForever));
  EXPECT_EQ(dropped(), 2u);
  EXPECT_EQ(queue.pop(0ms)->number, 2);
  EXPECT_EQ(queue.pop(0ms)->number, 4);
  EXPECT_EQ(queue.pop(0ms), nullptr);
}

TEST(EventQueue, APopWaitsForAPushOfAnotherThread) {
  zell::EventQueue<Numbered> queue("test_wait");
  // Declared after the queue, so the thread is joined before the queue is destroyed.
  std::jthread producer([&] {
    std::this_thread::sleep_for(20ms);
    queue.push(std::make_shared<Numbered>(1, kForever));
  });
  // The long wait is just an upper bound; a push that failed to wake the pop would show as a null
  // event, not as a hang.
  const auto event = queue.pop(60s);
  ASSERT_NE(event, nullptr);
  EXPECT_EQ(queue.pop(5ms), nullptr);
}

TEST(EventQueue, AWakeEndsOneWaitAndLosesNoEvent) {
  zell::EventQueue<Numbered> queue("test_wake");
  // A wake without a waiting pop is remembered and ends the next one at once.
  queue.wake();
  EXPECT_EQ(queue.pop(60s), nullptr);
  std::jthread other([&] {
    std::this_thread::sleep_for(20ms);
    queue.wake();
  });
  EXPECT_EQ(queue.pop(60s), nullptr);
  // With both a wake and an event pending, the pop must return the event and not null.
  queue.wake();
  queue.push(std::make_shared<Numbered>(1, kForever));
  EXPECT_EQ(queue.pop(60s)->number, 1);
}

TEST(EventQueue, AfterCloseOnlyWhatWasQueuedComesOut) {
  zell::EventQueue<Numbered> queue("test_close");
  queue.push(std::make_shared<Numbered>(1, kForever));
  queue.close();
  // A push after the close is ignored, but event 1, queued before, still comes out.
  queue.push(std::make_shared<Numbered>(2, kForever));
  EXPECT_EQ(queue.pop(0ms)->number, 1);
  EXPECT_EQ(queue.pop(0ms), nullptr);
}
