#include "tracking/fiducial/Tracker.h"

#include <condition_variable>
#include <mutex>
#include <optional>

#include "RenderedMarkers.h"
#include "tests/calibration/Examples.h"
#include "tests/cameras/UserDirectory.h"
#include "tracking/fiducial/SearchRegion.h"

using kr::fiducial::Data;
using kr::fiducial::EventIn;
using kr::fiducial::SearchRegion;
using kr::fiducial::Tracker;
using kr::fiducial::TrackerSettings;

namespace {

std::shared_ptr<const kr::KbRad4> StereoPair() {
  kr::KbRad4::Camera right = ExampleKbRad4Camera(-0.05f);
  Eigen::Map<Eigen::Matrix<float, 3, 3, Eigen::RowMajor>>(&right.r11) =
      Eigen::AngleAxisf(0.1f, Eigen::Vector3f::UnitY()).toRotationMatrix();
  return std::make_shared<kr::KbRad4>(std::vector{ExampleKbRad4Camera(), right});
}

// A tracker whose results can be waited for.
class WatchedTracker {
 public:
  void set_camera_index(uint8_t index) { tracker_.set_camera_index(index); }

  void post(std::shared_ptr<const zell::Calibration> calibration, const cv::Mat& image, int64_t timestamp = 0) {
    tracker_.post(std::make_shared<EventIn>(std::move(calibration), image, timestamp));
  }

  // The markers of the next frame that has any; none when there is no such frame for a while.
  std::vector<Data> wait(std::chrono::milliseconds timeout = std::chrono::seconds(20)) {
    std::unique_lock lock(mutex_);
    found_one_.wait_for(lock, timeout, [this] { return found_.has_value(); });
    return std::exchange(found_, std::nullopt).value_or(std::vector<Data>{});
  }

 private:
  std::mutex mutex_;
  std::condition_variable found_one_;
  std::optional<std::vector<Data>> found_;
  Tracker tracker_{3, [this](std::vector<Data> found) {
                     const std::lock_guard lock(mutex_);
                     found_ = std::move(found);
                     found_one_.notify_all();
                   }};
};

class FiducialTracker : public UserDirectoryTest {
 protected:
  static void configure(const std::string& settings, const std::string& others = "") {
    write("hand_tracker_config.json",
          R"({"fiducial_tracker": {"family": "Tag25h9", "size": 0.04, "tag_size_overrides": [[9, 0.035], [7]])" +
              settings + "}" + others + "}");
  }

  static const std::vector<PlacedMarker>& markers() {
    static const std::vector<PlacedMarker> markers{{7, {0.05, 0.02, 0.2}, 0.04, 0.3},
                                                   {9, {-0.05, -0.03, 0.22}, 0.035, 0.4}};
    return markers;
  }

  // The poses are right to a millimetre and two degrees.
  static void expect_markers(const std::shared_ptr<const kr::KbRad4>& calibration, uint8_t camera,
                             const cv::Mat& image) {
    SCOPED_TRACE("camera " + std::to_string(camera) + ", " + read("hand_tracker_config.json"));
    const Eigen::Matrix3d axes{{-1, 0, 0}, {0, 0, 1}, {0, 1, 0}};
    WatchedTracker tracker;
    tracker.set_camera_index(camera);
    // A frame without markers brings the default region into play, one with markers that around the first.
    tracker.post(calibration, cv::Mat(image.size(), CV_8UC1, cv::Scalar(128)));
    for (int64_t frame = 1; frame <= 2; ++frame) {
      tracker.post(calibration, image, frame);
      const std::vector<Data> found = tracker.wait();
      ASSERT_EQ(found.size(), markers().size());
      for (size_t i = 0; i < found.size(); ++i) {
        EXPECT_EQ(found[i].id, markers()[i].id);
        EXPECT_EQ(found[i].timestamp, frame);
        const auto& [x, y, z] = found[i].position;
        EXPECT_LT((Eigen::Vector3d(x, y, z) - 1000 * axes * markers()[i].centre).norm(), 1)
            << x << " " << y << " " << z;
        const auto& turn = found[i].rotation;
        const Eigen::Quaterniond rotation(Eigen::Matrix3d(axes * markers()[i].rotation));
        EXPECT_LT(rotation.angularDistance(Eigen::Quaternionf(turn.w, turn.x, turn.y, turn.z).cast<double>()), 0.035);
      }
    }
  }
};

}  // namespace

