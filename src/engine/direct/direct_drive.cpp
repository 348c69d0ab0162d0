#include "engine/direct/direct_drive.hpp"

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
