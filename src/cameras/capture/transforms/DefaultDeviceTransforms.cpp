#include "cameras/capture/transforms/DefaultDeviceTransforms.h"

namespace zell {
namespace {

constexpr float kMetres = 0.001f;  // of one millimetre
constexpr float kCos15 = 0.000965926f, kSin15 = 0.000258819f;
constexpr float kCos20 = 0.000939693f, kSin20 = 0.000342020f;

// A module that looks straight ahead, `up` metres above the headset's origin.
Matrix4f straight_module(float up) {
  Matrix4f transform;
  transform << -kMetres, 0, 0, 0,  //
      0, 0, -kMetres, up,          //
      0, -kMetres, 0, -0.075f,     //
      0, 0, 0, 1;
  return transform;
}

// A controller camera that is mounted sideways and tilted down; the angle comes as cosine and sine in metres.
Matrix4f tilted_controller(float cosine, float sine, float up, float forward) {
  Matrix4f transform;
  transform << 0, 0, kMetres, -0.032f,  //
      -cosine, -sine, 0, up,            //
      sine, -cosine, 0, forward,        //
      0, 0, 0, 1;
  return transform;
}

DeviceTransformTable make_table() {
  const std::string module = "VRO350", controller = "Quintar Controller 2";
  DeviceTransformTable table;
  for (const char* headset : {"Pico Neo 3", "VIVE Focus 3"})
    table[headset] = {{module, straight_module(0)}, {controller, tilted_controller(kCos15, kSin15, 0, -0.082f)}};
  for (const char* headset : {"HX-10", "HX-11", "HX-12"})
    table[headset] = {{module, straight_module(0.03f)},
                      {controller, tilted_controller(kCos15, kSin15, 0.03f, -0.082f)}};
  table["HX-20"] = {{controller, tilted_controller(kCos15, kSin15, 0.05f, -0.072f)}};
  table["Quest 2"] = {{controller, tilted_controller(kCos15, kSin15, 0, -0.08f)}};
  table["Quest 3"] = {{controller, tilted_controller(kCos20, kSin20, 0.01f, -0.07f)}};
  return table;
}

}  // namespace

const DeviceTransformTable& default_device_transforms() {
  static const DeviceTransformTable table = make_table();
  return table;
}

const Matrix4f* FindDefaultDeviceTransform(std::string_view headset, std::string_view model) {
  const auto& table = default_device_transforms();
  const auto models = table.find(headset);
  if (models == table.end()) return nullptr;
  const auto transform = models->second.find(model);
  return transform == models->second.end() ? nullptr : &transform->second;
}

}  // namespace zell
