// Every model must bring a pixel back to where it came from.
#include <Eigen/Geometry>
#include <opencv2/calib3d.hpp>
#include <opencv2/core/eigen.hpp>

#include "Examples.h"

namespace {

constexpr double tolerance = 0.05;  // pixels

// The largest distance between a pixel and the image of its ray, over the whole image.
template <typename ToRay>
double WorstError(const zell::Calibration& calibration, uint32_t camera, cv::Size image, ToRay to_ray) {
  double worst = 0;
  for (int y = 0; y < image.height; y += 5) {
    for (int x = 0; x < image.width; x += 5) {
      const cv::Point2f pixel(x, y);
      const double error = cv::norm(calibration.RectilinearToPixel(to_ray(pixel), camera) - pixel);
      if (!(error <= worst)) worst = error;  // keeps NaN
    }
  }
  return worst;
}

// The usual case takes the calibration's own rays. The version above accepts any function, so that
// a test can alter the ray before it is projected.
double WorstError(const zell::Calibration& calibration, uint32_t camera, cv::Size image) {
  return WorstError(calibration, camera, image,
                    [&](cv::Point2f pixel) { return calibration.PixelToRectilinear(pixel, camera); });
}

}  // namespace

TEST(PixelMapping, ComesBackToThePixel) {
  for (uint32_t camera : {0, 1}) {
    EXPECT_LT(WorstError(ExampleZell(), camera, {640, 240}), tolerance);
    EXPECT_LT(WorstError(ExampleFisheye(), camera, {640, 480}), tolerance);
  }
  // A single camera with the example's pose is enough here; what a stored rotation does to the
  // rays has its own test below.
  EXPECT_LT(WorstError(kr::KbRad4({ExampleKbRad4Camera()}), 0, {640, 480}), tolerance);
}

TEST(PixelMapping, LegacyLensesOfAnyShapeComeBack) {
  const IntrinsicCalibration lenses[] = {
      {200, {}, {}, {}},  // no distortion
      {200, {}, {}, {0.35f, -0.04f, 0.02f, 0.16f, 0.08f, -0.007f}},
      {200, {}, {}, {-0.1f, 0.05f}},
      {200, {}, {0.01f, -0.01f}, {0.15f, 0.02f, 0.001f, 0.01f, 0.002f, 0.0001f}},
      // Sees nearly 90 degrees to the side. Pixels beyond would not come back: no rectilinear ray describes them.
      {300, {}, {}, {-0.111f, 0.00106f, 0, -0.444f, 0.0159f}}};
  // Both cameras get the same lens, so measuring camera 0 covers it. The block must be sealed
  // again after the change, and the first radial coefficient names the lens when the check fails.
  for (const IntrinsicCalibration& lens : lenses) {
    SerializedCalibration block = ExampleBlock();
    for (CameraCalibration& camera : block.cameras) camera.intrinsics = lens;
    CalibrationBlockSeal(block);
    EXPECT_LT(WorstError(ZellCalibration(block, ExampleImage()), 0, {640, 240}), tolerance) << lens.radial[0];
  }
}

TEST(PixelMapping, LegacyRaysFollowTheDevicesOwnCoefficients) {
  SerializedCalibration block = CalibrationBlockInit();
  const IntrinsicCalibration lens = {200, {}, {}, {0.15f, 0.02f, 0.001f, 0.01f, 0.002f, 0.0001f}};
  for (CameraCalibration& camera : block.cameras) camera.intrinsics = lens;
  CalibrationBlockSeal(block);
  // With no offsets and a scale of 1, dividing a pixel by the focal length of 200 gives its place
  // on the sensor directly.
  const ZellCalibration calibration(block, {.offsets = {}, .scale = {1, 1}, .width = 640, .height = 480});
  // Pixel 200 lies at radius 1 on the sensor, pixel 100 at 0.5.
  EXPECT_NEAR(calibration.PixelToRectilinear({200, 0}, 0).x, 1.171 / 1.0121, 1e-5);
  // At 0.5 the powers are 0.25, 0.0625 and 0.015625, so the numerator is 1 + 0.0375 + 0.00125 +
  // 0.000015625.
  EXPECT_NEAR(calibration.PixelToRectilinear({0, 100}, 1).y, 0.5 * 1.038765625 / 1.0026265625, 1e-5);
}

