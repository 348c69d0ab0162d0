// Leaves new firmware for a drive with its controller, which installs it at the next reboot, and asks how that stands.
#include "storage/service/deferred_update.hpp"

#include "base/text.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/common/fresh_answers.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/flash_filters.hpp"
#include "storage/flash/image_transfer.hpp"
#include "storage/service/drive_package.hpp"

namespace Operations {

using namespace names;
using Common::DebugLogger;
using Schema::PhysicalDrive;

namespace {

constexpr int details = 8191;  ///< the level of what only a search for a fault needs

// --- Which drives

bool speaks(const Core::Device& drive, std::string_view protocol) {
  return drive.hasAttributeAndIs(ATTR_NAME_PROTOCOL, protocol);
}

bool lacks_packages(Core::Device& drive) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  return !controller || !controller->hasAttribute(ATTR_NAME_DDFF_VERSION);
}

bool is_of_other_type(Core::Device& drive) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  const auto takes = [&](std::string_view version) {
    return controller->hasAttributeAndIs(ATTR_NAME_DDFF_VERSION, version);
  };
  const bool is_sas = speaks(drive, ATTR_VALUE_PROTOCOL_SAS), is_sata = speaks(drive, ATTR_VALUE_PROTOCOL_SATA);
  return (takes(ATTR_VALUE_DDFF_VERSION_SAS_ONLY) && !is_sas) ||
         (takes(ATTR_VALUE_DDFF_VERSION_SAS_AND_SATA) && !is_sas && !is_sata);
}

/// Whether the host uses the drive without the controller's RAID, or will after a reboot.
bool is_passed_on(Core::Device& drive) {
  const auto is = [](const auto& device, std::string_view name, std::string_view value) {
    return device && device->hasAttributeAndIs(name, value);
  };
  const auto type_is = [&](std::string_view type) { return drive.hasAttributeAndIs(ATTR_NAME_DRIVE_TYPE, type); };
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  const Core::Device::Devices ports = drive.getAssociation(ASSOCIATION_PORT_DEVICE);
  const auto port = ports.empty() ? nullptr : ports.front();
  return type_is(ATTR_VALUE_DRIVE_TYPE_UNSUPPORTED_FOR_RAID) || type_is(ATTR_VALUE_DRIVE_TYPE_HBA_MODE) ||
         type_is(ATTR_VALUE_DRIVE_TYPE_HBA_MODE_PENDING) ||
         is(controller, ATTR_NAME_CONTROLLER_MODE, ATTR_VALUE_CONTROLLER_MODE_HBA) ||
         is(controller, ATTR_NAME_PENDING_CONTROLLER_MODE, ATTR_VALUE_PENDING_CONTROLLER_MODE_HBA) ||
         is(port, ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_HBA) ||
         is(port, ATTR_NAME_PENDING_PORT_MODE, ATTR_VALUE_PENDING_PORT_MODE_HBA) ||
         (type_is(ATTR_VALUE_DRIVE_TYPE_UNASSIGNED) &&
          (is(port, ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_MIXED) ||
           is(port, ATTR_NAME_PENDING_PORT_MODE, ATTR_VALUE_PENDING_PORT_MODE_MIXED)));
}

const Core::Filter installable = {{lacks_packages, ATTR_VALUE_UNAVAILABLE_REASON_DDFF_VERSION_NOT_AVAILABLE},
                                  {is_of_other_type, ATTR_VALUE_UNAVAILABLE_REASON_DRIVE_TYPE_NOT_SUPPORTED_BY_DDFF}};
const Core::Filter in_raid = {{[](Core::Device& drive) { return !drive.hasAttribute(ATTR_NAME_DRIVE_TYPE); },
                               ATTR_VALUE_UNAVAILABLE_REASON_DRIVE_TYPE_UNAVAILABLE},
                              {[](Core::Device& drive) {
                                 return drive.getValueFor(ATTR_NAME_FIRMWARE_REVISION).size() >
                                        sizeof payload::DDFF_REQUEST::sDeviceFWRevision;
                               },
                               ATTR_VALUE_UNAVAILABLE_REASON_FW_REVISION_LENGTH_NOT_SUPPORTED_BY_DDFF},
                              {is_passed_on, ATTR_VALUE_UNAVAILABLE_REASON_DRIVE_TYPE_HBA}};

