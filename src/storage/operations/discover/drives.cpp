// Finds the drives behind a RAID controller, and says what each is used for. A drive hangs on the cage that it sits in;
// one that sits in none hangs on the controller.
#include "storage/operations/boxes.hpp"
#include "storage/operations/logical_drives.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

using Schema::DriveMap;
using Schema::driveMap;
using Schema::PhysicalDrive;
using Identify = payload::IDENTIFY_CONTROLLER;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;

/// What the drives do for the logical drives.
struct Roles {
  DriveMap data, spare, activeSpare;
  DriveMap original;   ///< of logical drives whose layout is being changed, before that
  bool areAll = true;  ///< false when the controller has logical drives of which it didn't tell the drives
};

DriveMap data_drives(const Reply<Configuration>& configuration, std::uint16_t units) {
  return driveMap<&Configuration::pbBigDriveAssignmentMap, &Configuration::wOffsetToExtendedDriveAssignmentMap>(
      configuration, units);
}

Roles find_roles(Schema::ArrayController& controller, OperationReturn& result) {
  const std::uint16_t units = controller.maxPhysicalUnits();
  const LogicalDrives logical = find_logical_drives(controller);
  if (result) result = logical.answer;
  Roles roles{.areAll = logical.areAll};
  for (const auto& [number, configuration] : logical.drives) {
    const DriveMap data = data_drives(configuration, units);
    roles.data |= data;
    roles.areAll = roles.areAll && data.size() != 0;
    roles.spare |=
        driveMap<&Configuration::pbBigSpareAssignmentMap, &Configuration::wOffsetToExtendedSpareAssignmentMap>(
            configuration, units);
    roles.activeSpare |= driveMap<&Status::pbBigActiveSpareMap, &Status::wOffsetToExtendedActiveSpareMap>(
        ask<SenseLogicalDriveStatusTrait>(controller, number, result), units);
    if (!Core::bit<&Configuration::bConfigurationFlags, 1>(*configuration)) continue;
    const auto original = ask<SenseOriginalLogicalDriveConfigurationTrait>(controller, number, result);
    if (original->wAssignedDrives != 0) roles.original |= data_drives(original, units);
  }
  return roles;
}

PhysicalDrive::EnDriveType type_without_role(const Core::Device& controller) {
  const bool hba = controller.hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MODE_ENABLED);
  const auto is = [&](std::string_view mode, std::string_view value) {
    return controller.hasAttribute(mode) ? controller.getValueFor(mode) == value : hba;
  };
  if (is(names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_HBA)) return PhysicalDrive::hbaMode;
  if (is(names::ATTR_NAME_PENDING_CONTROLLER_MODE, names::ATTR_VALUE_PENDING_CONTROLLER_MODE_HBA))
    return PhysicalDrive::hbaModePending;
  return PhysicalDrive::unassigned;
}

/// Disks that the controller can't make arrays of. It lists them with its tapes.
void find_unsuitable_drives(Schema::ArrayController& controller, Core::Device& parent, const auto& belongs) {
  constexpr std::uint8_t disk = 0x00, zoned_disk = 0x14;
  for (const std::string& handle : controller.physicalDevices().ofType(TAPE_DRIVE)) {
    const std::uint16_t number = Core::SysMod::getDeviceIndex(handle);
    if (!belongs(number)) continue;
    const auto inquiry = ask<PassThroughSpecialInquiryTrait>(controller, number);
    const std::uint8_t type = inquiry->deviceInformationResponse.bDeviceType & 0x7F;
    if (!inquiry || (type != disk && type != zoned_disk)) continue;
    if (ask<IdentifyPhysicalDriveTrait>(controller, number)->wLogicalBlockSize != 0)
      parent.receive(std::make_shared<PhysicalDrive>(handle, number, PhysicalDrive::unsupportedForRaid));
  }
}

OperationReturn discover(Core::Device& parent) {
  OperationReturn result;
  const auto identify = ask<IdentifyControllerTrait>(parent, result);
  if (!result) return result;
  Schema::ArrayController& controller = *Core::findUp<Schema::ArrayController>(parent);
  const Roles roles = find_roles(controller, result);
  if (!result) return result;  // a drive whose role isn't known must not be taken for an idle one

  const std::uint16_t units = controller.maxPhysicalUnits();
  const DriveMap installed = in_cages(parent, &Schema::DriveCageLocation::installedDrives);
  const bool in_cage = parent.type() == names::ATTR_VALUE_TYPE_DRIVE_CAGE;
  const auto belongs = [&](std::uint16_t drive) { return installed.contains(drive) == in_cage; };
  const auto present =
      driveMap<&Identify::pbBigDrivePresentMap, &Identify::wOffsetToExtendedDrivePresentMap>(identify, units);
  const auto no_disks = driveMap<&Identify::pbBigNonDiskMap, &Identify::wOffsetToExtendedNonDiskMap>(identify, units);
  // Any drive may belong to a logical drive that told nothing of its own.
  const auto otherwise = roles.areAll ? type_without_role(controller) : PhysicalDrive::data;

  for (std::uint16_t drive = 0; drive < std::max<std::uint16_t>(units, 128); ++drive) {
    if (!belongs(drive)) continue;
    const bool data = roles.data.contains(drive), spare = roles.spare.contains(drive),
               active = roles.activeSpare.contains(drive),
               transient = roles.original.contains(drive) && !data && !spare && !active;
    const bool idle = present.contains(drive) ? !no_disks.contains(drive) : installed.contains(drive);
    if (!data && !spare && !transient && !idle) continue;
    const auto type = data || transient ? PhysicalDrive::data : spare ? PhysicalDrive::spare : otherwise;
    const auto found = std::make_shared<PhysicalDrive>(controller.physicalDevices().find(drive), drive, type);
    if (transient) found->PublishFlag(names::ATTR_NAME_TRANSIENT_DATA_DRIVE, true);
    if (type == PhysicalDrive::spare) found->PublishFlag(names::ATTR_NAME_IS_ACTIVE_SPARE, active);
    parent.receive(found);
  }
  find_unsuitable_drives(controller, parent, belongs);
  return result;
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_PHYSICAL_DRIVES, Kind::discover, on<discover>, Schema::notDuringActivation}};

}  // namespace

}  // namespace Operations
