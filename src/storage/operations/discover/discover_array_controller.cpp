/*
 * Finds the array controllers whose adapters have an enabled name and hands each to the root. Each
 * one is asked to identify itself: an answer makes an ArrayController with the limits and features
 * it tells, silence a FailedArrayController. Both kinds then get their driver, PCI and name
 * attributes from the adapter's property table, which can be read without the controller's help.
 * The name is worked out twice, once to filter the adapters and once to publish it.
 */
#include "storage/operations/discover/discover_array_controller.hpp"

#include <algorithm>

#include "base/checksum.hpp"
#include "base/text.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/common/conversion.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/operations/read/controller/controller_replies.hpp"
#include "storage/operations/settings/write_allowed_controller_discovery.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/controller_model.hpp"
#include "storage/schema/failed_array_controller.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/storage_adapters.hpp"

namespace Operations {

namespace {

using Core::SysMod::DeviceField;
using Core::SysMod::PropertyTable;

// Text that can't be read as a number gives "0", so something is published in either case. "1F"
// gives "31".
std::string decimal(std::string_view hexadecimal) { return std::to_string(Conversion::xtoi(hexadecimal).value_or(0)); }

/// The same for an adapter as long as it keeps its place.
std::string unique_id(const PropertyTable& adapter) {
  // The checksum goes over the whole array, so the bytes behind the text must be zero for the same
  // place to give the same id. At most 255 characters of the text count.
  std::array<std::uint8_t, 256> bytes{};
  const std::string place = std::string(trimmed(adapter[DeviceField::slot])) + ':' +
                            adapter[DeviceField::pci_location] + ':' + adapter[DeviceField::unique_key];
  std::ranges::copy(place.substr(0, bytes.size() - 1), bytes.begin());
  return std::to_string(checksum(bytes));
}

void publish_pci_location(Core::AttributeSource& controller, std::string_view location) {
  struct Part {
    std::string_view attribute;
    std::size_t offset, length;
  };
  // Positions in a text of ten hexadecimal digits without separators: "0000030A01" is domain 0,
  // bus 3, device 10 and function 1.
  constexpr Part parts[] = {{names::ATTR_NAME_PCI_DOMAIN, 0, 4},
                            {names::ATTR_NAME_PCI_BUS, 4, 2},
                            {names::ATTR_NAME_PCI_DEVICE, 6, 2},
                            {names::ATTR_NAME_PCI_FUNCTION, 8, 2}};
  // With another length the positions wouldn't fit, so nothing is published. This also keeps
  // substr within the text.
  if (location.size() != 10) return;
  for (const auto& [attribute, offset, length] : parts)
    controller.Publish(attribute, decimal(location.substr(offset, length)));
}

/// Null when the controller doesn't answer.
std::shared_ptr<Core::Device> working(const std::string& handle, const std::string& id) {
  // The device needs limits before the controller has told its own, so the first question goes out
  // with these. They also stand in for a limit of 0 in the reply.
  constexpr std::uint16_t least_logical = 32, least_physical = 128;
  ConcreteBMICDevice adapter(handle, least_logical, least_physical);
  SenseControllerCommand<IdentifyControllerTrait> identify;
  // Must come before the result is used, as the limits, the features and the slot are all read
  // from this reply.
  if (!identify(adapter)) return nullptr;
  const Identify& reply = *identify.result();

  const std::uint16_t logical = reply.wMaximumLogicalDevicesSupported,
                      physical = reply.wMaximumPhysicalDevicesSupported;
  auto controller = std::make_shared<Schema::ArrayController>(handle, logical ? logical : least_logical,
                                                              physical ? physical : least_physical, id);
  SenseControllerCommand<SenseFeaturePagesTrait> features;
  const bool has_features = ControllerReplies(*controller, identify.result()).senseFeatureSupported;
  // The pages are asked for only when the identity says they are supported. The result is handed
  // on either way, so has_features has to go with it.
  if (has_features) features(adapter);
  controller->InitializeSupport(reply, features.result(), has_features);

  // The reported length tells whether the structure reaches the wider slot field. A shorter one
  // has only the slot of one byte.
  const bool wide = reply.dwFixedStructureLength > offsetof(Identify, wExtendedPCISlot);
  controller->Publish(names::ATTR_NAME_SLOT, wide ? reply.wExtendedPCISlot.value() : reply.bPCISlot);
  return controller;
}

// Keeps the same id that a working controller in this place would get, as it comes from the
// adapter and not from a reply.
std::shared_ptr<Core::Device> failed(const std::string& id) {
  auto controller = std::make_shared<Schema::FailedArrayController>(id);
  controller->Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_COMMUNICATION_FAILED);
  controller->Publish(names::ATTR_NAME_SLOT, "UNKNOWN");
  return controller;
}

/// Empty for an adapter that isn't to be found.
std::string_view name_of(const PropertyTable& adapter) {
  // An adapter needs both identifiers as readable numbers. When no model fits them, the generic
  // name is used if generic support is on; otherwise the name stays empty.
  const auto device = Conversion::xtoi(adapter[DeviceField::pci_id]);
  const auto board = Conversion::xtoi(adapter[DeviceField::board_id]);
  if (!device || !board) return {};
  std::string_view name;
  if (const Schema::ControllerModel* const model = Schema::controllerModel(*device, *board))
    name = model->name;
  else if (Interface::StorageMod::GlobalCapabilityMaskClass::m_EnableGenericControllerSupport)
    name = names::ATTR_VALUE_CONTROLLER_NAME_GENERIC;
  // A known model can still be left out here, when its name isn't enabled. The empty result makes
  // the search skip the adapter.
  return WriteAllowedControllerDiscovery::isControllerEnabled(name) ? name : "";
}

std::shared_ptr<Core::Device> controller_behind(const std::string& handle) {
  const PropertyTable adapter = Core::SysMod::toPropertyTable(handle);
  const std::string id = unique_id(adapter);
  // The attributes below are published on whichever of the two objects comes out, so a silent
  // controller can still be told by its name and place.
  std::shared_ptr<Core::Device> controller = working(handle, id);
  if (!controller) controller = failed(id);

  controller->Publish(names::ATTR_NAME_DRIVER_VERSION, adapter[DeviceField::driver_version]);
  controller->Publish(names::ATTR_NAME_DRIVER_NAME, adapter[DeviceField::driver_description]);
  // No driver of this system offers it.
  controller->PublishFlag(names::ATTR_NAME_DRIVER_SUPPORTS_PRENDAL, false);
  controller->PublishFlag(names::ATTR_NAME_DRIVER_ENABLES_PRENDAL, false);
  controller->Publish(names::ATTR_NAME_BUS_TYPE, names::ATTR_VALUE_BUS_TYPE_PCI);
  publish_pci_location(*controller, adapter[DeviceField::pci_location]);
  controller->Publish(names::ATTR_NAME_SUBSYSTEM_ID, decimal(adapter[DeviceField::board_id]));
  controller->Publish(names::ATTR_NAME_SUBSYSTEM_ID_HEX, adapter[DeviceField::board_id]);
  controller->Publish(names::ATTR_NAME_DEVICE_ID, decimal(adapter[DeviceField::pci_id]));
  controller->Publish(names::ATTR_NAME_DEVICE_ID_HEX, adapter[DeviceField::pci_id]);
  const std::string_view name = name_of(adapter);
  const Schema::ControllerModel* const model = Schema::controllerModel(name);
  controller->Publish(names::ATTR_NAME_CONTROLLER_NAME, name);
  // The model's marketing name goes first; the adapter's description fills in when no model has
  // the name.
  controller->Publish(names::ATTR_NAME_MARKETING_NAME,
                      model ? model->marketingName : std::string_view(adapter[DeviceField::adapter_description]));
  // Replaces the slot that working or failed has published, so it must stay behind both.
  if (model && model->family == names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL)
    controller->Publish(names::ATTR_NAME_SLOT, "0b");
  return controller;
}

}  // namespace

// A controller that doesn't answer doesn't end the loop or change the result: the root receives it
// as a failed one, and the next handle follows.
Core::OperationReturn DiscoverArrayController::visit(Schema::ModRoot& root) {
  const auto is_wanted = [](const PropertyTable& adapter) { return !name_of(adapter).empty(); };
  for (const std::string& handle : Interface::SysMod::Discovery::arrayControllers(is_wanted))
    root.receive(controller_behind(handle));
  return Core::OperationReturn();
}

}  // namespace Operations
