// The hand tracker of one camera device.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "foundation/config/Config.h"
#include "foundation/metrics/StatsCounter.h"
#include "foundation/threads/Mutex.h"
#include "tracking/hand_tracker/AutoExposureController.h"
#include "tracking/hand_tracker/FrameProcessor.h"
#include "tracking/hand_tracker/FrameTimes.h"
#include "tracking/hand_tracker/HandTracker.h"
#include "tracking/hand_tracker/PreProcessing.h"

namespace zell {

class HandTrackerImpl : public HandTracker {
 public:
  // Reads "use_squishy_hands", "auto_exposure_config", "auto_exposure_..._enabled" of the mode, "camera_orientation"
  // and "use_noise_correction". Throws std::runtime_error when "auto_exposure_config" is no object.
  HandTrackerImpl(const std::shared_ptr<CaptureDevice>& device, TrackingMode mode, ExposureCallback on_exposure_change,
                  const Config& config);

  std::vector<kr::TrackingHands> process(const FrameInfo& info, const Frames& frames,
                                         const std::shared_ptr<const Calibration>& calibration) override;
  void preprocess(ImageFrame& frame) override;

  void set_evaluator(std::unique_ptr<IEvaluator> evaluator) override;
  bool has_evaluator() const override;
  FrameSubtractionMode get_frame_subtraction_mode() const override;

  void set_camera_orientation(CameraOrientation orientation, const std::shared_ptr<CaptureDevice>& device) override;
  void set_image_mask(const MaskConfig& mask, const std::shared_ptr<const Calibration>& calibration) override;
  void set_classifier_thresholds(float acquire, float release) override;

  std::pair<float, float> get_hand_confidences() const override;
  bool get_auto_exposure_enabled() const override;
  void set_auto_exposure_enabled(bool enabled) override;

  void enter_multi_model_mode(Evaluators evaluators) override;
  void exit_multi_model_mode() override;
  bool is_multi_model_mode() const override;

  void set_model_evaluation_paused(bool paused) override;

 private:
  enum class Mode {
    Idle,        // no evaluator yet
    Single,      // the current evaluator
    HandOver,    // the current evaluator, and now and then the pending one
    MultiModel,  // all of the list
  };
  // How far a new evaluator has come in taking over.
  struct HandOver {
    int32_t frames = 0;
    int32_t tries = 0;
  };

  std::vector<kr::TrackingHands> run_current(const FrameInfo& info, const Frames& frames,
                                             const std::shared_ptr<const Calibration>& calibration)
      ZELL_REQUIRES(mutex_);
  std::vector<kr::TrackingHands> try_pending(const FrameInfo& info, const Frames& frames,
                                             const std::shared_ptr<const Calibration>& calibration)
      ZELL_REQUIRES(mutex_);
  std::vector<kr::TrackingHands> run_all(const FrameInfo& info, const Frames& frames,
                                         const std::shared_ptr<const Calibration>& calibration) ZELL_REQUIRES(mutex_);
  bool is_turn_of_pending(const Frames& frames) ZELL_REQUIRES(mutex_);
  void adjust_exposure(const FrameInput& input, const std::vector<Tensor>& patches) ZELL_REQUIRES(mutex_);
  // Counts the hands and publishes the confidences.
  std::vector<kr::TrackingHands> finish(kr::TrackingHands result) ZELL_REQUIRES(mutex_);
  std::vector<kr::TrackingHands> finish(std::vector<kr::TrackingHands> results) ZELL_REQUIRES(mutex_);
  void log_unfit_frames() ZELL_REQUIRES(mutex_);
  FrameSubtractionMode frame_subtraction_mode() const ZELL_REQUIRES(mutex_);
  void refuse_in_multi_model_mode() const ZELL_REQUIRES(mutex_);

  FrameProcessor processor_;
  const std::array<StatsCounter::Counter*, 4> hand_counts_;  // frames with no, one, two and more hands

  // Held for a whole frame, so that no setting changes in the middle of one.
  mutable Mutex mutex_;
  Mode mode_ ZELL_GUARDED_BY(mutex_) = Mode::Idle;
  std::unique_ptr<IEvaluator> current_ ZELL_GUARDED_BY(mutex_);
  std::unique_ptr<IEvaluator> pending_ ZELL_GUARDED_BY(mutex_);  // in hand-over mode only
  HandOver hand_over_ ZELL_GUARDED_BY(mutex_);
  uint32_t current_hand_count_ ZELL_GUARDED_BY(mutex_) = 0;  // that the current evaluator saw last
  Evaluators multi_model_evaluators_ ZELL_GUARDED_BY(mutex_);
  // One for each evaluator of the list; the first also serves the current evaluator, so there is always one.
  std::vector<HandMemory> memories_ ZELL_GUARDED_BY(mutex_);
  FrameTimes frame_times_ ZELL_GUARDED_BY(mutex_);
  bool unfit_frames_logged_ ZELL_GUARDED_BY(mutex_) = false;

  RadianceRatioAutoExposureController auto_exposure_ ZELL_GUARDED_BY(mutex_);
  bool auto_exposure_enabled_ ZELL_GUARDED_BY(mutex_);

  const std::unique_ptr<IPreProcessingOperation> orientation_ ZELL_POINTEE_GUARDED_BY(mutex_);
  ImageMask image_mask_ ZELL_GUARDED_BY(mutex_);
  const std::unique_ptr<NoiseCorrection> noise_correction_ ZELL_POINTEE_GUARDED_BY(mutex_);  // empty when off

  // A question about confidences must not wait for a frame.
  mutable Mutex confidences_mutex_;
  std::pair<float, float> confidences_ ZELL_GUARDED_BY(confidences_mutex_) = {0, 0};
};

}  // namespace zell
