/*
 * Derives the solids of a hand and its forearm from a pose, sizes and joint angles. rebuild()
 * first makes the rotation orthonormal, then builds the finger chains, then the thumb's base and
 * link, which start from the thumb's chain, and then the palm and the forearm. The solids don't
 * follow a changed parameter by themselves: rebuild() has to run, or place_forearm() if only the
 * arm's angles changed. Angles are in radians, and rebuild() uses them as they are, without
 * calling the clamp functions.
 */
#include "tracking/hand_tracker/CapsuleHand.h"

#include <algorithm>
#include <cmath>

#include "foundation/serialization/DescribeRecord.h"
#include "geometry/Rotations.h"

namespace zell {

using Eigen::Matrix3d;
using Eigen::Vector3d;
using Eigen::Vector4d;

namespace {

// Keeps a NaN.
Vector4d clamp_each(Vector4d values, const Vector4d& lower, const Vector4d& upper) {
  for (int i = 0; i < 4; ++i) values[i] = std::clamp(values[i], lower[i], upper[i]);
  return values;
}

}  // namespace

const descriptor& CapsuleHand::GetDescriptor() {
  static const descriptor fields{
      field(&CapsuleHand::translation),   field(&CapsuleHand::rotation),
      field(&CapsuleHand::scale),         field(&CapsuleHand::finger_length_divisor),
      field(&CapsuleHand::radius_factor), field(&CapsuleHand::finger_params),
      field(&CapsuleHand::arm_params),    hook<&CapsuleHand::rebuild>(),
  };
  return fields;
}

const RadialSolid& CapsuleHand::solid(int index) const {
  // A negative index passes this test and ends at the default, the thumb's base.
  if (index >= 0 && index < finger_count) return fingers[index];
  switch (index) {
    case 5:
      return palm;
    case 6:
      return thumb_link;
    case 7:
      return palm_heel;
    case 8:
      return palm_slab;
    default:
      return thumb_base;
  }
}

// Leaves hand_id and the times alone. The pose and sizes have to be set before the last call,
// whose rebuild() reads them. The constructor depends on this, as the Eigen members start out
// uninitialized.
void CapsuleHand::reset() {
  scale = radius_factor = finger_length_divisor = 1;
  translation.setZero();
  rotation.setIdentity();
  set_default_finger_params();
}

void CapsuleHand::set_default_finger_params() {
  arm_params.setZero();
  for (int finger = 0; finger < finger_count; ++finger) finger_params[finger] = finger_geometry(finger).rest;
  rebuild();
}

void CapsuleHand::rebuild() {
  // Has to come first: to_world() applies the scale separately, and set_arm_direction() takes the
  // transpose for the inverse.
  OrthonormalizeRotation(rotation);
  for (int finger = 0; finger < finger_count; ++finger) fingers[finger] = finger_chain(finger, finger_params[finger]);
  // Reads fingers[0], so it has to follow the loop.
  place_thumb_base();
  place_palm();
  place_forearm();
}

double CapsuleHand::segment_length(int finger, int segment) const {
  const bool is_thumb_metacarpal = finger == 0 && segment == 0;
  // At scale 1, a divisor of 1.25 turns a length of 40 into 32.
  return scale * finger_geometry(finger).lengths[segment] / (is_thumb_metacarpal ? 1 : finger_length_divisor);
}

Capsoodle CapsuleHand::finger_chain(int finger, const FingerParams& params) const {
  const FingerGeometry& geometry = finger_geometry(finger);
  const auto [lower, upper] = spread_range(finger, params);
  // Spread is a place within the range and not an angle: 0.25 in a range from -0.3 to 0.3 gives
  // -0.15. The same value therefore means a smaller angle once the finger bends and the range
  // shrinks.
  const double spread = lower + params[Spread] * (upper - lower);
  const Vector3d forward = std::cos(spread) * geometry.forward + std::sin(spread) * geometry.forward.cross(geometry.up);
  const double cosine = std::cos(params[Flex]), sine = std::sin(params[Flex]);

  Capsoodle chain;
  // Flex tips both vectors together, so they stay at right angles. At 0 they are forward and up;
  // at a quarter turn they are minus up and forward.
  chain.build_finger_chain(finger_base_world(finger), rotation * (cosine * forward - sine * geometry.up),
                           rotation * (sine * forward + cosine * geometry.up),
                           {segment_length(finger, 0), segment_length(finger, 1), segment_length(finger, 2)},
                           Vector3d::Constant(finger_radius(finger)), params[Curl1], params[Curl2]);
  return chain;
}

void CapsuleHand::place_thumb_base() {
  const HandModelConstants& constants = hand_model_constants();
  const auto& [metacarpal, proximal, distal] = fingers[0].segment;
  const double size = scale * radius_factor;
  // Has to be set before place(), whose last argument is the end radius less this one.
  thumb_base.radius = size * finger_geometry(0).radius;
  thumb_base.place(proximal.start, to_world(constants.thumb_base_anchor) - proximal.start,
                   size * constants.thumb_base_end_radius - thumb_base.radius);

  thumb_link.radius = size * constants.thumb_link_radius;
  // Steps back from the joint along the metacarpal: a fraction of 0.25 starts a quarter of its
  // length before the joint.
  const Vector3d start = proximal.start - constants.thumb_link_start_fraction * metacarpal.axis;
  thumb_link.place(start, to_world(constants.thumb_link_anchor) - start);
}

void CapsuleHand::place_palm() {
  const HandModelConstants& constants = hand_model_constants();
  const double size = scale * radius_factor;
  palm.radius = size * constants.palm_radius;
  palm.centre = translation;
  // The axes carry the scale, so the vertices are copied unscaled. Columns 0 and 2 lay the palm in
  // the model's x-z plane.
  palm.axis_u = scale * rotation.col(0);
  palm.axis_v = scale * rotation.col(2);
  palm.vertex = constants.palm_vertices;

  palm_heel.radius = size * constants.palm_heel_radius;
  const Vector3d heel = to_world(constants.palm_heel_start);
  palm_heel.place(heel, to_world(constants.palm_heel_end) - heel);

  palm_slab.radius = size * constants.palm_radius;
  palm_slab.place(to_world(constants.palm_slab_centre), rotation * (scale * constants.palm_slab_half_a),
                  rotation * (scale * constants.palm_slab_half_b));
}

void CapsuleHand::place_forearm() {
  const HandModelConstants& constants = hand_model_constants();
  const double cosine = std::cos(arm_params[1]);
  // Of length 1 for any angles. Both at 0 give (0, 0, -1); a positive first angle lowers y, and a
  // positive second one raises x.
  const Vector3d direction(std::sin(arm_params[1]), -std::sin(arm_params[0]) * cosine,
                           -std::cos(arm_params[0]) * cosine);
  // The wrist bends halfway.
  const Vector3d anchor = constants.wrist_point - 20 * DirectionHalfway(constants.forward, direction).normalized();
  // Takes the part along direction out of side, which makes the slab's half-axes perpendicular. No
  // division is needed, as direction has length 1.
  const Vector3d across = (constants.side - constants.side.dot(direction) * direction).normalized();

  const Vector3d half_a = rotation * (9 * scale * across), half_b = rotation * (125 * scale * direction);
  forearm_slab.radius = 20.5 * scale * radius_factor;
  // Set back by half_b, so that centre plus half_b, which forearm_wrist_end() returns, is the
  // anchor itself.
  forearm_slab.place(to_world(anchor) - half_b, half_a, half_b);

  const Vector3d side = half_a.normalized(), back = -half_b.normalized();
  // A unit vector across back, turned around it by arm_params[3]. arm_params[2] then tilts the
  // capsule from back towards it; when that is 0, the capsule runs straight on and arm_params[3]
  // has no effect.
  const Vector3d bend = std::cos(arm_params[3]) * side + std::sin(arm_params[3]) * back.cross(side);
  forearm_capsule.radius = 39 * scale;
  forearm_capsule.place(forearm_elbow_end(),
                        260 * scale * (std::cos(arm_params[2]) * back + std::sin(arm_params[2]) * bend));
}

void CapsuleHand::set_arm_direction(const Vector3d& direction, bool rebuild_forearm) {
  const Vector3d local = rotation.transpose() * direction.normalized();
  // 0 - x and not -x: without a direction that would be minus zeros, which atan2 takes for half a turn.
  arm_params[0] = std::atan2(0 - local.y(), 0 - local.z());
  // Undoes the formula for direction in place_forearm(), as hypot stands for the cosine there. The
  // round trip is exact, up to rounding, only while the clamp below changes nothing.
  arm_params[1] = std::atan2(local.x(), std::hypot(local.y(), local.z()));
  arm_params = clamp_arm_params(arm_params);
  // Without this the forearm solids keep their old place until place_forearm() or rebuild() runs.
  if (rebuild_forearm) place_forearm();
}

Vector4d CapsuleHand::clamp_arm_params(const Vector4d& params) {
  return clamp_each(params, hand_model_constants().arm_lower, hand_model_constants().arm_upper);
}

FingerParams CapsuleHand::clamp_finger_params(int finger, const FingerParams& params) {
  return clamp_each(params, finger_geometry(finger).lower, finger_geometry(finger).upper);
}

// Goes back from the start of the built chain, so the solids have to be up to date.
Vector3d CapsuleHand::metacarpal_base(int finger) const {
  return fingers[finger].segment[0].start - metacarpal_length(finger) * finger_forward_world(finger);
}

std::pair<double, double> CapsuleHand::spread_range(int finger, const FingerParams& params) {
  const double flex = params[Flex];
  // The thumb's lower limit is a parabola in flex: about 0.06 at 0, at most about 0.22, and -0.27
  // at 1. It stays below the upper limit of 0.5.
  if (finger == 0) return {std::max(-0.5, 0.062685 + 0.870426 * flex - 1.20647 * flex * flex), 0.5};
  const bool is_inner = finger == 2 || finger == 3, is_little = finger == 4;
  // Each radian of flex costs 0.4 of the freedom, and for the inner fingers Curl1 counts too: 0.5
  // of both leaves 0.6, so -0.18 to 0.18. The fixed range below 0.2 equals what the formula gives
  // at 0.2, so the limits don't jump.
  const double freedom = 1 - 0.4 * (is_inner ? params[Curl1] + flex : flex);
  if (freedom < 0.2) return {is_little ? -0.1 : -0.06, 0.06};
  const double part = std::min(freedom, 1.0);
  return {(is_little ? -0.5 : -0.3) * part, 0.3 * part};
}

bool CapsuleHand::finger_extended(int finger) const {
  const double curl = finger_params[finger][Curl1], flex = finger_params[finger][Flex];
  // Extended means outside a circle of radius about 1.78 in the plane of curl and flex. Both at 0
  // give 4.07, so a straight thumb counts.
  if (finger == 0) return std::pow(curl - 1.48, 2) + std::pow(flex - 1.37, 2) > 3.16;
  // 0.5 of both gives 1.08, which is bent. The negated comparison makes a NaN count as extended.
  return !(1.25 * curl + 0.91 * flex > 1);
}

}  // namespace zell