// --- The package

/// Has the controller reset a drive that runs what it was sent only then. It tells so from SPC-4 on.
void append_reset(PhysicalDrive& drive, DriveProgram& program) {
  constexpr std::uint8_t spc4 = 6, at_once = 1, after_reset = 2;
  if (drive.asked<SCSIIdentify>().result()->version != spc4) return;
  std::uint8_t activation = 0;
  if (drive.hasAttribute(ATTR_NAME_INTERFACE)) {
    if (speaks(drive, ATTR_VALUE_PROTOCOL_SATA)) return;
    activation = drive.asked<VPDPage86>().result()->activation >> 6;
  }
  if (activation == at_once) return;
  if (activation != after_reset) program.push_back(DDFF::sleep_instruction(10000));
  program.push_back(DDFF::bus_device_reset_instruction());
}

/// Has it start the drive again, and wait until it is ready.
void append_restart(DriveProgram& program) {
  const auto insist = [&](const std::array<std::uint8_t, 6>& block) {
    program.push_back(DDFF::attempt(DDFF::scsi_instruction(block), 120));
  };
  program.push_back(DDFF::sleep_instruction(2000));
  insist({0x1B, 0, 0, 0, 1, 0});
  insist({0x00});
}

std::vector<std::uint8_t> package_for(PhysicalDrive& drive, DriveProgram program, host::ConstBytes image,
                                      std::uint8_t mode) {
  if (mode == 5 || mode == 7) append_reset(drive, program);
  append_restart(program);
  const bool has_interface = drive.hasAttribute(ATTR_NAME_INTERFACE);
  const std::string_view engine = has_interface && speaks(drive, ATTR_VALUE_PROTOCOL_SATA)  ? "0102"
                                  : has_interface && speaks(drive, ATTR_VALUE_PROTOCOL_SAS) ? "0101"
                                                                                            : "";
  return make_package({.model = drive.getValueFor(ATTR_NAME_DRIVE_MODEL),
                       .firmware = trimmed(drive.getValueFor(ATTR_NAME_FIRMWARE_REVISION)).substr(0, 4),
                       .serial_number = drive.getValueFor(ATTR_NAME_SERIAL_NUMBER)},
                      engine, program, image);
}

// --- The operations

constexpr ImageMode modes[] = {{5, true}, {7}, {defer}, {defer_and_activate}};
constexpr ImageCommands in_package = by_write_buffer(modes);
constexpr std::uint8_t usual_mode = 7;
constexpr std::uint32_t usual_piece = 32768;

/// How long a package may be before the image.
std::size_t table_limit(PhysicalDrive& drive) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  const auto identity =
      controller ? controller->questions.last<IdentifyControllerTrait>() : Reply<payload::IDENTIFY_CONTROLLER>();
  const bool has_small_table = identity && !(identity->dwExtraControllerFlags >> 8 & 1);
  return has_small_table ? DDFF::small_table : DDFF::large_table;
}

void log_package(host::ConstBytes package) {
  if (DebugLogger::QueryIsLoggable(details)) DebugLogger::LogMessage(details, "\n" + package_text(package));
}

/// Piece by piece. The controller keeps what it got when one fails, but doesn't install it.
void transfer(PhysicalDrive& drive, std::vector<std::uint8_t> package, OperationReturn& result) {
  constexpr std::size_t length = DDFF::piece_size, block = 512;
  const std::size_t size = package.size(), count = (size + length - 1) / length;
  DebugLogger::Log(details, "size:%zu padded:%zu chunksize:%zu chunks:%zu\n", size, (size + block - 1) / block * block,
                   length, count);
  package.resize(count * length);  // the last piece goes out as long as the others
  for (std::size_t number = 1; number <= count && result; ++number) {
    const auto place = static_cast<std::uint32_t>(count << 16 | number << 8);
    const auto piece = host::ConstBytes(package).subspan((number - 1) * length, length);
    const bool sent = executeCommand(
        SetPhysicalDriveCommand<WriteDeferredUpdateTrait>(piece, {drive.physicalDriveNumber(), place}), drive, result);
    DebugLogger::Log(details, "Zephal segment %zu/%zu %s", number, count, sent ? "transferred" : "transfer FAILED");
  }
}

