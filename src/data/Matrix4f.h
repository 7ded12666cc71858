// The 4x4 transform that crosses room borders: 16 floats column by column, the translation in elements 12 to 14.
#pragma once

#include <Eigen/Core>

namespace zell {

using Matrix4f = Eigen::Matrix4f;

}  // namespace zell
