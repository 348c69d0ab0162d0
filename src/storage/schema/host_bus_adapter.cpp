/*
 * Derives an adapter's key from the best identity that its discovery published, and lists what
 * hangs on it. The tests in the key run from the most to the least specific, so their order
 * decides which adapters count as one.
 */
#include "storage/schema/host_bus_adapter.hpp"

#include "base/attribute_names.hpp"
#include "base/checksum.hpp"
#include "base/text.hpp"
#include "storage/system/sas_topology.hpp"

namespace Schema {

using namespace names;

const std::vector<std::string>& HostBusAdapter::physicalDevices() {
  return physicalDevices_.of(*this,
                             [&] { return Interface::SysMod::Discovery::DiscoverCSMIPhysicalDevices(handle()); });
}

std::string HostBusAdapter::key() const {
  if (hasAttribute(ATTR_NAME_DEVICE_NODE_NAME)) {
    const std::string channel = getValueFor(ATTR_NAME_DEVICE_IDE_CHANNEL);
    return std::to_string(checksum(bytes_in(getValueFor(ATTR_NAME_DEVICE_NODE_NAME)))) +
           (channel.empty() ? "" : ":" + channel);
  }
  for (const std::string_view port : {ATTR_NAME_WWN_PORT, ATTR_NAME_SAS_ADDRESS})
    if (hasAttribute(port)) return getValueFor(port);
  // Domain 0, bus 3, device 0 and function 1 give "0_3_0_1".
  std::string place;
  for (const std::string_view part : {ATTR_NAME_PCI_DOMAIN, ATTR_NAME_PCI_BUS, ATTR_NAME_PCI_DEVICE})
    if (hasAttribute(part)) place += getValueFor(part) + "_";
  place += getValueFor(ATTR_NAME_PCI_FUNCTION);
  if (!place.empty()) return place;
  for (const std::string_view name : {ATTR_NAME_DEVICE_ID, ATTR_NAME_SUBSYSTEM_ID, ATTR_NAME_MARKETING_NAME})
    if (hasAttribute(name)) return getValueFor(name);
  // Adapters that published none of these attributes all share this key.
  return ":Fallthru:";
}

// Only the SCSI part is assigned here; a device of another class makes the cast throw.
void HostBusAdapter::UpdateWith(const Core::Device& found) {
  ConcreteSCSIDevice::operator=(dynamic_cast<const HostBusAdapter&>(found));
}

}  // namespace Schema
