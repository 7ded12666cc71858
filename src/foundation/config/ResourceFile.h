// Reading data files that may be stored compressed.
#pragma once

#include <cstdint>
#include <filesystem>
#include <istream>
#include <memory>
#include <optional>

namespace zell {

// Opens a file for reading. One whose name ends in ".zst" or ".bz2" is decoded whole into memory; any other stays open
// as long as the stream is held. The result is never empty; throws std::runtime_error for a file that cannot be opened
// or is damaged.
// What decompresses to more than `largest_decoded` bytes, by default half of the free memory, is refused.
std::shared_ptr<std::istream> LoadFileToStream(const std::filesystem::path& path,
                                               std::optional<uint64_t> largest_decoded = {});

}  // namespace zell
