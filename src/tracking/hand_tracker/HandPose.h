// Poses of the hand model beyond those that the tracker needs: moving it, blending several into one, and fingers from
// raw model outputs.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <array>
#include <span>

#include "tracking/hand_tracker/CapsuleHand.h"

namespace zell {

// The place and size of a hand model, without its fingers.
struct HandPoseRecord {
  double scale = 1, radius_factor = 1;
  Eigen::Vector3d translation = Eigen::Vector3d::Zero();
  Eigen::Matrix3d rotation = Eigen::Matrix3d::Identity();
  Eigen::Vector4d arm_params = Eigen::Vector4d::Zero();
  double finger_length_divisor = 1;
};
using AllFingerParams = std::array<FingerParams, finger_count>;

HandPoseRecord get_pose_record(const CapsuleHand& hand);
void set_pose_record(CapsuleHand& hand, const HandPoseRecord& record);  // without a rebuild
void set_pose_and_params(CapsuleHand& hand, const HandPoseRecord& record, const AllFingerParams& params);

// A proper rotation makes a left hand. Without a rebuild.
void set_rotation_from_quaternion(CapsuleHand& hand, const Eigen::Quaterniond& q, bool proper);
Eigen::Quaterniond proper_rotation_quaternion(const CapsuleHand& hand, const Eigen::Quaterniond& reference);
// A hand at rest whose first axis is the mirrored first column. The caller bends the fingers and rebuilds.
CapsuleHand hand_from_palm_pose(const Eigen::Matrix3d& pose, const Eigen::Vector3d& position, double palm_width);

// On the way between two hands of the same side, 0 to 1.
CapsuleHand interpolate(const CapsuleHand& from, const CapsuleHand& to, double pose_weight, double finger_weight);
// The default hand for none, and for hands of both sides.
CapsuleHand average(std::span<const CapsuleHand> hands);

// The finger's limits, with the spread that its present angles allow.
FingerParams upper_limits(const CapsuleHand& hand, int finger);
FingerParams lower_limits(const CapsuleHand& hand, int finger);
FingerParams limit_curl_2(FingerParams params, int finger);  // no more than the first joint is bent
void couple_curl_2(FingerParams& params);                    // as relaxed fingers do
FingerParams closed_finger_params(int finger);
FingerParams open_finger_params(int finger);
// Put the finger into the chain, not into the hand, and return its angles.
FingerParams place_finger_closed(const CapsuleHand& hand, int finger, Capsoodle& chain);
FingerParams place_finger_open(const CapsuleHand& hand, int finger, Capsoodle& chain);
double max_finger_curl(const CapsuleHand& hand);  // radians, over all joints of a finger
void estimate_finger_length_divisor(CapsuleHand& hand);

// The five points of a finger, from the metacarpal's base to the tip, for angles as a model puts them out: unlimited
// numbers that fall as the angle rises. The thumb's tip comes twice.
std::array<Eigen::Vector3f, 5> finger_joints_from_raw(const Eigen::Vector4f& raw, const Eigen::Matrix3f& rotation,
                                                      const Eigen::Vector3f& translation, int finger, float scale,
                                                      float divisor);

// What moves along with the pose. Nothing is rebuilt, so that fingers which lie on measured joints stay as they are.
struct RigidMotionParts {
  bool fingers = true, forearm_slab = true, forearm_capsule = true;
};
void apply_rigid_motion(CapsuleHand& hand, const Eigen::Matrix3d& rotation, const Eigen::Vector3d& translation,
                        RigidMotionParts parts = {});
void apply_rigid_motion_about(CapsuleHand& hand, const Eigen::Matrix3d& rotation, const Eigen::Vector3d& centre,
                              const Eigen::Vector3d& translation, RigidMotionParts parts = {});

}  // namespace zell
