#include "engine/xml/discovery_xml_handler.hpp"

#include <algorithm>
#include <string_view>

#include "engine/runtime/extensions.hpp"
#include "engine/runtime/version.hpp"

namespace KestroComponent {
namespace {

using hal::FlashDeviceBase;
using Xml::XmlHandlerElement;

constexpr const char* immediate = "immediate";
constexpr const char* deferred = "deferred";

void add_value(XmlHandlerElement& parent, const char* name, std::string_view value) {
  parent.addElement(name).addAttribute("value", Xml::escaped(value));
}

/// "disk" of "firmware:sd:disk".
std::string cleanTypeString(const std::string& type) {
  const auto fields = Extensions::String::split(type, ":", true);
  return fields.size() > 2 ? fields[2] : type;
}

/// The model without the maker's name.
std::string cleanModelString(const std::string& model) {
  constexpr std::string_view maker = "QN ";
  return model.starts_with(maker) ? model.substr(std::min(model.find_first_not_of(' ', maker.size()), model.size()))
                                  : model;
}

std::string controller_id(const FlashDeviceBase& device) { return device.getCtrl() ? device.getCtrl()->getID() : ""; }

/// Whether an NVMe drive changes over to new firmware without a reset, whatever its flash type.
bool NvmeNDUCapable(const FlashDeviceBase& device) {
  return !controller_id(device).starts_with("HBA") && device.commands().NVME_NDU_Check(device.getID());
}

/// The versions of other makers' SAS drives can't be compared.
bool is_comparable(const hal::FlashDevice::Disk& drive) {
  return drive.isDiskType(drive.ProtocolSATA) ||
         hal::StorageApiInterface::isNvmeDevice(drive.getAttr(names::ATTR_NAME_INTERFACE)) ||
         drive.getAttr(names::PhysicalDriveAttrVendor) == names::PhysicalDriveAttrVendorValueQN;
}

}  // namespace

struct DiscoveryXmlHandler::Entry {
  std::string id;
  std::string controller_id;
  std::string model;
  std::string takes_effect;
  std::string version;
  std::string active_version;
  std::string action;
  bool nvme_ndu_capable = false;
  std::string location = {};
  std::string serial_number = {};
};

DiscoveryXmlHandler::DiscoveryXmlHandler(const ComponentXmlHandler& component) : component_(component) {
  const auto require = [](const std::string& text, const char* problem) {
    if (text.empty()) throw ComponentXmlHandlerMissingTagException() << problem;
  };
  require(component.getType(), "Missing component type");
  require(component.getAltName("en"), "Missing component alt name");
  require(component.getVersion(), "Missing component version");
}

void DiscoveryXmlHandler::addDirectory(const std::string& directory) {
  if (directory.empty()) throw InvalidFirmwareDirectoryException();
  if (directory_.empty()) directory_ = directory;
}

DiscoveryXmlHandler::Entry DiscoveryXmlHandler::describe(const FlashDeviceBase& device) const {
  const bool capable = NvmeNDUCapable(device);
  Entry entry{
      .id = device.getID(),
      .controller_id = controller_id(device),
      .model = device.flashModel(),
      .takes_effect = capable || device.getFlashType() == FlashDeviceBase::FlashType::ndu ? immediate : deferred,
      .version = directory_.empty() ? component_.getVersion() : component_.getVersion(device, directory_),
      .active_version = device.firmware(),
      .action = {},
      .nvme_ndu_capable = capable};
  if (const auto* drive = dynamic_cast<const hal::FlashDevice::Disk*>(&device)) {
    const std::string target = last_four(entry.version),
                      waiting = drive->getAttr(names::PhysicalDriveAttrDeferredFirmware);
    entry.active_version = last_four(entry.active_version);
    entry.version = waiting.empty() ? target : waiting;
    entry.action = is_comparable(*drive) ? flashAction(QNDriveVersion(entry.active_version) <=> QNDriveVersion(target))
                                         : "upgrade";
  } else {
    entry.action = flashAction(compare_versions(entry.active_version, entry.version));
  }
  if (locations_) {
    entry.location = device.getAttr(names::ATTR_NAME_PORT) + ":" + device.getAttr(names::ATTR_NAME_BOX) + ":" +
                     device.getAttr(names::ATTR_NAME_BAY);
    entry.serial_number = device.getAttr(names::ATTR_NAME_SERIAL_NUMBER);
  }
  return entry;
}

DiscoveryXmlHandler::Entry DiscoveryXmlHandler::describe(const DirectDrive& drive) const {
  return {.id = drive.getXmlDeviceID(),
          .controller_id = drive.getXmlCtrlID(),
          .model = drive.model,
          .takes_effect = drive.runs_at_once() ? immediate : deferred,
          .version = last_four(drive.component_firmware),
          .active_version = last_four(drive.firmware),
          .action = drive.action};
}

std::string DiscoveryXmlHandler::generate() const {
  std::vector<Entry> entries;
  for (const FlashDeviceBase* device : devices_) entries.push_back(describe(*device));
  // The first device that tells decides for the whole file.
  const auto decisive = std::ranges::find_if(
      entries, [](const Entry& entry) { return entry.nvme_ndu_capable || entry.takes_effect == deferred; });
  const std::string takes_effect = decisive == entries.end() ? immediate : decisive->takes_effect;
  for (const auto& drive : drives_) entries.push_back(describe(*drive));

  XmlHandlerElement root("qn_rom_discovery");
  root.addAttribute("version", "2.0.2.0");
  add_value(root, "type", component_.getType());
  add_value(root, "alt_name", component_.getAltName("en"));
  add_value(root, "version", component_.getVersion());
  add_value(root, "takes_effect", takes_effect);
  root.addElement("enable_device_select", "true");
  XmlHandlerElement& options = root.addElement(UserOption::xmlPathToUserOptions);
  for (const UserOption& option : options_) option.generate(options);

  XmlHandlerElement& devices = root.addElement("devices");
  for (const Entry& entry : entries) {
    XmlHandlerElement& device = devices.addElement("device").addAttribute("id", Xml::escaped(entry.id));
    add_value(device, "controller_id", entry.controller_id);
    add_value(device, "product_id", cleanModelString(entry.model));
    if (!entry.location.empty()) {
      add_value(device, "physical_location", entry.location);
      add_value(device, "drive_serialnumber", entry.serial_number);
    }
    XmlHandlerElement& item = device.addElement("fw_item");
    add_value(item, "type", cleanTypeString(component_.getType()));
    add_value(item, "firmware_id", "");
    add_value(item, "takes_effect", entry.takes_effect);
    add_value(item, "version", entry.version);
    add_value(item, "active_version", entry.active_version);
    add_value(item, "action", entry.action);
    add_value(item, "duration", std::to_string(3 * devices_.size()));
    add_value(item, "shared", "no");
  }
  return root.toStr();
}

}  // namespace KestroComponent
