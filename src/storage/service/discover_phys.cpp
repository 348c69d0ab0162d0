// Finds the ends of the links that a device behind a RAID controller has, how fast they are and what is at the other
// end.
#include <algorithm>
#include <iterator>

#include "storage/operations/operation.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/parts.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

namespace {

constexpr std::string_view unknown = "UNKNOWN";
constexpr Core::Code sas_rates[] = {{1, "PHY_DISABLED"}, {2, "NEGOTIATION_FAILED"}, {3, "SATA_SPIN_UP_HOLD"},
                                    {8, "1_5_GBPS"},     {9, "3_0_GBPS"},           {10, "6_0_GBPS"},
                                    {11, "12_0_GBPS"},   {12, "22_5_GBPS"}};
constexpr Core::Code pcie_rates[] = {
    {8, "PCIE_GEN1"}, {9, "PCIE_GEN2"}, {10, "PCIE_GEN3"}, {11, "PCIE_GEN4"}, {12, "PCIE_GEN5"}};

void publish(Schema::Phy& phy, const payload::PHYSICAL_DRIVE_STATUS& told, std::size_t number) {
  constexpr std::uint8_t nvme = 9, nothing = 0xFF;
  const std::uint8_t attached = told.bPHYConnectedDeviceType[number];
  phy.PublishChoice(names::ATTR_NAME_STATUS, attached == nothing ? "DEVICE_NOT_ATTACHED" : "OK");
  if (attached == nothing) return;
  using Rates = std::span<const Core::Code>;
  const Rates rates = told.bDeviceType == nvme ? Rates(pcie_rates) : Rates(sas_rates);
  const auto publish_rate = [&](std::string_view attribute, const std::uint8_t(&codes)[256]) {
    phy.PublishChoice(attribute, Core::meaning_of(codes[number], rates, unknown));
  };
  publish_rate(names::ATTR_NAME_NEGOTIATED_LINK_RATE, told.bNegotiatedLogicalLinkRate);
  publish_rate(names::ATTR_NAME_NEGOTIATED_PHYSICAL_LINK_RATE, told.bNegotiatedPhysicalLinkRate);
  publish_rate(names::ATTR_NAME_MAXIMUM_LINK_RATE, told.bMaxLinkRate);
  phy.Publish(names::ATTR_NAME_ATTACHED_DEVICE_TYPE, attached);
  phy.Publish(names::ATTR_NAME_ATTACHED_BMIC_INDEX, told.wPHYToAttachedDeviceIndex[number]);
}

template <class Type>
OperationReturn discover(Type& device) {
  OperationReturn result;
  const auto told = ask<IdentifyPhysicalDriveTrait>(device, result);
  const std::size_t count = std::min<std::size_t>(told->wPHYCount, std::size(told->bPHYConnectedDeviceType));
  for (std::size_t number = 0; number < count; ++number) {
    const auto phy = std::make_shared<Schema::Phy>(static_cast<std::uint16_t>(number));
    publish(*phy, *told, number);
    device.receive(phy);
  }
  return result;
}

const Core::OperationRows rows = {{names::OPERATION_DISCOVER_PHYS, Kind::discover,
                                   on<discover<Schema::Expander>, discover<Schema::PhysicalDrive>,
                                      discover<Schema::SEP>, discover<Schema::TapeDrive>>,
                                   Schema::onlyBehindArrayController}};

}  // namespace

}  // namespace Operations
