// Which drive it is, and what firmware it runs. The engine finds the drive's image by what stands here.
#include <algorithm>

#include "storage/command/scsi_commands.hpp"
#include "storage/common/conversion.hpp"
#include "storage/operations/read/drive/publishers.hpp"
#include "storage/schema/drive_quirks.hpp"

namespace Operations {

namespace {

/// Empty when all bytes are zero: then the drive has no such identifier.
std::string identifier(std::span<const std::uint8_t> bytes) {
  return std::ranges::count(bytes, 0) == std::ssize(bytes) ? "" : Conversion::arrayToString(bytes);
}

void publish_unique_id(const DriveReply& reply) {
  const std::span<const std::uint8_t> id = reply.status.bDeviceUniqueID;
  const bool is_long = reply.isNvmeDisk() && !identifier(id.subspan(8)).empty();
  reply.drive.Publish(names::ATTR_NAME_DRIVE_UNIQUE_ID, identifier(is_long ? id : id.first(8)));
  reply.drive.Publish(names::ATTR_NAME_DRIVE_UNIQUE_ID_LONG, identifier(id));
}

/// Drives that were made for another vendor have its numbers as well.
void publish_oem_numbers(const DriveReply& reply) {
  if (!reply.controllerHas(names::ATTR_NAME_EXTENDED_DRIVE_DATA_SUPPORTED) || reply.status.bExtendedDriveDataOEMID != 1)
    return;
  if (const auto data = ask<ExtendedDriveDataTrait>(reply.drive)) {
    reply.drive.Receive(names::ATTR_NAME_PHYSICAL_DRIVE_OEM_ID_1_SKU, field_text(data->pSKU));
    reply.drive.Receive(names::ATTR_NAME_PHYSICAL_DRIVE_OEM_ID_1_PART_NUMBER, field_text(data->pPartNumber));
  }
}

/// Whether the drive that answers is the one that the controller means.
void check_serial_number(Schema::PhysicalDrive& drive) {
  if (Schema::hasFailed(drive)) return;
  const std::string answer = drive.asked<VPDPage80>().serialNumber();
  if (answer.empty()) return;
  drive.Publish(names::ATTR_NAME_VPD80_SERIAL_NUMBER, answer);
  drive.PublishFlag(names::ATTR_NAME_SERIAL_NUMBER_MISMATCH,
                    answer != drive.getValueFor(names::ATTR_NAME_SERIAL_NUMBER));
}

/// Whether the drive runs firmware older than the first that is known to be good.
void check_firmware(const DriveReply& reply) {
  const DriveStatus& s = reply.status;
  const std::string_view running = trimmed(field_text(s.sDriveFirmwareRevision));
  std::string_view needed = trimmed(field_text(s.sMinimumGoodFirmwareRevision));
  if (needed.empty() && (running == "QNG1" || running == "QNG2" || running == "QNG3") &&
      Schema::hasQuirk(trimmed(field_text(s.sDriveModel)), Schema::DriveQuirk::firmware_qng6_needed))
    needed = "QNG6";
  reply.drive.Publish(names::ATTR_NAME_MIN_GOOD_FIRMWARE_REVISION, needed);
  reply.drive.PublishFlag(names::ATTR_NAME_DRIVE_REQUIRES_FW_UPDATE, running < needed);
}

}  // namespace

void publishIdentity(const DriveReply& reply) {
  const auto& [drive, controller, s] = reply;
  publish_unique_id(reply);
  publish_oem_numbers(reply);
  drive.Publish(names::ATTR_NAME_SERIAL_NUMBER, field_text(s.sDriveSerialNumber));
  drive.Publish(names::ATTR_NAME_DRIVE_MODEL, reply.controllerHas(names::ATTR_NAME_DRIVE_LONG_PRODUCT_ID_SUPPORT)
                                                  ? field_text(s.bLongProductID)
                                                  : field_text(s.sDriveModel));
  drive.Publish(names::ATTR_NAME_WWID, identifier(std::span(s.bWWID).first(8)));
  drive.Publish(names::ATTR_NAME_FIRMWARE_REVISION, field_text(s.sDriveFirmwareRevision));
  if (!drive.hasAttribute(names::ATTR_NAME_SERIAL_NUMBER)) return;
  check_serial_number(drive);
  check_firmware(reply);
}

}  // namespace Operations
