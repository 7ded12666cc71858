/*
 * Prepares the process while ZELL_NO_TFLITE is set to an empty value and expects "aot" as the sole
 * engine afterwards.
 */
#include "server/main/StartUp.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/ScopedEnvironment.h"
#include "tracking/execution/AvailableEngines.h"

TEST(StartUp, FixesTheExecutionEngines) {
  {
    ScopedEnvironment environment;
    environment.set("ZELL_NO_TFLITE", "");
    zell::PrepareProcess();
  }
  EXPECT_THAT(zell::available_execution_engines(), testing::ElementsAre("aot"));
}
