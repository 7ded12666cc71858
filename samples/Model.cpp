/*
 * Builds an archive with a small hand-tracking network whose weights are computed here instead of
 * trained. HandFinder's steps chain tensors: light per column and row, its amount and middle for
 * each hand and camera, rays through the calibration, a position by triangulation, then joints and
 * scores. Hands aren't recognised by shape: light in one half of the image counts as that half's
 * hand, and the joints are the resting ones moved there. Their offsets from the light are measured
 * on the pictures of hand_image.
 */
#include "samples/Model.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <opencv2/core.hpp>
#include <vector>

#include "samples/HandImage.h"
#include "samples/Recording.h"
#include "tests/models/ModelArchiveFile.h"
#include "tests/models/TfliteWriter.h"

namespace samples {

namespace {

using test_models::TensorType;
using test_models::TfliteWriter;
using Tensor = TfliteWriter::Tensor;
using Weights = TfliteWriter::Weights;

constexpr int side = image_side, half = side / 2;
// Subtracted from the brightness, with anything below becoming 0: a pixel of 220 counts as 180,
// one of 30 as nothing. middle_of_light must subtract the same as the network, or the joints shift
// against the light.
constexpr float darkest_skin = 40;

// The left hand is in the right half of the images, since the cameras look up at it. Where a tensor has a value for
// each view of a hand, those of the left one come first, and of each hand that of camera 0.
constexpr int views = 4;
constexpr int view(int hand, int camera) {
  return 2 * hand + camera;
}

// Positions in the calibration.
constexpr int calibration_values = 71, baseline_at = 1;
// Three values come first, then 34 for each camera, so camera 1 starts at 37 and the last value is
// 70.
constexpr int camera_at(int camera) {
  return 3 + 34 * camera;
}
constexpr int image_offset_at = 0, focal_length_at = 2, lens_offset_at = 8;

// Weighted sums of a row of values.
class Sums {
 public:
  Sums(int count, int inputs) : weights_(count, std::vector<float>(inputs)), bias_(count) {}
  float& weight(int sum, int input) { return weights_[sum][input]; }
  float& bias(int sum) { return bias_[sum]; }
  Tensor write(TfliteWriter& writer, const std::string& name, Tensor inputs,
               test_models::Activation activation = test_models::Activation::NONE) const {
    return writer.fully_connected(name, inputs, weights_, bias_, activation);
  }

 private:
  Weights weights_;
  std::vector<float> bias_;
};

class HandFinder {
 public:
  std::vector<uint8_t> write() {
    const Tensor image = writer_.input("image", {1, 2, side, side}, TensorType::UINT8);
    const Tensor calibration = writer_.input("calibration", {1, calibration_values});
    const Tensor init_threshold = writer_.input("init_threshold", {1, 1});
    // Every model must take these; this one has no use for them.
    writer_.input("kill_threshold", {1, 1});
    writer_.input("last_left", {1, 84});
    writer_.input("last_right", {1, 84});

    const Tensor profiles = write_profiles(image);
    const Tensor amounts = write_amounts(profiles);
    const Tensor centres = write_centres(profiles, amounts);
    const Tensor places = write_places(write_rays(centres, calibration), calibration);
    return writer_.finish(
        {writer_.concatenate("hands", {write_record(places), write_scores(amounts, init_threshold)})});
  }

 private:
  Tensor reshape(const std::string& name, const TfliteWriter::Shape& shape, Tensor a) {
    return writer_.reshape(name, shape, a, writer_.constant({static_cast<int32_t>(shape.size())}, shape));
  }

  // The mean light of each column, then that of each row's left and right half; both for camera 0 and then camera 1.
  Tensor write_profiles(Tensor image) {
    const Tensor brightness = writer_.cast("brightness", image, TensorType::FLOAT32);
    const Tensor light =
        writer_.add("light", {1, 2, side, side}, brightness, writer_.constant({1}, std::vector<float>{-darkest_skin}),
                    test_models::Activation::RELU);
    const Tensor columns = writer_.mean("columns", {1, 2, side}, light, {2});
    // Splits each row in two: row y of camera c becomes row c * side + y with a left and a right
    // half, the layout row_at counts on.
    const Tensor halves = reshape("halves", {1, 2 * side, 2, half}, light);
    const Tensor rows = writer_.mean("rows", {1, 2 * side, 2}, halves, {3});
    return writer_.concatenate(
        "profiles", {reshape("flat_columns", {1, 2 * side}, columns), reshape("flat_rows", {1, 4 * side}, rows)});
  }
  static constexpr int profile_values = 6 * side;
  static int column_at(int camera, int x) { return camera * side + x; }
  static int row_at(int camera, int y, bool right_half) { return 2 * side + 2 * (camera * side + y) + right_half; }

