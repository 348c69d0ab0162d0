/*
 * Puts requests to the storage hardware in a row with one timed lock, tests a device's buffer by
 * writing a pattern and reading it back, and tells NVMe drives by their interface value.
 */
#include "engine/hal/storage_api_interface.hpp"

#include <algorithm>
#include <array>

#include "base/attribute_names.hpp"

namespace hal {

void StorageApiInterface::lock() {
  if (!lock_.try_lock_for(lock_limit)) throw BusyException();
}

void StorageApiInterface::unlock() { lock_.unlock(); }

bool DeviceCommands::SCSI_EchoTest(const std::string& id, std::size_t& size) {
  constexpr int echo_buffer = 0x0A;
  // Rounds down to whole blocks of 512, at most 4096, and tells the caller through size: 5000
  // becomes 4096, 1000 becomes 512, and 511 becomes 0, which fails before anything is sent.
  size = std::min<std::size_t>(size, 4096) / 512 * 512;
  if (size == 0) return false;
  const Bytes written(size, 'W');
  if (!SCSI_WriteBuffer(id, written, echo_buffer, 0, false)) return false;
  return SCSI_ReadBuffer(id, echo_buffer, size) == written;
}

bool StorageApiInterface::isNvmeDevice(std::string_view interface_value) {
  constexpr std::array nvme = {names::ATTR_VALUE_INTERFACE_NVME_SSD, names::ATTR_VALUE_INTERFACE_NVME_SSD_4K,
                               names::ATTR_VALUE_INTERFACE_NVME_HDD, names::ATTR_VALUE_INTERFACE_NVME_HDD_4K};
  return std::ranges::find(nvme, interface_value) != nvme.end();
}

}  // namespace hal
