/*
 * Describes a hand model as shared libraries by listing the tensors that go in and come out and
 * filling in the content the libraries work with. One library joins inputs to outputs directly;
 * with two stages a row of six features is the output of stage0 and the input of stage1. The
 * content of a library also holds the record of the resting hands, and names the failing call if
 * the model is to fail on white.
 */
#include "tests/models/AotHandFiles.h"

#include <algorithm>
#include <cstring>

#include "tests/models/aot/AotLibrary.h"

// The order of the tensors is that of aot/hands.c.

namespace test_models {

namespace {

TestTensor floats(const char* tensor_class, const char* format, const std::vector<int64_t>& dimensions) {
  return aot_tensor(tensor_class, format, AOT_FLOAT32, dimensions);
}

// The record of two dark images.
void store_resting_hands(float* record) {
  for (const bool left : {true, false}) {
    // A hand takes 86 numbers: 84 joint coordinates, the log variance and a scalar. The left one
    // fills 10 to 95, the right one 96 to 181, which puts the variances at 94 and 180.
    float* side = record + (left ? 10 : 96);
    const auto joints = resting_joints(left);
    side[joints.size()] = hand_log_variance;
    std::copy(joints.begin(), joints.end(), side);
  }
  record[95] = default_init_threshold;
  record[181] = default_kill_threshold;
}

}  // namespace

ModelFiles aot_hand_files(const HandModel& model) {
  const std::vector<TestTensor> inputs = {
      aot_tensor("input_image", "stereo_nchw_var", AOT_UINT8, {1, 2, model.height, model.width}),
      floats("runs", "state_variable", {1}),
      floats("calibration", "floats", {model.calibration_values}),
      floats("init_threshold", "classifier_threshold", {1}),
      floats("kill_threshold", "classifier_threshold", {1}),
      floats("last_pose_l", "joints", {84}),
      floats("last_pose_r", "joints", {84})};
  const std::vector<TestTensor> outputs = {
      floats("hand_data", "hands184", {1, 184}),    floats("runs", "state_variable_update", {1}),
      floats("patch_l_raw", "patch", {1, 4, 4, 1}), floats("patch_r_raw", "patch", {1, 4, 4, 1}),
      floats("gesture_l", "opaque", {5}),           floats("gesture_r", "opaque", {5})};
  const std::vector<TestTensor> between = {floats("features", "floats", {6})};

  const auto library = [&](const std::vector<TestTensor>& from, const std::vector<TestTensor>& to) {
    TestModel content = aot_model(from, to);
    store_resting_hands(content.weights);
    if (model.fails_on_white) std::strcpy(content.failing_call, "white image");
    return aot_library("hands", model.aot_generation, content);
  };
  if (!model.two_stages) return {{"stage0.so", library(inputs, outputs)}};
  return {{"stage0.so", library(inputs, between)}, {"stage1.so", library(between, outputs)}};
}

}  // namespace test_models
