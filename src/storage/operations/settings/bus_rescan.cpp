#include "storage/operations/settings/bus_rescan.hpp"

#include <algorithm>

#include "storage/common/debug_logger.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

namespace {

struct RescanType {
  std::string_view value;
  bool bus_scans, discovery_bus_scans;
};
constexpr RescanType types[] = {{names::ATTR_VALUE_BUS_RESCAN_TYPE_ALL_DISABLED, false, false},
                                {names::ATTR_VALUE_BUS_RESCAN_TYPE_ALL_ENABLED, true, true},
                                {names::ATTR_VALUE_BUS_RESCAN_TYPE_DISCOVERY_DISABLED, true, false}};
constexpr const RescanType* by_default = &types[1];
const RescanType* current = by_default;

Core::Capability choices(Core::Device&) {
  Core::Capability root;
  Core::Capability& argument = root.Subscribe(Core::CapabilityClass(names::ATTR_NAME_BUS_RESCAN_TYPE));
  for (const RescanType& type : types)
    argument.Subscribe(Core::CapabilityInstance(type.value, &type == by_default, &type == current));
  return root;
}

OperationReturn set_bus_rescan(Schema::ModRoot&, const DeviceOperation& operation) {
  constexpr int level = 1;
  if (!operation.hasArgument(names::ATTR_NAME_BUS_RESCAN_TYPE))
    return argument_missing(names::ATTR_NAME_BUS_RESCAN_TYPE);
  const auto type =
      std::ranges::find(types, operation.getArgValue(names::ATTR_NAME_BUS_RESCAN_TYPE), &RescanType::value);
  if (type != std::end(types)) current = type;
  const auto state = [](bool on) { return on ? "Enabled" : "Disabled"; };
  Common::DebugLogger::Log(level, "Rescan flags updated. AllowBusScans: %s, AllowDiscoveryBusScans: %s",
                           state(current->bus_scans), state(current->discovery_bus_scans));
  return type != std::end(types) ? OperationReturn() : argument_invalid(names::ATTR_NAME_BUS_RESCAN_TYPE);
}

const Core::OperationRows rows = {
    {names::OPERATION_WRITE_BUS_RESCAN_TYPE, Kind::write, on<set_bus_rescan>, {}, choices}};

}  // namespace

bool isBusScanAllowed() { return current->bus_scans; }
bool isDiscoveryBusScanAllowed() { return current->discovery_bus_scans; }

}  // namespace Operations
