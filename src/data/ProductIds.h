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

}  // namespace zell
