/*
 * Turns the joints of a frame into a fitted hand shape, then into measures and a palm velocity.
 * `update` fits first, since `measure` reads the hand that the fit has just written. The time and
 * the palm's place at the last measured frame decide whether the measures are renewed and where
 * the velocity counts from; of these two, `start_track` clears only the place.
 */
#include "tracking/hand_tracker/ImageHandStateV5.h"

#include <algorithm>
#include <cmath>

namespace zell {
namespace {

// NaN, infinity, zero and negative factors become 1, so joints that fall together don't spoil the
// fit.
double usable_factor(double factor) {
  return std::isfinite(factor) && factor > 0 ? factor : 1;
}

double distance(const JointSet& joints, int from, int to) {
  return (joints[to].cast<double>() - joints[from].cast<double>()).norm();
}

// How large the hand is, from the way between the ends of the metacarpals of its four fingers.
double hand_scale(const JointSet& joints) {
  double scale = 0;
  for (int finger = 1; finger < finger_count; ++finger)
    scale += 0.25 * distance(joints, 5 * finger - 1, 5 * finger) / finger_geometry(finger).metacarpal;
  return usable_factor(scale);
}

// Above 1 for a hand whose fingers are short for its size.
double finger_length_divisor(const JointSet& joints, double scale) {
  double expected = 0, measured = 0;
  for (int finger = 0; finger < finger_count; ++finger) {
    expected += finger_geometry(finger).lengths.sum();
    for (int i = 0; i < 3; ++i) measured += distance(joints, 5 * finger + i, 5 * finger + i + 1);
  }
  // A scale of 1.1 with 400 expected and 400 measured gives 1.1; a measured length of 0 ends as 1.
  return usable_factor(scale * expected / measured);
}

}  // namespace

ImageHandStateV5::ImageHandStateV5() : filter({2, 1, 5}, 50000, 10000, 10000, 0.75, 10000, 0) {
  filter.Reset(hand.translation, hand.rotation, HandMeasurementPoints(hand), 0);
}

void ImageHandStateV5::start_track(int32_t hand_id, int64_t time) {
  tracked = true;
  hand.hand_id = hand_id;
  hand.create_time = time;
  last_palm_.reset();
}

void ImageHandStateV5::update(const JointSet& joints, bool is_left, bool squishy, int64_t time) {
  fit(joints, is_left, squishy);
  hand.update_time = time;
  if (is_finite(joints)) measure(time);
}

void ImageHandStateV5::fit(const JointSet& joints, bool is_left, bool squishy) {
  const double scale = hand_scale(joints);
  if (squishy)
    fit_hand_squishy(joints, hand, is_left, scale);
  else
    fit_hand(joints, hand, is_left, scale, finger_length_divisor(joints, scale));
}

void ImageHandStateV5::measure(int64_t time) {
  if (measured_at_ != time) {
    output.measures = measure_hand(hand);
    // Needs the old `last_palm_`, so it must run before the assignment below.
    output.palm_velocity = palm_velocity(time);
    measured_at_ = time;
  }
  last_palm_ = {hand.translation, time};
}

Eigen::Vector3d ImageHandStateV5::palm_velocity(int64_t time) const {
  // A clock that was set back tells nothing about the way since then.
  if (!last_palm_ || time < last_palm_->time) return Eigen::Vector3d::Zero();
  // 10 mm in 20000 microseconds give 500 mm/s.
  const double seconds = std::max(static_cast<double>(time - last_palm_->time) / 1e6, 1e-6);
  return (hand.translation - last_palm_->position) / seconds;
}

}  // namespace zell
