// Reads the files in a model archive.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "foundation/packages/ZellResourceLoader.h"

namespace zell {

// With this key the payloads of model archives are encrypted, where they are. It is the same everywhere and keeps them
// from casual looks only: it protects nothing.
const ResourceKey& ArchivePayloadKey();

// All bytes of the entry; none when there is no such entry. Throws when it can't be read whole, and for entries that
// are stored compressed. Any thread may read.
std::vector<uint8_t> ReadArchiveEntry(const IZellResourceLoader& loader, const std::string& name);

}  // namespace zell
