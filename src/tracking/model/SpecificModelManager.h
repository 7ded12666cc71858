// Offers the models of one archive that somebody asked for by name.
#pragma once

#include <string>
#include <vector>

#include "foundation/config/ResourceManager.h"
#include "tracking/model/IModelManager.h"
#include "tracking/model/ModelArchive.h"

namespace zell {

class SpecificModelManager : public IModelManager {
 public:
  // The path is that of the archive below the resource directory. It may come from a peer: one that leads elsewhere is
  // refused. Throws std::runtime_error when the archive can't be used.
  SpecificModelManager(const std::string& path, const IResourceManager& resources);

  // All models, in the archive's order, whatever is required.
  std::vector<Model> getPlatformModels(const ModelRequirements&) const override { return archive_.GetModels(); }

 private:
  ModelArchive archive_;
};

}  // namespace zell
