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
  bool match = true, hands_on = false, will_hand_on = false, boots = false;
  for (const ToldPort& port : find_ports(reply.drive)) {
    const std::uint8_t connection = port.info.bConnectionNumber, port_mode = port.info.bConnectionMode;
    if (connection == none || std::ranges::count(connectors, connection) == 0) continue;
    match = match && (port_mode == mode || mode > mixed);
    hands_on = hands_on || port_mode == hba;
    will_hand_on = will_hand_on || (port.nextMode == hba && !switches_at_once);
    boots = boots || (port.info.bConnectorFlags & 1) != 0;
  }

  Schema::PhysicalDrive& drive = reply.drive;
  drive.PublishChoice(names::ATTR_NAME_PORT_MODE, Core::meaning_of(mode, port_modes, unknown_mode));
  for (std::size_t i = 0; i < std::size(connectors); ++i) drive.Publish(drive_connectors[i], connectors[i]);
  drive.PublishFlag(names::ATTR_NAME_DRIVE_PORTS_MATCH, match);
  if (hands_on || will_hand_on)
    drive.PublishChoice(names::ATTR_NAME_DRIVE_TYPE, hands_on ? "HBA_MODE" : "HBA_MODE_PENDING");
  drive.PublishFlag(names::ATTR_NAME_DRIVE_ON_BOOT_CONNECTOR, boots);
  drive.PublishFlag(names::ATTR_NAME_DRIVE_CONNECTOR_DUAL_DOMAIN,
                    std::ranges::count(connectors, none) + 1 < std::ssize(connectors));
}

}  // namespace Operations
