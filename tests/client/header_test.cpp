// The records that applications were compiled against must never move.
#include <gtest/gtest.h>

#include <cstddef>

#include "ZellC.h"

// Compares the size of the public records, and the offset of a few fields, with fixed byte counts,
// so a changed member or a changed packing fails here before it reaches an application. The
// function declared here is compiled as C and measures three of the records there, which shows
// that both languages see the same layout.
extern "C" size_t record_sizes_in_c(void);

namespace {

TEST(Header, RecordsKeepTheirLayout) {
  EXPECT_EQ(sizeof(ZellConnectionConfig), 20u);
  EXPECT_EQ(sizeof(ZellConnectionInfo), 8u);
  EXPECT_EQ(sizeof(ZellVersion), 12u);
  EXPECT_EQ(sizeof(ZellAllocator), 24u);
  EXPECT_EQ(sizeof(ZellConnectionMessage), 20u);
  EXPECT_EQ(offsetof(ZellConnectionMessage, device_id), 16u);
  EXPECT_EQ(sizeof(ZellConnectionEvent), 4u);
  EXPECT_EQ(sizeof(ZellConnectionLostEvent), 4u);
  EXPECT_EQ(sizeof(ZellDeviceRef), 12u);
  EXPECT_EQ(sizeof(ZellDeviceEvent), 20u);
  EXPECT_EQ(sizeof(ZellDeviceStatusChangeEvent), 20u);
  EXPECT_EQ(sizeof(ZellPolicyEvent), 8u);
  EXPECT_EQ(sizeof(ZellTrackingModeEvent), 8u);
  EXPECT_EQ(sizeof(ZellVariant), 12u);
  // A size of five is only possible with an alignment of one, so this line fails if the packing is
  // lost.
  EXPECT_EQ(sizeof(ZellConfigChangeEvent), 5u);
  EXPECT_EQ(sizeof(ZellConfigResponseEvent), 16u);
  EXPECT_EQ(sizeof(ZellLogEvent), 20u);
  EXPECT_EQ(sizeof(ZellLogEvents), 12u);
  EXPECT_EQ(sizeof(ZellDroppedFrameEvent), 12u);
  EXPECT_EQ(sizeof(ZellPointMappingChangeEvent), 20u);
  EXPECT_EQ(sizeof(ZellImageProperties), 36u);
  EXPECT_EQ(sizeof(ZellImage), 64u);
  EXPECT_EQ(offsetof(ZellImage, offset), 60u);
  EXPECT_EQ(sizeof(ZellImageEvent), 152u);
  EXPECT_EQ(sizeof(ZellDeviceInfo), 44u);
  EXPECT_EQ(offsetof(ZellDeviceInfo, serial), 24u);
  EXPECT_EQ(sizeof(ZellTelemetryRecord), 44u);
  EXPECT_EQ(sizeof(ZellPointMapping), 48u);
  EXPECT_EQ(offsetof(ZellPointMapping, ids), 28u);
  EXPECT_EQ(sizeof(ZellServerStatus), 20u);
  EXPECT_EQ(sizeof(ZellServerStatusDevice), 16u);
  // Only the sum of three sizes, 220, crosses from C.
  EXPECT_EQ(record_sizes_in_c(), 20u + 152u + 48u);
}

}  // namespace
