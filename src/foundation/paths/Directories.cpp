#include "foundation/paths/Directories.h"

#include <dlfcn.h>

#include <cstdlib>
#include <stdexcept>

#include "foundation/paths/ReplaceFile.h"
#include "foundation/threads/Mutex.h"

namespace zell {
namespace {

namespace fs = std::filesystem;

constexpr const char* system_config_directory = "/etc/kestrover";

struct UserDirectory {
  Mutex mutex;
  fs::path path ZELL_GUARDED_BY(mutex);  // empty until it is set or read, then fixed
};

UserDirectory& user_directory() {
  static UserDirectory& directory = *new UserDirectory;  // other threads may ask while the process ends
  return directory;
}

bool make_directory(const fs::path& directory) {
  std::error_code error;
  fs::create_directories(directory, error);
  return fs::is_directory(directory, error);
}

}  // namespace

std::string GetModulePath() {
  static const char address_in_this_module = 0;
  Dl_info info{};
  if (dladdr(&address_in_this_module, &info) == 0 || info.dli_fname == nullptr)
    throw std::runtime_error("Library path retrieving failed!");
  return info.dli_fname;
}

std::string GetBinDirectory() {
  std::string module = GetModulePath();
  // For a program found through PATH the loader reports the bare name it was called by.
  if (module.find('/') == std::string::npos) module = GetExecutablePath().string();
  const size_t slash = module.rfind('/');
  return slash == std::string::npos ? "" : module.substr(0, slash) + "/../bin";
}

fs::path GetConfigDirectoryPath() {
  UserDirectory& directory = user_directory();
  const MutexLock lock(directory.mutex);
  if (directory.path.empty()) {
    const char* configured = std::getenv("LIBVESK_CONFIG_DIR");
    directory.path = configured != nullptr ? configured : GetBinDirectory();
  }
  return directory.path;
}

std::string GetConfigDirectory() {
  return GetConfigDirectoryPath().string();
}

void SetUserAccessibleDirectory(const fs::path& path) {
  UserDirectory& directory = user_directory();
  const MutexLock lock(directory.mutex);
  if (!directory.path.empty()) throw std::runtime_error("Attempt to set the user accessible dir after it's been read");
  directory.path = path;
}

std::string GetResourceDirectory() {
  const char* configured = std::getenv("LIBVESK_ZDAT_DIR");
  if (configured == nullptr) return GetBinDirectory();
  return *configured == '\0' ? "" : fs::absolute(configured).string();
}

std::string GetSystemConfigDirectory() {
  return system_config_directory;
}
std::string GetCrashDirectory() {
  return GetConfigDirectory() + "/crashes";
}

std::string GetHandTrackerConfigPath() {
  return GetConfigDirectory() + "/hand_tracker_config.json";
}
std::string GetServiceConfigPath() {
  return GetConfigDirectory() + "/config.json";
}
std::string GetInstallInfoPath() {
  return GetBinDirectory() + "/install_info.json";
}
std::string GetControlPanelConfigPath() {
  return GetBinDirectory() + "/control_panel_config.json";
}
std::string GetCaCertPath() {
  return GetBinDirectory() + "/cacert.pem";
}
std::string GetOverrideConfigPath() {
  return GetSystemConfigDirectory() + "/override_config.json";
}

std::ifstream OpenHandTrackerConfig() {
  return std::ifstream(GetHandTrackerConfigPath());
}
std::ifstream OpenServiceConfig() {
  return std::ifstream(GetServiceConfigPath());
}
std::ifstream OpenInstallInfo() {
  return std::ifstream(GetInstallInfoPath());
}
std::ifstream OpenControlPanelConfig() {
  return std::ifstream(GetControlPanelConfigPath());
}
std::ifstream OpenOverrideConfig() {
  return std::ifstream(GetOverrideConfigPath());
}

void WriteHandTrackerConfig(std::string_view text) {
  WriteTextFile(GetHandTrackerConfigPath(), text);
}
void WriteServiceConfig(std::string_view text) {
  WriteTextFile(GetServiceConfigPath(), text);
}

bool CreateUserAccessibleDirectory() {
  return make_directory(GetConfigDirectoryPath());
}
bool CreateCrashDirectory() {
  return make_directory(GetCrashDirectory());
}

bool HasExtension(std::string_view name, std::string_view extension) {
  return name.size() > extension.size() + 1 && name.ends_with(extension) &&
         name[name.size() - extension.size() - 1] == '.';
}

std::optional<bool> IsService() {
  const char* configured = std::getenv("LIBVESK_IS_SERVICE");
  const std::string_view value = configured != nullptr ? configured : "";
  if (value == "1") return true;
  if (value == "0") return false;
  return std::nullopt;
}

fs::path GetExecutablePath() {
  std::error_code error;
  return fs::read_symlink("/proc/self/exe", error);
}

bool IsRunningFromBuildTree() {
  std::error_code error;
  return fs::exists(GetExecutablePath().parent_path() / "../CMakeCache.txt", error);
}

bool IsServerExecutable() {
  return GetExecutablePath().filename() == "zelld";
}

}  // namespace zell
