// The resources of many packages, found by type, name and version.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "foundation/packages/ZellResource.h"

// Orders identities by type and name; within them the newest version comes first. Builds of one version count as equal.
struct ResourceIdentityLess {
  bool operator()(const std::string& a, const std::string& b) const;
};

// A pattern is an identity, or the beginning of one with '*' as its last character. Returns whether it has the '*';
// throws std::runtime_error when one stands elsewhere.
bool ValidateResourcePattern(const std::string& pattern);
bool MatchesResourcePattern(const std::string& identity, const std::string& pattern);

// What users of resources see.
class IZellResourceLoader {
 public:
  virtual ~IZellResourceLoader() = default;

  // The resource with this identity, or the newest one with this type and name, or the first that matches the pattern.
  // Empty when there is none. The reference lasts until the resource is unloaded.
  virtual const std::shared_ptr<ZellResource>& GetResource(const std::string& pattern) const;
  // All that match, newest versions first.
  virtual std::vector<std::shared_ptr<ZellResource>> GetResources(const std::string& pattern) const;

 protected:
  std::map<std::string, std::shared_ptr<ZellResource>, ResourceIdentityLess> resources_;
};

// Fills the table from packages. One thread uses a loader at a time. Callbacks run on that thread and must not change
// the loader.
class ZellResourceLoader : public IZellResourceLoader {
 public:
  // Returns true when it wants no further resources.
  using Callback = std::function<bool(std::shared_ptr<ZellResource>)>;

  // Scans all directories. They are also where file names are looked for, the last one first, and may be added to
  // later.
  explicit ZellResourceLoader(std::shared_ptr<std::vector<std::string>> directories);

  // Loads every .zdat file in the directory. Damaged ones are logged and left out; throws when the directory cannot be
  // read.
  void ScanDirectory(const std::string& directory);
  // Throws when the package is missing or damaged, and then registers nothing.
  void LoadFile(const std::string& path);
  // The memory is borrowed and must outlive every stream opened on its resources.
  void LoadFromMemory(const uint8_t* data, uint64_t size);
  // Of several resources with one identity the first stays.
  void AddResource(ZellResource&& resource);

  // Calls back for every matching resource, those that are there and those that come.
  void Subscribe(const std::string& pattern, Callback callback);
  void Unload(const std::string& pattern);

 private:
  std::shared_ptr<std::vector<std::string>> directories_;
  std::multimap<std::string, Callback> subscriptions_;  // by pattern
};
