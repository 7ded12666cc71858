// Cameras with old firmware are updated once, with their user told about it.
#include "cameras/device_layer/UvcAdmission.h"

#include <gmock/gmock.h>

#include "tests/cameras/StubUvcDevice.h"
#include "tests/cameras/UserDirectory.h"
#include "wire/telemetry/TelemetryHost.h"

namespace zell {
namespace {

// Checks how UvcAdmission opens a camera, flashes old firmware and remembers a failed flash. The
// tests call update_uvc_firmware() directly with a StubUvcDevice whose versions and behaviour they
// change between calls. Notifications makes itself the global TelemetryHost while it lives, so
// messages meant for the user land in sent, cut at the first full stop and marked if they are
// errors. The ids that the admission gives up are collected in forgotten_.
class Notifications : public TelemetryHost, public INotificationSender {
 public:
  Notifications() { SetInstance(this); }
  ~Notifications() override { SetInstance(nullptr); }
  std::shared_ptr<IImageStreaming> GetImageStreaming() override { return nullptr; }
  std::shared_ptr<IPatchStreaming> GetPatchStreaming() override { return nullptr; }
  std::shared_ptr<IHandPoseStreaming> GetHandPoseStreaming() override { return nullptr; }
  std::shared_ptr<IFrameMetricsSender> GetFrameMetricsSender() override { return nullptr; }
  std::shared_ptr<INotificationSender> GetNotificationSender() override {
    return {std::shared_ptr<void>(), this};  // borrowed
  }
  void SendNotification(const std::string& text, bool is_error) override {
    sent.push_back((is_error ? "error: " : "") + text.substr(0, text.find('.')));
  }

  std::vector<std::string> sent;
};

class UvcAdmissionTest : public UserDirectoryTest {
 protected:
  std::vector<uint32_t> forgotten_;
  // The callback writes to forgotten_, which is declared first and so outlives admission_.
  UvcAdmission admission_{[this](uint32_t id) { forgotten_.push_back(id); }, std::chrono::milliseconds(0)};
  StubUvcDevice device_{"S1", "1.0.0"};
};

TEST_F(UvcAdmissionTest, OpensGoodCamerasAndRefusesNamelessOnes) {
  EXPECT_TRUE(admission_.update_uvc_firmware(1, device_));
  EXPECT_TRUE(device_.is_open());
  device_.opens = false;
  EXPECT_FALSE(admission_.update_uvc_firmware(1, device_));

  StubUvcDevice nameless("UNKNOWN", "UNKNOWN");
  nameless.required_firmware = "";
  EXPECT_FALSE(admission_.update_uvc_firmware(2, nameless));
  // Only the serial number changes, so it alone decided the refusal; the unknown firmware version
  // does not matter.
  nameless.serial_number = "S2";
  EXPECT_TRUE(admission_.update_uvc_firmware(2, nameless));
}

TEST_F(UvcAdmissionTest, UpdatesOldFirmwareAndWaitsForTheRestart) {
  Notifications notifications;
  device_.required_firmware = "2.0.0";
  // False although the flash succeeds: the camera is closed and its id given up, so it cannot be
  // used yet.
  EXPECT_FALSE(admission_.update_uvc_firmware(4, device_));
  EXPECT_EQ(device_.flash_calls, 1);
  EXPECT_FALSE(device_.is_open());
  EXPECT_EQ(forgotten_, std::vector<uint32_t>({4}));
  EXPECT_THAT(notifications.sent, testing::ElementsAre("Your device's firmware is out of date and needs to be upgraded",
                                                       "Your device's firmware has been successfully updated"));
}

TEST_F(UvcAdmissionTest, FlashesACameraThatFailedNeverAgain) {
  Notifications notifications;
  device_.required_firmware = "2.0.0";
  device_.on_flash = [] { throw std::logic_error("no package"); };
  EXPECT_FALSE(admission_.update_uvc_firmware(4, device_));
  // The second call neither flashes nor notifies, as the single flash call and the two messages
  // show.
  EXPECT_FALSE(admission_.update_uvc_firmware(4, device_));
  EXPECT_EQ(device_.flash_calls, 1);
  EXPECT_THAT(notifications.sent, testing::ElementsAre("Your device's firmware is out of date and needs to be upgraded",
                                                       "error: The device's firmware update failed"));

  device_.firmware = "2.0.0";  // brought up to date elsewhere
  EXPECT_TRUE(admission_.update_uvc_firmware(4, device_));
  device_.firmware = "1.0.0";
  // Seeing version 2.0.0 has cleared the remembered failure, so the old version is flashed again
  // and the count goes from 1 to 2.
  EXPECT_FALSE(admission_.update_uvc_firmware(4, device_));
  EXPECT_EQ(device_.flash_calls, 2);
}

}  // namespace
}  // namespace zell
