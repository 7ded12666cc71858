#include "tracking/model/ArchiveLoader.h"

#include <stdexcept>
#include <vector>

namespace zell {

std::shared_ptr<const IZellResourceLoader> CreateArchiveLoader(const IResourceManager& resources,
                                                               const std::string& path) {
  const std::string directory = resources.GetDirectory(ResourceLocation::Packages);
  if (directory.empty()) throw std::runtime_error("failed to create loader: could not get resource directory");
  // A loader with directories would open every package in them, and look for others where the process runs.
  auto loader = std::make_shared<ZellResourceLoader>(std::make_shared<std::vector<std::string>>());
  loader->LoadFile(directory + "/" + path);
  return loader;
}

}  // namespace zell
