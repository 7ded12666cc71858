// The event that the present poll hands to the application.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <type_traits>

#include "ZellC.h"

namespace zell {

// Only the polling thread uses it.
class PolledEvent {
 public:
  // Forgets the event of the last poll, so that no byte of it shows in a shorter record.
  void Clear() { *this = PolledEvent(); }

  template <typename Record>
  void Set(eZellEventType type, const Record& record) {
    static_assert(std::is_trivially_copyable_v<Record> && sizeof(Record) <= kPayloadSize);
    std::memcpy(payload_.data(), &record, sizeof record);
    type_ = type;
  }
  void Set(eZellEventType type) { type_ = type; }

  bool IsSet() const { return type_ != eZellEventType_None; }
  eZellEventType type() const { return type_; }
  const void* payload() const { return payload_.data(); }

  // The device that the message being handled, and so the event, concerns; 0 for none.
  uint32_t device_id = 0;

 private:
  static constexpr size_t kPayloadSize = sizeof(ZellImageEvent);  // the largest record

  eZellEventType type_ = eZellEventType_None;
  alignas(8) std::array<std::byte, kPayloadSize> payload_{};
};

}  // namespace zell
