// Finds the adapters that are no RAID controllers.
#include "storage/system/host_bus_adapters.hpp"

#include <algorithm>

#include "base/text.hpp"
#include "storage/common/conversion.hpp"
#include "storage/operations/operation.hpp"
#include "storage/operations/pci_location.hpp"
#include "storage/schema/host_bus_adapter.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::SysMod::DeviceField;
using Core::SysMod::PropertyTable;

// The key is text in the form in which the subsystem id is published, since SetHBAProperties
// compares the two as they are.
struct AdapterModel {
  std::string_view subsystemId, name, marketingName;
};
// The included file is a list of MODEL(...) entries, each of which the macro turns into one
// element. The macro has to be defined before the include and is dropped right after it.
constexpr std::initializer_list<AdapterModel> models = {
#define MODEL(subsystemId, name, marketingName) {subsystemId, name, marketingName},
#include "storage/schema/host_bus_adapter_models.def"
#undef MODEL
};

// Any device type other than the two named ones, an empty one included, counts as GENERIC_HBA.
std::string_view kind_of(const PropertyTable& fields) {
  const std::string& type = fields[DeviceField::device_type];
  return type == "CSMI_HBA" ? "CSMI_HBA" : type == "NVME_DEVICE" ? "NVME" : "GENERIC_HBA";
}

// Reads the identifier as hexadecimal and publishes it in both forms: "00FF" gives 255 as the
// decimal one. A text that can't be read as a number is published as 0.
void publish_identifier(Core::AttributeSource& adapter, std::string_view decimal, std::string_view hexadecimal,
                        const std::string& identifier) {
  const std::uint32_t number = number_in<std::uint32_t>(identifier, 16).value_or(0);
  adapter.Publish(decimal, number);
  adapter.Publish(hexadecimal, Conversion::hexToString(number));
}

// Fills in the adapter from the fields of its handle alone, without asking the device. The order
// matters in two places: the subsystem id goes before the model lookup, and the general marketing
// name before that of the model.
void SetHBAProperties(Schema::HostBusAdapter& adapter, const PropertyTable& fields) {
  adapter.PublishChoice(ATTR_NAME_ADAPTER_TYPE, kind_of(fields));
  adapter.Publish(ATTR_NAME_BUS_TYPE, ATTR_VALUE_BUS_TYPE_PCI);
  publish_pci_location(adapter, fields[DeviceField::pci_location]);
  // "S:3" gives "3". A text without the prefix, or "S:UNKNOWN", gives the value for an unknown
  // slot.
  const std::string& slot = fields[DeviceField::slot];
  adapter.Publish(ATTR_NAME_SLOT, slot.starts_with("S:") && slot != "S:UNKNOWN" ? std::string_view(slot).substr(2)
                                                                                : ATTR_VALUE_SLOT_UNKNOWN);
  publish_identifier(adapter, ATTR_NAME_SUBSYSTEM_ID, ATTR_NAME_SUBSYSTEM_ID_HEX, fields[DeviceField::board_id]);
  publish_identifier(adapter, ATTR_NAME_DEVICE_ID, ATTR_NAME_DEVICE_ID_HEX, fields[DeviceField::pci_id]);

  const std::string& description = fields[DeviceField::adapter_description];
  adapter.Publish(ATTR_NAME_MARKETING_NAME, description.empty() ? "Host Bus Adapter" : description);
  // Looks up the id just published by publish_identifier, in its decimal form. An id that the
  // table lacks leaves the adapter without an HBA name and with the marketing name from above.
  const auto model = std::ranges::find(models, adapter.getValueFor(ATTR_NAME_SUBSYSTEM_ID), &AdapterModel::subsystemId);
  if (model != models.end()) {
    adapter.Publish(ATTR_NAME_HBA_NAME, model->name);
    adapter.Publish(ATTR_NAME_MARKETING_NAME, model->marketingName);
  }

  // A fixed value: being listed is enough for this status.
  adapter.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_OK);
  adapter.Publish(ATTR_NAME_FIRMWARE_VERSION, fields[DeviceField::firmware_version]);
  adapter.Publish(ATTR_NAME_OPTION_ROM_VERSION, fields[DeviceField::bios_version]);
  adapter.Publish(ATTR_NAME_SERIAL_NUMBER, fields[DeviceField::serial_number]);
  adapter.Publish(ATTR_NAME_DEVICE_NODE_NAME, fields[DeviceField::node]);
  adapter.Publish(ATTR_NAME_DEVICE_IDE_CHANNEL, fields[DeviceField::ide_channel]);
}

void discover(Schema::ModRoot& root) {
  constexpr std::size_t whole_location = 10;
  for (const std::string& handle : Interface::SysMod::Discovery::hostBusAdapters()) {
    const PropertyTable fields = Core::SysMod::toPropertyTable(handle);
    // A handle whose PCI location isn't exactly this long is passed over, so the code that takes
    // the location apart gets only complete ones.
    if (fields[DeviceField::pci_location].size() != whole_location) continue;
    const auto adapter = std::make_shared<Schema::HostBusAdapter>(handle);
    SetHBAProperties(*adapter, fields);
    root.receive(adapter);
  }
}

const Core::OperationRows rows = {{OPERATION_DISCOVER_HOST_BUS_ADAPTERS, Kind::discover, on<discover>}};

}  // namespace

}  // namespace Operations
