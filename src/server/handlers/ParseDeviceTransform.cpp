#include "server/handlers/ParseDeviceTransform.h"

#include <Eigen/LU>
#include <stdexcept>

namespace zell {
namespace {

constexpr float precision = 1e-5f;  // of the comparisons, relative to the smaller norm

bool is_one(double determinant) {
  return 0.999999 < determinant && determinant < 1.000001;
}

bool is_rotation(const Eigen::Matrix3f& matrix) {
  const Eigen::PartialPivLU<Eigen::Matrix3f> decomposition(matrix);
  const Eigen::Matrix3f inverse = decomposition.inverse();
  const Eigen::Matrix3f identity = Eigen::Matrix3f::Identity();
  return inverse.isApprox(matrix.transpose(), precision) && (matrix * inverse).isApprox(identity, precision) &&
         (inverse * matrix).isApprox(identity, precision) && is_one(decomposition.determinant());
}

}  // namespace

Matrix4f ParseDeviceTransform(const JsonValue::Array& values) {
  Matrix4f transform;
  if (values.size() != static_cast<size_t>(transform.size()))
    throw std::runtime_error("Supplied transform did not contain 16 elements");
  for (size_t i = 0; i < values.size(); ++i) transform(static_cast<Eigen::Index>(i)) = values[i].AsFloat();

  if (!transform.row(3).isApprox(Eigen::RowVector4f(0, 0, 0, 1), precision))
    throw std::runtime_error("Supplied transform did not have {0, 0, 0, 1} in the bottom row");
  if (!is_one(double{transform.determinant()} * 1e9))
    throw std::runtime_error("Supplied transform does not scale from millimetres to metres");
  if (!is_rotation(1000.0f * transform.topLeftCorner<3, 3>()))
    throw std::runtime_error("Supplied transform did not have a valid rotation matrix component");
  return transform;
}

}  // namespace zell
