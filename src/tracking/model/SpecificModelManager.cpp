#include "tracking/model/SpecificModelManager.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>

#include "foundation/log/Logger.h"
#include "tracking/model/ArchiveLoader.h"

namespace zell {

SpecificModelManager::SpecificModelManager(const std::string& path, const IResourceManager& resources) {
  const std::string directory = resources.GetDirectory(ResourceLocation::Packages);
  const std::string not_found = "Could not find model at: " + directory;
  const std::filesystem::path below = path;
  if (below.is_absolute() || std::find(below.begin(), below.end(), "..") != below.end())
    throw std::runtime_error(not_found);

  ZELL_LOG(console, info, "ZDAT name: \"{}\"", (directory / below).string());
  archive_ = ModelArchive::create(CreateArchiveLoader(resources, path), below.filename().string(), false);
  if (!archive_.IsLoaded()) throw std::runtime_error(not_found);
}

}  // namespace zell
