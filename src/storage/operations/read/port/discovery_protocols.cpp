// By which protocol a RAID controller finds out what hangs on a port: a backplane that it can manage, or drives alone.
#include "storage/operations/read/port/publishers.hpp"

namespace Operations {

namespace {

using Told = payload::CONNECTOR_STRUCTURE;
using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_7_BP_DISCOVERY_PROTOCOL;

constexpr std::uint8_t direct_attach = 7;
constexpr Core::Code protocols[] = {{0, "AUTODETECT"}, {1, "UBM_SAS_SATA"}, {2, "SGPIO"},
                                    {5, "UBM_PCIE"},   {6, "VPP"},          {direct_attach, "DIRECT_ATTACH"}};
constexpr Core::Code found_protocols[] = {{0, "NO_MANAGEMENT"},
                                          {1, "DIRECT_SGPIO"},
                                          {2, "SGPIO_OVER_SMP"},
                                          {3, "SES_OVER_STP_ATAPI"},
                                          {4, "I2C_QNV_KESTRO_CARRIER"},
                                          {5, "I2C_QNV_GRELD_BACKPLANE"},
                                          {6, "I2C_QNV_UBM_BACKPLANE"},
                                          {7, "I2C_QNV_UBM_TYPE1_BACKPLANE"},
                                          {8, "NOT_CONNECTED"},
                                          {9, "MIXED"},
                                          {10, "VPP"},
                                          {11, "DIRECT_ATTACH"}};
constexpr std::string_view unknown = "UNKNOWN";

constexpr Core::Rule<Told> current_rules[] = {
    {names::ATTR_NAME_BP_CURRENT_DISCOVERY_PROTOCOL, Core::as_choice<&Told::bDiscoveryProtocol, protocols, unknown>},
    {names::ATTR_NAME_BP_FOUND_CONNECTOR_PROTOCOL, Core::as_choice<&Told::bFoundProtocol, found_protocols, unknown>},
};
constexpr Core::Rule<Told> next_rules[] = {
    {names::ATTR_NAME_BP_NEXT_REBOOT_DISCOVERY_PROTOCOL,
     Core::as_choice<&Told::bDiscoveryProtocol, protocols, unknown>},
    {names::ATTR_NAME_BP_NEXT_REBOOT_LINK_WIDTH, Core::as_number<&Told::bLinkWidth>},
};
constexpr Core::Rule<Told> default_rules[] = {
    {names::ATTR_NAME_BP_DEFAULT_DISCOVERY_PROTOCOL, Core::as_choice<&Told::bDiscoveryProtocol, protocols, unknown>}};

/// What the port can be set to.
struct Choices {
  std::uint8_t protocols, linkWidths;
};
constexpr Core::Rule<Choices> protocol_choices[] = {
    {names::ATTR_NAME_BP_DISCOVERY_PROTOCOL_AUTODETECT_SUPPORTED, Core::as_flag<&Choices::protocols, 0>},
    {names::ATTR_NAME_BP_DISCOVERY_PROTOCOL_UBM_SAS_SATA_SUPPORTED, Core::as_flag<&Choices::protocols, 1>},
    {names::ATTR_NAME_BP_DISCOVERY_PROTOCOL_SGPIO_SUPPORTED, Core::as_flag<&Choices::protocols, 2>},
    {names::ATTR_NAME_BP_DISCOVERY_PROTOCOL_UBM_PCIE_SUPPORTED, Core::as_flag<&Choices::protocols, 5>},
    {names::ATTR_NAME_BP_DISCOVERY_PROTOCOL_VPP_SUPPORTED, Core::as_flag<&Choices::protocols, 6>},
    {names::ATTR_NAME_BP_DISCOVERY_PROTOCOL_DIRECT_ATTACH_SUPPORTED, Core::as_flag<&Choices::protocols, direct_attach>},
};
constexpr Core::Rule<Choices> width_choices[] = {
    {names::ATTR_NAME_PORT_LINK_WIDTH_1_SUPPORTED, Core::as_flag<&Choices::linkWidths, 0>},
    {names::ATTR_NAME_PORT_LINK_WIDTH_2_SUPPORTED, Core::as_flag<&Choices::linkWidths, 1>},
    {names::ATTR_NAME_PORT_LINK_WIDTH_4_SUPPORTED, Core::as_flag<&Choices::linkWidths, 2>},
};
constexpr Core::Code target_counts[] = {{1, "1"}, {2, "2"}, {4, "4"}, {8, "8"}};

constexpr std::uint8_t not_told = 0xFF;

template <class Trait>
Told told_by(Schema::Port& port, std::size_t connector, OperationReturn& result) {
  const auto reply = ask<Trait>(port, result);
  return reply ? reply->sConnectorStructure[connector]
               : Told{.bDiscoveryProtocol = not_told, .bFoundProtocol = not_told};
}

/// How many devices can hang on the port itself, each on so many of its phys.
void publish_targets(Schema::Port& port, std::string_view attribute, const Told& told) {
  const auto phys = number_in<std::uint8_t>(port.getValueFor(names::ATTR_NAME_PORT_PHY_COUNT)).value_or(0);
  if (told.bDiscoveryProtocol == direct_attach && told.bLinkWidth != 0)
    port.PublishChoice(attribute, Core::meaning_of(phys / told.bLinkWidth, target_counts));
}

}  // namespace

void publishDiscoveryProtocols(Schema::Port& port, Schema::ArrayController& controller, OperationReturn& result) {
  const auto connector = number_in<std::uint8_t>(port.getValueFor(names::ATTR_NAME_PORT_CONNECTION_NUMBER));
  if (!connector || *connector >= std::size(Page{}.bAllowedProtocols) ||
      !controller.hasAttributeAndIsTrue(names::ATTR_NAME_CONTROLLER_SUPPORTS_BP_DISCOVERY_PROTOCOL_CMD_GET_CURRENT))
    return;
  const Told current = told_by<SenseBPDiscoveryProtocolGetCurrentTrait>(port, *connector, result);
  const Told next = told_by<SenseBPDiscoveryProtocolGetNextRebootTrait>(port, *connector, result);
  const Told usual = told_by<SenseBPDiscoveryProtocolGetDefaultsTrait>(port, *connector, result);
  if (current.bDiscoveryProtocol != not_told) port.Publish(names::ATTR_NAME_LINK_WIDTH, current.bLinkWidth);
  if (next.bDiscoveryProtocol != not_told && next.bDiscoveryProtocol != current.bDiscoveryProtocol)
    controller.PublishFlag(names::ATTR_NAME_REBOOT_REQUIRED_FOR_BACKPLANE_DISCOVERY_PROTOCOL, true);
  Core::publish(port, current, current_rules);
  Core::publish(port, next, next_rules);
  Core::publish(port, usual, default_rules);

  const auto page = Schema::getSenseFeaturePage<Page>(ask<SenseFeaturePagesTrait>(port));
  if (page.PageHeader.bPageCode == 0) return;
  const Choices choices{page.bAllowedProtocols[*connector], page.bLinkWidthSupport};
  Core::publish(port, choices, protocol_choices);
  if (!Core::bit<&Choices::protocols, direct_attach>(choices)) return;
  Core::publish(port, choices, width_choices);
  publish_targets(port, names::ATTR_NAME_CURRENT_TARGET_COUNT, current);
  publish_targets(port, names::ATTR_NAME_PENDING_TARGET_COUNT, next);
}

}  // namespace Operations
