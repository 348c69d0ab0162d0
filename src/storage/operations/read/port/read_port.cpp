// Reads what a RAID controller tells of one of its ports.
#include <bit>

#include "storage/common/conversion.hpp"
#include "storage/operations/read/port/publishers.hpp"

namespace Operations {

namespace {

using Core::Choice;
using Cable = payload::MANAGED_CABLE_INFO;

constexpr Core::Rule<ToldPort> rules[] = {
    {names::ATTR_NAME_SAS_ADDRESS, [](const ToldPort& p) { return Conversion::arrayToString(p.info.bSASAddress); }},
    {names::ATTR_NAME_PORT_PHY_COUNT,
     [](const ToldPort& p) { return std::popcount(p.wiring.qwControllerPhyMap.value()); }},
    {names::ATTR_NAME_PORT_CONNECTION_NUMBER, Core::as_number<&ToldPort::number>},
};

/// Of a port that has a mode of its own.
std::string_view mode_of(const ToldPort& port) {
  return Core::meaning_of(port.info.bConnectionMode, port_modes, unknown_mode);
}
std::string_view next_mode_of(const ToldPort& port) {
  return Core::meaning_of(port.nextMode, port_modes, unknown_mode);
}
constexpr Core::Rule<ToldPort> mode_rules[] = {
    {names::ATTR_NAME_PORT_CONNECTION_NUMBER, [](const ToldPort& p) { return p.info.bConnectionNumber; }},
    {names::ATTR_NAME_PORT_MODE, [](const ToldPort& p) { return Choice{mode_of(p)}; }},
    {names::ATTR_NAME_PORT_MODE_CHANGED, [](const ToldPort& p) { return mode_of(p) != next_mode_of(p); }},
    {names::ATTR_NAME_PORT_MODE_SUPPORT_BITMAP, [](const ToldPort& p) { return p.info.bConnModeSupport; }},
    {names::ATTR_NAME_PORT_HAS_ONE_MODE,
     [](const ToldPort& p) { return std::popcount(p.info.bConnModeSupport & 0x7Fu) < 2; }},
    {names::ATTR_NAME_PORT_IS_BOOT_CONNECTOR, [](const ToldPort& p) { return (p.info.bConnectorFlags & 1) != 0; }},
};
constexpr Core::Rule<ToldPort> next_mode_rules[] = {
    {names::ATTR_NAME_PENDING_PORT_MODE, [](const ToldPort& p) { return Choice{next_mode_of(p)}; }}};

constexpr Core::Code rates[] = {{8, "1GB"}, {9, "3GB"}, {10, "6GB"}, {11, "12GB"}, {12, "24GB"}};
constexpr Core::Rule<ToldPort> rate_rules[] = {
    {names::ATTR_NAME_PORT_PHY_RATE_MAX_LIMIT,
     [](const ToldPort& p) { return Choice{Core::meaning_of(p.info.bConnPhyRateLimit, rates, "DISABLE")}; }}};

template <unsigned Bit>
bool tells(const Cable& cable) {
  return Core::bit<&Cable::dwCableState, 0>(cable) && Core::bit<&Cable::dwCableState, Bit>(cable);
}
constexpr Core::Rule<Cable> cable_rules[] = {
    {names::ATTR_NAME_MANAGED_CABLE_CONNECTED, Core::as_flag<&Cable::dwCableState, 0>},
    {names::ATTR_NAME_MANAGED_CABLE_NON_QN_CABLE_CONNECTED, Core::as_flag<&Cable::dwCableState, 2>, tells<2>},
    {names::ATTR_NAME_MANAGED_CABLE_HAS_LINK_FAULTS, Core::as_flag<&Cable::dwCableState, 3>, tells<3>},
    {names::ATTR_NAME_MANAGED_CABLE_FW_COMMUNICATION_ERROR, Core::as_flag<&Cable::dwCableState, 16>, tells<16>},
    {names::ATTR_NAME_MANAGED_CABLE_FW_DISABLED, Core::as_flag<&Cable::dwCableState, 17>, tells<17>},
    {names::ATTR_NAME_MANAGED_CABLE_LENGTH, Core::as_number<&Cable::wCableLength>,
     names::ATTR_NAME_MANAGED_CABLE_CONNECTED},
    {names::ATTR_NAME_MANAGED_CABLE_SERIALNO, Core::as_trimmed_text<&Cable::bVendorSerialNumber>,
     names::ATTR_NAME_MANAGED_CABLE_CONNECTED},
    {names::ATTR_NAME_MANAGED_CABLE_PARTNO, Core::as_trimmed_text<&Cable::bVendorPartNumber>,
     names::ATTR_NAME_MANAGED_CABLE_CONNECTED},
};
/// It stays that of the last cable when there is none.
constexpr Core::Rule<Cable> revision_rules[] = {{names::ATTR_NAME_MANAGED_CABLE_REVISION,
                                                 Core::as_trimmed_text<&Cable::bVendorRevision>,
                                                 names::ATTR_NAME_MANAGED_CABLE_CONNECTED}};

void publish_port(Schema::Port& port, const Core::Device& controller, const ToldPort& told) {
  const auto can = [&](std::string_view flag) { return controller.hasAttributeAndIsTrue(flag); };
  Core::publish(port, told, rules);
  if (can(names::ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_SUPPORTED)) Core::publish(port, told, rate_rules);
  if (can(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED)) {
    Core::publish(port, told, mode_rules);
    if (!can(names::ATTR_NAME_CONNECTOR_MODE_RUNTIME_CHANGE_SUPPORTED)) Core::publish(port, told, next_mode_rules);
  }
  Core::clear(port, cable_rules);
  if (!told.tellsCable) return;
  Core::publish(port, told.cable, cable_rules);
  Core::publish(port, told.cable, revision_rules);
}

OperationReturn read_port(Schema::Port& port) {
  OperationReturn result;
  const auto controller = Core::findUp<Schema::ArrayController>(port);
  if (!controller) return result;
  if (!ask<IdentifyControllerTrait>(port, result)) return result;  // a silent one isn't asked for more
  for (const ToldPort& told : find_ports(port))
    if (told.number == port.portNumber()) publish_port(port, *controller, told);
  publishDiscoveryProtocols(port, *controller, result);
  return result;
}

const Core::OperationRows rows = {{names::OPERATION_READ_PORT_INFO, Kind::read, on<read_port>}};

}  // namespace

}  // namespace Operations
