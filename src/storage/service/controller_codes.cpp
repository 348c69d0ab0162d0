#include "storage/service/controller_codes.hpp"

#include "base/attribute_names.hpp"
#include "storage/core/publisher.hpp"

namespace Schema {

using namespace names;

std::string_view devicePathSelectionMethod(std::uint8_t code) {
  constexpr Core::Code meanings[] = {{0, ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_AUTOMATIC},
                                     {1, ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_ACTIVE_STANDBY_SHORTEST_PATH},
                                     {2, ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_ACTIVE_STANDBY_LOAD_BALANCED},
                                     {3, ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_ACTIVE_STANDBY_LONGEST_PATH},
                                     {4, ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_ACTIVE_ACTIVE_LOAD_BALANCED}};
  return Core::meaning_of(code, meanings, ATTR_VALUE_DEVICE_PATH_SELECTION_METHOD_UNKNOWN);
}

std::string_view forcedTransferMode(std::uint8_t code) {
  constexpr Core::Code meanings[] = {
      {1, ATTR_VALUE_FORCED_TRANSFER_MODE_ASYNCHRONOUS},      {3, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_SCSI_DISABLE},
      {4, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_SCSI_ENABLE}, {5, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_2_DISABLE},
      {6, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_2_ENABLE},    {7, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_3_DISABLE},
      {8, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_3_ENABLE},    {9, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_320_DISABLE},
      {10, ATTR_VALUE_FORCED_TRANSFER_MODE_ULTRA_320_ENABLE}};
  return Core::meaning_of(code, meanings, ATTR_VALUE_FORCED_TRANSFER_MODE_AUTOMATIC_DETECTION);
}

std::string_view forcedTransferWidth(std::uint8_t code) {
  constexpr Core::Code meanings[] = {{1, ATTR_VALUE_FORCED_TRANSFER_WIDTH_NARROW}};
  return Core::meaning_of(code, meanings, ATTR_VALUE_FORCED_TRANSFER_WIDTH_AUTOMATIC_DETECTION);
}

std::string_view redundancyFailReason(std::uint8_t code) {
  constexpr Core::Code meanings[] = {{0, ""},
                                     {1, ATTR_VALUE_REDUNDANCY_STATE_FAIL_NOT_INSTALLED},
                                     {2, ATTR_VALUE_REDUNDANCY_STATE_FAIL_MODEL_MISMATCH},
                                     {3, ATTR_VALUE_REDUNDANCY_STATE_FAIL_ICL_NOT_ESTABLISHED},
                                     {4, ATTR_VALUE_REDUNDANCY_STATE_FAIL_FIRMWARE_MISMATCH},
                                     {5, ATTR_VALUE_REDUNDANCY_STATE_FAIL_CACHE_SIZE_MISMATCH},
                                     {6, ATTR_VALUE_REDUNDANCY_STATE_FAIL_CACHE_FAILURE},
                                     {7, ATTR_VALUE_REDUNDANCY_STATE_FAIL_DRIVE_DISPARITY},
                                     {8, ATTR_VALUE_REDUNDANCY_STATE_FAIL_DRIVE_DISPARITY},
                                     {9, ATTR_VALUE_REDUNDANCY_STATE_FAIL_INVALID_DRIVE_FOR_REDUNDANCY},
                                     {10, ATTR_VALUE_REDUNDANCY_STATE_FAIL_EXPANSION_IN_PROGRESS}};
  return Core::meaning_of(code, meanings, ATTR_VALUE_REDUNDANCY_STATE_FAIL_UNKNOWN_REASON);
}

std::string_view dataDistributionMode(std::uint8_t code) {
  constexpr Core::Code meanings[] = {{0, ATTR_VALUE_DATA_DISTRIBUTION_MODE_OS_MAPPING},
                                     {1, ATTR_VALUE_DATA_DISTRIBUTION_MODE_DIRECT_MAPPING},
                                     {2, ATTR_VALUE_DATA_DISTRIBUTION_MODE_MULTIPLE_BLOCK_INTERLEAVE_MAPPING},
                                     {3, ATTR_VALUE_DATA_DISTRIBUTION_MODE_BLOCK_INTERLEAVE_MAPPING},
                                     {4, ATTR_VALUE_DATA_DISTRIBUTION_MODE_DUAL_PARITY_BLOCK_INTERLEAVE_MAPPING},
                                     {5, ATTR_VALUE_DATA_DISTRIBUTION_MODE_DUAL_PARITY_MULTI_BLOCK_INTERLEAVE_MAPPING},
                                     {6, ATTR_VALUE_DATA_DISTRIBUTION_MODE_MIXED_DRIVE_CAPACITY_MAPPING},
                                     {7, ATTR_VALUE_DATA_DISTRIBUTION_MODE_MULTIPLE_PARITY_GROUP_MAPPING},
                                     {10, ATTR_VALUE_DATA_DISTRIBUTION_MODE_DUAL_PARITY_GROUP_INTERLEAVE_MAPPING}};
  return Core::meaning_of(code, meanings, ATTR_VALUE_DATA_DISTRIBUTION_MODE_UNKNOWN);
}

std::string_view expandFailureReason(std::uint8_t code) {
  constexpr Core::Code meanings[] = {{0, ATTR_VALUE_EXPAND_FAILURE_REASON_SUCCESS},
                                     {129, ATTR_VALUE_EXPAND_FAILURE_REASON_CACHE_BOARD_MISSING},
                                     {130, ATTR_VALUE_EXPAND_FAILURE_REASON_PROGRESS_DATA_INVALID},
                                     {131, ATTR_VALUE_EXPAND_FAILURE_REASON_FATAL_ERROR},
                                     {132, ATTR_VALUE_EXPAND_FAILURE_REASON_SET_CONFIG_ISSUED},
                                     {133, ATTR_VALUE_EXPAND_FAILURE_REASON_FATAL_CACHE_ERROR}};
  return Core::meaning_of(code, meanings, ATTR_VALUE_EXPAND_FAILURE_REASON_ANY);
}

std::string_view transformationCapabilityStatus(std::uint8_t code) {
  constexpr Core::Code meanings[] = {{0, ATTR_VALUE_TRANSFORMATION_CAPABILITY_STATUS_OK},
                                     {1, ATTR_VALUE_TRANSFORMATION_CAPABILITY_STATUS_DRIVE_NOT_CONFIGURED},
                                     {2, ATTR_VALUE_TRANSFORMATION_CAPABILITY_STATUS_DRIVE_FAILED},
                                     {3, ATTR_VALUE_TRANSFORMATION_CAPABILITY_STATUS_NO_RESERVED_SECTORS}};
  return Core::meaning_of(code, meanings);
}

std::string_view driveTypeMixing(std::uint8_t code) {
  constexpr Core::Code meanings[] = {
      {1, ATTR_VALUE_DRIVE_TYPE_MIXING_NO_RESTRICTION}, {2, ATTR_VALUE_DRIVE_TYPE_MIXING_SAS_HDD_ONLY},
      {3, ATTR_VALUE_DRIVE_TYPE_MIXING_SATA_HDD_ONLY},  {4, ATTR_VALUE_DRIVE_TYPE_MIXING_SSD_ONLY},
      {5, ATTR_VALUE_DRIVE_TYPE_MIXING_SAS_SSD_ONLY},   {6, ATTR_VALUE_DRIVE_TYPE_MIXING_SATA_SSD_ONLY},
      {7, ATTR_VALUE_DRIVE_TYPE_MIXING_SAS_ONLY},       {8, ATTR_VALUE_DRIVE_TYPE_MIXING_SATA_ONLY},
      {9, ATTR_VALUE_DRIVE_TYPE_MIXING_NVME_ONLY}};
  return Core::meaning_of(code, meanings, ATTR_VALUE_DRIVE_TYPE_MIXING_NOT_ALLOWED);
}

}  // namespace Schema
