// Opens one package of the resource directory.
#pragma once

#include <memory>
#include <string>

#include "foundation/config/ResourceManager.h"
#include "foundation/packages/ZellResourceLoader.h"

namespace zell {

// A loader that holds this package alone. `path` is below the resource directory and must not lead out of it. Throws
// when there is no resource directory, and when the package is missing or damaged.
std::shared_ptr<const IZellResourceLoader> CreateArchiveLoader(const IResourceManager& resources,
                                                               const std::string& path);

}  // namespace zell
