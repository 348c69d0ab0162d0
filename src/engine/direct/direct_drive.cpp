/*
 * Turns what is known of a drive into ids, titles, reasons not to flash it and text for a log. The
 * records of one kind are filled in from outside; those of the other read their own fields out of
 * a tool's printed text with findValue, where a missing field becomes an empty string and not an
 * error. Both kinds share listing for the log and the comparison of firmware by the last four.
 */
#include "engine/direct/direct_drive.hpp"

#include <algorithm>
#include <utility>

#include "base/text.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/version.hpp"

void DirectDrive::generateAction() {
  // The drive's version stands on the left, so "less" means that it runs something older than the
  // package has. Swapping the two would turn upgrades into downgrades.
  action = flashAction(QNDriveVersion(last_four(firmware)) <=> QNDriveVersion(last_four(component_firmware)));
}

/// What stands in front differs between the package and the drives.
bool DirectDrive::runs_component_firmware() const { return last_four(firmware) == last_four(component_firmware); }

std::string DirectDrive::listing(std::initializer_list<std::pair<const char*, std::string>> lines) const {
  std::string text = "\t\t" + title() + "\n";
  // A name must not be null, as its first character is read. The brackets around name and value
  // are needed: without them two C strings would be added, which doesn't compile.
  for (const auto& [name, value] : lines)
    if (*name) text += "\t\t\t" + (name + value) + "\n";
  return text;
}

// This goes into the discovery file through getXmlDeviceID, so its form matters beyond the log. It
// says where the drive sits, while address() is built from device_id.
std::string DunmarDrive::getid() const {
  return std::to_string(controller.id) + ":" + std::to_string(enclosure_id) + ":" + std::to_string(slot);
}

std::string DunmarDrive::title() const {
  return "Drive " + getid() + "(" + controller.model + " in Slot " + std::to_string(controller.pci_slot) + ")";
}

/// Or may come to it at any time, as a spare. One in a state that isn't known counts as such.
bool DunmarDrive::is_in_array() const {
  constexpr std::string_view single[] = {names::ATTR_VALUE_STATE_JBOD, names::ATTR_VALUE_STATE_UNCONFIGURED_GOOD,
                                         names::ATTR_VALUE_STATE_UNCONFIGURED_BAD};
  return std::ranges::count(single, state) == 0;
}

// Drives of one controller give the same key, whichever arrays they are in: for controller 0 it is
// "MC0". A single drive gives an empty set.
std::set<std::string> DunmarDrive::arrays() const {
  return is_in_array() ? std::set{controller_key()} : std::set<std::string>();
}

// An unconfigured bad drive has failed and yet isn't in an array, so this has to be asked apart
// from is_in_array.
bool DunmarDrive::has_failed() const {
  return state == names::ATTR_VALUE_STATE_FAILED || state == names::ATTR_VALUE_STATE_UNCONFIGURED_BAD;
}

std::string DunmarDrive::fault() const {
  // The flash of an NVMe drive would bring it online, and it can be offline for a reason.
  const bool is_nvme = interface_type == names::ATTR_VALUE_INTERFACE_NVME;
  // An offline drive of another type passes here, but is refused below while has_healthy_arrays is
  // false.
  if (has_failed() || (is_nvme && state == names::ATTR_VALUE_STATE_OFFLINE)) return state;
  return is_in_array() && !controller.has_healthy_arrays ? "part of an array while not all of them are optimal" : "";
}

std::string DunmarDrive::getDrivedata() const {
  const bool is_nvme = interface_type == names::ATTR_VALUE_INTERFACE_NVME;
  // An empty name makes listing drop the FRMW line for drives that aren't NVMe.
  return listing({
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
  });
}

PelloxController::PelloxController(std::string_view text) {
  const std::pair<std::string&, const char*> fields[] = {{firmware, "Firmware Version:"}, {slot, "Slot ID:"}};
  for (const auto& [field, key] : fields)
    if (const std::string value = PelloxDrive::findValue(text, key); !value.empty()) field = value;
}

PelloxDrive::PelloxDrive(std::string_view text, std::string_view slots)
    : id(findValue(text, "PD ID:")),
      size(findValue(text, "Size")),
      slot(findValue(text, "Slot ID:")),
      status(findValue(text, "Status:")),
      assigned(findValue(text, "Assigned:")),
      critical_warning(findValue(text, "SMART Critical Warning:")),
      slot_count(std::to_string(leading_number<unsigned>(findValue(slots, "Slot count:")))) {
  // Inherited members can't stand in the initializer list, so they are set here.
  model = tree_model = findValue(text, "Model:");
  serial_number = findValue(text, "Serial:");
  firmware = findValue(text, "Firmware version:");
  const std::string active = findValue(slots, "Active Slot:");  // "1, next: 2"
  if (!active.empty() && active[0] >= '0' && active[0] <= '9') active_slot = active[0];
  // From "1, next: 2" this keeps what follows the colon, " 2" with its space. Without a colon,
  // npos + 1 is 0 and the whole value is kept.
  next_active_slot = active.substr(active.find(':') + 1);
}

std::string PelloxDrive::getDrivedata() const {
  // The pending firmware is component_firmware, which the constructor leaves empty, so that line
  // has no value until somebody sets it.
  return listing({
      {"ID:\t\t\t\t\t", getXmlDeviceID()},
      {"Model:\t\t\t\t\t", model},
      {"Type:\t\t\t\t\t", std::string(interface_type)},
      {"Firmware:\t\t\t\t", firmware},
      {"Serial:\t\t\t\t\t", serial_number},
      {"Slot ID:\t\t\t", slot},
      {"Pending Firmware:\t\t\t", component_firmware},
      {"Vendor:\t\t\t\t\t", "QNV"},
      {"Drive Size:\t\t\t\t", size},
      {"Status:\t\t\t\t\t", status},
      {"Serial Number:\t\t\t\t", serial_number},
      {"Assigned:\t\t\t\t", assigned},
      {"Critical Warning:\t\t\t\t", critical_warning},
      {"Active Slot Count:\t\t", slot_count},
      {"Active Slot :\t\t\t\t", active_slot},
      {"Next Active Slot:\t\t", next_active_slot},
  });
}

// The first match wins, so a key must not occur in an earlier line of another meaning. Later
// colons stay: "Model: A:B" gives "A:B". A line without a colon is returned whole, and a key with
// nothing behind it looks the same as a missing one.
std::string PelloxDrive::findValue(std::string_view text, std::string_view key) {
  for (const std::string& line : Extensions::String::split(text, "\n"))
    if (line.find(key) != line.npos) return std::string(trimmed(line.substr(line.find(':') + 1)));
  return {};
}
