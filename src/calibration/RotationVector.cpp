/*
 * Both directions use cv::Rodrigues, which chooses by the shape of its input; the Eigen helpers
 * handle the differing storage order of the two libraries' matrices.
 */
#include "calibration/RotationVector.h"

#include <opencv2/calib3d.hpp>
#include <opencv2/core/eigen.hpp>

namespace zell {

Eigen::Matrix3f RotationMatrix(const Eigen::Vector3f& vector) {
  cv::Matx33f rotation;
  cv::Rodrigues(cv::Vec3f(vector.data()), rotation);
  Eigen::Matrix3f matrix;
  cv::cv2eigen(rotation, matrix);
  return matrix;
}

Eigen::Vector3f RotationVector(const Eigen::Matrix3f& matrix) {
  cv::Matx33f rotation;
  cv::eigen2cv(matrix, rotation);
  cv::Vec3f vector;
  cv::Rodrigues(rotation, vector);
  return Eigen::Vector3f(vector.val);
}

}  // namespace zell
