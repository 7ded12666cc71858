// Where the programs find their directories and their well-known files.
#pragma once

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <string_view>

// All paths are joined as plain text and stay as they were given: nothing is made absolute or normalised.
namespace zell {

// The program or library file that holds this code, as the dynamic loader reports it.
// Throws std::runtime_error "Library path retrieving failed!".
std::string GetModulePath();

// "/../bin" behind the folder of that file, so that a library in lib/ finds the same directory as a program in bin/.
std::string GetBinDirectory();

// The user-accessible directory, home of the settings files: as set, else LIBVESK_CONFIG_DIR, else the bin directory.
// The first reading that finds one fixes it for the life of the process.
std::string GetConfigDirectory();
std::filesystem::path GetConfigDirectoryPath();
// Throws std::runtime_error once the directory has been set or read.
void SetUserAccessibleDirectory(const std::filesystem::path& directory);

// The directory of resource packages: LIBVESK_ZDAT_DIR, else the bin directory. Read anew at every call.
std::string GetResourceDirectory();
std::string GetSystemConfigDirectory();
std::string GetCrashDirectory();

std::string GetHandTrackerConfigPath();
std::string GetServiceConfigPath();
std::string GetInstallInfoPath();
std::string GetControlPanelConfigPath();
std::string GetCaCertPath();
std::string GetOverrideConfigPath();

// A missing file gives a stream that is not good.
std::ifstream OpenHandTrackerConfig();
std::ifstream OpenServiceConfig();
std::ifstream OpenInstallInfo();
std::ifstream OpenControlPanelConfig();
std::ifstream OpenOverrideConfig();

// Replace the whole file; errors as WriteTextFile gives them.
void WriteHandTrackerConfig(std::string_view text);
void WriteServiceConfig(std::string_view text);

// True when the directory exists or could be made.
bool CreateUserAccessibleDirectory();
bool CreateCrashDirectory();

// Whether the name ends in a point and the extension, with something before them.
bool HasExtension(std::string_view name, std::string_view extension);

// LIBVESK_IS_SERVICE as "1" or "0"; nothing for any other value.
std::optional<bool> IsService();

// The running program; empty when the system does not tell.
std::filesystem::path GetExecutablePath();
bool IsRunningFromBuildTree();
bool IsServerExecutable();

}  // namespace zell
