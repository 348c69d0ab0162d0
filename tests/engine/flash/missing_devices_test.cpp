#include "engine/flash/missing_devices.hpp"

#include <gtest/gtest.h>

#include "host/watch.hpp"
#include "tests/support/machine.hpp"

using KestroComponent::MissingDevices;

namespace {

/// Whoever came next would hang, too.
TEST(MissingDevices, AreAskedNothingMoreWhenTheirDriverNeverReturned) {
  const Machine machine{};
  for (const bool hangs_in_flash : {true, false}) {
    MissingDevices missing;
    int questions = 0;
    const auto device = missing.add({.title = "D1", .ask = [&]() -> MissingDevices::Readiness {
                                       ++questions;
                                       throw host::Abandoned();
                                     }});
    if (!hangs_in_flash) {
      missing.release(device);
      EXPECT_THROW(missing.find({}), host::Abandoned);
    }
    const auto found = missing.find({});
    ASSERT_TRUE(found);
    EXPECT_EQ(found->state, MissingDevices::silent);
    EXPECT_FALSE(found->device->can_be_asked());
    EXPECT_EQ(questions, !hangs_in_flash);
  }
}

}  // namespace