TEST(PixelMapping, KbRad4TurnsRaysOnTheWayOutOnly) {
  // Rays come out turned by the camera's stored rotation, but are projected in the camera's own frame.
  kr::KbRad4::Camera second = ExampleKbRad4Camera(-0.064f);
  zell::Matrix4f pose = second.pose();
  // Only the rotation is replaced; the position set above stays.
  pose.topLeftCorner<3, 3>() = Eigen::AngleAxisf(0.1f, Eigen::Vector3f(1, 2, 3).normalized()).toRotationMatrix();
  second.set_pose(pose);
  const kr::KbRad4 calibration({ExampleKbRad4Camera(), second});

  // The transpose of a rotation is its inverse, so this undoes the turn that PixelToRectilinear
  // has applied.
  const Eigen::Matrix3f back = second.rotation().transpose();
  const auto unturned = [&](cv::Point2f pixel) {
    const cv::Point2f ray = calibration.PixelToRectilinear(pixel, 1);
    const Eigen::Vector3f point = back * Eigen::Vector3f(ray.x, ray.y, 1);
    // Division by z brings the turned point back to the plane at distance 1, where rectilinear
    // coordinates are defined.
    return cv::Point2f(point.x() / point.z(), point.y() / point.z());
  };
  EXPECT_LT(WorstError(calibration, 1, {640, 480}, unturned), tolerance);
  // The counter-check: left turned, the rays must miss clearly. At roughly 280 pixels per radian,
  // a turn of 0.1 can shift a pixel by about 28.
  EXPECT_GT(WorstError(calibration, 1, {640, 480}), 10);
}

TEST(PixelMapping, TheOpticalAxisIsThePrincipalPoint) {
  // On the axis the radius is 0, and a factor of angle over radius would be 0 / 0. Exact equality
  // demands the principal point itself, not NaN or something close to it.
  EXPECT_EQ(kr::KbRad4({ExampleKbRad4Camera()}).RectilinearToPixel({0, 0}, 0), cv::Point2f(318, 242));
  EXPECT_EQ(kr::KbRad4({ExampleKbRad4Camera()}).PixelToRectilinear({318, 242}, 0), cv::Point2f(0, 0));
  zell::FisheyeCalibration::Rig rig;
  rig.left = rig.right = {280, 280, 320, 240, {0.05f, 0, 0, 0}, {}};
  const zell::FisheyeCalibration fisheye(640, 480, rig);
  EXPECT_EQ(fisheye.RectilinearToPixel({0, 0}, 0), cv::Point2f(320, 240));
  EXPECT_EQ(fisheye.PixelToRectilinear({320, 240}, 0), cv::Point2f(0, 0));
}

TEST(PixelMapping, FisheyeLensAgreesWithOpenCv) {
  // For the second lens a corner is 400 pixels from the centre, and 400 / 180 = 2.22 radians is
  // more than a quarter turn. For the third, the bent angle t - 0.4 * t^3 peaks near 0.609 at t =
  // 0.913, so pixels further out than about 170 belong to no angle.
  const zell::FisheyeLens lenses[] = {{280, 281, 318, 242, 0, 0.05f, -0.01f, 0.002f, -0.0005f},
                                      {180, 180, 320, 240, 0, 0, 0, 0, 0},       // reaches beyond 90 degrees
                                      {280, 280, 320, 240, 0, -0.4f, 0, 0, 0}};  // has no rays for its corners
  const Eigen::Matrix3f turn = Eigen::AngleAxisf(0.1f, Eigen::Vector3f(1, 2, 3).normalized()).toRotationMatrix();
  cv::Matx33f rotation;
  cv::eigen2cv(turn, rotation);
  std::vector<cv::Point2f> pixels;
  for (int y = 0; y <= 480; y += 20)
    for (int x = 0; x <= 640; x += 20) pixels.emplace_back(x, y);

  for (const zell::FisheyeLens& lens : lenses) {
    const cv::Matx33f matrix(lens.fx, 0, lens.cx, 0, lens.fy, lens.cy, 0, 0, 1);
    const cv::Vec4f distortion(lens.k1, lens.k2, lens.k3, lens.k4);
    std::vector<cv::Point2f> rays, projected;
    cv::fisheye::undistortPoints(pixels, rays, matrix, distortion, rotation);
    std::vector<cv::Point3f> points;
    // The rays are already turned, and the two zero vectors passed to projectPoints add no pose of
    // their own. That matches Project, which takes no rotation.
    for (const cv::Point2f& ray : rays) points.emplace_back(ray.x, ray.y, 1);
    cv::fisheye::projectPoints(points, projected, cv::Vec3f(), cv::Vec3f(), matrix, distortion);
    for (size_t i = 0; i < pixels.size(); ++i) {
      // Close to 90 degrees the coordinates of a ray grow without limit, so the tolerance grows
      // with its length. Pixels without a ray are compared as well, not left out.
      EXPECT_LE(cv::norm(lens.Undistort(pixels[i], turn) - rays[i]), 1e-5 * (1 + cv::norm(rays[i]))) << pixels[i];
      // Project is given OpenCV's rays and not those of Undistort, so an error in one direction
      // cannot hide or cause one in the other.
      EXPECT_LE(cv::norm(lens.Project(rays[i]) - projected[i]), 1e-3) << rays[i];
    }
  }
}
