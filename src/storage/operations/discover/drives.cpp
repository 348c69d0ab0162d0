// Finds the drives behind a RAID controller, and says what each is used for. A drive hangs on the cage that it sits in;
// one that sits in none hangs on the controller.
#include "storage/operations/boxes.hpp"
#include "storage/operations/logical_drives.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

using Schema::DriveMap;
using Schema::driveMap;
using Schema::PhysicalDrive;
using Identify = payload::IDENTIFY_CONTROLLER;

/// For all logical drives together.
struct Roles : DriveRoles {
  // Kept apart from the data and spare maps of the base, since role_of gives these drives types of
  // their own.
  DriveMap dataOfArray, spareOfArray;  ///< of arrays without logical drives
};

// Folds the roles of the single logical drives into one set of maps by walking the members of
// DriveRoles, so a drive counts as data as soon as one logical drive uses it so. A failure to
// learn them goes into the result, and the roles found up to then are still returned.
Roles find_roles(Schema::ArrayController& controller, OperationReturn& result) {
  Roles roles;
  for (const auto& [number, each] : find_drive_roles(controller, result))
    for (const auto set : {&DriveRoles::data, &DriveRoles::spare, &DriveRoles::activeSpare, &DriveRoles::original})
      roles.*set |= each.*set;
  for (const auto& array : Core::findDown<Schema::Array>(controller, Core::Stale::included)) {
    // The drives of an array with logical drives have come in through the loop above. Taking them
    // in here too would turn plain data drives into dataOfArray, because role_of looks at that map
    // first.
    if (!array->drives().logical.empty()) continue;
    roles.dataOfArray |= array->drives().data;
    roles.spareOfArray |= array->drives().spare;
  }
  return roles;
}

// The order of the tests decides when a drive is in several maps: data goes before spare, and
// within each the array without logical drives goes first. A drive in both data and spare is thus
// data. No value means no role, which the caller must settle itself.
std::optional<PhysicalDrive::EnDriveType> role_of(std::uint16_t drive, const Roles& roles) {
  if (roles.dataOfArray.contains(drive)) return PhysicalDrive::dataOfArray;
  if (roles.data.contains(drive)) return PhysicalDrive::data;
  if (roles.spareOfArray.contains(drive)) return PhysicalDrive::spareOfArray;
  if (roles.spare.contains(drive)) return PhysicalDrive::spare;
  return std::nullopt;
}

// A mode that the controller doesn't tell is taken from its HBA flag. With the flag set and no
// mode told, the type is hbaMode; with a current mode other than HBA and a pending one of HBA, it
// is hbaModePending.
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
void find_unsuitable_drives(Schema::ArrayController& controller, Core::Device& parent, const auto& belongs,
                            PhysicalDrive::EnDriveType role) {
  // Device types of the SCSI standard: a direct-access block device and a host-managed zoned one.
  constexpr std::uint8_t disk = 0x00, zoned_disk = 0x14;
  for (const std::string& handle : controller.physicalDevices().ofType(TAPE_DRIVE)) {
    const std::uint16_t number = Core::SysMod::getDeviceIndex(handle);
    if (!belongs(number)) continue;
    const auto& inquiry = controller.inquired(number);
    const std::uint8_t type = inquiry.result()->deviceInformationResponse.bDeviceType & 0x7F;
    const bool is_disk = inquiry.result() && (type == disk || type == zoned_disk),
               is_lost = !inquiry.isAnswered() && !inquiry.isRefused();  // not every controller knows the question
    // A refused question leaves both flags false, so such a device is passed over without being
    // noted as missed.
    if (!is_disk && !is_lost) continue;
    if (ask<IdentifyPhysicalDriveTrait>(controller, number)->wLogicalBlockSize == 0) continue;  // a tape has none
    // Only a device that said it is a disk becomes a drive. One that gave no answer is noted at
    // the controller as missed instead.
    if (is_disk)
      parent.receive(std::make_shared<PhysicalDrive>(handle, number, role));
    else
      controller.miss<PassThroughSpecialInquiryTrait>(number);
  }
}

// Runs for a controller or for a cage below one, and gives each only the drives that are its own.
// Without the identify reply there are no maps to read, so it ends there; a failure to learn the
// roles lets it go on and is returned at the end.
OperationReturn discover(Core::Device& parent) {
  OperationReturn result;
  const auto identify = ask<IdentifyControllerTrait>(parent, result);
  if (!result) return result;
  Schema::ArrayController& controller = *Core::findUp<Schema::ArrayController>(parent);
  const Roles roles = find_roles(controller, result);

  const std::uint16_t units = controller.maxPhysicalUnits();
  const DriveMap installed = in_cages(parent, &Schema::DriveCageLocation::installedDrives);
  const bool in_cage = parent.type() == names::ATTR_VALUE_TYPE_DRIVE_CAGE;
  // A cage takes the drives installed in it, a controller those that aren't in its cages. Drive 5
  // in a bay is therefore received by the cage and skipped by the controller, not found twice.
  const auto belongs = [&](std::uint16_t drive) { return installed.contains(drive) == in_cage; };
  const auto present =
      driveMap<&Identify::pbBigDrivePresentMap, &Identify::wOffsetToExtendedDrivePresentMap>(identify, units);
  const auto no_disks = driveMap<&Identify::pbBigNonDiskMap, &Identify::wOffsetToExtendedNonDiskMap>(identify, units);
  // Any drive may belong to a logical drive that the controller left open.
  const auto otherwise = result ? type_without_role(controller) : PhysicalDrive::data;

  // At least the numbers 0 to 127 are looked at, even if the controller tells of fewer units: 64
  // units still give 128 rounds, 256 units give 256.
  for (std::uint16_t drive = 0; drive < std::max<std::uint16_t>(units, 128); ++drive) {
    if (!belongs(drive)) continue;
    const auto role = role_of(drive, roles);
    // A drive without a role that is still the original of some logical drive is shown as a data
    // drive, marked by the flag below.
    const bool transient = !role && roles.original.contains(drive);
    // A number missing from the present map still counts if a cage lists it as installed. The
    // non-disk map only rules out numbers that are present.
    const bool idle = present.contains(drive) ? !no_disks.contains(drive) : installed.contains(drive);
    if (!role && !transient && !idle) continue;
    const auto found = std::make_shared<PhysicalDrive>(controller.physicalDevices().find(drive), drive,
                                                       transient ? PhysicalDrive::data : role.value_or(otherwise));
    if (transient) found->PublishFlag(names::ATTR_NAME_TRANSIENT_DATA_DRIVE, true);
    // An empty role equals neither value, so drives without a role don't get this flag at all, not
    // even as false.
    if (role == PhysicalDrive::spare || role == PhysicalDrive::spareOfArray)
      found->PublishFlag(names::ATTR_NAME_IS_ACTIVE_SPARE, roles.activeSpare.contains(drive));
    parent.receive(found);
  }
  find_unsuitable_drives(controller, parent, belongs, result ? PhysicalDrive::unsupportedForRaid : otherwise);
  return result;
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_PHYSICAL_DRIVES, Kind::discover, on<discover>, Schema::notDuringActivation}};

}  // namespace

}  // namespace Operations
