/*
 * Collects resources from package files and memory blocks under their identities and finds them by
 * pattern. Loading reads a package's header, records where the package lies and passes each
 * resource to AddResource(), which also tells the subscribers. Lookups, subscriptions and
 * unloading share one rule: ValidateResourcePattern() admits a '*' at the end only, and
 * MatchesResourcePattern() relies on that. Payloads are not read here, so the file or memory must
 * remain for as long as its resources are to be opened.
 */
#include "foundation/packages/ZellResourceLoader.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "foundation/log/Logger.h"
#include "foundation/packages/ResourcePaths.h"
#include "foundation/packages/ZellResourceFile.h"
#include "foundation/streams/BufferedStream.h"

// Sorts by TYPE/NAME as text and then from the newest version to the oldest, so "a/b/1.10.0" comes
// before "a/b/1.9.0". Without a '/' the whole text is the name and the version is empty.
// Identities that differ in nothing but the build are equivalent, as SemVersion does not compare
// builds.
bool ResourceIdentityLess::operator()(const std::string& a, const std::string& b) const {
  const size_t a_cut = std::min(a.rfind('/'), a.size());
  const size_t b_cut = std::min(b.rfind('/'), b.size());
  const int order = a.compare(0, a_cut, b, 0, b_cut);
  if (order != 0) return order < 0;
  const auto version = [](const std::string& identity, size_t cut) {
    return SemVersion(cut < identity.size() ? identity.substr(cut + 1) : "");
  };
  return version(a, a_cut) > version(b, b_cut);
}

bool ValidateResourcePattern(const std::string& pattern) {
  const size_t star = pattern.find('*');
  if (star == std::string::npos) return false;
  if (star + 1 != pattern.size())
    throw std::runtime_error("Resource match patterns may only have wildcards at the end");
  return true;
}

bool MatchesResourcePattern(const std::string& identity, const std::string& pattern) {
  const size_t star = pattern.find('*');
  return identity.compare(0, star, pattern, 0, star) == 0;
}

const std::shared_ptr<ZellResource>& IZellResourceLoader::GetResource(const std::string& pattern) const {
  static const std::shared_ptr<ZellResource> none;
  const bool has_wildcard = ValidateResourcePattern(pattern);
  if (!has_wildcard) {
    const auto found = resources_.find(pattern);
    if (found != resources_.end()) return found->second;
  }
  const std::string any_version = has_wildcard ? pattern : pattern + "/*";
  const auto found = std::find_if(resources_.begin(), resources_.end(), [&any_version](const auto& entry) {
    return MatchesResourcePattern(entry.first, any_version);
  });
  return found == resources_.end() ? none : found->second;
}

// Unlike in GetResource(), a pattern without a star must be a complete identity; there is no
// second search for other versions.
std::vector<std::shared_ptr<ZellResource>> IZellResourceLoader::GetResources(const std::string& pattern) const {
  std::vector<std::shared_ptr<ZellResource>> found;
  if (ValidateResourcePattern(pattern)) {
    for (const auto& [identity, resource] : resources_)
      if (MatchesResourcePattern(identity, pattern)) found.push_back(resource);
  } else if (const auto entry = resources_.find(pattern); entry != resources_.end()) {
    found.push_back(entry->second);
  }
  return found;
}

ZellResourceLoader::ZellResourceLoader(std::shared_ptr<std::vector<std::string>> directories)
    : directories_(std::move(directories)) {
  for (const std::string& directory : *directories_) ScanDirectory(directory);
}

void ZellResourceLoader::ScanDirectory(const std::string& directory) {
  const std::string resolved = ResolveResourcePath(*directories_, directory);
  // A directory that cannot be opened throws from here, outside the try block, and so out of the
  // constructor. A damaged package is just skipped.
  for (const auto& entry : std::filesystem::directory_iterator(resolved.empty() ? directory : resolved)) {
    if (entry.path().extension() != ".zdat") continue;
    try {
      LoadFile(entry.path().string());
    } catch (const std::exception& error) {
      ZELL_LOG(console, warning, "Skipping the resource package {}: {}", entry.path().string(), error.what());
    }
  }
}

void ZellResourceLoader::LoadFile(const std::string& path) {
  std::string resolved = ResolveResourcePath(*directories_, path);
  if (resolved.empty()) {
    if (!FileExists(path)) throw std::runtime_error("Could not find resource file: " + path + " at resolvedPath: ");
    resolved = path;
  }
  // Opening a pipe would wait for its writer.
  if (!std::filesystem::is_regular_file(resolved)) throw std::runtime_error("Not a file: " + resolved);
  std::ifstream stream(resolved, std::ios::binary);
  if (!stream.is_open()) throw std::runtime_error("Failed to open the file " + resolved);
  // Nothing is added until the whole header has been read, so a damaged header adds no resources.
  const auto package = read_resource_file_header(stream);
  package->SetFileName(resolved);
  for (ZellResource& resource : package->resources) AddResource(std::move(resource));
}

void ZellResourceLoader::LoadFromMemory(const uint8_t* data, uint64_t size) {
  zell::BufferedInputStream stream(data, size, size);
  const auto package = read_resource_file_header(stream);
  package->SetMemory(data, size);
  for (ZellResource& resource : package->resources) AddResource(std::move(resource));
}

void ZellResourceLoader::AddResource(ZellResource&& resource) {
  std::string identity = resource.GetIdentity();
  const auto entry =
      resources_.try_emplace(std::move(identity), std::make_shared<ZellResource>(std::move(resource))).first;
  // try_emplace() keeps an earlier resource of the same identity, and `entry` then refers to that
  // one, which matching subscribers are offered again. A callback that returns true has what it
  // wants and loses its subscription.
  std::erase_if(subscriptions_, [&entry](const auto& subscription) {
    return MatchesResourcePattern(entry->first, subscription.first) && subscription.second(entry->second);
  });
}

void ZellResourceLoader::Subscribe(const std::string& pattern, Callback callback) {
  ValidateResourcePattern(pattern);
  // The subscription is stored first and then offered what is already loaded. A callback must not
  // unload the resource it is handed, because the loop still stands on that entry.
  const auto subscription = subscriptions_.emplace(pattern, std::move(callback));
  for (const auto& [identity, resource] : resources_) {
    if (!MatchesResourcePattern(identity, pattern) || !subscription->second(resource)) continue;
    subscriptions_.erase(subscription);
    return;
  }
}

void ZellResourceLoader::Unload(const std::string& pattern) {
  ValidateResourcePattern(pattern);
  // This releases the loader's share alone; a resource lives on while others hold it.
  std::erase_if(resources_, [&pattern](const auto& entry) { return MatchesResourcePattern(entry.first, pattern); });
}
