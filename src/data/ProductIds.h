// The USB ids by which the system tells camera models apart. They also stand in device lists for clients.
#pragma once

#include <cstdint>

namespace zell {

inline constexpr uint32_t kFirstModelVendorId = 0xF101;
inline constexpr uint32_t kMakerVendorId = 0xF102;
inline constexpr uint32_t kPartnerVendorId = 0xF103;

inline constexpr uint32_t kQtcProductId = 0x1001;
inline constexpr uint32_t kVro350ProductId = 0x1002;
inline constexpr uint32_t kOstraProductId = 0x1003;
inline constexpr uint32_t kQuintarController2ProductId = 0x1004;
inline constexpr uint32_t kBorrakRig2ProductId = 0x1005;
inline constexpr uint32_t kKVistaProductId = 0x1006;

// These models write a marker into the image that is zero in a frame taken without illumination.
constexpr bool MarksDarkFrames(uint32_t product_id) {
  return product_id == kVro350ProductId || product_id == kOstraProductId ||
         product_id == kQuintarController2ProductId || product_id == kBorrakRig2ProductId;
}

struct Product {
  uint32_t id;
  const char* name;
};

// What applications may call them. Cameras in their boot loader and those made for tests have ids of their own.
inline constexpr Product kProducts[] = {
    {kQtcProductId, "QTC"},
    {kVro350ProductId, "VRO350"},
    {kOstraProductId, "Ostra"},
    {kQuintarController2ProductId, "Quintar Controller 2"},
    {kBorrakRig2ProductId, "Borrak Rig 2"},
    {kKVistaProductId, "K Vista"},
    {0x1100, "Boot loader"},
    {0x1101, "QTC boot loader"},
    {0x1102, "VRO350 boot loader"},
    {0x1103, "Ostra boot loader"},
    {0x1104, "Quintar Controller 2 boot loader"},
    {0x1105, "Borrak Rig 2 boot loader"},
    {0x1106, "K Vista boot loader"},
    {0x1201, "QTC test"},
    {0x1202, "VRO350 test"},
    {0x1203, "Ostra test"},
    {0x1204, "Quintar Controller 2 test"},
    {0x1205, "Borrak Rig 2 test"},
    {0x1206, "K Vista test"},
    {0x11001, "QTC sample"},
    {0x11002, "VRO350 sample"},
    {0x11003, "Ostra sample"},
    {0x11004, "Quintar Controller 2 sample"},
    {0x11005, "Borrak Rig 2 sample"},
};

}  // namespace zell
