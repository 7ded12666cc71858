/*
 * Computes with poses of the hand model: copies, blends and moves them, gives the angles of open
 * and closed fingers, and turns raw model outputs into joint points. The sign of the rotation's
 * determinant tells left from right hands, so code that goes through quaternions first multiplies
 * an improper rotation by -1 and puts the sign back afterwards. Blending collects weighted sums,
 * takes the rotation from a separate step, then clamps the angles and rebuilds the hand once.
 * Functions that change fields without a rebuild leave that to the caller.
 */
#include "tracking/hand_tracker/HandPose.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "geometry/AverageQuaternions.h"
#include "geometry/Interpolation.h"

namespace zell {

using Eigen::Matrix3d;
using Eigen::Quaterniond;
using Eigen::Vector3d;
using Eigen::Vector3f;

// The braces fill the record in the order of its members. The compiler would accept scale and
// radius_factor swapped, so a change of order there must be repeated here.
HandPoseRecord get_pose_record(const CapsuleHand& hand) {
  return {hand.scale, hand.radius_factor, hand.translation, hand.rotation, hand.arm_params, hand.finger_length_divisor};
}

void set_pose_record(CapsuleHand& hand, const HandPoseRecord& record) {
  hand.scale = record.scale;
  hand.radius_factor = record.radius_factor;
  hand.translation = record.translation;
  hand.rotation = record.rotation;
  hand.arm_params = record.arm_params;
  hand.finger_length_divisor = record.finger_length_divisor;
}

void set_pose_and_params(CapsuleHand& hand, const HandPoseRecord& record, const AllFingerParams& params) {
  set_pose_record(hand, record);
  hand.finger_params = params;
  hand.rebuild();
}

// Multiplying a 3x3 matrix by -1 flips the sign of its determinant, so q stays a pure turn and
// proper alone decides the side.
void set_rotation_from_quaternion(CapsuleHand& hand, const Quaterniond& q, bool proper) {
  hand.rotation = (proper ? 1 : -1) * q.toRotationMatrix();
}

// An improper rotation has no quaternion, but its negative has one. The side is lost in the
// result, so callers must keep it apart, as average does.
Quaterniond proper_rotation_quaternion(const CapsuleHand& hand, const Quaterniond& reference) {
  return RotationMatrixToQuaternionNear<double>((hand.has_proper_rotation() ? 1 : -1) * hand.rotation, reference);
}

CapsuleHand hand_from_palm_pose(const Matrix3d& pose, const Vector3d& position, double palm_width) {
  CapsuleHand hand;
  hand.rotation = pose;
  // Negating one column flips the determinant, so a proper pose becomes the improper rotation of a
  // right hand.
  hand.rotation.col(0) *= -1;
  hand.translation = position;
  hand.scale = palm_width / hand_model_constants().palm_width;
  return hand;
}

namespace {

// Weighted sums of the parameters. The rotation comes from elsewhere.
struct Blend {
  // Sums must start at zero; the record's own defaults of 1 would be added to the result.
  HandPoseRecord pose{0, 0, Vector3d::Zero(), Matrix3d::Identity(), Eigen::Vector4d::Zero(), 0};
  AllFingerParams fingers;

