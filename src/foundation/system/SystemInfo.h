// What the server tells about its machine when it starts. Every call reads the system's files again.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

void PrintSystemInfo();  // four lines in the log

std::string GetPlatformName();
std::string GetOsVersion();        // empty when unknown
std::string GetCpuManufacturer();  // "Unknown" when unknown, as below
std::string GetCpuModel();

// Bytes that programs can take without swapping; without limit when the system doesn't tell.
uint64_t GetAvailableMemory();

// Stands where a device has no value to give.
std::string NotAvailableText();

// The same from the text of /etc/os-release and of /proc/cpuinfo.
std::string OsVersionFrom(std::string_view os_release);
std::string CpuManufacturerFrom(std::string_view cpuinfo);
std::string CpuModelFrom(std::string_view cpuinfo);
