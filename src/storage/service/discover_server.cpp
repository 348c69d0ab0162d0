// Finds the machine itself and its slots, as its firmware describes them.
#include "storage/operations/operation.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/schema/parts.hpp"
#include "storage/service/smbios.hpp"

namespace Operations {

namespace {

using Core::SysMod::read_smbios;
using Core::SysMod::Smbios;
using Core::SysMod::SmbiosStructure;

constexpr std::uint8_t bios = 0, product = 1, processor = 4, system_slot = 9;  // kinds of structures

constexpr std::size_t name_of_product = 0x05;
constexpr struct {
  std::string_view attribute;
  std::uint8_t type;
  std::size_t place;  ///< of the text's number
} texts[] = {
    {names::ATTR_NAME_BIOS_VENDOR, bios, 0x04},
    {names::ATTR_NAME_BIOS_VERSION, bios, 0x05},
    {names::ATTR_NAME_BIOS_RELEASE_DATE, bios, 0x08},
    {names::ATTR_NAME_PRODUCT_MANUFACTURER, product, 0x04},
    {names::ATTR_NAME_PRODUCT_NAME, product, name_of_product},
    {names::ATTR_NAME_PRODUCT_VERSION, product, 0x06},
    {names::ATTR_NAME_PRODUCT_SERIAL_NUMBER, product, 0x07},
    {names::ATTR_NAME_PRODUCT_SKU, product, 0x19},
    {names::ATTR_NAME_PRODUCT_FAMILY, product, 0x1A},
};

/// The first one counts.
std::string text_of(const Smbios& machine, std::uint8_t type, std::size_t place) {
  const auto found = std::ranges::find(machine.structures, type, &SmbiosStructure::type);
  return found == machine.structures.end() ? "" : std::string(found->text(place));
}

void discover_server(Schema::ModRoot& root) {
  const Smbios machine = read_smbios();
  if (machine.structures.empty()) return;
  const auto server = std::make_shared<Schema::Server>(text_of(machine, product, name_of_product));
  server->Publish(names::ATTR_NAME_SMBIOS_VERSION, machine.version);
  for (const auto& [attribute, type, place] : texts) server->Publish(attribute, text_of(machine, type, place));
  if (const auto sockets = std::ranges::count(machine.structures, processor, &SmbiosStructure::type))
    server->Publish(names::ATTR_NAME_PROCESSOR_SOCKETS, sockets);
  root.receive(server);
}

struct SystemSlot {
  std::uint8_t type, length;
  le16 handle;
  std::uint8_t designation, slotType, width, usage, slotLength;
  le16 id;
  std::uint8_t characteristics[2];
  le16 segment;
  std::uint8_t bus, deviceFunction;
};
static_assert(sizeof(SystemSlot) == 0x11);

/// Older machines tell less: a field counts when the structure reaches as far.
template <auto Member>
bool told(const SystemSlot& slot) {
  const auto* const end = reinterpret_cast<const std::uint8_t*>(&(slot.*Member) + 1);
  return end - &slot.type <= slot.length;
}
template <auto Member>
constexpr Core::Rule<SystemSlot> number(std::string_view attribute) {
  return {attribute, Core::as_number<Member>, told<Member>};
}

constexpr std::uint8_t in_use = 4;
constexpr Core::Rule<SystemSlot> slot_rules[] = {
    {names::ATTR_NAME_SLOT_IN_USE, [](const SystemSlot& slot) { return slot.usage == in_use; },
     told<&SystemSlot::usage>},
    number<&SystemSlot::slotType>(names::ATTR_NAME_SLOT_TYPE),
    number<&SystemSlot::id>(names::ATTR_NAME_SLOT_ID),
    number<&SystemSlot::bus>(names::ATTR_NAME_SLOT_BUS),
    number<&SystemSlot::deviceFunction>(names::ATTR_NAME_SLOT_DEVICE_FUNCTION),
    number<&SystemSlot::segment>(names::ATTR_NAME_SLOT_SEGMENT_NUMBER),
};

void discover_slots(Schema::Server& server) {
  for (const SmbiosStructure& each : read_smbios().structures) {
    if (each.type != system_slot) continue;
    const std::string designation(each.text(offsetof(SystemSlot, designation)));
    const auto slot = std::make_shared<Schema::Slot>(designation);
    slot->Publish(names::ATTR_NAME_SLOT_DESIGNATION, designation);
    Core::publish(*slot, record_at<SystemSlot>(each.fields), slot_rules);
    server.receive(slot);
  }
}

const Core::OperationRows rows = {
    // Only for who asks for it: a re-enumeration passes it over.
    {names::OPERATION_DISCOVER_SERVER,
     Kind::discover,
     on<discover_server>,
     {{[](Core::Device&) { return true; }, names::ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_UNSUPPORTED}}},
    {names::OPERATION_DISCOVER_SLOTS, Kind::discover, on<discover_slots>}};

}  // namespace

}  // namespace Operations