  // How much light each view has.
  Tensor write_amounts(Tensor profiles) {
    Sums amounts(views, profile_values);
    for_each_column([&](int view, int column, int) { amounts.weight(view, column) = 1; });
    return amounts.write(writer_, "amounts", profiles);
  }

  // The middle of each view's light, x of all views and then y.
  Tensor write_centres(Tensor profiles, Tensor amounts) {
    Sums moments(2 * views, profile_values);
    for_each_column([&](int view, int column, int x) { moments.weight(view, column) = static_cast<float>(x); });
    // A row's mean is over half pixels but a column's over side ones. The factor half / side gives
    // the y moments the same scale as the amounts, so that the division yields pixels.
    for (const int hand : {0, 1})
      for (const int camera : {0, 1})
        for (int y = 0; y < side; ++y)
          moments.weight(views + view(hand, camera), row_at(camera, y, hand == 0)) =
              static_cast<float>(y) * half / side;
    // The amounts are repeated to stand under both the x and the y moments. Without light the
    // moments are 0 too, so this floor turns 0 / 0 into a centre of 0.
    const Tensor some_light = writer_.maximum("some_light", writer_.concatenate("amounts_twice", {amounts, amounts}),
                                              writer_.constant({1}, std::vector<float>{1e-3f}));
    return writer_.divide("centres", moments.write(writer_, "moments", profiles), some_light);
  }

  template <typename Call>
  static void for_each_column(const Call& call) {
    for (const int hand : {0, 1})
      for (const int camera : {0, 1})
        for (int x = 0; x < half; ++x) {
          // The call also gets the column within the whole image, so the left hand's x centres
          // count from the image's edge, not from its middle.
          const int column = hand == 0 ? half + x : x;
          call(view(hand, camera), column_at(camera, column), column);
        }
  }

  // The directions towards the centres, in the same order. The lenses are taken to be without distortion.
  Tensor write_rays(Tensor centres, Tensor calibration) {
    Sums offsets(2 * views, 2 * views + calibration_values), focal_lengths(2 * views, calibration_values);
    for (int i = 0; i < 2 * views; ++i) {
      // Even i belong to camera 0, and the first four are x: i = 5 is y of the left hand in camera
      // 1, whose calibration starts at 37.
      const int camera = camera_at(i % 2), axis = i / views;
      offsets.weight(i, i) = 1;
      // A ray is (centre + image offset - lens offset) / focal length. The calibration follows the
      // eight centres, so its indices move up by 2 * views.
      offsets.weight(i, 2 * views + camera + image_offset_at + axis) = 1;
      offsets.weight(i, 2 * views + camera + lens_offset_at + axis) = -1;
      focal_lengths.weight(i, camera + focal_length_at) = 1;
    }
    const Tensor together = writer_.concatenate("centres_and_calibration", {centres, calibration});
    return writer_.divide("rays", offsets.write(writer_, "offsets", together),
                          focal_lengths.write(writer_, "focal_lengths", calibration));
  }

  // In millimetres: x, y and z of the left hand's light, then of the right one's.
  Tensor write_places(Tensor rays, Tensor calibration) {
    // Each hand's distance is worked out three times, to be multiplied with x, y and z element by
    // element. With a baseline of 40 and x rays of 0.14 and -0.06, the disparity of 0.2 gives a
    // distance of 200; the mean ray of 0.04 then gives x = -8, and y is 200.
    Sums disparities(6, 2 * views), baselines(6, calibration_values), directions(6, 2 * views);
    for (const int hand : {0, 1}) {
      for (int axis = 0; axis < 3; ++axis) {
        const int place = 3 * hand + axis;
        disparities.weight(place, view(hand, 0)) = 1;
        disparities.weight(place, view(hand, 1)) = -1;
        baselines.weight(place, baseline_at) = 1;
      }
      for (const int camera : {0, 1}) {
        // The mean of both cameras' rays makes the place relative to the point midway between
        // them. x changes its sign because the left hand is in the right half of the images.
        directions.weight(3 * hand, view(hand, camera)) = -0.5f;
        directions.weight(3 * hand + 2, views + view(hand, camera)) = 0.5f;
      }
      directions.bias(3 * hand + 1) = 1;
    }
    // Keeps the divisor above 0 even if the rays don't converge, which limits the distance to 100
    // baselines.
    const Tensor disparity = writer_.maximum("disparity", disparities.write(writer_, "differences", rays),
                                             writer_.constant({1}, std::vector<float>{1e-2f}));
    const Tensor distance = writer_.divide("distance", baselines.write(writer_, "baseline", calibration), disparity);
    return writer_.multiply("places", directions.write(writer_, "directions", rays), distance);
  }

