// Chooses among all model archives of the resource directory.
#pragma once

#include <vector>

#include "foundation/config/ResourceManager.h"
#include "tracking/model/IModelManager.h"
#include "tracking/model/ModelArchive.h"
#include "tracking/model/Platform.h"

namespace zell {

class ModelManager : public IModelManager {
 public:
  // Reads every archive. Damaged ones are logged and left out; throws when there is no resource directory.
  explicit ModelManager(const IResourceManager& resources, Platform platform = Platform::Current());

  // The models that fit the platform and the requirements, highest id first. When the tracking mode is all that speaks
  // against them, a single model is taken nevertheless.
  std::vector<Model> getPlatformModels(const ModelRequirements& requirements) const override;

 private:
  const Platform platform_;
  std::vector<ModelArchive> archives_;
};

}  // namespace zell
