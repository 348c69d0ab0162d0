// The ports of a RAID controller: the connectors that its drives and boxes hang on. It tells of them in several tables,
// of those inside the machine apart from those outside.
#pragma once

#include "storage/operations/operation.hpp"

namespace Operations {

/// All that it tells of one, as a record for `Core::publish`.
struct ToldPort {
  std::uint8_t number;  ///< those inside the machine come first
  std::uint8_t index;   ///< among those on the same side
  bool external;
  payload::PHYSICAL_PORT_INFO wiring;
  payload::ADDITIONAL_PHYSICAL_PORT_INFO info;
  payload::LONG_CONNECTOR_NAME longName;
  std::uint8_t nextMode;  ///< the one that it has been set to
  bool tellsCable;
  payload::MANAGED_CABLE_INFO cable;
};

/// Whose drives are behind the port: the controller makes arrays of them, hands them on to the host, or does both.
enum PortMode : std::uint8_t { raid = 0, hba = 1, mixed = 2 };
inline constexpr Core::Code port_modes[] = {{raid, "KESTROARRAY"}, {hba, "HBA"}, {mixed, "MIXED"}};
inline constexpr std::string_view unknown_mode = "UNKNOWN";

/// Where a drive says which ports it hangs on, by their connection numbers.
inline constexpr std::string_view drive_connectors[] = {
    names::ATTR_NAME_DRIVE_CONNECTOR_PHY0, names::ATTR_NAME_DRIVE_CONNECTOR_PHY1, names::ATTR_NAME_DRIVE_CONNECTOR_PHY2,
    names::ATTR_NAME_DRIVE_CONNECTOR_PHY3};

std::vector<ToldPort> ports_of(const payload::SUBSYSTEM_PARAMETERS& subsystem,
                               const payload::CONTROLLER_PARAMETERS& parameters = {});
/// Those of the controller that the device belongs to. None when it leaves a question about them open.
std::vector<ToldPort> find_ports(Core::Device& device);

}  // namespace Operations
