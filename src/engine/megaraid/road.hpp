// How a packet reaches the firmware of a MegaRAID controller: through the device node of an older driver, or through
// the native driver's management interface.
#pragma once

#include <memory>
#include <optional>

#include "base/megaraid_driver.hpp"
#include "host/host.hpp"

namespace megaraid {

/// What came of a command: 0 when it was done, up to FFh the firmware's own word, or why it never got there. Logs show
/// it.
using Status = std::uint32_t;

constexpr Status done = 0;
constexpr auto is_done = [](Status told) { return told == done; };
constexpr Status unknown_command = 1;
constexpr Status wrong_parameter = 3;
constexpr Status no_such_drive = 12;
constexpr Status unfinished = Megaraid_Frame::unfinished;
constexpr Status no_controller = 0x8002;
constexpr Status not_supported = 0x800E;
constexpr Status not_sent = 0x8017;
constexpr Status refused = 0x8019;  ///< before anything was sent
constexpr Status driver_too_old = 0x8043;
constexpr Status driver_busy = 0x8046;

class Road {
 public:
  virtual ~Road() = default;

  /// The record is the packet, which the driver fills in.
  virtual Status send(Megaraid_Packet& packet, const host::Record& record) const = 0;

  /// None where the driver doesn't tell.
  virtual std::optional<Megaraid_DriverVersion> driver_version() const = 0;

  /// Whether the driver passes commands to NVMe drives.
  virtual bool takes_nvme_commands() const = 0;
};

/// All controllers of an older driver share its node.
class NodeRoad : public Road {
 public:
  NodeRoad(std::unique_ptr<host::DeviceNode> node, MegaraidIoctl command) : node_(std::move(node)), command_(command) {}

  /// None when the driver has no adapter with that number.
  std::optional<Megaraid_Adapter> find_adapter(std::uint32_t number) const;

  Status send(Megaraid_Packet& packet, const host::Record& record) const override;
  std::optional<Megaraid_DriverVersion> driver_version() const override;
  bool takes_nvme_commands() const override { return true; }

 private:
  const std::unique_ptr<host::DeviceNode> node_;
  const MegaraidIoctl command_;
};

/// The native driver has an interface for each controller.
class NativeRoad : public Road {
 public:
  /// Null when no controller has that number, or its driver is too busy to tell. The driver comes in two kinds, which
  /// are told apart by `major`.
  static std::shared_ptr<NativeRoad> open(std::uint8_t major, std::uint32_t number);

  const Megaraid_Adapter& adapter() const { return adapter_; }
  std::uint32_t pci_domain() const;
  /// Whether it answers programs like this one.
  bool serves_this_program() const { return abilities_ & 2; }

  Status send(Megaraid_Packet& packet, const host::Record& record) const override;
  std::optional<Megaraid_DriverVersion> driver_version() const override;
  bool takes_nvme_commands() const override { return abilities_ & 1; }

 private:
  NativeRoad(std::unique_ptr<host::ManagementSession> session, const Megaraid_Adapter& adapter, std::uint8_t abilities)
      : session_(std::move(session)), adapter_(adapter), abilities_(abilities) {}

  const std::unique_ptr<host::ManagementSession> session_;
  const Megaraid_Adapter adapter_;
  const std::uint8_t abilities_;  ///< as Megaraid_DriverAbilities has them
};

}  // namespace megaraid