  // Everything of the hands but the scores.
  Tensor write_record(Tensor places) {
    constexpr float metres = 0.001f, log_variance = -5;
    Sums record(182, 6);
    for (const int hand : {0, 1}) {
      const cv::Point2f light = middle_of_light(hand == 0);
      const auto resting = joints(hand == 0);
      // Ten values come before the hands, then 86 for each: 84 coordinates, the log variance and
      // one left at 0. The right hand starts at 96, and with the two scores the output has 184
      // values.
      const int first = 10 + 86 * hand;
      for (int joint = 0; joint < 28; ++joint) {
        // A place is the middle of the light, not of the palm, so the light's own offset from the
        // palm is taken out. light.y holds z; y needs no such correction, as the picture is flat.
        const float offset[] = {resting[joint].x - light.x, resting[joint].y, resting[joint].z - light.y};
        for (int axis = 0; axis < 3; ++axis) {
          record.weight(first + 3 * joint + axis, 3 * hand + axis) = metres;
          record.bias(first + 3 * joint + axis) = offset[axis] * metres;
        }
      }
      record.bias(first + 84) = log_variance;
    }
    return record.write(writer_, "record", places);
  }

  // Where a hand's light has its middle, from the palm's in millimetres of x and z.
  static cv::Point2f middle_of_light(bool left) {
    const cv::Mat light = cv::max(hand_image(left), darkest_skin) - darkest_skin;
    double sum = 0, x = 0, z = 0;
    for (int row = 0; row < light.rows; ++row)
      for (int column = 0; column < light.cols; ++column) {
        const double value = light.at<uint8_t>(row, column);
        sum += value, x += value * column, z += value * row;
      }
    return {static_cast<float>(x / sum - hand_image_centre), static_cast<float>(z / sum - hand_image_centre)};
  }

  // From 0 to 1, by the light that both cameras see.
  Tensor write_scores(Tensor amounts, Tensor init_threshold) {
    // The certainty is seen / (seen + faint), where seen is the product of both cameras' amounts.
    // Amounts of 100 and 100 give 10000 / 20000 = 0.5, and a threshold of 0.3 leaves a score of
    // 0.2. If one camera sees nothing, the certainty is 0. The divisor is at least faint, so it
    // can't be 0.
    constexpr float faint = 1e4f;
    Sums first(2, views), second(2, views), doubtful(2, 2), scores(2, 3);
    for (const int hand : {0, 1}) {
      first.weight(hand, view(hand, 0)) = 1;
      second.weight(hand, view(hand, 1)) = 1;
      doubtful.weight(hand, hand) = 1;
      doubtful.bias(hand) = faint;
      scores.weight(hand, hand) = 1;
      scores.weight(hand, 2) = -1;
    }
    const Tensor seen = writer_.multiply("seen_by_both", first.write(writer_, "seen_by_first", amounts),
                                         second.write(writer_, "seen_by_second", amounts));
    const Tensor certainty = writer_.divide("certainty", seen, doubtful.write(writer_, "doubtful", seen));
    return scores.write(writer_, "scores", writer_.concatenate("certainty_and_threshold", {certainty, init_threshold}),
                        test_models::Activation::RELU);
  }

  TfliteWriter writer_;
};

// Goes into the archive as it is, so its braces are single, unlike those of the description, which
// fmt::format reads.
constexpr char metadata[] = R"({
  "inputs": [
    {"name": "image:0", "class": "input_image", "format": "stereo_nchw_var"},
    {"name": "calibration:0", "class": "calibration", "format": "floats"},
    {"name": "init_threshold:0", "class": "init_threshold", "format": "classifier_threshold"},
    {"name": "kill_threshold:0", "class": "kill_threshold", "format": "variance_threshold"},
    {"name": "last_left:0", "class": "last_pose_l", "format": "joints"},
    {"name": "last_right:0", "class": "last_pose_r", "format": "joints"}
  ],
  "outputs": [{"name": "hands:0", "class": "hand_data", "format": "hands184"}],
  "arg_dict": {}
})";

// An unusual feature makes a model the last choice.
constexpr char description[] = R"({{
  "version": 2,
  "hardware": ["all"],
  "tracking_modes": ["hmd", "desktop", "screentop"],
  "models": [{{
    "id": "sample",
    "calibration_format": "zell",
    "camera_count": 2,
    "image_resolution": [{0}, {0}],
    "features": ["sample"],
    "stages": [{{
      "id": "hands",
      "model_path": "sample/hands.tflite",
      "metadata_path": "sample/hands.json",
      "engine": {{"name": "tflite"}},
      "arch": {{"name": "all"}},
      "os": {{"name": "all"}}
    }}]
  }}]
}})";

}  // namespace

// The two sample paths must equal model_path and metadata_path in the description; side fills both
// places of image_resolution.
std::string model_archive() {
  return test_models::model_archive(
      {{test_models::description_path, test_models::bytes_of(fmt::format(description, side))},
       {"sample/hands.tflite", HandFinder().write()},
       {"sample/hands.json", test_models::bytes_of(metadata)}},
      false);
}

}  // namespace samples
