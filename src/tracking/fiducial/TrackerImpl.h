// The marker tracker behind Tracker.
#pragma once

#include <apriltag/apriltag.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <stop_token>
#include <thread>
#include <vector>

#include "calibration/KbRad4.h"
#include "foundation/events/EventQueue.h"
#include "tracking/fiducial/SearchRegion.h"
#include "tracking/fiducial/TagFamily.h"
#include "tracking/fiducial/Tracker.h"
#include "tracking/fiducial/TrackerSettings.h"

namespace kr::fiducial {

// post() and set_camera_index() may be called while the worker runs, so what they change is a
// queue or an atomic. The settings, the family and the detector are fixed at construction. They
// are built in the order of declaration, so a member may use only those above it.
class TrackerImpl {
 public:
  TrackerImpl(int32_t device_id, Tracker::Callback callback);
  ~TrackerImpl();

  int32_t device_id() const { return device_id_; }
  bool is_ready() const { return is_ready_; }
  void set_camera_index(uint8_t index) { camera_index_ = index; }
  void post(std::shared_ptr<EventIn> event) { input_.push(std::move(event)); }

 private:
  using Detections = std::unique_ptr<zarray_t, void (*)(zarray_t*)>;

  void run(const std::stop_token& stop);
  bool add_family();
  void process(const EventIn& event);
  bool can_search(cv::Size image) const;
  Detections detect(const cv::Mat& image);
  std::vector<Data> locate(const Detections& detections, const KbRad4::Camera& camera, cv::Point corner,
                           cv::Size image);
  std::optional<Data> estimate_pose(apriltag_detection& detection, const KbRad4::Camera& camera);

  const int32_t device_id_;
  const Tracker::Callback callback_;
  const TrackerSettings settings_;
  const TagFamily family_;
  // The deleter is a plain function pointer and has to be handed over with the detector.
  // Destroying a detector still touches the families added to it, so family_ has to stay declared
  // before it.
  const std::unique_ptr<apriltag_detector, void (*)(apriltag_detector*)> detector_;
  std::atomic<uint8_t> camera_index_ = 0;
  std::atomic<bool> is_ready_ = false;
  zell::EventQueue<EventIn> input_{"fiducial_in"};

  // The worker's own.
  int32_t frame_counter_ = 0;  // modulo the frequency
  // Takes settings_, which must stay declared above.
  SearchRegion region_{settings_};

  // Has to stay the last member: members are destroyed in reverse, so the jthread requests its
  // stop and joins while the queue and the detector still exist.
  std::jthread worker_;
};

}  // namespace kr::fiducial
