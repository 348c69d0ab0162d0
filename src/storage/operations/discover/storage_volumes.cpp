// Finds the disks that the host sees behind an adapter, and what it has divided them into.
#include "base/text.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/host_bus_adapter.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "storage/schema/storage_volume.hpp"

namespace Operations {

namespace {

using namespace names;
using Schema::StorageVolume;
namespace Discovery = Interface::SysMod::Discovery;

template <class Adapter>
void discover_volumes(Adapter& adapter) {
  for (const std::string& handle : Discovery::storageVolumes(adapter.handle()))
    adapter.receive(std::make_shared<StorageVolume>(handle, Discovery::GetStorageVolumeInformation(handle)));
}

void discover_extents(StorageVolume& volume) {
  for (const auto& extent : Discovery::storageExtents(volume.handle()))
    volume.receive(std::make_shared<Schema::DiskExtent>(extent));
}

bool is_controller_without_drives(Core::Device& device) {
  return device.type() == ATTR_VALUE_TYPE_ARRAY_CONTROLLER &&
         number_in<std::uint16_t>(device.getValueFor(ATTR_NAME_PHYSICAL_DRIVE_COUNT)).value_or(0) == 0;
}
bool is_adapter_without_drives(Core::Device& device) {
  return device.type() == ATTR_VALUE_TYPE_HBA && Core::findDown<Schema::NonKestroArrayPhysicalDrive>(device).empty();
}

const Core::OperationRows rows = {
    {OPERATION_DISCOVER_STORAGE_VOLUMES, Kind::discover,
     on<discover_volumes<Schema::ArrayController>, discover_volumes<Schema::HostBusAdapter>>,
     Schema::notDuringActivation +
         Core::Filter{{is_controller_without_drives, ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE,
                       "No physical drives means no possible logical drives or storage volumes"},
                      {is_adapter_without_drives, ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE,
                       "No physical drives means no possible storage volumes"}}},
    {OPERATION_DISCOVER_DISK_EXTENTS, Kind::discover, on<discover_extents>, Schema::notDuringActivation},
};

}  // namespace

}  // namespace Operations
