/*
 * Drives a queue of callables: calls are posted for now or for a point in time, then run one by
 * one, all together, or by a thread that waits for them. Where order matters, the calls append
 * numbers to a vector in the fixture, which then shows what ran and in which order. The last test
 * adds a second thread, which runs the calls until the queue is aborted.
 */
#include "client/session/DispatchQueue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

class DispatchQueueTest : public testing::Test {
 protected:
  auto note(int number) {
    return [this, number] { ran.push_back(number); };
  }
  DispatchQueue queue;
  std::vector<int> ran;
};

TEST_F(DispatchQueueTest, RunsOneCallAtATimeInOrder) {
  queue.Post([&] {
    ran.push_back(1);
    queue.Post(note(3));
  });
  // Call 3 is posted while call 1 runs, so it lands behind 2. RunNext() leaves both for RunAll().
  queue.Post(note(2));
  EXPECT_TRUE(queue.RunNext());
  EXPECT_EQ(ran, std::vector{1});
  EXPECT_EQ(queue.RunAll(), 2u);
  EXPECT_EQ(ran, (std::vector{1, 2, 3}));
}

TEST_F(DispatchQueueTest, DropsWhatIsAboveItsCap) {
  DispatchQueue small(2);
  for (const int i : {1, 2, 3}) small.Post(note(i));
  small.RunAll();
  EXPECT_EQ(ran, (std::vector{1, 2}));
}

TEST_F(DispatchQueueTest, PutsLaterCallsBehindTheReadyOnes) {
  const auto now = std::chrono::steady_clock::now();
  // Posted against the order of their times: 2 was due before 3, and 1 is ready at once.
  queue.PostAt(now - 1ms, note(3));
  queue.PostAt(now - 2ms, note(2));
  queue.PostAt(now + 1h, note(4));
  queue.Post(note(1));
  DispatchQueue moved(std::move(queue));
  EXPECT_EQ(moved.RunAll(), 3u);
  EXPECT_EQ(ran, (std::vector{1, 2, 3}));
  EXPECT_TRUE(moved.DiscardNext());
  EXPECT_FALSE(moved.DiscardNext());
}

TEST_F(DispatchQueueTest, KeepsACallThatFailsIfAskedTo) {
  queue.Post([] { throw std::runtime_error("once more"); });
  // The first run throws but puts the call back; RunNext() then throws too, and removes it.
  EXPECT_THROW(queue.RunNextOrRequeue(), std::runtime_error);
  EXPECT_THROW(queue.RunNext(), std::runtime_error);
  EXPECT_FALSE(queue.RunNext());
}

TEST_F(DispatchQueueTest, AbortRunsTheRemainingCallsUntilOneFailsForGood) {
  queue.Post([] { throw std::runtime_error("skipped"); });
  queue.Post(note(1));
  queue.Post([] { throw std::logic_error("ends the run"); });
  queue.Post(note(2));
  queue.Abort(true);
  queue.Post(note(3));
  EXPECT_FALSE(queue.RunNext());
  EXPECT_EQ(ran, std::vector{1});
  EXPECT_THROW(queue.Barrier(), std::runtime_error) << "it would never be passed";
  EXPECT_THROW(queue.Barrier(1ms), std::runtime_error);
  EXPECT_THROW(queue.WaitForEvent(1ms), std::runtime_error);
}

TEST_F(DispatchQueueTest, LetsOthersWaitForItsCalls) {
  EXPECT_TRUE(queue.Barrier(0ns));
  EXPECT_FALSE(queue.WaitForEvent(1ms));
  EXPECT_FALSE(queue.Barrier(1ms)) << "nobody runs it";

  std::jthread runner([&] {
    try {
      while (true) queue.WaitForEvent();
    } catch (const std::runtime_error&) {
      // aborted
    }
  });
  std::atomic<int> count{0};
  queue.Post([&] { ++count; });
  queue.PostAt(std::chrono::steady_clock::now() + 1ms, [&] { ++count; });
  queue.WakeWaiters();
  queue.Barrier();
  // The barrier covers the call that was ready; the delayed one may still be waiting.
  EXPECT_GE(count, 1);
  while (count < 2) std::this_thread::yield();
  // Makes WaitForEvent() throw in the runner; otherwise joining it would never end.
  queue.Abort();
}

}  // namespace