  Blend() { fingers.fill(FingerParams::Zero()); }
  // Over all calls, the pose weights must add up to 1, and so must the finger weights.
  void add(const CapsuleHand& hand, double pose_weight, double finger_weight) {
    pose.scale += pose_weight * hand.scale;
    pose.radius_factor += pose_weight * hand.radius_factor;
    pose.translation += pose_weight * hand.translation;
    pose.arm_params += pose_weight * hand.arm_params;
    pose.finger_length_divisor += pose_weight * hand.finger_length_divisor;
    for (int finger = 0; finger < finger_count; ++finger) fingers[finger] += finger_weight * hand.finger_params[finger];
  }
  // Set pose.rotation before this call, as it goes into the hand ahead of the rebuild. The limits
  // are applied to the finished sums, not to the single hands.
  CapsuleHand hand() {
    pose.arm_params = CapsuleHand::clamp_arm_params(pose.arm_params);
    for (int finger = 0; finger < finger_count; ++finger)
      fingers[finger] = CapsuleHand::clamp_finger_params(finger, fingers[finger]);
    CapsuleHand result;
    set_pose_and_params(result, pose, fingers);
    return result;
  }
};

}  // namespace

CapsuleHand interpolate(const CapsuleHand& from, const CapsuleHand& to, double pose_weight, double finger_weight) {
  Blend blend;
  // With pose_weight 0.25, scales of 1.0 and 1.2 give 0.75 * 1.0 + 0.25 * 1.2 = 1.05.
  blend.add(from, 1 - pose_weight, 1 - finger_weight);
  blend.add(to, pose_weight, finger_weight);
  // The turn between the hands, in the axes of the first. For two hands of the same side the signs
  // cancel, so this is proper even for right hands; from.rotation brings the side back.
  Matrix3d turn = from.rotation.transpose() * to.rotation;
  ScaleRotation(turn, pose_weight);
  blend.pose.rotation = from.rotation * turn;
  return blend.hand();
}

CapsuleHand average(std::span<const CapsuleHand> hands) {
  if (hands.empty()) return {};
  // A single hand goes back as it is, neither clamped nor rebuilt.
  if (hands.size() == 1) return hands[0];
  const bool proper = hands[0].has_proper_rotation();
  Blend blend;
  std::vector<Quaterniond> rotations;
  const double weight = 1 / static_cast<double>(hands.size());
  for (const CapsuleHand& hand : hands) {
    if (hand.has_proper_rotation() != proper) return {};
    blend.add(hand, weight, weight);
    rotations.push_back(proper_rotation_quaternion(hand, Quaterniond::Identity()));
  }
  const Quaterniond rotation = AverageQuaternions<double>(rotations);
  blend.pose.rotation = (proper ? 1 : -1) * rotation.toRotationMatrix();
  return blend.hand();
}

FingerParams upper_limits(const CapsuleHand& hand, int finger) {
  FingerParams limits = finger_geometry(finger).upper;
  limits[Spread] = CapsuleHand::spread_range(finger, hand.finger_params[finger]).second;
  return limits;
}

FingerParams lower_limits(const CapsuleHand& hand, int finger) {
  FingerParams limits = finger_geometry(finger).lower;
  limits[Spread] = CapsuleHand::spread_range(finger, hand.finger_params[finger]).first;
  return limits;
}

FingerParams limit_curl_2(FingerParams params, int finger) {
  const double lower = finger_geometry(finger).lower[Curl2];
  // Curl1 0.5 and Curl2 0.9 give 0.5. A value at or under the lower limit becomes that limit,
  // whatever Curl1 is.
  params[Curl2] = params[Curl2] <= lower ? lower : std::min(params[Curl2], params[Curl1]);
  return params;
}

void couple_curl_2(FingerParams& params) {
  // Curl1 and Flex must be set before. At Flex 0 the last joint takes 0.8 of Curl1, at Flex 1 it
  // takes 0.54.
  params[Curl2] = params[Curl1] * (0.8 - 0.26 * params[Flex]);
}

FingerParams closed_finger_params(int finger) {
  const FingerParams& upper = finger_geometry(finger).upper;
  // The coupling overwrites the final 0. For the thumb it gives 0.8 * (0.8 + 0.26 * 0.1) = 0.6608.
  FingerParams params = finger == 0 ? FingerParams(0.8, -0.1, 0.8, 0) : FingerParams(upper[Curl1], upper[Flex], 0.5, 0);
  couple_curl_2(params);
  return params;
}

FingerParams open_finger_params(int finger) {
  FingerParams params = finger == 0 ? FingerParams(-0.1, 0, 0.1, 0) : FingerParams(0, 0, 0.5, 0);
  couple_curl_2(params);
  return params;
}

FingerParams place_finger_closed(const CapsuleHand& hand, int finger, Capsoodle& chain) {
  const FingerParams params = closed_finger_params(finger);
  chain = hand.finger_chain(finger, params);
  return params;
}

FingerParams place_finger_open(const CapsuleHand& hand, int finger, Capsoodle& chain) {
  const FingerParams params = open_finger_params(finger);
  chain = hand.finger_chain(finger, params);
  return params;
}

double max_finger_curl(const CapsuleHand& hand) {
  // Fingers bent backwards have negative sums, so a hand with no others gives 0.
  double largest = 0;
  for (const FingerParams& params : hand.finger_params)
    largest = std::max(largest, params[Curl1] + params[Flex] + params[Curl2]);
  return largest;
}

void estimate_finger_length_divisor(CapsuleHand& hand) {
  const double middle = 2 * hand.scale * finger_geometry(2).radius, ring = 2 * hand.scale * finger_geometry(3).radius;
  // A mean of two estimates, one from each finger's thickness, with the weights 0.5 and ring.
  // Thicknesses of 20 give about 1.163 and 1.077, and together 1.08. The scale must be set before.
  hand.finger_length_divisor =
      (0.5 * 4.29676 * middle / (2.1457 * middle + 31) + 3.98035 * ring * ring / (2.1457 * ring + 31)) / (ring + 0.5);
}

namespace {

// From pi/2 down to -pi/2, 0 at 0.
double raw_angle(float raw) {
  // A raw value of 1 gives about -0.73. Very large ones overflow to infinity, which still ends at
  // -pi/2.
  return std::numbers::pi / static_cast<double>(std::exp(raw) + 1.0f) - std::numbers::pi / 2;
}

// The thumb's last joint follows the one before it and leaves that by little.
double raw_thumb_curl_2(float raw, float curl_1, float flex) {
  const double coupled = (0.8 - 0.26 * flex) * curl_1, freedom = 0.2f;
  // A raw value equal to coupled gives coupled itself, and the result stays within 0.2 * pi/2,
  // about 0.31, of it. Dividing by freedom keeps the slope there at -pi/4, as in raw_angle.
  return coupled + freedom * (std::numbers::pi / (std::exp((raw - coupled) / freedom) + 1) - std::numbers::pi / 2);
}

}  // namespace

std::array<Vector3f, 5> finger_joints_from_raw(const Eigen::Vector4f& raw, const Eigen::Matrix3f& rotation,
                                               const Vector3f& translation, int finger, float scale, float divisor) {
  const FingerGeometryFloat geometry = finger_geometry_float(finger);
  const auto curl_1 = static_cast<float>(raw_angle(raw[0])), flex = static_cast<float>(raw_angle(raw[1]));
  const auto spread = static_cast<float>(raw_angle(raw[2]));
  const auto curl_2 = static_cast<float>(finger == 0 ? raw_thumb_curl_2(raw[3], curl_1, flex) : raw_angle(raw[3]));

  const Vector3f forward = rotation * geometry.forward, up = rotation * geometry.up;
  // The cross product is taken before the rotation. Crossing the rotated axes instead would flip
  // its sign for a mirrored hand and spread the fingers the wrong way.
  const Vector3f sideways =
      std::cos(spread) * forward + std::sin(spread) * (rotation * geometry.forward.cross(geometry.up));
  const Vector3f direction = std::cos(flex) * sideways - std::sin(flex) * up;
  const Vector3f bend = std::sin(flex) * sideways + std::cos(flex) * up;
  Vector3f lengths = geometry.lengths * (scale / divisor);
  // The divisor doesn't apply to the thumb's first bone, so this takes it out again.
  if (finger == 0) lengths[0] *= divisor;

  std::array<Vector3f, 5> points;
  points[1] = rotation * (scale * geometry.base) + translation;
  // The metacarpal runs straight along forward, untouched by spread and flex. For the thumb, the
  // loop starts from this point and overwrites points[1].
  points[0] = points[1] - scale * geometry.metacarpal * forward;
  const int first = finger == 0 ? 0 : 1;  // the thumb has no metacarpal of its own
  float angle = 0;
  for (int i = 0; i < 3; ++i) {
    // The bends add up along the finger: curl_1 0.5 and curl_2 0.3 put the bones at 0, 0.5 and 0.8
    // from direction.
    points[first + i + 1] = points[first + i] + lengths[i] * (std::cos(angle) * direction - std::sin(angle) * bend);
    angle += i == 0 ? curl_1 : curl_2;
  }
  if (finger == 0) points[4] = points[3];
  return points;
}

void apply_rigid_motion_about(CapsuleHand& hand, const Matrix3d& rotation, const Vector3d& centre,
                              const Vector3d& translation, RigidMotionParts parts) {
  // Turning about the centre is R(x - c) + c + t, which is Rx plus the offset passed here. The
  // centre itself ends at centre + translation.
  apply_rigid_motion(hand, rotation, centre - rotation * centre + translation, parts);
}

void apply_rigid_motion(CapsuleHand& hand, const Matrix3d& rotation, const Vector3d& translation,
                        RigidMotionParts parts) {
  hand.translation = rotation * hand.translation + translation;
  hand.rotation = rotation * hand.rotation;
  // Rotate first, then translate, to match the pose above; the other order would turn the
  // translation too.
  const auto move = [&](RadialSolid& solid) {
    solid.rotate(rotation);
    solid.translate(translation);
  };
  // The solids below finger_count are the fingers, so starting there leaves them in place.
  for (int i = parts.fingers ? 0 : finger_count; i < CapsuleHand::solid_count; ++i) move(hand.solid(i));
  if (parts.forearm_slab) move(hand.forearm_slab);
  if (parts.forearm_capsule) move(hand.forearm_capsule);
}

}  // namespace zell
