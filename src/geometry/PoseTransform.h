// Takes what the tracker found from one coordinate system into another.
#pragma once

#include <Eigen/Geometry>
#include <cstdint>

#include "data/Matrix4f.h"
#include "data/ZellRecords.h"

namespace zell {

// The orientation of a palm with this normal and direction: its x axis points across the palm, its z axis to the wrist.
ZellQuaternion PalmOrientation(const ZellVector& normal, const ZellVector& direction);

// A rotation and a translation. Everything is changed in place.
class PoseTransform {
 public:
  PoseTransform() : PoseTransform(Matrix4f::Identity()) {}
  explicit PoseTransform(const Matrix4f& matrix);

  void TransformPoint(ZellVector& point) const;
  void RotateVector(ZellVector& vector) const;
  void TransformPose(ZellVector& position, ZellQuaternion& orientation) const;
  // Grows the hands by the factor, too. Without either a transform or a factor they keep every bit.
  void TransformHands(ZellHand* hands, uint32_t count, float scale = 1) const;

 private:
  void transform_hand(ZellHand& hand) const;
  void transform_bone(ZellBone& bone) const;

  Matrix4f matrix_;
  Eigen::Quaternionf rotation_;
  bool is_identity_;  // exactly
};

}  // namespace zell
