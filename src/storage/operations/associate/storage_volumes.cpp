// Links a disk that the host sees with what it is made of: a logical drive, a drive that its adapter passes on, or a
// volume of other storage.
#include "base/text.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/external_storage.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/schema/storage_system.hpp"
#include "storage/schema/storage_volume.hpp"

namespace Operations {

namespace {

using namespace names;
using Schema::StorageVolume;

bool has_identifier(const Core::Device& device, const StorageVolume& volume) {
  return device.hasAttributeAndIs(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER,
                                  volume.getValueFor(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER));
}

/// The volume can tell less of the drive's model than the drive itself.
bool is_drive(const Core::Device& drive, const StorageVolume& volume) {
  const std::string &model = volume.getValueFor(ATTR_NAME_VOLUME_MODEL),
                    &serial = volume.getValueFor(ATTR_NAME_VOLUME_SERIAL_NUMBER),
                    &identifier = volume.getValueFor(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER);
  const auto tells = [&](std::string_view name) { return trimmed(drive.getValueFor(name)) == serial; };
  if (!model.empty() && !serial.empty() &&
      trimmed(drive.getValueFor(ATTR_NAME_DRIVE_MODEL)).find(model) != model.npos &&
      (tells(ATTR_NAME_SERIAL_NUMBER) || tells(ATTR_NAME_VPD80_SERIAL_NUMBER)))
    return true;
  return !identifier.empty() && drive.hasAttributeAndIs(ATTR_NAME_WWID, identifier);
}

template <class Device>
bool link(StorageVolume& volume, Core::Device& system, bool (*is_behind)(const Core::Device&, const StorageVolume&)) {
  return Core::buildAssociation<Device>(volume, ASSOCIATION_STORAGE_VOLUME_DEVICE, Core::Listing::both, system,
                                        [&](const Device& device) { return is_behind(device, volume); }) != 0;
}

void link_behind_controller(StorageVolume& volume, Schema::ArrayController& controller) {
  const std::string& mode = controller.getValueFor(ATTR_NAME_CONTROLLER_MODE);
  const bool is_mixed = mode == ATTR_VALUE_CONTROLLER_MODE_MIXED;
  const bool only_passes_on = mode.empty() ? controller.hasAttributeAndIsTrue(ATTR_NAME_HBA_MODE_ENABLED)
                                           : mode == ATTR_VALUE_CONTROLLER_MODE_HBA;
  bool found = false;
  if (is_mixed || only_passes_on) found = link<Schema::PhysicalDrive>(volume, controller, is_drive);
  if (!only_passes_on) found = link<Schema::LogicalDrive>(volume, controller, has_identifier);
  if (!found) link<Schema::RemoteVolume>(volume, controller, has_identifier);
}

void link_device(StorageVolume& volume) {
  if (const auto controller = Core::findUp<Schema::ArrayController>(volume))
    link_behind_controller(volume, *controller);
  else if (const auto system = Schema::storageSystemFinder(volume))
    link<Schema::NonKestroArrayPhysicalDrive>(volume, *system, is_drive);
}

const Core::OperationRows rows = {{OPERATION_ASSOCIATION_STORAGE_VOLUME_DEVICE, Kind::association, on<link_device>}};

}  // namespace

}  // namespace Operations