TEST_F(FiducialTracker, BothCamerasPutMarkersInTheSamePlace) {
  const auto calibration = StereoPair();
  for (uint8_t camera = 0; camera < 2; ++camera) {
    const cv::Mat image = RenderMarkers(calibration->cameras()[camera], markers());
    for (const char* regions : {R"(,"default_roi_enabled": false)", R"(,"default_roi_scale": 0.9)",
                                R"(,"roi_optimisation": true, "roi_scale": 0.95)", R"(,"default_roi_scale": 0.005)"}) {
      configure(regions);
      expect_markers(calibration, camera, image);
    }
  }
  configure("", R"(,"full_res_fiducials": true)");
  expect_markers(calibration, 1, RenderMarkers(calibration->cameras()[1], markers(), 2));
}

TEST_F(FiducialTracker, OutlivesFramesItCannotUse) {
  configure("");
  const auto calibration = StereoPair();
  const cv::Mat image = RenderMarkers(calibration->cameras()[0], {{7, {0, 0, 0.2}, 0.04}});
  WatchedTracker tracker;
  tracker.post(calibration, image);
  EXPECT_EQ(tracker.wait().size(), 1u);
  tracker.set_camera_index(5);  // there is no such camera
  tracker.post(calibration, image);
  EXPECT_TRUE(tracker.wait(std::chrono::milliseconds(100)).empty());
  tracker.set_camera_index(0);
  tracker.post(nullptr, image);
  tracker.post(std::make_shared<zell::FisheyeCalibration>(ExampleFisheye()), image);
  tracker.post(calibration, cv::Mat());
  tracker.post(calibration, image(cv::Rect(0, 0, 3, 3)).clone());
  kr::KbRad4::Camera no_focus = ExampleKbRad4Camera(), no_lens = ExampleKbRad4Camera();
  no_focus.fx = 0;
  no_lens.k1 = 1e9f;
  for (const auto& nonsense : {no_focus, no_lens}) {
    tracker.post(std::make_shared<kr::KbRad4>(std::vector{nonsense}), image);
    EXPECT_TRUE(tracker.wait(std::chrono::milliseconds(100)).empty());
  }
  EXPECT_TRUE(tracker.wait(std::chrono::milliseconds(100)).empty());
  tracker.post(calibration, image);
  EXPECT_EQ(tracker.wait().size(), 1u);
}

TEST_F(FiducialTracker, NamesWhatItsSettingsLack) {
  const auto error = [] { return ThrownText<std::exception>([] { Tracker(1, [](const std::vector<Data>&) {}); }); };
  EXPECT_EQ(error(), "Fiducial tracker constructor: No config file");
  const std::pair<const char*, const char*> cases[] = {
      {"no JSON", "Fiducial tracker constructor: No config data"},
      {R"({"other": 1})", "Fiducial tracker constructor: No config data"},
      {R"({"fiducial_tracker": []})", "Fiducial tracker constructor: Tag size must be specified"},
      {R"({"fiducial_tracker": {"size": 1, "family": "tagstandard41h12"}})", "Unsupported tag family requested"},
      {R"({"fiducial_tracker": {"size": 1, "family": 7}})", "Unsupported tag family requested"},
      {R"({"fiducial_tracker": {"size": 1, "tag_size_overrides": [5]}})", "std::exception"}};
  for (const auto& [settings, expected] : cases) {
    write("hand_tracker_config.json", settings);
    EXPECT_EQ(error(), expected) << settings;
  }
}

TEST(SearchRegion, FollowsOneMarkerWithinTheImage) {
  const cv::Size image(640, 400);
  TrackerSettings settings;
  settings.roi_optimisation = true;
  SearchRegion region(settings);
  EXPECT_EQ(region.within(image), std::nullopt);
  region.found(5, {630, 10}, image);
  EXPECT_EQ(region.within(image), cv::Rect(512, 0, 128, 80));
  region.found(7, {320, 200}, image);  // another marker
  EXPECT_EQ(region.within(image), cv::Rect(512, 0, 128, 80));
  EXPECT_EQ(region.within({600, 60}), cv::Rect(512, 0, 88, 60)) << "a smaller frame";
  EXPECT_EQ(region.within({500, 400}), std::nullopt) << "nothing of the region is left";
  region.found_nothing(image);
  EXPECT_EQ(region.within(image), cv::Rect(80, 50, 480, 300));
  region.found(7, {320, 200}, image);
  EXPECT_EQ(region.within(image), cv::Rect(256, 160, 128, 80));

  settings.default_roi_enabled = false;
  region.found_nothing(image);
  EXPECT_EQ(region.within(image), std::nullopt);
}
