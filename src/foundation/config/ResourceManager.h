// Directories by kind, and the resource files in them.
#pragma once

#include <cstdint>
#include <istream>
#include <memory>
#include <string>
#include <vector>

namespace zell {

enum class ResourceLocation : uint32_t {
  System = 0,    // next to the programs
  User = 1,      // the user-accessible directory with the settings files
  Packages = 2,  // resource packages
  Firmware = 3,  // firmware packages
  Root = 4,      // none: names are paths in their own right
};

// How everybody finds and opens resource files. Any thread may use it. Names may be absolute or lead upwards; who takes
// them from a peer checks them first.
class IResourceManager {
 public:
  // Opens a file, decoded when its name ends in ".zst" or ".bz2". The result is never empty; throws
  // std::runtime_error when the file cannot be read. An absolute name is still looked for below the directory.
  virtual std::shared_ptr<std::istream> Load(const std::string& name, ResourceLocation location) const = 0;
  // Whether there is a file or directory of that name. An absolute name stands for itself.
  virtual bool Exists(const std::string& name, ResourceLocation location) const = 0;
  // The names in a directory below that of the kind, with the extension (given without its point) or, when that is
  // empty, all. What cannot be listed is left out. Throws for an absolute subdirectory and for Root.
  virtual std::vector<std::string> List(const std::string& subdirectory, const std::string& extension,
                                        ResourceLocation location) const = 0;
  virtual std::string GetDirectory(ResourceLocation location) const = 0;
  virtual bool Reserved() const = 0;
  // The path that Exists tests.
  virtual std::string GetPath(const std::string& name, ResourceLocation location) const = 0;
  virtual std::string GetTempDirectory() const = 0;
  virtual ~IResourceManager() = default;
};

// The directories, given the one for System.
class ResourceManager : public IResourceManager {
 public:
  explicit ResourceManager(std::string system_directory) : system_directory_(std::move(system_directory)) {}

  bool Exists(const std::string& name, ResourceLocation location) const override;
  std::string GetDirectory(ResourceLocation location) const override;
  bool Reserved() const override { return false; }
  std::string GetPath(const std::string& name, ResourceLocation location) const override;
  std::string GetTempDirectory() const override;

 private:
  const std::string system_directory_;
};

// The files on disk.
class ResourceManagerImplementation : public ResourceManager {
 public:
  ResourceManagerImplementation();

  std::shared_ptr<std::istream> Load(const std::string& name, ResourceLocation location) const override;
  std::vector<std::string> List(const std::string& subdirectory, const std::string& extension,
                                ResourceLocation location) const override;
};

// The one of this process, made with the first call.
IResourceManager* GetResourceManager();

}  // namespace zell
