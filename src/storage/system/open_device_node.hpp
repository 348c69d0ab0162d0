// A device's node, open for the duration of one command or one discovery.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "host/host.hpp"
#include "storage/system/device_handle.hpp"

namespace Core::SysMod {

class OpenDeviceNode {
 public:
  /// Opens the node that a device handle names. Devices of native drivers and NVMe drives have none: they count as
  /// open, and only their own drivers take commands for them.
  static OpenDeviceNode of(std::string_view handle);
  static OpenDeviceNode at(const std::string& path);

  bool isOpen() const { return native_ || nvme_ || node_; }
  int error() const { return error_; }  ///< why the node could not be opened: an error number
  Protocol protocol() const { return protocol_; }
  /// The number behind ":CSMIDEVID:" in the path, or that of a native driver's adapter; -1 when there is none.
  int deviceIndex() const { return device_index_; }
  bool native() const { return native_; }
  /// Whether the node takes SCSI commands in the form of the block layer (/dev/bsg).
  bool block_scsi() const { return block_scsi_; }

 private:
  friend int SendIOCTL(OpenDeviceNode&, unsigned long, const host::Record&, unsigned);

  OpenDeviceNode() = default;
  void open(std::string path);

  std::unique_ptr<host::DeviceNode> node_;
  int error_ = 0;
  Protocol protocol_ = Protocol::CISS;
  int device_index_ = -1;
  bool native_ = false;
  bool nvme_ = false;
  bool block_scsi_ = false;
};

/// Sends an ioctl, and again while the device is busy: after 1, 2, 4, 8 and then every 10 seconds. Returns 0, or the
/// error number of the last attempt; for a node that isn't open, that of the opening.
[[nodiscard]] int SendIOCTL(OpenDeviceNode& node, unsigned long request, const host::Record& record,
                            unsigned attempts = 10);

}  // namespace Core::SysMod
