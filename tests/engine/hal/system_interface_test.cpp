/*
 * Sets two environment variables in turn and checks what SystemInterface concludes from them, then
 * does the same through a LabData override. The variables belong to the whole process, so the test
 * removes them before it tries the override.
 */
#include "engine/hal/system_interface.hpp"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "engine/runtime/lab_data.hpp"

namespace {

// A null value removes the variable, which differs from setting it to an empty string.
void set(const char* name, const char* value) { value ? setenv(name, value, 1) : unsetenv(name); }

TEST(SystemInterface, KnowsFromTheEnvironmentWhetherItIsOnline) {
  // A zidovud of "0" or "" counts as not set, while "3x" takes the system offline. Only "yes"
  // together with "1" makes it managed as well.
  const struct {
    const char* boot_environment;
    const char* zidovud;
    bool online;
    bool managed;
  } cases[] = {
      {nullptr, nullptr, true, false}, {"Yes", nullptr, false, false}, {"no", "0", true, false},
      {nullptr, "3x", false, false},   {nullptr, "", true, false},     {"yes", "1", false, true},
  };
  for (const auto& each : cases) {
    set("HDU_BOOTENV_SMPJTB", each.boot_environment);
    set("ZIDOVUD", each.zidovud);
    EXPECT_EQ(SystemInterface::isOnline(), each.online);
    EXPECT_EQ(SystemInterface::runningFromQuarvel(), each.managed);
  }
  set("HDU_BOOTENV_SMPJTB", nullptr);
  set("ZIDOVUD", nullptr);
  // With both variables gone, the override alone has to give the same answers as the "yes" and "1"
  // row.
  const LabData::Override laboratory(LabData::SimulatorQuarvelVarName);
  EXPECT_FALSE(SystemInterface::isOnline());
  EXPECT_TRUE(SystemInterface::runningFromQuarvel());
}

}  // namespace
