// Links the ports of a RAID controller with what is cabled to them.
#include "storage/operations/ports.hpp"

#include <set>

#include "storage/operations/boxes.hpp"
#include "storage/schema/parts.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

namespace {

using Core::Listing;

void link_enclosure(Schema::StorageEnclosure& enclosure) {
  const auto controller = Core::findUp<Schema::ArrayController>(enclosure);
  const auto index = number_in<std::uint8_t>(enclosure.getValueFor(names::ATTR_NAME_BOX_INDEX));
  if (!controller || !index) return;
  const auto box = ask<SenseBusParametersTrait>(enclosure, *index);
  if (!box) return;
  std::set<std::string_view> ports;
  for (std::uint8_t path = 0; path < most_paths; ++path)
    if (paths_of(*box).present & path_bit(path)) {
      const std::string_view name = long_connector_name(*controller, *box, path);
      ports.insert(name.empty() ? trimmed(field_text(box->sPhysicalPort)) : name);
    }
  Core::buildAssociation<Schema::Port>(
      enclosure, names::ASSOCIATION_STORAGE_ENCLOSURE_PORT, Listing::both, *controller,
      [&](const Schema::Port& port) { return ports.contains(port.getValueFor(names::ATTR_NAME_PORT_NAME)); });
}

/// Ports with modes of their own are known to their drives by numbers, others by name.
bool leads_to(const Schema::Port& port, const Schema::PhysicalDrive& drive, bool by_number) {
  if (!by_number) return drive.hasAttributeAndIs(names::ATTR_NAME_PORT, port.getValueFor(names::ATTR_NAME_PORT_NAME));
  constexpr std::string_view none = "255";
  const std::string& number = port.getValueFor(names::ATTR_NAME_PORT_CONNECTION_NUMBER);
  return number != none && std::ranges::any_of(drive_connectors, [&](std::string_view connector) {
           return drive.hasAttributeAndIs(connector, number);
         });
}

void link_drives(Schema::Port& port) {
  const auto controller = Schema::arrayControllerFinder(port);
  if (!controller) return;
  const bool by_number = controller->hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED);
  Core::buildAssociation<Schema::PhysicalDrive>(
      port, names::ASSOCIATION_PORT_DEVICE, Listing::both, *controller,
      [&](const Schema::PhysicalDrive& drive) { return leads_to(port, drive, by_number); });
}

const Core::OperationRows rows = {
    {names::OPERATION_ASSOCIATION_STORAGE_ENCLOSURE_PORT, Kind::association, on<link_enclosure>},
    {names::OPERATION_ASSOCIATION_PORT_DEVICE, Kind::association, on<link_drives>},
};

}  // namespace

}  // namespace Operations
