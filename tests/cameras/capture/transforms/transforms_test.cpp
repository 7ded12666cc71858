// Users place their cameras once; the place survives restarts and the changes of other cameras.
#include <thread>

#include "cameras/capture/transforms/DefaultDeviceTransforms.h"
#include "cameras/capture/transforms/DeviceTransform.h"
#include "tests/cameras/UserDirectory.h"

namespace zell {
namespace {

const char* const kFile = "custom_device_transforms.json";

// Builds a pure translation, which sits in the fourth column and thus in numbers 12 to 14 of the
// stored list.
Matrix4f moved(float x, float y, float z) {
  Matrix4f transform = Matrix4f::Identity();
  transform.col(3) << x, y, z, 1;
  return transform;
}

class DeviceTransforms : public UserDirectoryTest {};

TEST_F(DeviceTransforms, AreReadColumnByColumnFromAnyKindOfNumber) {
  // The string "1" and the value true both stand for 1 on the diagonal. Read row by row, the three
  // fractions would land in the bottom row and the comparison would fail.
  write(kFile, R"({"A":[1,0,0,0,0,"1",0,0,0,0,true,0,0.1,0.2,0.3,1.0],"short":[1,2,3],"text":"no"})");
  const custom_device_transforms transforms;
  EXPECT_EQ(transforms.get("A"), moved(0.1f, 0.2f, 0.3f));
  EXPECT_FALSE(transforms.get("short"));
  EXPECT_FALSE(transforms.get("unknown"));
  // A list of the wrong length counts as absent, but an entry that is no list at all is an error.
  EXPECT_THROW(transforms.get("text"), std::exception);
}

TEST_F(DeviceTransforms, KeepEachOthersEntries) {
  std::vector<std::thread> devices;
  for (int i = 0; i < 4; ++i)
    devices.emplace_back([i] {
      // Each thread has its own object, so the objects share just the file. A set that rewrote the
      // table from an old copy would lose the entries of the other threads.
      DeviceTransform transform;
      for (int turn = 0; turn < 10; ++turn) transform.set(std::to_string(i), moved(i, turn, 0.1f));
    });
  for (auto& device : devices) device.join();

  const custom_device_transforms transforms;
  // Turn 9 was the last one in each thread, so its value must be what remains.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(transforms.get(std::to_string(i)), moved(i, 9, 0.1f));
}

TEST_F(DeviceTransforms, FallBackFromTheDeviceToTheDefaultToTheIdentity) {
  write(kFile, R"({"default":[1,0,0,0,0,1,0,0,0,0,1,0,7,0,0,1]})");
  DeviceTransform transform;
  EXPECT_EQ(transform.get("A", "VRO350"), moved(7, 0, 0));
  // The default entry of the user's file counts as custom too, not only an entry for the device
  // itself.
  EXPECT_TRUE(transform.is_custom());

  transform.set("A", moved(1, 2, 3));
  EXPECT_EQ(transform.get("A", "VRO350"), moved(1, 2, 3));
  // A new object reads the stored entry, so the value did not just live in the first object.
  EXPECT_EQ(DeviceTransform().get("A", "VRO350"), moved(1, 2, 3));
  transform.unset("A", "VRO350");
  EXPECT_EQ(transform.get("A", "VRO350"), moved(7, 0, 0));

  write(kFile, "{}");
  DeviceTransform without;
  EXPECT_EQ(without.get("A", "VRO350"), Matrix4f::Identity());
  EXPECT_FALSE(without.is_resolved());
}

TEST_F(DeviceTransforms, UnsettingWhatIsNotThereLeavesTheFileAlone) {
  DeviceTransform transform;
  // The unusual spacing would be lost if the file were parsed and written again, so equal text
  // shows that nothing was written.
  write(kFile, "{ \"B\" : [ ] }");
  transform.unset("A", "");
  EXPECT_EQ(read(kFile), "{ \"B\" : [ ] }");
}

TEST_F(DeviceTransforms, NeverOverwriteAFileThatIsNoTable) {
  // Made before the file is spoilt, because the constructor itself throws on such a file, as the
  // last check shows.
  custom_device_transforms transforms;
  write(kFile, "[1,2]");
  EXPECT_THROW(transforms.set("A", moved(1, 2, 3)), std::exception);
  EXPECT_EQ(read(kFile), "[1,2]");
  EXPECT_THROW(custom_device_transforms(), std::exception);
}

TEST_F(DeviceTransforms, KnowTheHeadsets) {
  const Matrix4f* transform = FindDefaultDeviceTransform("Quest 3", "Quintar Controller 2");
  ASSERT_TRUE(transform);
  // The matrix changes the scale as well as the place: 100 units along the camera's axis end up at
  // coordinates below 0.1.
  const Eigen::Vector4f place = *transform * Eigen::Vector4f(0, 0, 100, 1);  // ten centimetres in front of the camera
  EXPECT_TRUE(place.isApprox(Eigen::Vector4f(0.068f, 0.01f, -0.07f, 1), 1e-5f)) << place;
  EXPECT_FALSE(FindDefaultDeviceTransform("Quest 3", "VRO350"));
  EXPECT_FALSE(FindDefaultDeviceTransform("N/A", "VRO350"));
}

}  // namespace
}  // namespace zell
