// The exported functions that describe a device's cameras. Those without a result leave the caller's array as it is
// when there is no connection.
#include <limits>

#include "client/exports/ApiCall.h"

using namespace zell;

namespace {

using Matrix = void (DeviceCalibrations::*)(const ZellDevice* device, uint8_t camera, float* destination) const;
using Mapping = ZellVector (DeviceCalibrations::*)(const ZellDevice* device, uint8_t camera,
                                                   const ZellVector& point) const;

// Left becomes index 0 and any other value 1, so a value outside the enum is taken as index 1 and
// isn't refused.
uint32_t CameraIndex(int32_t camera) {
  return camera == eZellCamera_Left ? 0 : 1;
}

// The shared end of the functions that fill an array: `matrix` picks the calibration method to
// call. VoidCall traces the call even for a null handle, then skips the work. Without a session
// RequireSession throws, which is logged, and the array stays untouched.
void WriteMatrix(const char* function, ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                 float* destination, Matrix matrix) {
  // The session pointer is a temporary that lives to the end of the statement, so the session and
  // its calibrations can't be destroyed while the method writes.
  VoidCall(function, connection, [&](ZellConnection& asked) {
    (asked.RequireSession()->calibrations().*matrix)(device, static_cast<uint8_t>(camera), destination);
  });
}

// The shared end of the functions that return a point. They have no result code, so the value
// tells the failures apart: {NaN, NaN, 1} when there is no connection, {0, 0, 0} when the work
// throws, as it does without a session. Unlike WriteMatrix it logs exceptions but doesn't trace
// the call.
ZellVector MapPoint(const char* function, ZellConnectionHandle handle, ZellDeviceHandle device, uint32_t camera,
                    const ZellVector& point, Mapping mapping) {
  constexpr float nan = std::numeric_limits<float>::quiet_NaN();
  // Once copied, this pointer keeps the connection alive until the mapping is done, whatever
  // becomes of the handle.
  const std::shared_ptr<ZellConnection> connection = handle ? handle->connection : nullptr;
  if (!connection) return {nan, nan, 1};
  return Unthrown(function, ZellVector{0, 0, 0}, [&] {
    return (connection->RequireSession()->calibrations().*mapping)(device, static_cast<uint8_t>(camera), point);
  });
}

}  // namespace

// Each short form fills in what it lacks and hands on: a missing device becomes null, a camera
// value becomes an index, and the ByIndexEx form does the work. A call here thus goes through
// ZellExtrinsicCameraMatrixEx to ZellExtrinsicCameraMatrixByIndexEx.
void ZellExtrinsicCameraMatrix(ZellConnectionHandle connection, int32_t camera, float* matrix) {
  ZellExtrinsicCameraMatrixEx(connection, nullptr, camera, matrix);
}

void ZellExtrinsicCameraMatrixEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                 float* matrix) {
  ZellExtrinsicCameraMatrixByIndexEx(connection, device, CameraIndex(camera), matrix);
}

void ZellExtrinsicCameraMatrixByIndex(ZellConnectionHandle connection, uint32_t camera, float* matrix) {
  ZellExtrinsicCameraMatrixByIndexEx(connection, nullptr, camera, matrix);
}

// `__func__` is taken here, so traces and log lines carry this name whichever of the four forms
// the application called.
void ZellExtrinsicCameraMatrixByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                        float* matrix) {
  WriteMatrix(__func__, connection, device, camera, matrix, &DeviceCalibrations::ExtrinsicCameraMatrix);
}

void ZellCameraMatrix(ZellConnectionHandle connection, int32_t camera, float* matrix) {
  ZellCameraMatrixEx(connection, nullptr, camera, matrix);
}

void ZellCameraMatrixEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera, float* matrix) {
  ZellCameraMatrixByIndexEx(connection, device, CameraIndex(camera), matrix);
}

// The index goes on as given, without CameraIndex, so 0 here is the camera that eZellCamera_Left
// selects in ZellCameraMatrix.
void ZellCameraMatrixByIndex(ZellConnectionHandle connection, uint32_t camera, float* matrix) {
  ZellCameraMatrixByIndexEx(connection, nullptr, camera, matrix);
}

void ZellCameraMatrixByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                               float* matrix) {
  WriteMatrix(__func__, connection, device, camera, matrix, &DeviceCalibrations::CameraMatrix);
}

void ZellScaleOffsetMatrix(ZellConnectionHandle connection, int32_t camera, float* matrix) {
  ZellScaleOffsetMatrixEx(connection, nullptr, camera, matrix);
}

void ZellScaleOffsetMatrixEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera, float* matrix) {
  ZellScaleOffsetMatrixByIndexEx(connection, device, CameraIndex(camera), matrix);
}

void ZellScaleOffsetMatrixByIndex(ZellConnectionHandle connection, uint32_t camera, float* matrix) {
  ZellScaleOffsetMatrixByIndexEx(connection, nullptr, camera, matrix);
}

void ZellScaleOffsetMatrixByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                    float* matrix) {
  WriteMatrix(__func__, connection, device, camera, matrix, &DeviceCalibrations::ScaleOffsetMatrix);
}

// Unlike in the matrix functions, the short forms here open a trace of their own. One call passes
// through three nested ones: this function, ZellDistortionCoeffsEx and
// ZellDistortionCoeffsByIndexEx.
void ZellDistortionCoeffs(ZellConnectionHandle connection, int32_t camera, float* coefficients) {
  VoidCall(__func__, [&] { ZellDistortionCoeffsEx(connection, nullptr, camera, coefficients); });
}

void ZellDistortionCoeffsEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                            float* coefficients) {
  VoidCall(__func__, [&] { ZellDistortionCoeffsByIndexEx(connection, device, CameraIndex(camera), coefficients); });
}

// Skips the Ex form, as the camera is an index already, so just two traces nest.
void ZellDistortionCoeffsByIndex(ZellConnectionHandle connection, uint32_t camera, float* coefficients) {
  VoidCall(__func__, [&] { ZellDistortionCoeffsByIndexEx(connection, nullptr, camera, coefficients); });
}

// The VoidCall inside WriteMatrix catches what the work throws, so an exception is logged once,
// under this name, and the outer forms return normally.
void ZellDistortionCoeffsByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                   float* coefficients) {
  WriteMatrix(__func__, connection, device, camera, coefficients, &DeviceCalibrations::DistortionCoeffs);
}

eZellResult ZellGetRawCalibration(ZellConnectionHandle connection, const char** calibration) {
  return ZellGetRawCalibrationEx(connection, nullptr, calibration);
}

// A null handle or `calibration` gives eZellResult_InvalidArgument, and a handle without a
// connection eZellResult_NotConnected. A missing session is an exception here, which PlainCall
// logs and turns into eZellResult_InternalError.
eZellResult ZellGetRawCalibrationEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                    const char** calibration) {
  return PlainCall(__func__, connection, calibration != nullptr, [&](ZellConnection& asked) {
    const bool found = asked.RequireSession()->calibrations().GetRawCalibration(device, calibration);
    return found ? eZellResult_Success : eZellResult_NotAvailable;
  });
}

ZellVector ZellPixelToRectilinear(ZellConnectionHandle connection, int32_t camera, ZellVector pixel) {
  return ZellPixelToRectilinearEx(connection, nullptr, camera, pixel);
}

ZellVector ZellPixelToRectilinearEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                    ZellVector pixel) {
  return ZellPixelToRectilinearByIndexEx(connection, device, CameraIndex(camera), pixel);
}

ZellVector ZellPixelToRectilinearByIndex(ZellConnectionHandle connection, uint32_t camera, ZellVector pixel) {
  return ZellPixelToRectilinearByIndexEx(connection, nullptr, camera, pixel);
}

ZellVector ZellPixelToRectilinearByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                           ZellVector pixel) {
  return MapPoint(__func__, connection, device, camera, pixel, &DeviceCalibrations::PixelToRectilinear);
}

ZellVector ZellRectilinearToPixel(ZellConnectionHandle connection, int32_t camera, ZellVector ray) {
  return ZellRectilinearToPixelEx(connection, nullptr, camera, ray);
}

ZellVector ZellRectilinearToPixelEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                    ZellVector ray) {
  return ZellRectilinearToPixelByIndexEx(connection, device, CameraIndex(camera), ray);
}

ZellVector ZellRectilinearToPixelByIndex(ZellConnectionHandle connection, uint32_t camera, ZellVector ray) {
  return ZellRectilinearToPixelByIndexEx(connection, nullptr, camera, ray);
}

// Differs from ZellPixelToRectilinearByIndexEx only in the method passed, so a change to the
// failure values in MapPoint reaches both directions.
ZellVector ZellRectilinearToPixelByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                           ZellVector ray) {
  return MapPoint(__func__, connection, device, camera, ray, &DeviceCalibrations::RectilinearToPixel);
}
