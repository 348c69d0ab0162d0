/*
 * Runs esxi_flash against simulated controllers and expects 0 when both answer, but 6 after a
 * disturbed request of each fault kind and when there is no controller.
 */
#include <gtest/gtest.h>

#include "tests/support/machine.hpp"

extern "C" int esxi_flash(int count, char** words);

namespace {

TEST(EsxiFlash, SucceedsOnlyWhenEveryControllerToldWhatItIs) {
  {
    const Machine machine{"controller", "controller"};
    EXPECT_EQ(esxi_flash(0, nullptr), 0);
    for (const auto fault : {simulator::Fault::refused, simulator::Fault::failed, simulator::Fault::cut_short}) {
      machine->traffic.disturb(fault, simulator::bmic(0x11));
      EXPECT_EQ(esxi_flash(0, nullptr), 6);
    }
  }
  const Machine empty{};
  EXPECT_EQ(esxi_flash(0, nullptr), 6);
}

}  // namespace
