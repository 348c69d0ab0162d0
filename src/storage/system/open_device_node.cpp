#include "storage/system/open_device_node.hpp"

#include <algorithm>
#include <cerrno>

#include "base/text.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/common/synchronization.hpp"

namespace Core::SysMod {

OpenDeviceNode OpenDeviceNode::of(std::string_view handle) {
  OpenDeviceNode node;
  const std::string path(device_field(handle, DeviceField::node));
  node.protocol_ = getDeviceProtocol(handle);
  node.nvme_ = device_field(handle, DeviceField::interface_kind) == "NVME";
  if (node.protocol_ == Protocol::ESXnQNKA || node.protocol_ == Protocol::ESXnPQI) {
    const auto adapter = number_in<std::uint8_t>(path);
    node.native_ = adapter.has_value();
    node.device_index_ = adapter ? *adapter : -1;
    node.error_ = adapter ? 0 : ENODEV;
  } else if (!node.nvme_) {
    node.open(path);
  }
  return node;
}

OpenDeviceNode OpenDeviceNode::at(const std::string& path) {
  OpenDeviceNode node;
  node.open(path);
  return node;
}

void OpenDeviceNode::open(std::string path) {
  constexpr std::string_view marker = ":CSMIDEVID:";
  if (const auto at = path.find(marker); at != path.npos) {
    const auto index = number_in<std::uint16_t>(std::string_view(path).substr(at + marker.size()));
    if (!index) {
      error_ = ENODEV;
      return;
    }
    device_index_ = *index;
    path.resize(at);
  }
  block_scsi_ = path.find("/dev/bsg") != path.npos;
  auto opened = host::machine().open_node(path, host::Access::read_write);
  node_ = std::move(opened.item);
  error_ = opened.error;
  if (!node_)
    Common::DebugLogger::Log(Common::DebugLogger::scsi, "Error opening node (%s). Code: 0x%08X", path.c_str(),
                             static_cast<unsigned>(error_));
}

int SendIOCTL(OpenDeviceNode& node, unsigned long request, const host::Record& record, unsigned attempts) {
  if (!node.node_) return node.error_ != 0 ? node.error_ : ENODEV;
  for (unsigned attempt = 1;; ++attempt) {
    const int error = node.node_->control(request, record);
    const bool busy = error == EAGAIN || error == EBUSY;
    if (!busy || attempt >= attempts) return error;
    constexpr unsigned longest_pause = 10;
    Common::Synchronization::Sleep(1000 * std::min(1u << std::min(attempt - 1, 4u), longest_pause));
  }
}

}  // namespace Core::SysMod
