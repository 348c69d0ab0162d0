#include "engine/hal/storage_api_interface.hpp"

#include <algorithm>

#include "base/attribute_names.hpp"

namespace hal {

void StorageApiInterface::lock() {
  if (!lock_.try_lock_for(lock_limit)) throw BusyException();
}

void StorageApiInterface::unlock() { lock_.unlock(); }

bool DeviceCommands::SCSI_EchoTest(const std::string& id, std::size_t& size) {
  constexpr int echo_buffer = 0x0A;
  size = std::min<std::size_t>(size, 4096) / 512 * 512;
  if (size == 0) return false;
  const Bytes written(size, 'W');
  if (!SCSI_WriteBuffer(id, written, echo_buffer, 0, false)) return false;
  return SCSI_ReadBuffer(id, echo_buffer, size) == written;
}

std::string_view StorageApiInterface::withoutBlockSize(std::string_view interface_value) {
  constexpr std::string_view large_blocks = "_4K";
  if (interface_value.ends_with(large_blocks)) interface_value.remove_suffix(large_blocks.size());
  return interface_value;
}

bool StorageApiInterface::isNvmeDevice(std::string_view interface_value) {
  const std::string_view interface = withoutBlockSize(interface_value);
  return interface == names::ATTR_VALUE_INTERFACE_NVME_SSD || interface == names::ATTR_VALUE_INTERFACE_NVME_HDD;
}

}  // namespace hal
