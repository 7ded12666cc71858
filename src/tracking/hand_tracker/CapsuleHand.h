// The geometric model of a hand and its forearm.
#pragma once

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <utility>

#include "tracking/hand_tracker/HandGeometry.h"
#include "tracking/hand_tracker/RadialSolid.h"

namespace zell {

class descriptor;

struct CapsuleObject {
  int32_t hand_id = -1;
  int64_t update_time = 0;  // microseconds, as create_time
  int64_t create_time = 0;
};

// A pose, a few sizes and the joint angles make the twelve solids: after a change of parameters call rebuild(). The
// numbers describe a left hand; a right one has a rotation that also mirrors. A plain value, used by one thread.
class CapsuleHand : public CapsuleObject {
 public:
  std::array<Capsoodle, finger_count> fingers;
  std::array<FingerParams, finger_count> finger_params;
  RadialPolygon<5> palm;
  Capsule thumb_link, palm_heel;
  RoundedRectangle palm_slab;
  BiCapsule thumb_base;
  RoundedRectangle forearm_slab;  // next to the wrist; its half_b points to the hand
  Capsule forearm_capsule;        // from there to the elbow
  // How the slab points (down, then to the thumb's side), and how the capsule bends from it.
  Eigen::Vector4d arm_params;
  double scale;
  Eigen::Vector3d translation;
  Eigen::Matrix3d rotation;
  double radius_factor;
  double finger_length_divisor;  // of all segments but the thumb's first

  CapsuleHand() { reset(); }
  static const descriptor& GetDescriptor();  // the parameters; the solids are rebuilt

  // The hand without the forearm, in the order of the members. Any other index is the thumb's base, like 9.
  static constexpr int solid_count = 10;
  const RadialSolid& solid(int index) const;
  RadialSolid& solid(int index) { return const_cast<RadialSolid&>(std::as_const(*this).solid(index)); }

  void reset();
  void set_default_finger_params();
  void rebuild();
  void place_forearm();
  // The direction leads from the forearm to the hand. Limits the angles to what an arm can do.
  void set_arm_direction(const Eigen::Vector3d& direction, bool rebuild_forearm);
  static Eigen::Vector4d clamp_arm_params(const Eigen::Vector4d& params);
  static FingerParams clamp_finger_params(int finger, const FingerParams& params);

  bool has_proper_rotation() const { return rotation.determinant() > 0; }  // a left hand
  Eigen::Vector3d to_world(const Eigen::Vector3d& point) const { return rotation * (scale * point) + translation; }
  Eigen::Vector3d finger_base_world(int finger) const { return to_world(finger_geometry(finger).base); }
  Eigen::Vector3d finger_forward_world(int finger) const { return rotation * finger_geometry(finger).forward; }
  Eigen::Vector3d finger_up_world(int finger) const { return rotation * finger_geometry(finger).up; }
  double metacarpal_length(int finger) const { return scale * finger_geometry(finger).metacarpal; }
  // Where the finger's metacarpal starts, at the wrist.
  Eigen::Vector3d metacarpal_base(int finger) const;
  Eigen::Vector3d wrist_point_world() const { return to_world(hand_model_constants().wrist_point); }
  Eigen::Vector3d forearm_wrist_end() const { return forearm_slab.centre + forearm_slab.half_b; }
  Eigen::Vector3d forearm_elbow_end() const { return forearm_slab.centre - forearm_slab.half_b; }
  // How far the finger can move sideways: the less, the more it is bent. The lower and the upper angle.
  static std::pair<double, double> spread_range(int finger, const FingerParams& params);
  bool finger_extended(int finger) const;
  double segment_length(int finger, int segment) const;
  double finger_radius(int finger) const { return scale * radius_factor * finger_geometry(finger).radius; }
  // The finger as it would lie with these angles.
  Capsoodle finger_chain(int finger, const FingerParams& params) const;

 private:
  void place_thumb_base();
  void place_palm();
};

}  // namespace zell
