// What one device delivered at one moment. Core and client events carry these inside.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <vector>

#include "calibration/Calibration.h"
#include "calibration/UndistortionTable.h"
#include "data/FiducialData.h"
#include "data/HandRecords.h"
#include "data/HeadPose.h"
#include "data/Matrix4f.h"
#include "foundation/events/Event.h"
#include "foundation/system/Clock.h"

namespace zell {

// How a device's tracking space relates to the spaces in which clients think.
struct SpaceTransforms {
  std::array<Matrix4f, 2> to_origin{Matrix4f::Identity(), Matrix4f::Identity()};  // by CoordinateOrigin
  Matrix4f mount_correction = Matrix4f::Identity();
  Matrix4f device = Matrix4f::Identity();  // the device's place in the user's space
};

// Data that is worth nothing to a client 20 ms after the server got it.
struct ShortLivedEvent : Event {
  static constexpr int64_t kLifetime = 20'000'000;

  int64_t timestamp = SteadyNanoseconds();  // when this event was made; its copies keep it

  int64_t remaining_lifetime() const override { return kLifetime - (SteadyNanoseconds() - timestamp); }
};

struct CalibEvent : Event {
  uint32_t device_id = 0;
  std::shared_ptr<const Calibration> calibration;
};

struct TrackingEvent : ShortLivedEvent {
  uint32_t device_id = 0;
  kr::TrackingHands hands;
  float device_fps = 0;
  SpaceTransforms transforms;
};

struct ImageEvent : ShortLivedEvent {
  uint32_t device_id = 0;
  int64_t frame_number = 0;
  int64_t device_timestamp = 0;  // microseconds since the epoch
  bool dark_frame = false;
  cv::Mat image;                                           // shares its pixels
  std::shared_ptr<const UndistortionTables> undistortion;  // may be empty
  std::shared_ptr<const Calibration> calibration;
};

struct IMUEvent : ShortLivedEvent {
  uint32_t device_id = 0;
  ZellIMUEvent sample{};
};

struct FiducialEvent : ShortLivedEvent {
  uint32_t device_id = 0;
  std::vector<kr::fiducial::Data> detections;
  SpaceTransforms transforms;
};

struct HeadPoseEvent : ShortLivedEvent {
  uint32_t device_id = 0;
  HeadPose head_pose{};
  SpaceTransforms transforms;
};

}  // namespace zell
