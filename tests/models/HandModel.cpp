/*
 * Writes TensorFlow Lite graphs whose hands are weighted sums of a few numbers, so that a test can
 * predict them from the brightness of the images. write_features reduces the inputs to one row,
 * Features tells where a number lies in it, and write_hands turns the row into the outputs.
 * HandModel::files puts both steps into one graph or cuts them at the row into two. The parts in
 * write_features and the indices in Features have to change together, as nothing compares them.
 */
#include "tests/models/HandModel.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <memory>
#include <utility>

#include "tests/models/AotHandFiles.h"
#include "tests/models/ModelArchiveFile.h"

namespace test_models {

namespace {

constexpr float metres = 0.001f;
constexpr size_t side_values = 86;  // joints, log variance and a scalar
constexpr size_t first_side = 10;
constexpr size_t record_size = 184;
constexpr size_t score_index = 182;

// Where the stage that makes the hands finds what it needs: one row of numbers.
struct Features {
  // The indices are a running sum, and members are initialised in the order of their declaration,
  // so moving one could make another read an unset value. With one calibration value, two images
  // give runs 2, calibration 3, init_threshold 4, kill_threshold 5 and count 6. Six images give
  // runs 6, exposure 10 and count 10 + 18 = 28.
  explicit Features(const HandModel& model)
      : channels(model.channels()),
        runs(channels),
        calibration(runs + 1),
        init_threshold(calibration + model.calibration_values),
        kill_threshold(init_threshold + 1),
        exposure(kill_threshold + 1),
        count(exposure + (model.frame_subtraction ? 3 * channels : 0)),
        first_lit(model.frame_subtraction ? 2 : 0) {}

