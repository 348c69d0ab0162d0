/*
 * Turns what the discovery of the system's volumes found into devices with attributes. A volume's
 * texts come from fields of its handle and its numbers from the information passed along. Extents
 * are built from their own record and known by their number.
 */
#include "storage/schema/storage_volume.hpp"

#include "base/checksum.hpp"
#include "base/text.hpp"
#include "storage/core/publisher.hpp"
#include "storage/system/device_handle.hpp"

namespace Schema {

using namespace names;
using Core::SysMod::device_field;
using Core::SysMod::DeviceField;
using Interface::SysMod::Discovery::StorageExtentInfo;
using Interface::SysMod::Discovery::StorageVolumeInformation;

namespace {

// Takes the volume id if the handle has one, then the serial number, then a checksum of the whole
// handle. The prefixes keep the last two kinds apart, so a serial number can't be taken for a
// checksum.
std::string identifier_of(std::string_view handle) {
  if (const auto told = device_field(handle, DeviceField::volume_id); !told.empty()) return std::string(told);
  if (const auto serial = device_field(handle, DeviceField::serial_number); !serial.empty())
    return "VSN_" + std::string(trimmed(serial));
  return "CHK_" + std::to_string(checksum(bytes_in(handle)));
}

// SCSIPT counts as SCSI. A kind that isn't listed, an empty one included, becomes OTHER.
std::string_view bus_type_of(std::string_view kind) {
  if (kind == "SCSIPT") return "SCSI";
  const bool is_known = kind == "RAID" || kind == "SCSI" || kind == "ATA" || kind == "NVME";
  return is_known ? kind : "OTHER";
}

}  // namespace

StorageVolume::StorageVolume(const std::string& handle, const StorageVolumeInformation& information)
    : AttachedDevice(ATTR_VALUE_TYPE_STORAGE_VOLUME, "SV", identifier_of(handle)), ConcreteSCSIDevice(handle) {
  constexpr std::pair<std::string_view, DeviceField> texts[] = {
      {ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER, DeviceField::volume_id},
      {ATTR_NAME_VOLUME_MODEL, DeviceField::volume_model},
      {ATTR_NAME_VOLUME_SERIAL_NUMBER, DeviceField::serial_number},
      {ATTR_NAME_DRIVE_ACCESS_NAME, DeviceField::adapter_name}};
  for (const auto& [name, field] : texts) Publish(name, device_field(handle, field));
  PublishChoice(ATTR_NAME_VOLUME_BUS_TYPE, bus_type_of(device_field(handle, DeviceField::interface_kind)));
  // Any other text leaves the attribute unpublished, so that an unknown state doesn't read as "not
  // in use".
  if (const auto in_use = device_field(handle, DeviceField::volume_in_use); in_use == "YES" || in_use == "NO")
    PublishFlag(ATTR_NAME_VOLUME_IN_USE, in_use == "YES");

  constexpr std::pair<std::string_view, std::optional<std::uint64_t> StorageVolumeInformation::*> numbers[] = {
      {ATTR_NAME_USEABLE_BLOCKS, &StorageVolumeInformation::useableBlocks},
      {ATTR_NAME_BLOCK_SIZE, &StorageVolumeInformation::blockSize},
      {ATTR_NAME_NATIVE_BLOCK_SIZE, &StorageVolumeInformation::nativeBlockSize},
      {ATTR_NAME_CYLINDERS, &StorageVolumeInformation::cylinders},
      {ATTR_NAME_HEADS, &StorageVolumeInformation::heads},
      {ATTR_NAME_SECTORS, &StorageVolumeInformation::sectors},
      {ATTR_NAME_VOLUME_BUS_ID, &StorageVolumeInformation::busId},
      {ATTR_NAME_VOLUME_TARGET_ID, &StorageVolumeInformation::targetId},
      {ATTR_NAME_VOLUME_LUN_ID, &StorageVolumeInformation::lunId}};
  // A number that wasn't found is left out, while one that was found to be 0 is published.
  for (const auto& [name, number] : numbers)
    if (information.*number) Publish(name, *(information.*number));
  constexpr unsigned counted_in = 512;  // whatever the size of the volume's own blocks
  // 2048 blocks make 1048576 bytes, even if the block size is 4096. The block size only has to be
  // known; it doesn't enter the product.
  if (information.useableBlocks && information.blockSize)
    Publish(ATTR_NAME_USEABLE_BYTES, *information.useableBlocks * counted_in);
}

// Compares the access names without the blanks around them, not the identifiers.
bool StorageVolume::isSame(const Core::Device& known) const {
  return trimmed(getValueFor(ATTR_NAME_DRIVE_ACCESS_NAME)) == trimmed(known.getValueFor(ATTR_NAME_DRIVE_ACCESS_NAME));
}

void StorageVolume::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  // The SCSI part was built from the handle, so it is taken over from the volume found last, after
  // the attached device has done its own update.
  ConcreteSCSIDevice::operator=(dynamic_cast<const StorageVolume&>(found));
}

DiskExtent::DiskExtent(const StorageExtentInfo& extent)
    : AttachedDevice(ATTR_VALUE_TYPE_DISK_EXTENT, "DE", std::to_string(extent.number)) {
  // An empty text says that there is none.
  Receive(ATTR_NAME_DISK_EXTENT_NUMBER, extent.number);
  Receive(ATTR_NAME_DISK_EXTENT_OFFSET, extent.offset);
  Receive(ATTR_NAME_DISK_EXTENT_SIZE, extent.size);
  Receive(ATTR_NAME_DISK_EXTENT_NAME, extent.name);
  Receive(ATTR_NAME_DISK_EXTENT_MOUNT_POINT, extent.mountPoint);
  Receive(ATTR_NAME_DISK_EXTENT_GUID, extent.guid);
  Receive(ATTR_NAME_DISK_EXTENT_TYPE_GUID, extent.typeGuid);
  PublishFlag(ATTR_NAME_DISK_EXTENT_WINDOWS_DYNAMIC_DISK, extent.isDynamicDisk);
}

}  // namespace Schema
