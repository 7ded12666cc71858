// Motion samples come from files that people edit and cut.
#include "cameras/capture/fake/ImuCapture.h"
#include "tests/cameras/UserDirectory.h"

namespace zell::fake {
namespace {

class ImuFiles : public UserDirectoryTest {
 protected:
  // Reads both files by fixed names, so a test has to write them before it calls this.
  static ImuCapture open(bool looping = false) {
    return ImuCapture("imu.csv", "calibration.json", looping, true, ResourceLocation::User);
  }
  // Takes the capture by value, so the samples are used up in its own copy or temporary. A call
  // that yields no sample is recorded as -1.
  static std::vector<int64_t> system_times(ImuCapture imu, int calls) {
    std::vector<int64_t> times;
    for (int i = 0; i < calls; ++i) {
      const auto sample = imu.next_sample();
      times.push_back(sample ? sample->system_us : -1);
    }
    return times;
  }
};

TEST_F(ImuFiles, AreReplayedOnceOrForEver) {
  // The lines differ in their endings on purpose: a carriage return, a trailing comma and a tenth
  // field are all tolerated.
  write("imu.csv", "always skipped\n1,1000,1,2,3,4,5,6,7\r\n2,3000,0,0,0,0,0,0,0,\n3,6000,0,0,0,0,0,0,0,ignored\n");
  EXPECT_EQ(system_times(open(), 5), std::vector<int64_t>({1, 2, 3, -1, -1}));
  EXPECT_EQ(system_times(open(true), 5), std::vector<int64_t>({1, 2, 3, 1, 2}));

  auto imu = open(true);
  const auto first = imu.next_sample();
  // The fields are system time, device time, three of acceleration, three of rotation and the
  // temperature, so the third to fifth fields fill accel.
  EXPECT_EQ(first->device_us, 1000);
  EXPECT_EQ(first->accel[2], 3);
  EXPECT_EQ(first->gyro[0], 4);
  EXPECT_EQ(first->temperature, 7);
  EXPECT_EQ(imu.elapsed(), 0);
  imu.next_sample();
  // Elapsed time follows the device clock from the first sample on: 3000 - 1000 = 2000, then 6000
  // - 1000 = 5000.
  EXPECT_EQ(imu.elapsed(), 2000);
  imu.next_sample();
  EXPECT_EQ(imu.elapsed(), 5000);
  imu.next_sample();
  // Starting over with the first sample does not turn the elapsed time back.
  EXPECT_EQ(imu.elapsed(), 5000);
}

TEST_F(ImuFiles, LoseOnlyTheirDamagedLines) {
  // The bad lines have eight fields, a word, a system time beyond 64 bits, eleven fields, a value
  // too large for a float, or nothing but commas, once a megabyte of them. The good ones use both
  // ends of the int64_t range, and the last has no line break.
  write("imu.csv",
        "\n1,1,0,0,0,0,0,0\nx,1,0,0,0,0,0,0,0\n99999999999999999999,1,0,0,0,0,0,0,0\n1,1,0,0,0,0,0,0,0,0,0\n"
        "1,1,0,0,0,0,0,0,1e99\n\n,,,,,,,,\n" +
            std::string(1 << 20, ',') +
            "\n7,9223372036854775807,0,0,0,0,0,0,0\n8,-9223372036854775808,0,0,0,0,0,0,0\n" + "9,1,0,0,0,0,0,0,0");
  EXPECT_EQ(system_times(open(), 4), std::vector<int64_t>({7, 8, 9, -1}));
  std::filesystem::remove(directory() / "imu.csv");
  EXPECT_EQ(system_times(open(), 1), std::vector<int64_t>({-1}));
  // Looping over no samples at all must end with an empty result and not spin for ever.
  EXPECT_FALSE(ImuCapture({}, {}, true, true, ResourceLocation::User).next_sample());
}

TEST_F(ImuFiles, GiveACalibrationOnlyWhenItIsWhole) {
  // Nine numbers of a matrix are followed by three more, so index 9 holds 0.5 and index 11 holds
  // 12.
  const std::string twelve = R"({"0":[1,0,0,0,1,0,0,0,1,0.5,0,12]})";
  write("calibration.json", R"({"accelerometer":)" + twelve + R"(,"gyroscope":)" + twelve + "}");
  const auto calibration = open().calibration();
  ASSERT_TRUE(calibration);
  EXPECT_EQ(calibration->accel[9], 0.5f);
  EXPECT_EQ(calibration->gyro[11], 12);

  // In turn: eleven numbers instead of twelve, a string among the numbers, an array instead of a
  // hash, and a hash without the key.
  for (const char* sensor :
       {R"({"0":[1,0,0,0,1,0,0,0,1,0.5,0]})", R"({"0":[1,0,0,0,1,0,0,0,1,0,0,"1"]})", "[]", "{}"}) {
    write("calibration.json", std::string(R"({"accelerometer":)") + sensor + R"(,"gyroscope":)" + twelve + "}");
    // The gyroscope part is intact here, yet one bad sensor voids the whole calibration.
    EXPECT_FALSE(open().calibration()) << sensor;
  }
  // Broken JSON means no calibration, and the capture can still be made.
  write("calibration.json", "{");
  EXPECT_FALSE(open().calibration());
}

}  // namespace
}  // namespace zell::fake
