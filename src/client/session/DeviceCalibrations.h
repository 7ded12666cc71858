// What a session knows about the cameras of its devices.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "calibration/Calibration.h"
#include "client/images/ImageParts.h"
#include "client/session/ZellDevice.h"
#include "foundation/threads/Mutex.h"
#include "wire/image_message/ImageMessage_generated.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

class ZellSession;

// Messages bring calibrations on the polling thread, any thread asks about them.
class DeviceCalibrations {
 public:
  explicit DeviceCalibrations(ZellSession& session) : session_(session) {}

  // The calibration of the device that the session's event concerns.
  void HandleCalibration(const Message::Calibration& message);
  // That of a device list, with the size of one camera's image.
  void HandleCalibration(uint32_t device_id, uint32_t width, uint32_t height, const Message::Calibration& message);
  // Makes the images the session's event, unless the application wants none, and takes over their calibration. Throws
  // eZellResult_ProtocolError when parts are missing or too small.
  void HandleImage(const FlatBuffers::ImageFrame& frame, const ImageParts& parts);

  // Without a device they mean the primary one. Matrices and coefficients go into the application's array. A camera
  // that the model doesn't have gives its std::out_of_range.
  ZellVector PixelToRectilinear(const ZellDevice* device, uint8_t camera, const ZellVector& pixel) const;
  ZellVector RectilinearToPixel(const ZellDevice* device, uint8_t camera, const ZellVector& ray) const;
  void CameraMatrix(const ZellDevice* device, uint8_t camera, float* matrix) const;
  void DistortionCoeffs(const ZellDevice* device, uint8_t camera, float* coefficients) const;
  void ScaleOffsetMatrix(const ZellDevice* device, uint8_t camera, float* matrix) const;
  // Writes the identity and throws when there is no calibration.
  void ExtrinsicCameraMatrix(const ZellDevice* device, uint8_t camera, float* matrix) const;
  // False without a calibration; throws for a model other than KbRad4. The text lives until the next call.
  bool GetRawCalibration(const ZellDevice* device, const char** text) ZELL_EXCLUDES(mutex_);

 private:
  // What a message says, to recognise a calibration that comes again.
  struct Source {
    bool operator==(const Source&) const = default;

    bool is_image = false;
    int32_t kind = 0;  // images number the models differently
    uint32_t width = 0, height = 0;
    std::string_view bytes;
  };

  // Never changes once it is stored.
  struct CalibrationInfo {
    uint64_t version = 0;  // of camera 0; camera 1 has the next number
    Source source;         // its bytes are these:
    std::string bytes;
    std::shared_ptr<const Calibration> calibration;
  };

  std::shared_ptr<const CalibrationInfo> GetInfo(uint32_t device_id) const ZELL_EXCLUDES(mutex_);  // may be null
  std::shared_ptr<const Calibration> GetCalibration(const ZellDevice* device) const;               // likewise
  // An empty model changes nothing.
  void SetCalibration(uint32_t device_id, const Source& source, std::shared_ptr<const Calibration> calibration)
      ZELL_EXCLUDES(mutex_);
  void HandleImageCalibration(uint32_t device_id, const FlatBuffers::ImageFrame& frame);

  ZellSession& session_;
  uint64_t next_version_ = 1;  // polling thread only, as the next
  std::string refused_bytes_;  // came with the last images, and no model could be made from them

  mutable Mutex mutex_;
  std::map<uint32_t, std::shared_ptr<const CalibrationInfo>> calibrations_ ZELL_GUARDED_BY(mutex_);  // by device id
  std::string raw_text_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
