#include "engine/direct/direct_drive.hpp"

#include <utility>

#include "engine/runtime/extensions.hpp"
#include "engine/runtime/version.hpp"

void DirectDrive::generateAction() {
  action = flashAction(QNDriveVersion(last_four(firmware)) <=> QNDriveVersion(last_four(component_firmware)));
}

std::string DunmarDrive::getid() const {
  return std::to_string(controller.id) + ":" + std::to_string(enclosure_id) + ":" + std::to_string(slot);
}

std::string DunmarDrive::title() const {
  return "Drive " + getid() + "(" + controller.model + " in Slot " + std::to_string(controller.pci_slot) + ")";
}

std::string DunmarDrive::getDrivedata() const {
  const bool is_nvme = interface_type == names::ATTR_VALUE_INTERFACE_NVME;
  const std::pair<const char*, std::string> lines[] = {
      {"ID:\t\t\t\t\t", getXmlDeviceID()},
      {"WWID:\t\t\t\t\t", wwid},
      {"Model:\t\t\t\t\t", model},
      {"Type:\t\t\t\t\t", interface_type},
      {"Firmware:\t\t\t\t", firmware},
      {is_nvme ? "FRMW:\t\t\t\t" : "", std::to_string(activates_without_reset)},
      {"Serial:\t\t\t\t\t", serial_number},
      {"Pending Firmware:\t\t\t", "N/A"},
      {"Vendor:\t\t\t\t\t", "QNV"},
      {"Drive Size:\t\t\t\t", size + "(MB)"},
      {"Status:\t\t\t\t\t", state},
      {"EID:\t\t\t\t\t", std::to_string(enclosure_id)},
      {"EID slot:\t\t\t\t", std::to_string(slot)},
      {"Drive ID:\t\t\t\t", std::to_string(device_id)},
      {"Controller:\t\t\t\t", controller.model + " in slot " + std::to_string(controller.pci_slot)},
  };
  std::string text = "\t\t" + title() + "\n";
  for (const auto& [name, value] : lines)
    if (*name) text += "\t\t\t" + (name + value) + "\n";
  return text;
}

PelloxDrive::PelloxDrive(std::string_view text)
    : id(findValue(text, "PD ID:")),
      size(findValue(text, "Size")),
      slot(findValue(text, "Slot ID:")),
      status(findValue(text, "Status:")),
      assigned(findValue(text, "Assigned:")),
      critical_warning(findValue(text, "SMART Critical Warning:")) {
  model = findValue(text, "Model:");
  serial_number = findValue(text, "Serial:");
  firmware = findValue(text, "Firmware version:");
}

std::string PelloxDrive::findValue(std::string_view text, std::string_view key) {
  for (const std::string& line : Extensions::String::split(text, "\n"))
    if (line.find(key) != line.npos) return Extensions::String::trim(line.substr(line.find(':') + 1));
  return {};
}
