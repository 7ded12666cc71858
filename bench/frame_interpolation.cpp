// A frame with two hands between the 100 frames that a device keeps, beside a plain copy of such a frame.
#include <benchmark/benchmark.h>

#include <cstring>

#include "client/frames/DeviceFrameStore.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace {

// Measures adding frames to a DeviceFrameStore and interpolating between stored ones, with a
// memcpy of the same struct for scale. The hands lie behind the event in one struct, so a single
// buffer of sizeof(Frame) takes a whole interpolated frame. make_message fills such a struct and
// converts it to the protobuf message that the store accepts.
struct Frame {
  ZellTrackingEvent event{};
  ZellHand hands[2]{};
};

constexpr int64_t interval = 11'111;  // microseconds

zell::Message::Frame make_message(int64_t time) {
  Frame frame;
  frame.event.timestamp = time;
  frame.event.hand_count = 2;
  // The event only points to the hands, so the conversion below has to happen while this local
  // frame is alive.
  frame.event.hands = frame.hands;
  for (uint32_t i = 0; i < 2; ++i) {
    ZellHand& hand = frame.hands[i];
    hand.id = i;
    // The position follows the time, so that neighbouring frames differ: 11,111 gives x = 111 and
    // 22,222 gives 222.
    hand.palm.position = {static_cast<float>(time % 1000), 200, 0};
    hand.palm.normal = {0, -1, 0};
    hand.palm.direction = {0, 0, -1};
    for (ZellDigit& digit : hand.digits)
      for (ZellBone& bone : digit.bones) bone.rotation = {0, 0, 0, 1};
  }
  zell::Message::Frame message;
  TrackingEvent_ToPB(message, frame.event, 90);
  return message;
}

void InterpolateFrame(benchmark::State& state) {
  zell::DeviceFrameStore store(300'000);
  const zell::TimestampCorrection clock;
  for (int i = 0; i < 100; ++i) store.Add(make_message(i * interval), clock);
  Frame frame;
  int64_t time = 0;
  for (auto _ : state) {
    store.InterpolateFrame(time, &frame.event, sizeof frame);
    benchmark::DoNotOptimize(frame);
    // Steps on by 3.5 intervals, in whole numbers 38,888 microseconds, and wraps at 1,111,100.
    // From 0 the times are 38,888 and 77,776, so at first they fall in turn near the middle
    // between two frames and near a frame.
    time = (time + 7 * interval / 2) % (100 * interval);
  }
}

void CopyFrame(benchmark::State& state) {
  const Frame frame;
  Frame copy;
  for (auto _ : state) {
    benchmark::DoNotOptimize(frame);
    std::memcpy(&copy, &frame, sizeof frame);
    benchmark::DoNotOptimize(copy);
  }
}

void StoreFrame(benchmark::State& state) {
  zell::DeviceFrameStore store(300'000);
  const zell::TimestampCorrection clock;
  zell::Message::Frame message = make_message(0);
  for (auto _ : state) {
    // Each added frame is one interval newer than the last, as from a running device.
    message.set_timestamp(message.timestamp() + interval);
    benchmark::DoNotOptimize(store.Add(message, clock));
  }
}

BENCHMARK(CopyFrame);
BENCHMARK(InterpolateFrame);
BENCHMARK(StoreFrame);

}  // namespace
