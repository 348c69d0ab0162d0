// The native ESXi drivers of KestroArray controllers, reached through their management interface: the records that
// they exchange with a program, and the two things a program asks of them.
#pragma once

#include <cstddef>
#include <string_view>

#include "base/bytes.hpp"
#include "base/ciss_command.hpp"
#include "base/requests.hpp"
#include "host/host.hpp"

/// The native KestroArray driver and the native PQI driver. They answer alike.
extern const host::ManagementSignature qnkaMgmtApiSig;
extern const host::ManagementSignature pqiMgmtApiSig;

enum class NativeCallback : std::uint64_t { driver_info = 16, pass_through = 18, register_new_disks = 19 };

struct Native_AdapterInfo {
  le32 mark;  ///< FFFFFFFFh: an empty record
  std::uint8_t unread1[104];
  std::uint8_t bus;
  std::uint8_t deviceFunction;  ///< device in bits 7..3, function in bits 2..0
  le16 domain;
  le16 vendorId;
  le16 deviceId;
  le16 subsystemVendorId;
  le16 subsystemDeviceId;
  std::uint8_t unread2[48];

  bool used() const { return mark != 0xFFFFFFFF; }
};

struct Native_DriverInfo {
  char name[32];
  char version[64];
  Native_AdapterInfo adapters[10];
};
static_assert(sizeof(Native_DriverInfo) == 1776 && offsetof(Native_DriverInfo, adapters) == 96);
static_assert(offsetof(Native_AdapterInfo, bus) == 108 && offsetof(Native_AdapterInfo, vendorId) == 112 &&
              offsetof(Native_AdapterInfo, subsystemVendorId) == 116);

struct Native_PassThrough {
  Ciss_Command command;
  le16 dataLength;
  le64 dataAddress;
};
static_assert(sizeof(Native_PassThrough) == 86);

namespace Interface::SysMod::Discovery {

/// Asks a driver for its adapters. Returns how many there are: 0 when the driver does not answer, and then `error` is
/// what the management interface said.
unsigned EnumerateStorageAdaptersViaNativeDriver(const host::ManagementSignature& signature, Native_DriverInfo& info,
                                                 int& error);

}  // namespace Interface::SysMod::Discovery

namespace Core::SysMod {

/// What became of a call to a native driver. It is true when all went well.
struct NativeStatus {
  int error = 0;            ///< of the management interface, or why nothing was sent
  std::int32_t result = 0;  ///< of the driver

  explicit operator bool() const { return error == 0 && result == 0; }
};

/// Sends commands through a native driver, named "nqnka" or "npqi". One command of the process runs at a time.
class NativeCommandHandler {
 public:
  /// Whether the command reached the device. What became of it stands in the request; so does why it wasn't sent, as
  /// far as that is known. At most 65535 bytes of data.
  static NativeStatus SendPassthruCommand(std::uint8_t controller, const LunAddress& lun, std::string_view driver,
                                          Interface::SysMod::Command::SCSIRequest& request);

  /// Asks the driver to register newly attached disks.
  static NativeStatus SendRegNewDisk(int controller, std::string_view driver);
};

}  // namespace Core::SysMod
