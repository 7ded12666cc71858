/*
 * Turns measured joints into a pose of the hand model, and a posed model back into joints. The fit
 * sets a plain or mirrored starting pose, aligns the palm by least squares, reads the finger
 * angles in the aligned frame, then points the arm and rebuilds the hand. Each step uses what the
 * one before has stored, so their order matters. The squishy variant overwrites the finger
 * segments afterwards, while the joint angles keep the values of the plain fit.
 */
#include "tracking/hand_tracker/HandFitting.h"

#include <Eigen/LU>
#include <Eigen/SVD>
#include <algorithm>
#include <cmath>
#include <cstdio>

namespace zell {

using Eigen::Matrix3d;
using Eigen::Vector3d;

namespace {

Vector3d joint(const JointSet& joints, int index) {
  return joints[index].cast<double>();
}

// Pairs the places where the hand has its finger bases and metacarpal starts now with the measured
// ones, nine in all. Only the palm counts, so bent fingers don't disturb the alignment.
AlignmentMoments palm_moments(const JointSet& joints, const CapsuleHand& hand) {
  AlignmentMoments moments;
  for (int finger = 0; finger < finger_count; ++finger) {
    const Vector3d base = hand.finger_base_world(finger);
    moments.add(base, joint(joints, 5 * finger));
    // The thumb has no metacarpal of its own; its index below would be -1.
    if (finger == 0) continue;
    const Vector3d metacarpal = hand.metacarpal_length(finger) * hand.finger_forward_world(finger);
    moments.add(base - metacarpal, joint(joints, 5 * finger - 1));
  }
  return moments;
}

// The angle from one unit vector to the next, positive when the finger curls.
double curl_angle(const Vector3d& from, const Vector3d& to, const Vector3d& side) {
  // With from (0, 0, -1), to (0, -1, 0) and side (1, 0, 0) the cross product is (-1, 0, 0),
  // against the side, so the result is +pi/2. atan2 needs no unit length and no clamping.
  const Vector3d axis = from.cross(to);
  return std::atan2(axis.dot(side) < 0 ? axis.norm() : -axis.norm(), from.dot(to));
}

// Runs from the middle of the forearm pair to the middle of the wrist pair. If one of the four
// joints isn't finite, the arm keeps the direction it had.
void point_arm(const JointSet& joints, CapsuleHand& hand) {
  const Eigen::Vector3f direction = 0.5f * (joints[24] + joints[25]) - 0.5f * (joints[26] + joints[27]);
  if (direction.allFinite()) hand.set_arm_direction(direction.cast<double>(), false);
}

}  // namespace

bool is_finite(const JointSet& joints) {
  return std::all_of(joints.begin(), joints.end(), [](const Eigen::Vector3f& joint) { return joint.allFinite(); });
}

JointSet HandMeasurementPoints(const CapsuleHand& hand) {
  JointSet joints;
  for (int finger = 0; finger < finger_count; ++finger) {
    // These fill 4, 9, 14 and 19, the gaps that the four points of each finger leave below 24.
    if (finger > 0) joints[5 * finger - 1] = hand.metacarpal_base(finger).cast<float>();
    const auto points = hand.fingers[finger].points();
    for (int i = 0; i < 4; ++i) joints[5 * finger + i] = points[i].cast<float>();
  }
  const RoundedRectangle& arm = hand.forearm_slab;
  for (int i = 0; i < 4; ++i) {
    // The first two points lie 0.15 half_b behind the wrist, the last two 0.3, with even ones on
    // the half_a side. The midpoints differ by 0.15 half_b, so point_arm gets the arm's own
    // direction back from them.
    const Vector3d middle = hand.wrist_point_world() - (i < 2 ? 0.15 : 0.3) * arm.half_b;
    joints[24 + i] = (middle + (i % 2 == 0 ? 1 : -1) * arm.half_a).cast<float>();
  }
  return joints;
}

void AlignmentMoments::add(const Vector3d& x, const Vector3d& y) {
  products += x * y.transpose();
  model += x;
  measured += y;
  model_squares += x.squaredNorm();
  ++count;
}

// Finds the least-squares rotation from the singular vectors of the covariance. Without any pairs
// the result is the identity, which also avoids dividing by zero.
Alignment solve_alignment(const AlignmentMoments& moments) {
  Alignment result;
  if (moments.count <= 0) return result;
  const double count = moments.count;
  // Centres the sums afterwards, so no points need storing. In one dimension, x of 1 and 3 with y
  // of 2 and 6 give (20 - 4 * 8 / 2) / 2 = 2.
  const Matrix3d covariance = (moments.products - moments.model * moments.measured.transpose() / count) / count;
  if (!covariance.allFinite()) {
    std::printf("DEBUG[%d] MathUtil<FTYPE>::IsFinite(covariance) was false\n", 121);
    std::fflush(stdout);
    return result;
  }
  // Points that all lie in one place have no rotation, only rounding errors that look like one.
  const double noise = 1e-12 * std::sqrt(moments.model_squares / count) * moments.measured.norm() / count;
  if (covariance.cwiseAbs().maxCoeff() > noise) {
    const Eigen::JacobiSVD<Matrix3d> svd(covariance, Eigen::ComputeFullU | Eigen::ComputeFullV);
    Matrix3d v = svd.matrixV();
    // A negative determinant means a reflection. Eigen sorts singular values in falling order, so
    // turning the last column round gives a true rotation at the least cost to the fit.
    if ((v * svd.matrixU().transpose()).determinant() < 0) v.col(2) *= -1;
    result.rotation = v * svd.matrixU().transpose();
  }
  result.translation = (moments.measured - result.rotation * moments.model) / count;
  return result;
}

FingerParams fit_finger(const CapsuleHand& hand, int finger, const Vector3d& a, const Vector3d& b, const Vector3d& c) {
  const FingerGeometry& geometry = finger_geometry(finger);
  const Vector3d forward = hand.finger_forward_world(finger), up = hand.finger_up_world(finger);
  const Vector3d side = forward.cross(up);
  const Vector3d first = (a - hand.finger_base_world(finger)).normalized();
  const Vector3d second = (b - a).normalized(), third = (c - b).normalized();

  // A first segment along forward has flexion 0, one along -up has pi/2. The clamp keeps rounding
  // just beyond 1 from making asin return NaN. The spread is filled in below.
  FingerParams params(curl_angle(first, second, side), std::asin(std::clamp(-first.dot(up), -1.0, 1.0)), 0,
                      curl_angle(second, third, side));
  // Must come before spread_range, since the range of the spread depends on the flexion that is
  // kept.
  params = CapsuleHand::clamp_finger_params(finger, params);

  // A cross product doesn't mirror along with its factors, so the sign makes the spread count the
  // same way for both hands.
  const double mirror = hand.has_proper_rotation() ? 1 : -1;
  const double angle = std::atan2(mirror * first.dot(side), first.dot(forward));
  const auto [lower, upper] = CapsuleHand::spread_range(finger, params);
  // The spread is a fraction: an angle of 0.1 in a range from -0.2 to 0.4 gives 0.5. The order of
  // the arguments matters, as a NaN fraction ends at the lower limit.
  params[Spread] =
      std::min(geometry.upper[Spread], std::max(geometry.lower[Spread], (angle - lower) / (upper - lower)));
  return params;
}

FingerParams fit_finger_to_chain(const CapsuleHand& hand, int finger, const Capsoodle& chain) {
  return fit_finger(hand, finger, chain.segment[0].end(), chain.segment[1].end(), chain.segment[2].end());
}

void fit_hand(const JointSet& joints, CapsuleHand& hand, bool is_left, double scale, double finger_length_divisor) {
  hand.scale = scale;
  hand.finger_length_divisor = finger_length_divisor;
  hand.translation.setZero();
  // A right hand starts mirrored in x, with determinant -1. solve_alignment yields only proper
  // rotations, so the product below keeps the handedness.
  hand.rotation = Vector3d(is_left ? 1 : -1, 1, 1).asDiagonal();

  const Alignment alignment = solve_alignment(palm_moments(joints, hand));
  // The moments were taken with the starting rotation applied and no translation, so the new
  // rotation goes on the left and the translation is taken as it is.
  hand.rotation = alignment.rotation * hand.rotation;
  hand.translation = alignment.translation;
  for (int finger = 0; finger < finger_count; ++finger) {
    const int first = 5 * finger;
    const FingerParams params =
        fit_finger(hand, finger, joint(joints, first + 1), joint(joints, first + 2), joint(joints, first + 3));
    hand.finger_params[finger] = params.allFinite() ? params : finger_geometry(finger).rest;
  }
  point_arm(joints, hand);
  hand.rebuild();
}

void fit_hand_squishy(const JointSet& joints, CapsuleHand& hand, bool is_left, double scale) {
  fit_hand(joints, hand, is_left, scale, 1);
  for (int finger = 0; finger < finger_count; ++finger) {
    const Eigen::Vector3f* points = &joints[5 * finger];
    // One joint that isn't finite leaves the whole finger as fit_hand has laid it out. Otherwise
    // neighbouring segments share a joint and leave no gap.
    if (!std::all_of(points, points + 4, [](const Eigen::Vector3f& point) { return point.allFinite(); })) continue;
    for (int i = 0; i < 3; ++i) {
      const Vector3d start = points[i].cast<double>();
      hand.fingers[finger].segment[i].place(start, points[i + 1].cast<double>() - start);
    }
  }
}

}  // namespace zell
