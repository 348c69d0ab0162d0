// The ports that a drive hangs on, where each of them has a mode of its own.
#include "storage/operations/ports.hpp"
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

void publishConnectors(const DriveReply& reply) {
  constexpr std::uint8_t none = 0xFF;
  if (!reply.controllerHas(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED)) return;
  const auto& connectors = reply.status.bConnectorInfo;
  const std::uint8_t mode = reply.status.bConnectorMode;
  const bool switches_at_once = reply.controllerHas(names::ATTR_NAME_CONNECTOR_MODE_RUNTIME_CHANGE_SUPPORTED);
  bool match = true, now_hba = false, soon_hba = false, boots = false;
  for (const ToldPort& port : find_ports(reply.drive)) {
    const std::uint8_t connection = port.info.bConnectionNumber, port_mode = port.info.bConnectionMode;
    if (connection == none || std::ranges::count(connectors, connection) == 0) continue;
    match = match && (port_mode == mode || mode > mixed);
    now_hba = now_hba || port_mode == hba;
    soon_hba = soon_hba || (port.nextMode == hba && !switches_at_once);
    boots = boots || (port.info.bConnectorFlags & 1) != 0;
  }

  Schema::PhysicalDrive& drive = reply.drive;
  drive.PublishChoice(names::ATTR_NAME_PORT_MODE, Core::meaning_of(mode, port_modes, unknown_mode));
  for (std::size_t i = 0; i < std::size(connectors); ++i) drive.Publish(drive_connectors[i], connectors[i]);
  drive.PublishFlag(names::ATTR_NAME_DRIVE_PORTS_MATCH, match);
  if ((now_hba || soon_hba) && !drive.isInArray())  // it isn't the controller's to flash then
    drive.PublishChoice(names::ATTR_NAME_DRIVE_TYPE, now_hba ? "HBA_MODE" : "HBA_MODE_PENDING");
  drive.PublishFlag(names::ATTR_NAME_DRIVE_ON_BOOT_CONNECTOR, boots);
  drive.PublishFlag(names::ATTR_NAME_DRIVE_CONNECTOR_DUAL_DOMAIN,
                    std::ranges::count(connectors, none) + 1 < std::ssize(connectors));
}

}  // namespace Operations
