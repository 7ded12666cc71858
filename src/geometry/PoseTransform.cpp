/*
 * Moves points, directions, poses and whole hands by one matrix, in place. The matrix itself moves
 * points and turns vectors, while a quaternion made once from its upper left 3x3 block turns
 * orientations. Whole hands are transformed first and scaled afterwards, about the new origin, so
 * the translation is scaled with them.
 */
#include "geometry/PoseTransform.h"

#include <utility>

#include "geometry/Quaternions.h"

namespace zell {
namespace {

// A view, not a copy: writing to it changes the record. It needs x, y and z to lie next to each
// other as floats.
Eigen::Map<Eigen::Vector3f> Vector(ZellVector& v) {
  return Eigen::Map<Eigen::Vector3f>(&v.x);
}

Eigen::Vector3f Vector(const ZellVector& v) {
  return {v.x, v.y, v.z};
}

ZellQuaternion ToRecord(const Eigen::Quaternionf& q) {
  return {q.x(), q.y(), q.z(), q.w()};
}

void ScaleBone(ZellBone& bone, float scale) {
  Vector(bone.start) *= scale;
  Vector(bone.end) *= scale;
  bone.width *= scale;
}

void ScaleHand(ZellHand& hand, float scale) {
  for (ZellVector* v : {&hand.palm.position, &hand.palm.filtered_position, &hand.palm.velocity}) Vector(*v) *= scale;
  hand.palm.width *= scale;
  ScaleBone(hand.arm, scale);
  for (ZellDigit& digit : hand.digits)
    for (ZellBone& bone : digit.bones) ScaleBone(bone, scale);
}

}  // namespace

// The columns make a rotation only when normal and direction are unit vectors at a right angle. A
// normal of (0, -1, 0) with a direction of (0, 0, -1) gives the identity.
ZellQuaternion PalmOrientation(const ZellVector& normal, const ZellVector& direction) {
  const Eigen::Vector3f n = Vector(normal), d = Vector(direction);
  Eigen::Matrix3f axes;
  axes << n.cross(d), -n, -d;
  return ToRecord(RotationMatrixToQuaternion(axes));
}

PoseTransform::PoseTransform(const Matrix4f& matrix)
    : matrix_(matrix),
      rotation_(RotationMatrixToQuaternion<float>(matrix.topLeftCorner<3, 3>())),
      is_identity_(matrix == Matrix4f::Identity()) {}

void PoseTransform::TransformPoint(ZellVector& point) const {
  RotateVector(point);
  Vector(point) += matrix_.topRightCorner<3, 1>();
}

void PoseTransform::RotateVector(ZellVector& vector) const {
  Vector(vector) = matrix_.topLeftCorner<3, 3>() * Vector(std::as_const(vector));
}

void PoseTransform::TransformPose(ZellVector& position, ZellQuaternion& orientation) const {
  TransformPoint(position);
  // Eigen's constructor takes w first, the record keeps it last.
  orientation = ToRecord(rotation_ * Eigen::Quaternionf(orientation.w, orientation.x, orientation.y, orientation.z));
}

void PoseTransform::TransformHands(ZellHand* hands, uint32_t count, float scale) const {
  for (uint32_t i = 0; i < count; ++i) {
    if (!is_identity_) transform_hand(hands[i]);
    if (scale != 1) ScaleHand(hands[i], scale);
  }
}

void PoseTransform::transform_hand(ZellHand& hand) const {
  ZellPalm& palm = hand.palm;
  TransformPoint(palm.position);
  TransformPoint(palm.filtered_position);
  RotateVector(palm.velocity);
  RotateVector(palm.normal);
  RotateVector(palm.direction);
  // Built from the normal and direction just turned, so it has to follow them.
  palm.orientation = PalmOrientation(palm.normal, palm.direction);
  transform_bone(hand.arm);
  for (ZellDigit& digit : hand.digits)
    for (ZellBone& bone : digit.bones) transform_bone(bone);
}

void PoseTransform::transform_bone(ZellBone& bone) const {
  TransformPoint(bone.start);
  TransformPose(bone.end, bone.rotation);
}

}  // namespace zell
