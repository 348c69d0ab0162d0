// Finds the ports of a RAID controller. What it tells of them is published by their read.
#include "storage/operations/ports.hpp"

#include "storage/schema/parts.hpp"

namespace Operations {

namespace {

/// One without a name is called by its place: "1I" is the first inside the machine.
std::string name_of(const Core::Device& controller, const ToldPort& port) {
  std::string_view name;
  if (controller.hasAttributeAndIsTrue(names::ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED))
    name = trimmed(field_text(port.longName.bConnectorName));
  if (name.empty()) name = trimmed(field_text(port.wiring.sPhysicalPort));
  return name.empty() ? std::to_string(port.index + 1) + (port.external ? 'E' : 'I') : std::string(name);
}

OperationReturn discover(Schema::ArrayController& controller) {
  OperationReturn result;
  if (!ask<IdentifyControllerTrait>(controller, result)) return result;  // a silent one isn't asked for more
  std::vector<ToldPort> ports = find_ports(controller);
  std::ranges::sort(ports, {},
                    [&](const ToldPort& port) { return std::pair(port.external, name_of(controller, port)); });
  for (const ToldPort& told : ports) {
    const auto port = std::make_shared<Schema::Port>(told.number);
    port->Publish(names::ATTR_NAME_PORT_ID, told.number);
    port->Publish(names::ATTR_NAME_PORT_NAME, name_of(controller, told));
    port->PublishChoice(names::ATTR_NAME_PORT_LOCATION, told.external ? "EXTERNAL" : "INTERNAL");
    controller.receive(port);
  }
  return result;
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_PORTS, Kind::discover, on<discover>, Schema::notDuringActivation}};

}  // namespace

}  // namespace Operations
