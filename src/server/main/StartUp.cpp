#include "server/main/StartUp.h"

#include "calibration/SerializedCalibration.h"
#include "cameras/device_layer/DeviceLayer.h"
#include "foundation/packages/ZellResource.h"
#include "foundation/serialization/SerialTypeRegistry.h"
#include "tracking/execution/AvailableEngines.h"
#include "tracking/hand_tracker/CapsuleHand.h"
#include "tracking/hand_tracker/NonRigidKalman.h"

namespace zell {

void PrepareProcess() {
  register_serial_type<DeviceLayer::Config>();
  register_serial_type<IntrinsicCalibration>();
  register_serial_type<ExtrinsicCalibration>();
  register_serial_type<CameraCalibration>();
  register_serial_type<SerializedCalibration>();
  register_serial_type<SemVersion>();
  register_serial_type<ZellResource>();
  register_serial_type<CapsuleHand>();
  register_serial_type<PositionKalman<1>>();
  register_serial_type<PositionKalman<2>>();
  register_serial_type<PositionKalman<3>>();
  register_serial_type<RigidKalman>();
  register_serial_type<NonRigidKalman<28>>();
  build_serial_descriptors();

  available_execution_engines();
}

}  // namespace zell