  int32_t channels;  // the brightness of each image comes first
  int32_t runs, calibration, init_threshold, kill_threshold;
  int32_t exposure;  // then gain and alpha, each for all images
  int32_t count;
  int32_t first_lit;  // the image of camera 0 that shows the hands
};

std::string describe(const std::string& name, const std::string& tensor_class, const std::string& format) {
  return fmt::format(R"({{"name": "{}:0", "class": "{}", "format": "{}"}})", name, tensor_class, format);
}

// Doubled braces come out as single ones, since fmt takes a single one for a placeholder. The
// names under manual_update are tensor names without the ":0" that describe appends.
std::string metadata(const std::vector<std::string>& inputs, const std::vector<std::string>& outputs) {
  return fmt::format(R"({{"inputs": [{}], "outputs": [{}],)"
                     R"( "arg_dict": {{"init_threshold": {}, "kill_threshold": {}}},)"
                     R"( "manual_update": [{{"input": "runs", "value": "next_runs"}}]}})",
                     fmt::join(inputs, ", "), fmt::join(outputs, ", "), default_init_threshold, default_kill_threshold);
}

std::vector<std::string> input_descriptions(const HandModel& model) {
  std::vector<std::string> inputs = {describe("image", "input_image", model.image_format),
                                     describe("runs", "runs", "counter"),
                                     describe("calibration", "calibration", "floats"),
                                     describe("init_threshold", "init_threshold", "classifier_threshold"),
                                     describe("kill_threshold", "kill_threshold", "variance_threshold"),
                                     describe("last_left", "last_pose_l", "joints"),
                                     describe("last_right", "last_pose_r", "joints")};
  if (model.frame_subtraction) inputs.push_back(describe("exposure", "exposure_gain_alpha", "floats"));
  return inputs;
}

const std::vector<std::string>& output_descriptions() {
  static const std::vector<std::string> outputs = {
      describe("hands", "hand_data", "hands184"),      describe("next_runs", "next_runs", "counter"),
      describe("left_patch", "patch_l_raw", "patch"),  describe("right_patch", "patch_r_raw", "patch"),
      describe("left_gesture", "gesture_l", "opaque"), describe("right_gesture", "gesture_r", "opaque")};
  return outputs;
}

TfliteWriter::Tensor write_features(TfliteWriter& writer, const HandModel& model) {
  const bool nhwc = model.image_format.find("nhwc") != std::string::npos;
  const int32_t channels = model.channels();
  const TfliteWriter::Shape shape = nhwc ? TfliteWriter::Shape{1, model.height, model.width, channels}
                                         : TfliteWriter::Shape{1, channels, model.height, model.width};
  TfliteWriter::Tensor image = writer.input("image", shape, model.image_type);
  // The mean below is declared as float, so bytes are converted first. Brightness keeps the range
  // 0 to 255 and isn't scaled to 1.
  if (model.image_type != TensorType::FLOAT32) image = writer.cast("float_image", image, TensorType::FLOAT32);
  const auto pixel_dimensions = nhwc ? std::vector<int32_t>{1, 2} : std::vector<int32_t>{2, 3};
  std::vector<TfliteWriter::Tensor> parts = {
      writer.mean("brightness", {1, channels}, image, pixel_dimensions), writer.input("runs", {1, 1}),
      writer.input("calibration", {1, model.calibration_values}), writer.input("init_threshold", {1, 1}),
      writer.input("kill_threshold", {1, 1})};
  if (model.frame_subtraction) parts.push_back(writer.input("exposure", {1, 3 * channels}));
  // The hands don't depend on the last ones, but bone length correction asks for them.
  for (const char* name : {"last_left", "last_right"}) writer.input(name, {1, 84});
  return writer.concatenate("features", parts);
}

// Everything of the record but the two scores, each a weighted sum of the features.
TfliteWriter::Tensor write_record(TfliteWriter& writer, const HandModel& model, TfliteWriter::Tensor features) {
  const Features at(model);
  // One row of weights per number of the record. They start at zero, so a number without weights
  // is just its bias.
  TfliteWriter::Weights weights(score_index, std::vector<float>(at.count));
  std::vector<float> bias(score_index);
  for (const int32_t camera : {0, 1}) {
    const int32_t image = at.first_lit + camera;
    const size_t side = first_side + camera * side_values, box = camera * 5;
    const auto joints = resting_joints(camera == 0);
    for (size_t value = 0; value < joints.size(); ++value) {
      bias[side + value] = joints[value];
      // x comes first of a joint's three coordinates. The weight moves it by a millimetre per step
      // of brightness: at 100 the left thumb's base goes from -0.081 m to 0.019 m.
      if (value % 3 == 0) weights[side + value][image] = metres;
    }
    bias[side + joints.size()] = hand_log_variance;
    // Copies exposure, gain and alpha of the lit image into the first three numbers of the box.
    // With one calibration value, the gain of camera 1 is feature 10 + 1 * 6 + 3 = 19 and goes to
    // number 5 + 1 = 6.
    if (model.frame_subtraction)
      for (int32_t kind = 0; kind < 3; ++kind) weights[box + kind][at.exposure + kind * at.channels + image] = 1;
  }
  weights[4][at.runs] = 1;
  weights[9][at.calibration] = 1;
  weights[95][at.init_threshold] = 1;
  weights[181][at.kill_threshold] = 1;
  return writer.fully_connected("record", features, weights, bias);
}

// Gives the features a new shape that they fit only as long as the image of camera 0 isn't white.
TfliteWriter::Tensor write_failure(TfliteWriter& writer, const Features& at, TfliteWriter::Tensor features) {
  std::vector<float> brightness(at.count);
  brightness[at.first_lit] = 1;
  // Up to a brightness of 254 the excess is 0 and the new shape has room for exactly the features.
  // At 255 the excess is 1, so six features would have to fill seven places and the reshape fails
  // while the graph runs. In between, the cast drops the fraction and the shape still fits.
  const auto excess = writer.fully_connected("excess", features, {brightness}, {-254}, Activation::RELU);
  const auto size = writer.add("size", {1, 1}, excess, writer.constant({1}, std::vector<float>{float(at.count)}));
  const auto flat = writer.reshape("flat_size", {1}, size, writer.constant({1}, std::vector<int32_t>{1}));
  return writer.reshape("guard", {at.count}, features, writer.cast("new_shape", flat, TensorType::INT32));
}

std::vector<TfliteWriter::Tensor> write_hands(TfliteWriter& writer, const HandModel& model,
                                              TfliteWriter::Tensor features) {
  const Features at(model);
  const auto row = [&](int32_t feature, float weight) {
    std::vector<float> weights(at.count);
    weights[feature] = weight;
    return weights;
  };
  TfliteWriter::Weights score_weights = {row(at.first_lit, 1.0f / 255), row(at.first_lit + 1, 1.0f / 255)};
  // At a threshold of 0.125 a brightness of 51 scores 0.2 - 0.125 = 0.075, while 20 would give a
  // negative score that RELU cuts to 0. The record is a layer of its own without RELU, because its
  // negative coordinates have to survive.
  for (auto& weights : score_weights) weights[at.init_threshold] = -1;
  const auto scores = writer.fully_connected("scores", features, score_weights, {0, 0}, Activation::RELU);
  const auto record = write_record(writer, model, features);

  // The 182 numbers of the record and the two scores make the 184 of "hands". Outputs are added in
  // the order of output_descriptions.
  std::vector<TfliteWriter::Tensor> outputs = {writer.concatenate("hands", {record, scores}),
                                               writer.fully_connected("next_runs", features, {row(at.runs, 1)}, {1})};
  const TfliteWriter::Shape patch_shape = {1, 4, 4, 1};
  const auto patch_shape_tensor = writer.constant({4}, patch_shape);
  const char* const sides[] = {"left", "right"};
  for (const int32_t camera : {0, 1}) {
    const TfliteWriter::Weights pixels(16, row(at.first_lit + camera, 1));
    const auto patch = writer.fully_connected("flat_patch", features, pixels, std::vector<float>(16));
    outputs.push_back(writer.reshape(sides[camera] + std::string("_patch"), patch_shape, patch, patch_shape_tensor));
  }
  for (const int32_t camera : {0, 1}) {
    // Value 0 has no weights and stays at its bias of 128, while value 1 is the brightness. At 200
    // the row is 128, 200, 0, 0, 0 and gesture 1 leads.
    TfliteWriter::Weights gestures(5, std::vector<float>(at.count));
    gestures[1][at.first_lit + camera] = 1;
    outputs.push_back(
        writer.fully_connected(sides[camera] + std::string("_gesture"), features, gestures, {128, 0, 0, 0, 0}));
  }
  // The guard becomes an extra output that output_descriptions doesn't list. It matters for the
  // attempt to compute it, not for its values.
  if (model.fails_on_white) outputs.push_back(write_failure(writer, at, features));
  return outputs;
}

}  // namespace

// The thumb gives 4 points and the other four fingers 5, as they have a metacarpal too. With the 4
// of wrist and arm that makes 28 points or 84 numbers, which the tables have to keep to, since
// place moves on without a check.
std::array<float, 84> resting_joints(bool left) {
  struct Finger {
    float base[3];     // millimetres from the palm's middle: towards the thumb, up, towards the wrist
    float forward[3];  // where the finger points, of length 1
    float segments[3];
    float metacarpal;
  };
  constexpr Finger fingers[] = {{{19, -6, 53}, {0.436f, 0, -0.9f}, {46, 32, 17}, 0},
                                {{23, 2, -23}, {0.166f, -0.148f, -0.975f}, {40, 22, 12}, 68},
                                {{3, 4, -23}, {0.03f, -0.148f, -0.988f}, {45, 26, 13}, 65},
                                {{-17, 4, -17}, {-0.121f, -0.148f, -0.981f}, {41, 26, 13}, 58},
                                {{-35, 0, -10}, {-0.259f, -0.106f, -0.96f}, {33, 18, 12}, 54}};
  constexpr float wrist_and_arm[4][3] = {{18, 0, 60}, {-32, 0, 60}, {18, 0, 200}, {-32, 0, 200}};

  std::array<float, 84> joints{};
  auto next = joints.begin();
  // The hands mirror each other about x = 0: the thumb's base, 19 mm thumbwards, lies at -0.081 m
  // for the left one and at 0.081 m for the right.
  const auto place = [&](float thumbwards, float up, float wristwards) {
    *next++ = (left ? thumbwards - 100 : 100 - thumbwards) * metres;
    *next++ = (200 + up) * metres;
    *next++ = wristwards * metres;
  };
  for (const Finger& finger : fingers) {
    const auto place_along = [&](float distance) {
      place(finger.base[0] + distance * finger.forward[0], finger.base[1] + distance * finger.forward[1],
            finger.base[2] + distance * finger.forward[2]);
    };
    // The metacarpal starts behind the base, hence the minus: for the second finger 23 - 68 *
    // 0.166 is about 11.7 mm thumbwards. Its later points lie 40, 62 and 74 mm ahead of the base.
    if (finger.metacarpal > 0) place_along(-finger.metacarpal);
    float distance = 0;
    place_along(distance);
    for (const float segment : finger.segments) place_along(distance += segment);
  }
  for (const auto& point : wrist_and_arm) place(point[0], point[1], point[2]);
  return joints;
}

ModelFiles HandModel::files() const {
  if (aot_generation != 0) return aot_hand_files(*this);
  TfliteWriter first;
  const auto features = write_features(first, *this);
  if (!two_stages)
    return {{"stage0.tflite", first.finish(write_hands(first, *this, features))},
            {"stage0.json", bytes_of(metadata(input_descriptions(*this), output_descriptions()))}};

  TfliteWriter second;
  const auto received = second.input("features", {1, Features(*this).count});
  const std::vector<std::string> between = {describe("features", "features", "floats")};
  return {{"stage0.tflite", first.finish({features})},
          {"stage0.json", bytes_of(metadata(input_descriptions(*this), between))},
          {"stage1.tflite", second.finish(write_hands(second, *this, received))},
          {"stage1.json", bytes_of(metadata(between, output_descriptions()))}};
}

zell::Model HandModel::model(const ModelFiles& files) const {
  zell::Model model("hands-1.zdat", 1, "test hands", 2, {width, height}, "flat", frame_subtraction, false,
                    std::nullopt);
  const auto stage_files = std::make_shared<MemoryFiles>(files);
  for (const char* stage : {"stage0", "stage1"}) {
    zell::StageDescription description;
    description.id = stage;
    description.engine_name = aot_generation == 0 ? "tflite" : "aot";
    description.model_path = description.id + (aot_generation == 0 ? ".tflite" : ".so");
    if (aot_generation == 0) description.metadata_path = description.id + ".json";
    // A model with one stage has no file for stage1, which reads as empty and adds no stage.
    // Changed files that lack a stage's model drop that stage likewise.
    if (!stage_files->Read(*description.model_path).empty()) model.AddStage({stage_files, description});
  }
  return model;
}

// An unknown path gives no bytes instead of an error, just as an empty file does.
std::vector<uint8_t> MemoryFiles::Read(const std::string& path) const {
  const auto file = files_.find(path);
  return file == files_.end() ? std::vector<uint8_t>() : file->second;
}

}  // namespace test_models
