/*
 * Runs one filter for the pose and one for each joint, and converts between the world and the hand
 * around them. Measurements are turned into the hand's frame before a joint filter sees them, and
 * results go back out through the pose. The rigid part and the joints have to be kept at the same
 * time, because a joint's place in the world follows from both.
 */
#include "tracking/hand_tracker/NonRigidKalman.h"

namespace zell {

using Eigen::Matrix3d;
using Eigen::Vector3d;
using Eigen::Vector3f;

template <int Joints>
NonRigidKalman<Joints>::NonRigidKalman(const Vector3d& rotation_noise, double rigid_noise, double joint_noise,
                                       double speed_reference, double exponent, double uncertain_time, double time) {
  Init(rotation_noise, rigid_noise, speed_reference, exponent, uncertain_time, time);
  // Once reset, a joint's velocity has the variance `joint_noise * uncertain_time`; the 10000 and
  // 10000 of `ImageHandStateV5` give 1e8.
  for (auto& joint : joints_) joint.Init(joint_noise, speed_reference, exponent, uncertain_time, time);
}

template <int Joints>
const descriptor& NonRigidKalman<Joints>::GetDescriptor() {
  static const descriptor fields{base_field<NonRigidKalman, RigidKalman>(), field(&NonRigidKalman::joints_)};
  return fields;
}

template <int Joints>
void NonRigidKalman<Joints>::SetNoise(const Vector3d& rotation_noise, double rigid_noise, double joint_noise,
                                      double speed_reference, double exponent) {
  RigidKalman::SetNoise(rotation_noise, rigid_noise, speed_reference, exponent);
  // Affects only later steps: a joint's `Reset` still goes back to the uncertainty worked out in
  // the constructor.
  for (auto& joint : joints_) joint.SetNoise(joint_noise, speed_reference, exponent);
}

template <int Joints>
void NonRigidKalman<Joints>::Reset(const Vector3d& position, const Eigen::Quaterniond& orientation,
                                   const Points& points, double time) {
  RigidKalman::Reset(position, orientation, time);
  // Reads the pose that the line above has just set, so the order matters.
  const Affine to_hand = InvertAffine(Pose());
  for (int i = 0; i < Joints; ++i) joints_[i].Reset(to_hand * points[i].template cast<double>().homogeneous(), time);
}

template <int Joints>
void NonRigidKalman<Joints>::Reset(const Vector3d& position, const Matrix3d& rotation, const Points& points,
                                   double time) {
  Reset(position, RotationMatrixToQuaternionNear(rotation, Eigen::Quaterniond::Identity()), points, time);
}

template <int Joints>
void NonRigidKalman<Joints>::Reset(const Affine& pose, const Points& points, double time) {
  Reset(Vector3d(pose.col(3)), Matrix3d(pose.template leftCols<3>()), points, time);
}

template <int Joints>
void NonRigidKalman<Joints>::Predict(double dt) {
  RigidKalman::Predict(dt);
  for (auto& joint : joints_) joint.Predict(dt);
}

template <int Joints>
void NonRigidKalman<Joints>::PredictTo(double time) {
  RigidKalman::PredictTo(time);
  // Each joint steps from its own time, so one that was moved on alone through `Joint` meets the
  // others again.
  for (auto& joint : joints_) joint.PredictTo(time);
}

template <int Joints>
void NonRigidKalman<Joints>::DampVelocity(double time, double sigma) {
  RigidKalman::DampVelocity(time, sigma);
  // Joint velocities are relative to the hand, so this stills the fingers within it. A joint
  // ignores a time that isn't later than its last damping.
  for (auto& joint : joints_) joint.DampVelocity(time, sigma);
}

template <int Joints>
void NonRigidKalman<Joints>::Update(const Affine& pose, const Matrix6& pose_noise, const Points& points,
                                    const Noises& noises) {
  UpdatePose(pose, pose_noise);
  // With the filtered pose, its lag behind the measured one would look like a motion of the
  // fingers.
  const Affine to_hand = InvertAffine(pose);
  const Matrix3d turn = to_hand.template leftCols<3>();
  for (int i = 0; i < Joints; ++i)
    joints_[i].UpdatePosition(to_hand * points[i].template cast<double>().homogeneous(),
                              turn * noises[i] * turn.transpose());
}

template <int Joints>
void NonRigidKalman<Joints>::UpdateVelocities(const Vector6& change, const Matrix6& noise, const Points& velocities,
                                              const Noises& noises) {
  // `change` counts from the velocity held now, so this must be read before the rigid update
  // alters the state.
  const Vector6 measured = State().template tail<6>() + change;
  RigidKalman::UpdateVelocities(measured, noise);
  const Matrix3d turn = RotationMatrix().inverse();
  for (int i = 0; i < Joints; ++i)
    joints_[i].UpdateVelocity(turn * (velocities[i].template cast<double>() - measured.template tail<3>()),
                              turn * noises[i] * turn.transpose());
}

template <int Joints>
void NonRigidKalman<Joints>::Transform(const Matrix3d& a, const Vector3d& translation) {
  // Has to be kept from before the rigid transform, as `rest` leads from the old hand frame to the
  // new one. If `a` doubles all lengths and the pose keeps its rotation, `rest` is twice the
  // identity, and each joint ends up twice as far from the hand's origin.
  const Matrix3d before = RotationMatrix();
  RigidKalman::Transform(a, translation);
  // What the pose can't take over, such as a scale, is left to the joints.
  const Matrix3d rest = RotationMatrix().transpose() * a * before;
  for (auto& joint : joints_) joint.Transform(rest, Vector3d::Zero());
}

template <int Joints>
void NonRigidKalman<Joints>::JointPositions(Points& points) const {
  const Affine to_world = Pose();
  for (int i = 0; i < Joints; ++i) points[i] = (to_world * joints_[i].Position().homogeneous()).template cast<float>();
}

template <int Joints>
void NonRigidKalman<Joints>::JointPositionsAt(Points& points, double time) const {
  // Pose and joints must be taken at the same time; the filter itself stays where it is.
  const Affine to_world = PoseAt(time);
  for (int i = 0; i < Joints; ++i)
    points[i] = (to_world * joints_[i].PositionAt(time).homogeneous()).template cast<float>();
}

template <int Joints>
void NonRigidKalman<Joints>::JointsToWorld(Points& points) const {
  const Transform3x4<float> to_world = Pose().template cast<float>();
  for (int i = 0; i < Joints; ++i) {
    // The points come in as offsets from their joints, along the hand's axes, and are overwritten
    // with places in the world. `WorldToJointResiduals` undoes this.
    const Vector3f in_hand = joints_[i].Position().template cast<float>() + points[i];
    points[i] = to_world * in_hand.homogeneous();
  }
}

template <int Joints>
void NonRigidKalman<Joints>::WorldToJointResiduals(Points& points) const {
  const Transform3x4<float> to_hand = InvertAffine<float>(Pose().template cast<float>());
  for (int i = 0; i < Joints; ++i)
    points[i] = to_hand * points[i].homogeneous() - joints_[i].Position().template cast<float>();
}

template <int Joints>
void NonRigidKalman<Joints>::JointFrameToWorld(int index, Transform3x4<float>& frame) const {
  // The joint's place is in the hand's frame, so it is added before the pose is applied;
  // `WorldToJointFrame` takes the same steps back in reverse order.
  frame.col(3) += joints_[index].Position().template cast<float>();
  frame = ComposeAffine<float>(Pose().template cast<float>(), frame);
}

template <int Joints>
void NonRigidKalman<Joints>::WorldToJointFrame(int index, Transform3x4<float>& frame) const {
  frame = ComposeAffine<float>(InvertAffine<float>(Pose().template cast<float>()), frame);
  frame.col(3) -= joints_[index].Position().template cast<float>();
}

// The members are defined here and not in the header, so another number of joints needs its own
// line here and an `extern` one there.
template class NonRigidKalman<28>;

}  // namespace zell
