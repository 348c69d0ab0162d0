#include "storage/operations/discover/discover_array_controller.hpp"

#include <algorithm>
#include <optional>

#include "base/checksum.hpp"
#include "base/text.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/common/conversion.hpp"
#include "storage/core/publisher.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/controller_model.hpp"
#include "storage/schema/failed_array_controller.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/storage_adapters.hpp"

namespace Operations {

namespace {

using Core::SysMod::DeviceField;
using Core::SysMod::PropertyTable;
using Identify = payload::IDENTIFY_CONTROLLER;

std::string decimal(std::string_view hexadecimal) { return std::to_string(Conversion::xtoi(hexadecimal).value_or(0)); }

/// The same for an adapter as long as it keeps its place.
std::string unique_id(const PropertyTable& adapter) {
  std::array<std::uint8_t, 256> bytes{};
  const std::string place = std::string(trimmed(adapter[DeviceField::slot])) + ':' +
                            adapter[DeviceField::pci_location] + ':' + adapter[DeviceField::unique_key];
  std::ranges::copy(place.substr(0, bytes.size() - 1), bytes.begin());
  return std::to_string(checksum(bytes));
}

/// Where the adapter is: a letter for the kind of machine, and what that kind tells, each behind a colon. The last
/// attribute takes the rest of the text.
struct Location {
  std::string_view kind;
  std::vector<std::string_view> attributes;
};
const Location locations[] = {
    {"S", {names::ATTR_NAME_SLOT}},
    {"T", {names::ATTR_NAME_BLADE_SLOT, names::ATTR_NAME_SLOT}},
    {"M",
     {names::ATTR_NAME_ROOT_PORT, names::ATTR_NAME_SLOT, names::ATTR_NAME_CABINET, names::ATTR_NAME_BLADE,
      names::ATTR_NAME_MEZZ_INFO}},
    {"C",
     {names::ATTR_NAME_CABINET, names::ATTR_NAME_CELL, names::ATTR_NAME_IO_CABINET, names::ATTR_NAME_IO_BAY,
      names::ATTR_NAME_IO_CHASSIS, names::ATTR_NAME_SLOT}},
};

/// `own_slot` is the slot that the controller tells, if it does.
void publish_location(Core::AttributeSource& controller, std::string_view text,
                      const std::optional<std::string>& own_slot) {
  const std::string_view kind = text.substr(0, text.find(':'));
  text.remove_prefix(std::min(text.size(), kind.size() + 1));
  controller.Receive(names::ATTR_NAME_SLOT, own_slot.value_or("UNKNOWN"));
  for (const auto& [known_kind, attributes] : locations) {
    if (kind != known_kind) continue;
    for (const std::string_view attribute : attributes) {
      const std::size_t end = attribute == attributes.back() ? text.npos : text.find(':');
      const std::string_view part = text.substr(0, end);
      text.remove_prefix(std::min(text.size(), part.size() + 1));
      if (kind == "S")
        controller.Receive(attribute, own_slot ? *own_slot : std::string(part));
      else
        controller.Publish(attribute, kind == "C" && part == "UNKNOWN" ? "-1" : part);
    }
  }
}

void publish_pci_location(Core::AttributeSource& controller, std::string_view location) {
  struct Part {
    std::string_view attribute;
    std::size_t offset, length;
  };
  constexpr Part parts[] = {{names::ATTR_NAME_PCI_DOMAIN, 0, 4},
                            {names::ATTR_NAME_PCI_BUS, 4, 2},
                            {names::ATTR_NAME_PCI_DEVICE, 6, 2},
                            {names::ATTR_NAME_PCI_FUNCTION, 8, 2}};
  if (location.size() != 10) return;
  for (const auto& [attribute, offset, length] : parts) {
    const std::string_view text = location.substr(offset, length);
    if (text.find_first_not_of('F') != text.npos) controller.Publish(attribute, decimal(text));
  }
}

std::shared_ptr<Schema::ArrayController> working(const std::string& handle, const std::string& id,
                                                 std::optional<std::string>& slot) {
  constexpr std::uint16_t least_logical = 32, least_physical = 128;
  ConcreteBMICDevice adapter(handle, least_logical, least_physical);
  SenseControllerCommand<IdentifyControllerTrait> identify;
  if (!identify(adapter)) return nullptr;
  const Identify& reply = *identify.result();

  const bool has_features = reply.dwFixedStructureLength > offsetof(Identify, dwEvenMoreControllerFlags) &&
                            reply.dwEvenMoreControllerFlags >> 31;
  SenseControllerCommand<SenseFeaturePagesTrait> features;
  if (has_features) features(adapter);

  const bool wide = reply.dwFixedStructureLength > offsetof(Identify, wExtendedPCISlot);
  const unsigned number = wide ? reply.wExtendedPCISlot.value() : reply.bPCISlot;
  if (number != (wide ? 0xFFFFu : 0xFFu)) slot = std::to_string(number);

  const std::uint16_t logical = reply.wMaximumLogicalDevicesSupported,
                      physical = reply.wMaximumPhysicalDevicesSupported;
  auto controller = std::make_shared<Schema::ArrayController>(handle, logical ? logical : least_logical,
                                                              physical ? physical : least_physical, id);
  controller->InitializeSupport(reply, features.result(), has_features);
  return controller;
}

std::shared_ptr<Core::Device> failed(const std::string& status, const std::string& id) {
  struct Meaning {
    std::string_view text, value;
  };
  constexpr Meaning meanings[] = {{"OK", names::ATTR_VALUE_STATUS_COMMUNICATION_FAILED},
                                  {"OFFLINE", names::ATTR_VALUE_STATUS_OFFLINE},
                                  {"POWEROFF", names::ATTR_VALUE_STATUS_POWEROFF},
                                  {"BAD_DRIVER", names::ATTR_VALUE_STATUS_SYS_PQI_DRIVER_CONFLICT},
                                  {"MISSING_NODE", names::ATTR_VALUE_STATUS_MISSING_NODE}};
  auto controller = std::make_shared<Schema::FailedArrayController>(id);
  const auto meaning = std::ranges::find(meanings, status, &Meaning::text);
  if (meaning != std::end(meanings)) {
    controller->Publish(names::ATTR_NAME_STATUS, meaning->value);
  } else if (status.starts_with("FAILED")) {
    controller->Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_LOCKED_UP);
    if (status.size() >= 8)
      controller->Publish(names::ATTR_NAME_FAILED_ARRAY_CONTROLLER_LOCKUP_CODE, decimal(status.substr(7)));
  } else {
    controller->Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_UNKNOWN);
  }
  return controller;
}

