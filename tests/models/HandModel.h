// A model whose hands follow from the images in a way that a test can state.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "tests/models/TfliteWriter.h"
#include "tracking/model/Model.h"

namespace test_models {

using ModelFiles = std::map<std::string, std::vector<uint8_t>>;  // by path

// With b the mean brightness (0 to 255) of camera 0's image, the left hand
// - has the score b / 255 - init_threshold, or 0 when that is negative, and is present when the score isn't 0;
// - is the flat hand of resting_joints, moved by b millimetres along x;
// - makes gesture 1 when b is above 128, else gesture 0;
// - comes with a patch of 4 x 4 pixels of brightness b.
// Camera 1 and the right hand likewise. The log variance is always hand_log_variance. Four values of the record that
// the tracker ignores tell what else the model was given: left_scalar the number of runs before this one, right_scalar
// the first calibration value, left_joint_scalar the init threshold and right_joint_scalar the kill threshold.
struct HandModel {
  int32_t width = 64;  // of one camera's image
  int32_t height = 64;
  int32_t calibration_values = 1;
  // One stage, or one that summarises the inputs and a second one that makes the hands of them.
  bool two_stages = false;
  // The model takes three frames, dark, lit and dark, and looks at the lit one. Each hand's box then holds exposure,
  // gain and alpha of its camera in that frame.
  bool frame_subtraction = false;
  // A white image of camera 0 makes the model's run fail.
  bool fails_on_white = false;
  // 0 for TensorFlow Lite, else the generation of model libraries. Those take images as "stereo_nchw_var" of bytes,
  // can't be resized and know no frame subtraction.
  int aot_generation = 0;
  std::string image_format = "stereo_nhwc_var";  // or "stereo_nchw_var"
  TensorType image_type = TensorType::FLOAT32;   // or UINT8

  int32_t channels() const { return frame_subtraction ? 6 : 2; }

  // The files "stage0.tflite" and "stage0.json", or "stage0.so" alone, and with two stages those of stage1.
  ModelFiles files() const;
  zell::Model model() const { return model(files()); }
  // The same with files that a test has changed.
  zell::Model model(const ModelFiles& files) const;
};

// Files of a model that lie in memory.
class MemoryFiles : public zell::IModelFiles {
 public:
  explicit MemoryFiles(ModelFiles files) : files_(std::move(files)) {}
  std::vector<uint8_t> Read(const std::string& path) const override;

 private:
  ModelFiles files_;
};

constexpr float default_init_threshold = 0.125f;
constexpr float default_kill_threshold = 0.02f;
constexpr float hand_log_variance = -5.0f;

// The 28 joints of a hand in metres, finger by finger from the thumb, then two points each of wrist and forearm. The
// palm's middle is 200 mm above the device and 100 mm to the hand's side of it.
std::array<float, 84> resting_joints(bool left);

}  // namespace test_models
