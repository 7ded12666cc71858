// Who knows the models from which one is chosen for a camera.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data/TrackingMode.h"
#include "tracking/model/Model.h"

namespace zell {

// What a model must fit. What is absent may be anything.
struct ModelRequirements {
  std::string device_name;  // must be part of the model's name, when match_device is set
  std::optional<TrackingMode> tracking_mode;
  std::optional<std::string> calibration_format;
  std::optional<int32_t> camera_count;
  bool match_device = false;
};

// Made anew for each choice of a model, and used by one thread. The models outlive it.
class IModelManager {
 public:
  virtual std::vector<Model> getPlatformModels(const ModelRequirements& requirements) const = 0;
  virtual ~IModelManager() = default;
};

}  // namespace zell
