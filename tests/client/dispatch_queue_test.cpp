/*
 * Checks that queued calls run one by one in the order they were posted, that a full queue drops
 * new calls, and what aborting does with those still waiting.
 */
#include "client/DispatchQueue.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

namespace {

TEST(DispatchQueue, RunsOneCallAtATimeInOrder) {
  DispatchQueue queue;
  std::vector<int> ran;
  queue.Post([&] {
    ran.push_back(1);
    // Posted from within a running call, it goes behind the second one, which was queued before
    // the queue ran.
    queue.Post([&] { ran.push_back(3); });
  });
  queue.Post([&] { ran.push_back(2); });
  EXPECT_TRUE(queue.RunNext());
  EXPECT_EQ(ran, std::vector{1});
  while (queue.RunNext()) {
  }
  EXPECT_EQ(ran, (std::vector{1, 2, 3}));
}

TEST(DispatchQueue, DropsWhatIsAboveItsCap) {
  DispatchQueue queue(2);
  int ran = 0;
  for (int i = 0; i < 3; ++i) queue.Post([&] { ++ran; });
  while (queue.RunNext()) {
  }
  EXPECT_EQ(ran, 2);
}

TEST(DispatchQueue, AbortRunsTheRemainingCallsUntilOneFailsForGood) {
  DispatchQueue queue;
  std::vector<int> ran;
  queue.Post([&] { throw std::runtime_error("skipped"); });
  queue.Post([&] { ran.push_back(1); });
  queue.Post([&] { throw std::logic_error("ends the run"); });
  queue.Post([&] { ran.push_back(2); });
  // The runtime_error only skips its own call, while the logic_error stops those behind it. Calls
  // posted afterwards don't run either.
  queue.Abort(true);
  queue.Post([&] { ran.push_back(3); });
  EXPECT_FALSE(queue.RunNext());
  EXPECT_EQ(ran, std::vector{1});
}

}  // namespace
