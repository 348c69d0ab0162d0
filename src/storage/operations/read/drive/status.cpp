// How a drive is. The engine flashes one whose status is OK or that only predicts its failure.
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

using Core::bit;

namespace {

/// By what the controller tells of whether it can use the drive. Drives with the last two it still passes on.
constexpr Core::Code support[] = {{2, "SATA_DRIVE_NOT_SUPPORTED"}, {3, "SMALLER_CAPACITY_DRIVE_NOT_SUPPORTED"},
                                  {4, "UNRECOGNIZED_DRIVE"},       {5, "UNSUPPORTED_CONFIGURATION_DATA_ON_DRIVE"},
                                  {6, "UNSUPPORTED_BLOCK_SIZE"},   {7, "UNSUPPORTED_SMR_DRIVE"}};
constexpr std::string_view unknown = "UNKNOWN";
constexpr Core::Rule<DriveStatus> support_rules[] = {{names::ATTR_NAME_MKA_SUPPORT,
                                                      Core::as_choice<&DriveStatus::bMKASupport, support, unknown>,
                                                      [](const DriveStatus& s) { return s.bMKASupport > 1; }}};

bool is_unsupported(const DriveStatus& s) { return s.bMKASupport > 1 && s.bMKASupport != 6 && s.bMKASupport != 7; }

/// So has one of which the controller tells nothing.
bool has_failed(const DriveStatus& s) {
  return (s.bDeviceFlags & 0b11) == 0 && bit<&DriveStatus::wExtraDeviceFlags, 4, false>(s);
}

bool predicts_failure(const DriveStatus& s) {
  return (s.wExtraDeviceFlags & 0x0600) == 0x0600 ||
         ((s.bMoreDeviceFlags & 0b0101) == 0b0101 && (s.bMoreDeviceFlags & 0b1010) != 0);
}

/// Whatever speaks against flashing the drive comes before a predicted failure, which doesn't.
std::string_view status_of(const DriveReply& reply) {
  constexpr std::uint8_t psa = 0x37;
  const DriveStatus& s = reply.status;
  if (has_failed(s)) return s.bLastFailureReason == psa ? "FAILED_DUE_TO_PSA" : "FAILED";
  if (is_unsupported(s)) return "NOT_SUPPORTED";
  if (reply.drive.hasAttributeAndIsTrue(names::ATTR_NAME_TRANSIENT_DATA_DRIVE)) return "TRANSIENT_DATA_DRIVE";
  if (const std::string_view erase = publishErase(reply); !erase.empty()) return erase;
  if (reply.totalBlocks() == 0) return "SIZE_NOT_VALID";
  return predicts_failure(s) ? "PREDICTIVE_FAILURE" : "OK";
}

}  // namespace

void publishStatus(const DriveReply& reply) {
  Schema::PhysicalDrive& drive = reply.drive;
  for (const std::string_view attribute : {names::ATTR_NAME_SANITIZE_ERASE_RUNNING, names::ATTR_NAME_ERASE_STATUS,
                                           names::ATTR_NAME_ERASE_PATTERN, names::ATTR_NAME_ERASE_PERCENT_COMPLETE})
    drive.Clear(attribute);
  Core::clear(drive, support_rules);
  Core::publish(drive, reply.status, support_rules);
  drive.PublishChoice(names::ATTR_NAME_STATUS, status_of(reply));
  if (drive.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK)) publishStatistics(reply);
}

}  // namespace Operations
