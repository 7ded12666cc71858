// The hands that a model saw in one frame, as the model tells them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zell {

// Every accessor returns its values as a new vector; single values are its element 0. Joints are 28 points of x, y and
// z in metres. A present value that isn't 0 says that the hand was found.
class PoseData {
 public:
  using Box = std::array<float, 4>;  // x, y, z and scale

  virtual ~PoseData() = default;

  virtual std::vector<float> left_scalar() const = 0;
  virtual std::vector<float> right_scalar() const = 0;
  virtual std::vector<float> left_joint_scalar() const = 0;
  virtual std::vector<float> right_joint_scalar() const = 0;
  virtual std::vector<Box> left_box() const = 0;
  virtual std::vector<Box> right_box() const = 0;
  virtual std::vector<float> left_joints() const = 0;
  virtual std::vector<float> right_joints() const = 0;
  virtual std::vector<float> left_log_variance() const = 0;  // natural logarithm
  virtual std::vector<float> right_log_variance() const = 0;
  virtual std::vector<float> left_present() const = 0;
  virtual std::vector<float> right_present() const = 0;
};

// The record of a "hands184" tensor.
class GenericPoseData : public PoseData {
 public:
  static constexpr size_t value_count = 184;
  static constexpr size_t joint_values = 84;
  static constexpr size_t left_joints_at = 10;
  static constexpr size_t right_joints_at = 96;

  // Throws std::invalid_argument for fewer than 184 values.
  explicit GenericPoseData(std::vector<float> values);

  std::vector<float> left_scalar() const override { return range(4, 1); }
  std::vector<float> right_scalar() const override { return range(9, 1); }
  std::vector<float> left_joint_scalar() const override { return range(95, 1); }
  std::vector<float> right_joint_scalar() const override { return range(181, 1); }
  std::vector<Box> left_box() const override { return box(0); }
  std::vector<Box> right_box() const override { return box(5); }
  std::vector<float> left_joints() const override { return range(left_joints_at, joint_values); }
  std::vector<float> right_joints() const override { return range(right_joints_at, joint_values); }
  std::vector<float> left_log_variance() const override { return range(94, 1); }
  std::vector<float> right_log_variance() const override { return range(180, 1); }
  std::vector<float> left_present() const override { return range(182, 1); }
  std::vector<float> right_present() const override { return range(183, 1); }

 private:
  std::vector<float> range(size_t first, size_t count) const;
  std::vector<Box> box(size_t first) const;

  std::vector<float> values_;
};

}  // namespace zell
