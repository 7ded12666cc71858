#include "tracking/model/ModelInfo.h"

#include <fmt/format.h>

namespace zell {

ModelInfo GetModelInfo(const Model& model) {
  ModelInfo info{model.GetArchiveName(), model.GetName(), model.GetModelId(), {}, model.GetFeatures()};
  const auto [width, height] = model.GetImageResolution();
  info.tags = {fmt::format("{}x{}", width, height), fmt::format("camera_count:{}", model.GetCameraCount())};
  if (model.UsesFrameSubtraction()) info.tags.emplace_back("framesub");
  info.tags.emplace_back(model.UsesDsp() ? "dsp" : "cpu");
  info.tags.push_back("calibration:" + model.GetCalibrationFormat());
  info.tags.push_back(fmt::format("model_id:{}", model.GetModelId()));
  info.tags.push_back("model_name:" + model.GetName());
  return info;
}

}  // namespace zell
