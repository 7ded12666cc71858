// Pictures of printed markers, as a camera with a known calibration takes them.
#pragma once

#include <apriltag/apriltag.h>

#include <Eigen/Geometry>
#include <array>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <opencv2/calib3d.hpp>
#include <opencv2/core/mat.hpp>
#include <vector>

#include "calibration/KbRad4.h"
#include "tracking/fiducial/TagFamily.h"

// A marker of the small family "Tag25h9" in the frame of camera 0, in metres. Its own x goes right, y down and z into
// the paper.
struct PlacedMarker {
  PlacedMarker(int id_, Eigen::Vector3d centre_, double size_, double tilt = 0)
      : id(id_),
        centre(centre_),
        rotation(Eigen::AngleAxisd(tilt, Eigen::Vector3d(1, 1, 0).normalized())),
        size(size_),
        picture(apriltag_to_image(kr::fiducial::CreateTagFamily("Tag25h9").get(), id), [](image_u8_t* image) {
          std::free(image->buf);
          std::free(image);
        }) {}

  int id;
  Eigen::Vector3d centre;
  Eigen::Matrix3d rotation;
  double size;  // of the border between black and white
  std::shared_ptr<const image_u8_t> picture;
};

// One camera's image, `scale` times as large as the calibration says, with grey paper around the markers.
inline cv::Mat RenderMarkers(const kr::KbRad4::Camera& camera, const std::vector<PlacedMarker>& markers,
                             int scale = 1) {
  constexpr int kSamples = 4;  // along each side of a pixel
  constexpr int kBorder = 7;   // cells between the corners that a marker's size is about
  const cv::Matx33d matrix(camera.fx, 0, camera.cx, 0, camera.fy, camera.cy, 0, 0, 1);
  const cv::Vec4d lens(camera.k1, camera.k2, camera.k3, camera.k4);
  const Eigen::Matrix3d to_camera_0 = camera.rotation().cast<double>().transpose();
  const Eigen::Vector3d origin = -to_camera_0 * camera.translation().cast<double>();

  const auto grey_along = [&](const Eigen::Vector3d& direction) -> int {
    for (const PlacedMarker& marker : markers) {
      const Eigen::Vector3d normal = marker.rotation.col(2);
      const Eigen::Vector3d hit = origin + normal.dot(marker.centre - origin) / normal.dot(direction) * direction;
      const Eigen::Vector3d cell = marker.rotation.transpose() * (hit - marker.centre) / marker.size * kBorder;
      const int column = static_cast<int>(std::floor(cell.x() + marker.picture->width / 2.0));
      const int row = static_cast<int>(std::floor(cell.y() + marker.picture->height / 2.0));
      if (column >= 0 && row >= 0 && column < marker.picture->width && row < marker.picture->height)
        return marker.picture->buf[row * marker.picture->stride + column];
    }
    return 128;
  };

  cv::Mat image(static_cast<int>(camera.height) * scale, static_cast<int>(camera.width) * scale, CV_8UC1);
  std::vector<cv::Point2d> samples(static_cast<size_t>(image.cols) * kSamples * kSamples), rays;
  for (int y = 0; y < image.rows; ++y) {
    for (int i = 0; i < static_cast<int>(samples.size()); ++i) {
      const int within = i % (kSamples * kSamples);
      samples[static_cast<size_t>(i)] = cv::Point2d(i / (kSamples * kSamples) + (within / kSamples + 0.5) / kSamples,
                                                    y + (within % kSamples + 0.5) / kSamples) /
                                        scale;
    }
    cv::fisheye::undistortPoints(samples, rays, matrix, lens);
    for (int x = 0; x < image.cols; ++x) {
      int sum = 0;
      for (int i = 0; i < kSamples * kSamples; ++i) {
        const cv::Point2d& ray = rays[static_cast<size_t>(x * kSamples * kSamples + i)];
        sum += grey_along(to_camera_0 * Eigen::Vector3d(ray.x, ray.y, 1));
      }
      image.at<uint8_t>(y, x) = static_cast<uint8_t>(sum / (kSamples * kSamples));
    }
  }
  return image;
}
