/*
 * Picks single values out of the text files in which Linux describes the machine. The functions
 * ending in From search a text that they are given; their Get counterparts read the file and pass
 * its text on. Nothing is cached.
 */
#include "foundation/system/SystemInfo.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <limits>

#include "foundation/log/Logger.h"

namespace {

// A file that cannot be opened gives an empty string, which the callers turn into their results
// for unknown values.
std::string read_file(const char* path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The text between the first and the last quote; a line without quotes stays whole.
std::string_view unquoted(std::string_view line) {
  const size_t first = line.find('"');
  if (first == line.npos) return line;
  const size_t last = line.rfind('"');
  return last == first ? line.substr(first + 1) : line.substr(first + 1, last - first - 1);
}

// The value of the last processor that has the key; empty when none has.
std::string_view cpu_value(std::string_view cpuinfo, std::string_view key) {
  // A key padded with two tabs keeps the first of them and must be asked for that way. A line
  // without this separator, such as the blank one between processors, becomes part of the next
  // key.
  constexpr std::string_view separator = "\t: ";
  std::string_view value;
  while (true) {
    const size_t key_end = cpuinfo.find(separator);
    if (key_end == cpuinfo.npos) return value;
    const size_t value_start = key_end + separator.size();
    const size_t line_end = cpuinfo.find('\n', value_start);
    if (line_end == cpuinfo.npos) return value;
    if (cpuinfo.substr(0, key_end) == key) value = cpuinfo.substr(value_start, line_end - value_start);
    cpuinfo.remove_prefix(line_end + 1);
  }
}

}  // namespace

std::string OsVersionFrom(std::string_view os_release) {
  std::string_view version;
  while (!os_release.empty()) {
    const std::string_view line = os_release.substr(0, os_release.find('\n'));
    if (line.substr(0, line.find('=')) == "PRETTY_NAME") version = unquoted(line);
    // The last line may lack its newline; a prefix longer than the text must not be removed.
    os_release.remove_prefix(std::min(line.size() + 1, os_release.size()));
  }
  // Copied, because the view points into the caller's text.
  return std::string(version);
}

std::string CpuManufacturerFrom(std::string_view cpuinfo) {
  const std::string_view vendor = cpu_value(cpuinfo, "vendor_id");
  if (vendor.empty()) return "Unknown";
  if (vendor == "GenuineIntel") return "Intel";
  if (vendor == "AuthenticAMD") return "AMD";
  return std::string(vendor);
}

std::string CpuModelFrom(std::string_view cpuinfo) {
  const std::string_view model = cpu_value(cpuinfo, "model name");
  return model.empty() ? "Unknown" : std::string(model);
}

std::string GetPlatformName() {
  return "Linux";
}
std::string GetOsVersion() {
  return OsVersionFrom(read_file("/etc/os-release"));
}
std::string GetCpuManufacturer() {
  return CpuManufacturerFrom(read_file("/proc/cpuinfo"));
}
std::string GetCpuModel() {
  return CpuModelFrom(read_file("/proc/cpuinfo"));
}
uint64_t GetAvailableMemory() {
  const std::string memory = read_file("/proc/meminfo");
  constexpr std::string_view key = "MemAvailable:";
  const size_t found = memory.find(key);
  if (found == memory.npos) return std::numeric_limits<uint64_t>::max();
  // strtoull skips the spaces before the number and stops at the unit: "MemAvailable:   2048 kB"
  // gives 2048 * 1024 = 2097152 bytes.
  return std::strtoull(memory.c_str() + found + key.size(), nullptr, 10) * 1024;  // told in KiB
}
std::string NotAvailableText() {
  return "N/A";
}

void PrintSystemInfo() {
  ZELL_LOG(console, info, "Platform Name: {}", GetPlatformName());
  ZELL_LOG(console, info, "OS Version: {}", GetOsVersion());
  ZELL_LOG(console, info, "CPU Manufacturer: {}", GetCpuManufacturer());
  ZELL_LOG(console, info, "CPU Model: {}", GetCpuModel());
}
