#include "foundation/config/ResourceManager.h"

#include <exception>
#include <filesystem>

#include "foundation/config/ResourceFile.h"
#include "foundation/paths/Directories.h"

namespace zell {

namespace fs = std::filesystem;

bool ResourceManager::Exists(const std::string& name, ResourceLocation location) const {
  return fs::exists(GetPath(name, location));
}

std::string ResourceManager::GetDirectory(ResourceLocation location) const {
  switch (location) {
    case ResourceLocation::System:
      return system_directory_;
    case ResourceLocation::User:
      return GetConfigDirectory();
    case ResourceLocation::Packages:
      return GetResourceDirectory();
    case ResourceLocation::Firmware:
      return GetResourceDirectory() + "/firmware";
    case ResourceLocation::Root:
      return "";
  }
  throw std::exception();
}

std::string ResourceManager::GetPath(const std::string& name, ResourceLocation location) const {
  if (location == ResourceLocation::Root) return name;
  return (fs::path(GetDirectory(location)) / name).string();
}

std::string ResourceManager::GetTempDirectory() const {
  return fs::temp_directory_path().string();
}

ResourceManagerImplementation::ResourceManagerImplementation() : ResourceManager(GetBinDirectory()) {}

std::shared_ptr<std::istream> ResourceManagerImplementation::Load(const std::string& name,
                                                                  ResourceLocation location) const {
  return LoadFileToStream(location == ResourceLocation::Root ? name : GetDirectory(location) + "/" + name);
}

std::vector<std::string> ResourceManagerImplementation::List(const std::string& subdirectory,
                                                             const std::string& extension,
                                                             ResourceLocation location) const {
  const std::string directory = GetDirectory(location);
  if (directory.empty() || fs::path(subdirectory).has_root_directory()) throw std::exception();

  std::vector<std::string> names;
  std::error_code error;  // ends the listing
  for (fs::directory_iterator entry(fs::path(directory) / subdirectory, error), end; !error && entry != end;
       entry.increment(error)) {
    const fs::path& path = entry->path();
    if (extension.empty() || path.extension() == "." + extension) names.push_back(path.filename().string());
  }
  return names;
}

IResourceManager* GetResourceManager() {
  static ResourceManagerImplementation manager;
  return &manager;
}

}  // namespace zell
