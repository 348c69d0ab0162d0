#include "storage/service/erase_drive.hpp"

#include <algorithm>

#include "storage/command/ata_commands.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/operations/read/drive/publishers.hpp"
#include "storage/schema/drive_table.hpp"

namespace Operations {

namespace {

using Schema::PhysicalDrive;

/// The controller takes back what it told of its drives. It erases those whose word isn't 0.
void erase_by_controller(PhysicalDrive& drive, std::uint16_t request, OperationReturn& result) {
  if (request == 0) return result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  const auto told = ask_whole<SenseDriveEraseProgressTrait>(drive, {}, result);
  const std::size_t start = told->wOffsetToPhysicalDriveEraseState, count = told->wMaximumPhysicalDevicesSupported,
                    number = drive.physicalDriveNumber();
  const bool has_word = told->dwFixedStructureLength != 0 && number < count;
  if (!has_word || !Schema::holdsTable(told, start, count * sizeof(le16)))
    return result.Fail(names::ATTR_VALUE_STATUS_FAILURE);

  std::vector<std::uint8_t> words(count * sizeof(le16)), data(told.bytes().begin(), told.bytes().end());
  std::ranges::copy(bytes_of(le16(request)), &words[number * sizeof(le16)]);
  std::ranges::copy(words, &data[start]);
  executeCommand(SetControllerCommand<EraseDriveTrait>(data), drive, result);
}

/// By the operation that says whether the drive takes such commands.
void erase_by_ata(PhysicalDrive& drive, ATACommand&& command, OperationReturn& result) {
  const auto operation = drive.getOperation(names::OPERATION_SEND_ATA_COMMAND);
  if (!operation) return result.Fail(names::ATTR_VALUE_STATUS_NOT_SUPPORTED);
  operation->SetArgument(names::ATTR_NAME_ATA_COMMAND, &command);
  result = drive.perform(*operation);
}

void erase_by_drive(PhysicalDrive& drive, std::uint16_t request, OperationReturn& result) {
  using namespace names;
  constexpr std::string_view sata[] = {ATTR_VALUE_INTERFACE_SATA, ATTR_VALUE_INTERFACE_SATA_SSD,
                                       ATTR_VALUE_INTERFACE_SATA_4K, ATTR_VALUE_INTERFACE_SATA_SSD_4K},
                             sas[] = {ATTR_VALUE_INTERFACE_SAS, ATTR_VALUE_INTERFACE_SAS_SSD,
                                      ATTR_VALUE_INTERFACE_SAS_4K, ATTR_VALUE_INTERFACE_SAS_SSD_4K};
  constexpr unsigned restricted_sanitize = 4, unrestricted_sanitize = 5;
  const unsigned pattern = request >> 5 & 7;
  const bool unrestricted = pattern == unrestricted_sanitize;
  const unsigned method = unrestricted || pattern == restricted_sanitize ? request >> 3 & 3 : 2;
  const std::string& interface = drive.getValueFor(ATTR_NAME_INTERFACE);
  if (!result) return;
  if (std::ranges::count(sas, interface) != 0) {
    const auto by = method == 0   ? SCSISanitize::crypto_erase
                    : method == 1 ? SCSISanitize::block_erase
                                  : SCSISanitize::overwrite;
    executeCommand(SCSISanitize(by, unrestricted), drive, result);
  } else if (std::ranges::count(sata, interface) == 0) {
    result.Fail(ATTR_VALUE_STATUS_NOT_SUPPORTED);
  } else if (method == 0) {
    erase_by_ata(drive, ATASanitizeCryptoScramble(unrestricted), result);
  } else if (method == 1) {
    erase_by_ata(drive, ATASanitizeBlockErase(unrestricted), result);
  } else {
    erase_by_ata(drive, ATASanitizeOverwrite(unrestricted), result);
  }
}

}  // namespace

void DoSanitizeErase(PhysicalDrive& drive, std::uint16_t request, OperationReturn& result) {
  const auto held = drive.lock();
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (!controller) return result.Fail(names::ATTR_VALUE_STATUS_DEVICE_DELETED);
  if (controller->hasAttributeAndIsTrue(names::ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED))
    erase_by_controller(drive, request, result);
  else if (drivesSanitizeThemselves(*controller))
    erase_by_drive(drive, request, result);
  else
    result.Fail(names::ATTR_VALUE_STATUS_NOT_SUPPORTED);
}

}  // namespace Operations
