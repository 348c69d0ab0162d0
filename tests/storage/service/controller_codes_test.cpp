#include "storage/service/controller_codes.hpp"

#include <gtest/gtest.h>

namespace {

TEST(ControllerCodes, HaveAMeaningForThoseThatAreNotKnown) {
  const struct {
    std::string_view (*meaning)(std::uint8_t);
    std::uint8_t code;
    std::string_view text;
  } cases[] = {
      {Schema::devicePathSelectionMethod, 4, "ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_ACTIVE_ACTIVE_LOAD_BALANCED"},
      {Schema::devicePathSelectionMethod, 5, "ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_UNKNOWN"},
      {Schema::forcedTransferMode, 2, "ATTR_VALUE_FORCED_TRANSFER_MODE_AUTOMATIC_DETECTION"},
      {Schema::forcedTransferWidth, 1, "ATTR_VALUE_FORCED_TRANSFER_WIDTH_NARROW"},
      {Schema::redundancyFailReason, 0, ""},
      {Schema::redundancyFailReason, 8, "ATTR_VALUE_REDUNDANCY_STATE_FAIL_DRIVE_DISPARITY"},
      {Schema::redundancyFailReason, 11, "ATTR_VALUE_REDUNDANCY_STATE_FAIL_UNKNOWN_REASON"},
      {Schema::dataDistributionMode, 9, "ATTR_VALUE_DATA_DISTRIBUTION_MODE_UNKNOWN"},
      {Schema::dataDistributionMode, 10, "ATTR_VALUE_DATA_DISTRIBUTION_MODE_DUAL_PARITY_GROUP_INTERLEAVE_MAPPING"},
      {Schema::expandFailureReason, 1, "ATTR_VALUE_EXPAND_FAILURE_REASON_ANY"},
      {Schema::expandFailureReason, 0x81, "ATTR_VALUE_EXPAND_FAILURE_REASON_CACHE_BOARD_MISSING"},
      {Schema::transformationCapabilityStatus, 0, "ATTR_VALUE_TRANSFORMATION_CAPABILITY_STATUS_OK"},
      {Schema::transformationCapabilityStatus, 4, ""},
      {Schema::driveTypeMixing, 9, "ATTR_VALUE_DRIVE_TYPE_MIXING_NVME_ONLY"},
      {Schema::driveTypeMixing, 10, "ATTR_VALUE_DRIVE_TYPE_MIXING_NOT_ALLOWED"},
  };
  for (const auto& [meaning, code, text] : cases) EXPECT_EQ(meaning(code), text);
}

}  // namespace
