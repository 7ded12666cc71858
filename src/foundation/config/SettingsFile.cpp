#include "foundation/config/SettingsFile.h"

#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>

#include "foundation/paths/ReplaceFile.h"

namespace zell {
namespace {

namespace fs = std::filesystem;

// The whole file; empty when there is none.
std::string read_file(const fs::path& path) {
  std::error_code error;
  if (fs::status(path, error).type() == fs::file_type::not_found) return {};
  std::ifstream file(path, std::ios::binary);
  std::ostringstream text;
  if (file.peek() != std::ifstream::traits_type::eof()) text << file.rdbuf();
  // Reading up to the end is what we want; anything else is a file that did not open or broke off.
  if (!file.is_open() || file.bad() || text.fail()) throw std::runtime_error("failed to open: " + path.string());
  return text.str();
}

void keep_copy(const fs::path& path) {
  const fs::path copy = path.string() + ".bad";
  std::error_code error;
  fs::copy_file(path, copy, fs::copy_options::overwrite_existing, error);
  if (error) throw std::runtime_error("failed to open: " + copy.string());
}

}  // namespace

std::optional<JsonValue::Hash> ReadSettingsForChange(const fs::path& path, DamagedSettings damaged) {
  const std::string text = read_file(path);
  JsonValue settings;
  JsonValue::Parse(text, settings);
  if (settings.IsHash()) return settings.GetHash();
  if (damaged == DamagedSettings::Refuse && fs::exists(path))
    throw std::runtime_error("not a JSON object: " + path.string());
  if (!text.empty()) keep_copy(path);
  return std::nullopt;
}

bool ChangeSettingsFile(const fs::path& path, const std::function<bool(JsonValue::Hash&)>& change,
                        DamagedSettings damaged, JsonFormat format) {
  const auto lock = LockFile(path);
  std::optional<JsonValue::Hash> found = ReadSettingsForChange(path, damaged);
  JsonValue::Hash settings = found ? std::move(*found) : JsonValue::Hash();
  if (change(settings)) WriteTextFile(path, JsonValue(std::move(settings)).ToString(format));
  return found.has_value();
}

}  // namespace zell
