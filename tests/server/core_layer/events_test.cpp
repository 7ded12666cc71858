/*
 * Sets timestamps by hand and reads remaining_lifetime(), so that expiry can be checked without
 * waiting. The payload event is aged by its own limit, the wrapped ones by a zero timestamp.
 */
#include <gtest/gtest.h>

#include <limits>

#include "foundation/events/EventQueue.h"
#include "server/client_layer/IClientLayer.h"
#include "server/core_layer/ICoreLayer.h"

using namespace zell;

namespace {

constexpr int64_t kForever = std::numeric_limits<int64_t>::max();

TEST(PayloadEvents, GoStale20MillisecondsAfterTheyWereMade) {
  TrackingEvent event;
  const int64_t fresh = event.remaining_lifetime();
  EXPECT_GT(fresh, 0);
  EXPECT_LE(fresh, 20'000'000);
  // The remainder was at most 20,000,000 before, and the clock can only lower it, so this shift
  // must bring it to zero or below.
  event.timestamp -= 20'000'000;
  EXPECT_LE(event.remaining_lifetime(), 0);
}

TEST(CoreEvents, OnlyFramesImagesAndMotionSamplesGoStale) {
  // Takes the event by value so that a temporary can be passed and its stamp changed.
  const auto lifetime = [](auto event) {
    event.event.timestamp = 0;
    return event.remaining_lifetime();
  };
  EXPECT_LE(lifetime(CoreTrackingEvent()), 0);
  EXPECT_LE(lifetime(CoreImageEvent()), 0);
  EXPECT_LE(lifetime(CoreIMUEvent()), 0);
  EXPECT_EQ(lifetime(CoreFiducialEvent()), kForever);
  EXPECT_EQ(lifetime(CoreHeadPoseEvent()), kForever);
  EXPECT_EQ(CoreCalibEvent().remaining_lifetime(), kForever);
  // Once made for a client, markers and head poses age too.
  EXPECT_LE(lifetime(ClientFiducialEvent()), 0);
  EXPECT_LE(lifetime(ClientHeadPoseEvent()), 0);
  EXPECT_EQ(ClientCalibEvent().remaining_lifetime(), kForever);
}

}  // namespace
