// Brings new firmware to a drive: by NVMe commands to an NVMe drive that no RAID controller stands before, and to every
// other one by SCSI commands, which can carry ATA commands.
#include <algorithm>

#include "base/text.hpp"
#include "storage/command/firmware_commands.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/flash_filters.hpp"
#include "storage/flash/image_transfer.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

using namespace names;
using Common::DebugLogger;
using Core::CapabilityClass;
using Core::CapabilityInstance;
using Schema::NonKestroArrayPhysicalDrive;

namespace {

const Core::Filter filter =
    (controllerStatus + Schema::notDuringOrBeforeActivation +
     Core::Filter{{[](Core::Device& drive) { return !drive.hasAttributeAndIs(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_OK); },
                   ATTR_VALUE_UNAVAILABLE_REASON_HAS_FAILED_PHYSICAL_DRIVE}})
        .onlyFor(ATTR_VALUE_TYPE_PHYSICAL_DRIVE) +
    Core::Filter{{[](Core::Device& device) {
                    return device.type() != ATTR_VALUE_TYPE_PHYSICAL_DRIVE &&
                           device.type() != ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE;
                  },
                  ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_APPLICABLE},
                 {[](Core::Device& drive) {
                    return drive.hasAttributeAndIs(ATTR_NAME_DRIVE_SED_SECURITY_STATUS,
                                                   ATTR_VALUE_DRIVE_SED_SECURITY_STATUS_LOCKED);
                  },
                  ATTR_VALUE_UNAVAILABLE_REASON_PHYSICAL_DRIVE_SED_LOCKED}};

bool speaks_nvme(const Core::Device& drive) {
  return drive.hasAttributeAndIs(ATTR_NAME_PROTOCOL, ATTR_VALUE_PROTOCOL_NVME);
}

// --- By SCSI commands

constexpr ImageMode write_buffer_modes[] = {{5, true}, {7}, {defer}, {defer_and_activate}},
                    microcode_modes[] = {{3}, {7, true}, {defer}, {defer_and_activate}};
constexpr ImageCommands write_buffer = by_write_buffer(write_buffer_modes),
                        download_microcode = {"ATA DOWNLOAD UCODE",
                                              ATTR_NAME_ATA_PASSTHRU_DOWNLOAD_MICROCODE_SUBCOMMAND,
                                              ATTR_NAME_ATA_PASSTHRU_DOWNLOAD_MICROCODE_TRANSFER_SIZE, microcode_modes};
constexpr std::uint32_t usual_piece = 32768;

template <class Download>
OperationReturn send_image(SCSIDevice& drive, const DeviceOperation& operation, const ImageCommands& commands,
                           std::uint8_t usual_mode) {
  OperationReturn result;
  const ImageTransfer transfer(operation, commands, usual_mode, usual_piece, result);
  if (!result) return result;
  DebugLogger::Log(2, "Flash started %s - mode:0x%02X", commands.name, transfer.mode());
  transfer.run<Download>(drive, result);
  return result;
}

template <class Drive>
OperationReturn flash_by_scsi(Drive& drive, const DeviceOperation& operation) {
  if (operation.hasArgument(download_microcode.mode))
    return send_image<FlashATAPhysicalDriveFirmware>(drive, operation, download_microcode, 0);
  return send_image<FlashPhysicalDriveFirmware>(drive, operation, write_buffer,
                                                speaks_nvme(drive) ? 7 : defer_and_activate);
}

// --- By NVMe commands

struct CommitAction {
  std::string_view name;
  NVMEFirmwareCommit::EnFirmwareCommitAction code;
  bool brings_image;
  std::string_view reset;  ///< what the new firmware waits for then
};
constexpr CommitAction commit_actions[] = {
    {ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_REPLACE_NO_ACTIVATE, NVMEFirmwareCommit::replace, true, ""},
    {ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_REPLACE_ACTIVATE_ON_RESET, NVMEFirmwareCommit::replaceAndActivateOnReset,
     true, ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_RESET},
    {ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_ACTIVATE_ON_RESET, NVMEFirmwareCommit::activateOnReset, false,
     ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_RESET},
    {ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_ACTIVATE_WITHOUT_RESET, NVMEFirmwareCommit::activateWithoutReset, false,
     ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_NONE},
};

bool knows(const Core::Device& drive, const CommitAction& action) {
  return action.code != NVMEFirmwareCommit::activateWithoutReset ||
         !drive.hasAttributeAndIsFalse(ATTR_NAME_NVME_FW_ACTIVATION_WITHOUT_RESET_SUPPORT);
}

/// Null when the drive can't do what is asked for.
const CommitAction* action_in(const DeviceOperation& operation, const Core::Device& drive) {
  if (!operation.hasArgument(ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION)) return commit_actions;
  const auto* const action = std::ranges::find(
      commit_actions, operation.getArgValue(ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION), &CommitAction::name);
  return action != std::end(commit_actions) && knows(drive, *action) ? action : nullptr;
}

/// Seconds: the first piece can wait until the drive has made room for the whole image.
constexpr std::uint32_t nvme_time_limit = 60;

void download(NVMEDevice& drive, const DeviceOperation& operation, OperationReturn& result) {
  constexpr std::uint32_t piece_size = 4096;
  NVMEFirmwareDownload command(image_in(operation, result), piece_size);
  if (!command.fits()) result.Fail(ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  if (!result) return;
  command.SetTimeout(nvme_time_limit);
  DebugLogger::Log(2, "NVMe Download transfer size = %u B", piece_size);
  if (executeCommand(command, drive, result)) return;
  result.Publish(ATTR_NAME_COMMAND_NAME, "NVMe Firmware Image Download");
  result.Publish(ATTR_NAME_DATA_OFFSET, command.Request().command.dword11 * 4ull);  // of the piece that failed
}

/// A drive that refuses to run new firmware may only want another reset than it got.
std::string_view awaited_reset(std::uint16_t status) {
  switch (status) {
    case 0x10B: return ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_CONVENTIONAL;
    case 0x110: return ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_NVM_SUBSYSTEM;
    case 0x111: return ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_RESET;
    default: return "";
  }
}

void commit(NVMEDevice& drive, const CommitAction& action, std::uint8_t slot, OperationReturn& result) {
  DebugLogger::Log(2, "NVMe Commit action = %u, slot = %u", action.code, slot);
  NVMEFirmwareCommit command(action.code, slot, nvme_time_limit);
  const bool done = executeCommand(command, drive, result);
  if (!done) result.Publish(ATTR_NAME_COMMAND_NAME, "NVMe Firmware Commit");
  result.Publish(ATTR_NAME_NVME_RESET_REQUIRED_TO_ACTIVATE_FW,
                 done ? action.reset : awaited_reset(command.Request().commandStatus));
}

OperationReturn flash_behind_adapter(NonKestroArrayPhysicalDrive& drive, const DeviceOperation& operation) {
  if (!speaks_nvme(drive)) return flash_by_scsi(drive, operation);
  const CommitAction* const action = action_in(operation, drive);
  if (!action) return argument_invalid(ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION);
  OperationReturn result;
  const auto slot = number_argument<std::uint8_t>(operation, ATTR_NAME_NVME_FIRMWARE_SLOT, 0, result);
  if (result && action->brings_image) download(drive, operation, result);
  if (result) commit(drive, *action, slot, result);
  return result;
}

// --- What the operation accepts

Core::Capability scsi_choices(const Core::Device& drive) {
  const std::uint32_t longest_piece = drive.type() == ATTR_VALUE_TYPE_PHYSICAL_DRIVE ? 0xFC00 : 0xFFFFFF;
  Core::Capability root;
  Core::Capability& modes = root.Subscribe(CapabilityClass(write_buffer.mode));
  for (const ImageMode& mode : write_buffer_modes)
    if (!speaks_nvme(drive) || mode.number == defer_and_activate)
      offer_mode(modes, write_buffer, mode, speaks_nvme(drive) || mode.number == 7, usual_piece, longest_piece,
                 mode.at_once ? longest_piece : 0xFFFFFFFF);
  if (!drive.hasAttributeAndIs(ATTR_NAME_PROTOCOL, ATTR_VALUE_PROTOCOL_SATA)) return root;
  Core::Capability& subcommands =
      root.Subscribe(CapabilityClass(download_microcode.mode, ATTR_VALUE_INSTANCE_TYPE_NUMERIC));
  for (const ImageMode& subcommand : microcode_modes)
    offer_mode(subcommands, download_microcode, subcommand, false, usual_piece, longest_piece, 255 * 512);
  return root;
}

Core::Capability nvme_choices(const Core::Device& drive) {
  Core::Capability root;
  Core::Capability& actions = root.Subscribe(CapabilityClass(ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION));
  for (const CommitAction& action : commit_actions) {
    if (!knows(drive, action)) continue;
    const bool is_usual = &action == commit_actions;
    Core::Capability& choice = actions.Subscribe(CapabilityInstance(action.name, is_usual, is_usual));
    if (!action.brings_image) continue;
    Core::Capability& image = offerImage(choice);
    image.Receive(ATTR_NAME_MINIMUM_VALUE, 4);
    image.Receive(ATTR_NAME_MAXIMUM_VALUE, 0xFFFFFFFC);
  }
  Core::Capability& slots = root.Subscribe(CapabilityClass(ATTR_NAME_NVME_FIRMWARE_SLOT));
  const auto count = number_in<int>(drive.getValueFor(ATTR_NAME_NVME_FW_SLOT_COUNT)).value_or(1);
  const int first = count != 1 && drive.hasAttributeAndIsTrue(ATTR_NAME_NVME_FW_SLOT_1_READ_ONLY) ? 2 : 1;
  for (int slot = first; slot <= count; ++slot) slots.Subscribe(CapabilityInstance(slot, slot == first));
  return root;
}

Core::Capability choices(Core::Device& drive) {
  const bool behind_adapter = drive.type() == ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE;
  if (!behind_adapter && drive.type() != ATTR_VALUE_TYPE_PHYSICAL_DRIVE) return Core::Capability();
  return behind_adapter && speaks_nvme(drive) ? nvme_choices(drive) : scsi_choices(drive);
}

const Core::OperationRows rows = {{OPERATION_WRITE_FLASH_PHYSICAL_DRIVE, Kind::write,
                                   on<flash_behind_adapter, flash_by_scsi<Schema::PhysicalDrive>>, filter, choices}};

}  // namespace

}  // namespace Operations
