/*
 * Converts vectors, quaternions, rotations and rigid transforms between the program's float
 * records and protobuf messages. Rotations that travel as matrices go through one pair of helpers,
 * which write and read three columns of doubles, so both directions must keep the same column
 * order. A quaternion is turned into a matrix first, while a transform hands over its own 3x3
 * block.
 */
#include "wire/conversions/GeometryProtobuf.h"

#include <Eigen/Geometry>

using zell::Matrix4f;
using zell::Message::MatrixD;
using zell::Message::Vector;
using zell::Message::VectorD;

namespace {

void column_to_pb(VectorD& message, const Eigen::Vector3d& column) {
  message.set_x(column.x());
  message.set_y(column.y());
  message.set_z(column.z());
}

void matrix_to_pb(MatrixD& message, const Eigen::Matrix3d& matrix) {
  column_to_pb(*message.mutable_column_1(), matrix.col(0));
  column_to_pb(*message.mutable_column_2(), matrix.col(1));
  column_to_pb(*message.mutable_column_3(), matrix.col(2));
}

Eigen::Matrix3d matrix_from_pb(const MatrixD& message) {
  const auto column = [](const VectorD& values) { return Eigen::Vector3d(values.x(), values.y(), values.z()); };
  Eigen::Matrix3d matrix;
  // Eigen's comma initialiser sets the three column vectors side by side, so column_1 becomes
  // column 0, as matrix_to_pb wrote it.
  matrix << column(message.column_1()), column(message.column_2()), column(message.column_3());
  return matrix;
}

}  // namespace

void Vector_ToPB(Vector& message, const ZellVector& vector) {
  message.set_x(vector.x);
  message.set_y(vector.y);
  message.set_z(vector.z);
}

ZellVector Vector_FromPB(const Vector& message) {
  return {message.x(), message.y(), message.z()};
}

void Quaternion_ToPB(Vector& message, const ZellQuaternion& quaternion) {
  message.set_x(quaternion.x);
  message.set_y(quaternion.y);
  message.set_z(quaternion.z);
  message.set_w(quaternion.w);
}

ZellQuaternion Quaternion_FromPB(const Vector& message) {
  return {message.x(), message.y(), message.z(), message.w()};
}

void Rotation_ToPB(MatrixD& message, const ZellQuaternion& rotation) {
  // Eigen's constructor takes w first, while the record keeps it last. The result is a pure
  // rotation only for a quaternion of unit length.
  matrix_to_pb(message, Eigen::Quaterniond(rotation.w, rotation.x, rotation.y, rotation.z).toRotationMatrix());
}

ZellQuaternion Rotation_FromPB(const MatrixD& message) {
  Eigen::Matrix3d matrix = matrix_from_pb(message);
  // No quaternion can express a reflection, so a negative determinant has its sign turned by
  // negating one column: diag(-1, 1, 1) becomes the identity.
  if (matrix.determinant() < 0) matrix.col(0) *= -1;
  const Eigen::Quaternionf rotation = Eigen::Quaterniond(matrix).cast<float>();
  return {rotation.x(), rotation.y(), rotation.z(), rotation.w()};
}

void TransformToPB(Vector& translation, MatrixD& rotation, const Matrix4f& transform) {
  Vector_ToPB(translation, {transform(0, 3), transform(1, 3), transform(2, 3)});
  matrix_to_pb(rotation, transform.topLeftCorner<3, 3>().cast<double>());
}

Matrix4f TransformFromPB(const Vector& translation, const MatrixD& rotation) {
  // The bottom row doesn't travel; the identity supplies its 0 0 0 1.
  Matrix4f transform = Matrix4f::Identity();
  transform.topLeftCorner<3, 3>() = matrix_from_pb(rotation).cast<float>();
  transform.topRightCorner<3, 1>() << translation.x(), translation.y(), translation.z();
  return transform;
}
