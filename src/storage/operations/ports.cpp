#include "storage/operations/ports.hpp"

namespace Operations {

std::vector<ToldPort> ports_of(const payload::SUBSYSTEM_PARAMETERS& subsystem,
                               const payload::CONTROLLER_PARAMETERS& parameters) {
  constexpr std::uint8_t most = std::size(decltype(subsystem.internalPortInfo){});
  const std::uint8_t inside = std::min(subsystem.bInternalPortCount, most);
  const std::uint8_t outside = std::min(subsystem.bExternalPortCount, most);
  const bool tells_cables =
      subsystem.dwTotalStructureLength > offsetof(payload::SUBSYSTEM_PARAMETERS, managedCableInfo);
  std::vector<ToldPort> ports;
  for (std::uint8_t i = 0; i < inside; ++i)
    ports.push_back({.number = i,
                     .index = i,
                     .wiring = subsystem.internalPortInfo[i],
                     .info = subsystem.additionalInternalPortInfo[i],
                     .longName = subsystem.longConnectorNameInternal[i]});
  for (std::uint8_t i = 0; i < outside; ++i)
    ports.push_back({.number = static_cast<std::uint8_t>(inside + i),
                     .index = i,
                     .external = true,
                     .wiring = subsystem.externalPortInfo[i],
                     .info = subsystem.additionalExternalPortInfo[i],
                     .longName = subsystem.longConnectorNameExternal[i],
                     .tellsCable = tells_cables,
                     .cable = subsystem.managedCableInfo[i]});
  for (ToldPort& port : ports) {
    const std::uint8_t connection = port.info.bConnectionNumber;
    port.nextMode = connection < std::size(parameters.bConnectorMode) ? parameters.bConnectorMode[connection] : 0xFF;
  }
  return ports;
}

std::vector<ToldPort> find_ports(Core::Device& device) {
  OperationReturn answer;
  const auto subsystem = ask<SenseSubsystemInformationTrait>(device, answer);
  const auto parameters = ask<SenseControllerParametersTrait>(device, answer);
  if (!answer) return {};
  return ports_of(*subsystem, *parameters);
}

}  // namespace Operations
