// A model as the hint resolver sees it: a flat list of tags.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tracking/model/Model.h"

namespace zell {

// The tags, which hints can name:
//   640x480, camera_count:2, framesub (only when the model uses frame subtraction), dsp or cpu, calibration:FORMAT,
//   model_id:12, model_name:NAME
struct ModelInfo {
  std::string archive_name;
  std::string model_name;
  int64_t model_id = -1;
  std::vector<std::string> tags;
  std::vector<std::string> features;
};

ModelInfo GetModelInfo(const Model& model);

}  // namespace zell
