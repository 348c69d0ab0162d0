/*
 * Turns the handle of each wanted adapter into a controller under the root. The adapter's property
 * table comes first: its status decides whether the controller is asked to identify itself. One
 * that answers becomes an ArrayController that keeps the questions put to it, any other a
 * FailedArrayController with a status that tells why. Both then get the same attributes of driver,
 * PCI place and name from the table. The search for the whole host resets the noted gaps and the
 * patience before it asks anything, while receive_controllers can also be called with handles
 * alone.
 */
#include "storage/operations/discover/array_controllers.hpp"

#include <algorithm>

#include "base/checksum.hpp"
#include "base/text.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/operations/operation.hpp"
#include "storage/operations/pci_location.hpp"
#include "storage/operations/read/controller/controller_replies.hpp"
#include "storage/operations/settings/allowed_controllers.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/controller_model.hpp"
#include "storage/schema/failed_array_controller.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/storage_adapters.hpp"

namespace Operations {

namespace {

using Core::SysMod::DeviceField;
using Core::SysMod::PropertyTable;

/// Empty, so that it isn't published, when the text isn't a number.
std::string decimal(std::string_view hexadecimal) {
  // "1F" becomes "31".
  const auto number = number_in<std::uint32_t>(hexadecimal, 16);
  return number ? std::to_string(*number) : "";
}

/// The same for an adapter as long as it keeps its place.
std::string unique_id(const PropertyTable& adapter) {
  // The array is filled with zeros and handed over whole, so the bytes behind the text are the
  // same each time and the checksum depends on the place alone. The slot is trimmed so that blanks
  // around it don't change the id. A longer text is cut to 255 characters, which leaves the last
  // byte zero.
  std::array<std::uint8_t, 256> bytes{};
  const std::string place = std::string(trimmed(adapter[DeviceField::slot])) + ':' +
                            adapter[DeviceField::pci_location] + ':' + adapter[DeviceField::unique_key];
  std::ranges::copy(place.substr(0, bytes.size() - 1), bytes.begin());
  return std::to_string(checksum(bytes));
}

/// How an adapter's driver tells its place: by a letter for the kind of machine, and then these, each behind a colon.
/// The last one takes the rest of the text.
struct Place {
  std::string_view kind;
  std::initializer_list<std::string_view> attributes;
};
// The attributes stand in the order of the parts in the text, so their order can't be changed
// freely: "T:3:1" is blade slot 3, slot 1.
constexpr Place places[] = {
    {"S", {names::ATTR_NAME_SLOT}},
    {"T", {names::ATTR_NAME_BLADE_SLOT, names::ATTR_NAME_SLOT}},
    {"M",
     {names::ATTR_NAME_ROOT_PORT, names::ATTR_NAME_SLOT, names::ATTR_NAME_CABINET, names::ATTR_NAME_BLADE,
      names::ATTR_NAME_MEZZ_INFO}},
    {"C",
     {names::ATTR_NAME_CABINET, names::ATTR_NAME_CELL, names::ATTR_NAME_IO_CABINET, names::ATTR_NAME_IO_BAY,
      names::ATTR_NAME_IO_CHASSIS, names::ATTR_NAME_SLOT}},
};

/// The slot that the driver tells counts before the controller's own, but in a machine of kind S only if that one
/// `gives_way`.
void publish_place(Core::AttributeSource& controller, std::string_view place, std::string_view own_slot,
                   bool gives_way) {
  // Published first, so that it stands when the driver's text is of no known kind or doesn't
  // count. Where the loop below publishes a slot, that one takes its place.
  controller.Publish(names::ATTR_NAME_SLOT, own_slot);
  const std::string_view kind = place.substr(0, place.find(':'));
  const auto known = std::ranges::find(places, kind, &Place::kind);
  if (known == std::end(places) || (kind == "S" && !gives_way)) return;
  for (const std::string_view& attribute : known->attributes) {
    // Drops the part that was dealt with last, at first the letter: "M:0:3:1:2:x" leaves
    // "0:3:1:2:x" for the root port, then "3:1:2:x" for the slot, until "x" is left for the last
    // attribute.
    place.remove_prefix(place.find(':') + 1);  // without a colon the same text counts again
    // Compares addresses, which works only because the loop goes by reference over the list itself
    // and not over copies.
    const bool is_last = &attribute + 1 == known->attributes.end();
    std::string_view part = place.substr(0, is_last ? place.npos : place.find(':'));
    // A blade slot of "NA" is left out altogether instead of being published as text.
    if (attribute == names::ATTR_NAME_BLADE_SLOT && part == "NA") continue;
    // In kind C an unknown part becomes "-1", the slot included. In the other kinds an unknown
    // slot falls back to the controller's own, and other attributes keep the text "UNKNOWN".
    if (part == "UNKNOWN") part = kind == "C" ? "-1" : attribute == names::ATTR_NAME_SLOT ? own_slot : part;
    controller.Publish(attribute, part);
  }
}

/// Null when the controller doesn't answer.
std::shared_ptr<Core::Device> working(const std::string& handle, std::string_view place, const std::string& id,
                                      unsigned run) {
  // A controller that says it numbers more than that talks nonsense, and each number can cost a question.
  static constexpr std::uint16_t most = 4096;
  // Used twice: as the limits of the device that the first questions go to, when the controller's
  // own aren't known yet, and in place of a limit that it tells as 0.
  constexpr std::uint16_t least_logical = 32, least_physical = 128;
  ConcreteBMICDevice adapter(handle, least_logical, least_physical);
  Questions questions;
  const auto& question = questions.ask<IdentifyControllerTrait>(adapter, run);
  // The gap is noted here, but the controller isn't lost: without an identity the caller makes a
  // failed one of it.
  if (!question.isAnswered()) search_gaps::add(Core::SysMod::place_in_words(handle), unseen::all);
  const auto identity = question.result();
  if (!identity) return nullptr;
  const Identify& reply = *identity;

  // With a least value of 32, a told 0 gives 32, 16 stays 16 and 5000 becomes 4096. The least
  // value replaces only a 0 and doesn't raise a small number.
  const auto limit = [](std::uint16_t told, std::uint16_t least) { return told == 0 ? least : std::min(told, most); };
  auto controller =
      std::make_shared<Schema::ArrayController>(handle, limit(reply.wMaximumLogicalDevicesSupported, least_logical),
                                                limit(reply.wMaximumPhysicalDevicesSupported, least_physical), id);
  const bool has_features = ControllerReplies(*controller, identity).senseFeatureSupported;
  Schema::SenseFeature features;
  // Asked only of a controller whose identity says that it supports this. Otherwise the features
  // keep their initial state, and has_features tells InitializeSupport so.
  if (has_features) features = questions.ask<SenseFeaturePagesTrait>(adapter, run).result();
  controller->InitializeSupport(reply, features, has_features);
  // Must come after the last question, since the move takes the answers away from the local
  // object.
  controller->questions = std::move(questions);

  // The wider slot field counts only when the structure that the controller reports is long enough
  // to reach it; otherwise the slot of one byte is used.
  const bool wide = reply.dwFixedStructureLength > offsetof(Identify, wExtendedPCISlot);
  const unsigned slot = wide ? reply.wExtendedPCISlot.value() : reply.bPCISlot;
  // A slot with all bits set gives way to the driver's: a narrow 255 with the place "S:4" ends up
  // as slot 4, while a narrow 2 stays 2.
  publish_place(*controller, place, std::to_string(slot), slot == (wide ? 0xFFFF : 0xFF));
  return controller;
}

std::shared_ptr<Core::Device> failed(std::string_view status, std::string_view place, const std::string& id) {
  constexpr std::string_view locked_up = "FAILED";  // at times with a colon and a code behind it
  struct Meaning {
    std::string_view text, value;
  };
  constexpr Meaning meanings[] = {{"OK", names::ATTR_VALUE_STATUS_COMMUNICATION_FAILED},  // but it doesn't answer
                                  {"OFFLINE", names::ATTR_VALUE_STATUS_OFFLINE},
                                  {"POWEROFF", names::ATTR_VALUE_STATUS_POWEROFF},
                                  {"BAD_DRIVER", names::ATTR_VALUE_STATUS_SYS_PQI_DRIVER_CONFLICT},
                                  {"MISSING_NODE", names::ATTR_VALUE_STATUS_MISSING_NODE},
                                  {locked_up, names::ATTR_VALUE_STATUS_LOCKED_UP}};
  auto controller = std::make_shared<Schema::FailedArrayController>(id);
  const bool is_locked_up = status.starts_with(locked_up);
  // A status has to match as a whole, except the locked up one, which is looked up by its
  // beginning so that a code behind it doesn't get in the way.
  const auto meaning = std::ranges::find(meanings, is_locked_up ? locked_up : status, &Meaning::text);
  controller->Publish(names::ATTR_NAME_STATUS,
                      meaning != std::end(meanings) ? meaning->value : names::ATTR_VALUE_STATUS_UNKNOWN);
  // Skips the word and one separator: "FAILED:1A" gives the code "26". Plain "FAILED" has no code
  // to publish.
  if (is_locked_up && status.size() > locked_up.size())
    controller->Publish(names::ATTR_NAME_FAILED_ARRAY_CONTROLLER_LOCKUP_CODE,
                        decimal(status.substr(locked_up.size() + 1)));
  // There is no slot of its own to offer. In kind S it therefore stays "UNKNOWN", while the other
  // known kinds still take what the driver tells.
  publish_place(*controller, place, "UNKNOWN", false);
  return controller;
}

/// Empty for an adapter that isn't to be found.
std::string_view name_of(const PropertyTable& adapter) {
  // Both identifiers must be readable numbers. A pair without a known model gets the generic name
  // only when generic support is switched on, and the list of enabled controllers can still turn
  // either name down.
  const auto device = number_in<std::uint32_t>(adapter[DeviceField::pci_id], 16);
  const auto board = number_in<std::uint32_t>(adapter[DeviceField::board_id], 16);
  if (!device || !board) return {};
  std::string_view name;
  if (const Schema::ControllerModel* const model = Schema::controllerModel(*device, *board))
    name = model->name;
  else if (Interface::StorageMod::GlobalCapabilityMaskClass::m_EnableGenericControllerSupport)
    name = names::ATTR_VALUE_CONTROLLER_NAME_GENERIC;
  return isControllerEnabled(name) ? name : "";
}

std::shared_ptr<Core::Device> controller_behind(const std::string& handle, unsigned run) {
  const PropertyTable adapter = Core::SysMod::toPropertyTable(handle);
  const std::string id = unique_id(adapter);
  const std::string& status = adapter[DeviceField::status];
  const std::string& place = adapter[DeviceField::slot];
  // Only an adapter with the status "OK" is asked. When it doesn't answer, that same "OK" goes to
  // failed, which makes a failed communication of it.
  std::shared_ptr<Core::Device> controller = status == "OK" ? working(handle, place, id, run) : nullptr;
  if (!controller) controller = failed(status, place, id);

  controller->Publish(names::ATTR_NAME_DRIVER_VERSION, adapter[DeviceField::driver_version]);
  controller->Publish(names::ATTR_NAME_DRIVER_NAME, adapter[DeviceField::driver_description]);
  const std::string& capability = adapter[DeviceField::driver_capability];
  // "YES" sets only the first flag, "YES:ENABLED" both.
  controller->PublishFlag(names::ATTR_NAME_DRIVER_SUPPORTS_PRENDAL, capability.starts_with("YES"));
  controller->PublishFlag(names::ATTR_NAME_DRIVER_ENABLES_PRENDAL, capability == "YES:ENABLED");
  controller->Publish(names::ATTR_NAME_BUS_TYPE, names::ATTR_VALUE_BUS_TYPE_PCI);
  publish_pci_location(*controller, adapter[DeviceField::pci_location]);
  controller->Publish(names::ATTR_NAME_SUBSYSTEM_ID, decimal(adapter[DeviceField::board_id]));
  controller->Publish(names::ATTR_NAME_SUBSYSTEM_ID_HEX, adapter[DeviceField::board_id]);
  controller->Publish(names::ATTR_NAME_DEVICE_ID, decimal(adapter[DeviceField::pci_id]));
  controller->Publish(names::ATTR_NAME_DEVICE_ID_HEX, adapter[DeviceField::pci_id]);
  const std::string_view name = name_of(adapter);
  // Looked up by name this time. Without a model for it, the description from the adapter's table
  // serves as marketing name.
  const Schema::ControllerModel* const model = Schema::controllerModel(name);
  controller->Publish(names::ATTR_NAME_CONTROLLER_NAME, name);
  controller->Publish(names::ATTR_NAME_MARKETING_NAME,
                      model ? model->marketingName : std::string_view(adapter[DeviceField::adapter_description]));
  // Has to come after the place was published, since it replaces the slot found there.
  if (model && model->family == names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL)
    controller->Publish(names::ATTR_NAME_SLOT, "0b");
  return controller;
}

/// A look at the whole host begins here.
void discover(Schema::ModRoot& root) {
  // Forgetting comes before the search, because working adds new gaps during it.
  search_gaps::forget();
  Core::SysMod::Patience::beginSearch();
  receive_controllers(root, Interface::SysMod::Discovery::arrayControllers(
                                [](const PropertyTable& adapter) { return !name_of(adapter).empty(); }));
}

const Core::OperationRows rows = {{names::OPERATION_DISCOVER_ARRAY_CONTROLLERS, Kind::discover, on<discover>}};

}  // namespace

void receive_controllers(Schema::ModRoot& root, std::vector<std::string> handles) {
  // An unknown place sorts as "S:0", so before "S:1". The sort is stable, so adapters with equal
  // places keep the order in which they were handed in.
  std::ranges::stable_sort(handles, {}, [](const std::string& handle) {
    const std::string_view place = Core::SysMod::device_field(handle, DeviceField::slot);
    return place == "UNKNOWN" ? "S:0" : place;
  });
  for (const std::string& handle : handles) root.receive(controller_behind(handle, root.reenumeration()));
}

}  // namespace Operations
