// The adapters that are no RAID controllers, and the volumes that the host makes of what is behind them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace Interface::SysMod::Discovery {

/// SAS adapters first, then the NVMe drives' own. One that can't be opened is left out.
std::vector<std::string> hostBusAdapters();

/// ESXi tells of one for each NVMe adapter, and of none behind others.
std::vector<std::string> storageVolumes(const std::string& adapter);

/// What a host knows of a volume besides its handle.
struct StorageVolumeInformation {
  std::optional<std::uint64_t> useableBlocks, blockSize, nativeBlockSize, cylinders, heads, sectors;
  std::optional<std::uint64_t> busId, targetId, lunId;
};
/// ESXi tells nothing.
StorageVolumeInformation GetStorageVolumeInformation(const std::string& volume);

/// A part of a volume, as the host has divided it.
struct StorageExtentInfo {
  std::string guid, typeGuid;
  std::uint32_t number = 0;
  std::uint64_t offset = 0, size = 0;
  std::string name, mountPoint;
  bool isDynamicDisk = false;
};
/// ESXi tells of none.
std::vector<StorageExtentInfo> storageExtents(const std::string& volume);

}  // namespace Interface::SysMod::Discovery