/// The controller behind a handle; null for one that isn't known.
std::shared_ptr<Core::Device> controller_of(const std::string& handle) {
  const PropertyTable adapter = Core::SysMod::toPropertyTable(handle);
  const std::string& device_id = adapter[DeviceField::pci_id];
  const std::string& subsystem_id = adapter[DeviceField::board_id];
  const Schema::ControllerModel* const model =
      Schema::controllerModel(Conversion::xtoi(device_id).value_or(0), Conversion::xtoi(subsystem_id).value_or(0));
  if (!model) return nullptr;

  const std::string& status = adapter[DeviceField::status];
  const std::string id = unique_id(adapter);
  std::optional<std::string> slot;
  std::shared_ptr<Core::Device> controller;
  if (status == "OK") controller = working(handle, id, slot);
  if (!controller) controller = failed(status, id);

  const std::string& capability = adapter[DeviceField::driver_capability];
  controller->Publish(names::ATTR_NAME_DRIVER_VERSION, adapter[DeviceField::driver_version]);
  controller->Publish(names::ATTR_NAME_DRIVER_NAME, adapter[DeviceField::driver_description]);
  controller->PublishFlag(names::ATTR_NAME_DRIVER_SUPPORTS_PRENDAL, capability.starts_with("YES"));
  controller->PublishFlag(names::ATTR_NAME_DRIVER_ENABLES_PRENDAL, capability == "YES:ENABLED");
  controller->Publish(names::ATTR_NAME_BUS_TYPE, names::ATTR_VALUE_BUS_TYPE_PCI);
  publish_pci_location(*controller, adapter[DeviceField::pci_location]);
  publish_location(*controller, adapter[DeviceField::slot], slot);
  controller->Publish(names::ATTR_NAME_SUBSYSTEM_ID, decimal(subsystem_id));
  controller->Publish(names::ATTR_NAME_SUBSYSTEM_ID_HEX, subsystem_id);
  controller->Publish(names::ATTR_NAME_DEVICE_ID, decimal(device_id));
  controller->Publish(names::ATTR_NAME_DEVICE_ID_HEX, device_id);
  if (model->family == names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL)
    controller->Publish(names::ATTR_NAME_SLOT, "0b");
  controller->Publish(names::ATTR_NAME_CONTROLLER_NAME, model->name);
  controller->Publish(names::ATTR_NAME_MARKETING_NAME, adapter[DeviceField::adapter_description]);
  return controller;
}

}  // namespace

Core::OperationReturn DiscoverArrayController::visit(Schema::ModRoot& root) {
  std::vector<std::string> handles = Interface::SysMod::Discovery::arrayControllers();
  std::ranges::stable_sort(handles, {}, [](const std::string& handle) {
    const std::string_view slot = device_field(handle, DeviceField::slot);
    return slot == "UNKNOWN" ? std::string_view("S:0") : slot;
  });
  for (const std::string& handle : handles)
    if (const auto controller = controller_of(handle)) root.receive(controller);
  return Core::OperationReturn();
}

}  // namespace Operations
