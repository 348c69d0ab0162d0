#include "engine/runtime/quarvel_status.hpp"

#include <gtest/gtest.h>

namespace {

using KestroComponent::QuarvelStatus;

TEST(QuarvelStatus, RefusesAStatusThatHasNoMeaningForTheUpdateManager) {
  EXPECT_EQ(QuarvelStatus::strError(QuarvelStatus::get(21)), "A reboot is required to complete update.");
  try {
    QuarvelStatus::get(6);
    FAIL();
  } catch (const QuarvelStatus::UnknownExitStatusException& error) {
    EXPECT_TRUE(error.getMessage().ends_with("\n\tAttempted to map status 6")) << error.getMessage();
  }
}

}  // namespace