OperationReturn bring_package(PhysicalDrive& drive, const DeviceOperation& operation) {
  OperationReturn result;
  const host::ConstBytes image = image_in(operation, result);
  const auto mode = number_argument<std::uint8_t>(operation, in_package.mode, usual_mode, result);
  const auto piece_size = number_argument<std::uint32_t>(operation, in_package.piece_size, usual_piece, result);
  if (!result) return result;

  DriveProgram program = download_program(image, mode, piece_size);
  if (program.empty()) return argument_invalid(piece_size == 0 ? in_package.piece_size : ATTR_NAME_BUFFER_ADDRESS);
  const std::vector<std::uint8_t> package = package_for(drive, std::move(program), image, mode);
  if (package.empty()) return argument_invalid(ATTR_NAME_BUFFER_ADDRESS);
  if (package.size() - image.size() > table_limit(drive)) return argument_invalid(in_package.piece_size);

  DebugLogger::Log(2, "Flash Started Zephal Deferred");
  transfer(drive, package, result);
  if (!result) log_package(package);
  if (result) DebugLogger::Log(2, "Queuing update on next reboot");
  executeCommand(SetPhysicalDriveCommand<SetDeferredUpdateStatusTrait>(le32(DDFF::STATUS::DDFF_PENDING), drive), drive,
                 result);
  return result;
}

OperationReturn update(PhysicalDrive& drive, const DeviceOperation& operation) {
  OperationReturn result = bring_package(drive, operation);
  DebugLogger::Log(2, result ? "Flash succeeded" : "Flash failed");
  return result;
}

/// The status goes where the argument points to: a payload::SENSE_DEFERRED_UPDATE_STATUS of the caller.
OperationReturn read_status(PhysicalDrive& drive, const DeviceOperation& operation) {
  constexpr std::string_view memory = ATTR_NAME_BUFFER_ADDRESS;
  if (!operation.hasArgument(memory)) return argument_missing(memory);
  auto* const status = operation.getArgAnyValue(memory).get<payload::SENSE_DEFERRED_UPDATE_STATUS*>();
  if (!status) return argument_invalid(memory);
  const Common::FreshAnswers now;
  OperationReturn result;
  if (const auto reply = ask<SenseDeferredUpdateStatusTrait>(drive, result)) *status = *reply;
  return result;
}

// --- What they accept

Core::Capability update_choices(Core::Device&) {
  Core::Capability root;
  Core::Capability& choice = root.Subscribe(Core::CapabilityClass(in_package.mode));
  for (const ImageMode& mode : modes)
    offer_mode(choice, in_package, mode, mode.number == usual_mode, usual_piece, 0x20000,
               mode.at_once ? 0xFFFFFF : 0xFFFFFFFF);
  return root;
}

Core::Capability status_choices(Core::Device&) {
  Core::Capability root;
  offerImage(root);
  return root;
}

const Core::OperationRows rows = {
    {OPERATION_SENSE_DEFERRED_UPDATE_STATUS, Kind::read, on<read_status>,
     controllerStatus + Schema::notDuringActivation + installable, status_choices, EnTypeModifier::on_request},
    {OPERATION_PHYSICAL_DRIVE_WRITE_DEFERRED_UPDATE, Kind::write, on<update>,
     controllerStatus + Schema::notDuringOrBeforeActivation + installable + in_raid, update_choices}};

}  // namespace

OperationReturn verify(PhysicalDrive& drive) {
  OperationReturn result;
  if (const auto status = ask_now<SenseDeferredUpdateStatusTrait>(drive, drive, result)) {
    DebugLogger::Log(details, "Sense Deferred Update Status DUMP:");
    log_package(bytes_of(*status));
  } else {
    const auto text = [&](std::string_view attribute) { return result.getValueFor(attribute).c_str(); };
    DebugLogger::Log(2, "Sense Deferred Update Status FAILED");
    DebugLogger::Log(2, "  Sense Key: %s", text(ATTR_NAME_SCSI_SENSE_KEY));
    DebugLogger::Log(2, "  ASC: %s", text(ATTR_NAME_SCSI_ASC));
    DebugLogger::Log(2, "  ASCQ: %s", text(ATTR_NAME_SCSI_ASCQ));
  }
  return result;
}

}  // namespace Operations
