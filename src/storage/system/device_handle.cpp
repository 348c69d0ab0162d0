#include "storage/system/device_handle.hpp"

#include <algorithm>

#include "base/text.hpp"

namespace Core::SysMod {
namespace {

constexpr std::string_view separator = "\r\n";

/// What stands before the separator. It is taken off the text, and the separator with it.
std::string_view take_until(std::string_view& text, std::string_view end) {
  const std::string_view taken = text.substr(0, text.find(end));
  text.remove_prefix(std::min(text.size(), taken.size() + end.size()));
  return taken;
}

std::optional<std::array<std::uint8_t, 8>> eight_bytes(std::string_view digits) {
  const auto number = digits.size() == 16 ? number_in<std::uint64_t>(digits, 16) : std::nullopt;
  if (!number) return std::nullopt;
  return std::bit_cast<std::array<std::uint8_t, 8>>(be64(*number));
}

/// "CSMI:", a phy, ":" and a SAS address: the last two as they stand, both empty in other forms.
struct CsmiParts {
  std::string_view phy, sas_address;
};
CsmiParts csmi_parts(std::string_view address) {
  if (!address.starts_with("CSMI:") || address.find(':', 5) == address.npos) return {};
  address.remove_prefix(5);
  const std::string_view phy = take_until(address, ":");
  return {phy, address};
}

}  // namespace

std::string toDeviceInfo(const PropertyTable& table) {
  std::string handle;
  for (std::string text : table.texts_) {
    std::erase(text, '\r');  // a driver's text must not begin a field of its own
    handle.append(text).append(separator);
  }
  handle.resize(handle.size() - separator.size());
  return handle;
}

PropertyTable toPropertyTable(std::string_view handle) {
  PropertyTable table;
  for (std::string& text : table.texts_) text = take_until(handle, separator);
  return table;
}

std::string_view device_field(std::string_view handle, DeviceField field) {
  for (auto before = static_cast<std::size_t>(field); before > 0; --before) take_until(handle, separator);
  return take_until(handle, separator);
}

Protocol getDeviceProtocol(std::string_view handle) {
  return Protocol{number_in<std::uint16_t>(device_field(handle, DeviceField::protocol)).value_or(0)};
}

std::string device_in_words(std::string_view address) {
  const std::string_view on_sas = csmi_parts(address).sas_address;
  return on_sas.empty() ? "the device at " + std::string(address)
                        : "the device with SAS address " + std::string(on_sas);
}

std::string place_in_words(std::string_view handle) {
  // An NVMe drive has its adapter for itself, and the PCI address in the handle is none.
  if (device_field(handle, DeviceField::interface_kind) == "NVME")
    return "the adapter " + std::string(device_field(handle, DeviceField::adapter_name));
  const std::string_view type = device_field(handle, DeviceField::device_type);
  const bool is_sas_adapter = type == "CSMI_HBA", is_on_adapter = getDeviceProtocol(handle) == Protocol::CSMI;
  std::string words;
  if (type != "ARRAY_CONTROLLER" && !is_sas_adapter)
    words = device_in_words(device_field(handle, DeviceField::address)) + " behind ";
  if (is_sas_adapter || is_on_adapter)
    return words + "the adapter " + std::string(device_field(handle, DeviceField::node));
  words += "the controller " + std::string(device_field(handle, DeviceField::unique_key));
  const std::string location = lower_case(device_field(handle, DeviceField::pci_location));
  if (location.size() != 10) return words;
  return words + " at PCI address " + location.substr(0, 4) + ':' + location.substr(4, 2) + ':' +
         location.substr(6, 2) + '.' + location.substr(9);
}

std::string getDeviceUniqueKey(std::string_view handle) {
  return std::string(device_field(handle, DeviceField::unique_key));
}

std::uint16_t getDeviceIndex(std::string_view handle) {
  return number_in<std::uint16_t>(device_field(handle, DeviceField::device_index)).value_or(0);
}

std::uint16_t getDeviceType(std::string_view handle) {
  const std::string_view type = device_field(handle, DeviceField::device_type);
  return type == "PHYSICAL_DRIVE" ? 0 : type == "TAPE_DRIVE" ? 1 : type == "EXPANDER" ? 5 : type == "SEP" ? 6 : 8;
}

std::string getSasAddress(std::string_view handle) {
  const std::string_view address = device_field(handle, DeviceField::address);
  return std::string(address.starts_with("CISS:") ? address.substr(5) : csmi_parts(address).sas_address);
}

SasAddress getSasAddressBytes(std::string_view handle) {
  return eight_bytes(getSasAddress(handle)).value_or(SasAddress{});
}

std::string getParentSasAddress(std::string_view handle) {
  return std::string(csmi_parts(device_field(handle, DeviceField::parent_address)).sas_address);
}

std::uint16_t getPhyIdentifier(std::string_view handle) {
  return number_in<std::uint8_t>(csmi_parts(device_field(handle, DeviceField::address)).phy).value_or(0);
}

std::uint16_t getParentPhyIdentifier(std::string_view handle) {
  return number_in<std::uint8_t>(csmi_parts(device_field(handle, DeviceField::parent_address)).phy).value_or(0);
}

std::uint16_t getDeviceBusIndex(std::string_view handle) {
  const std::string_view address = device_field(handle, DeviceField::address);
  if (!address.starts_with("CISS:")) return 0;
  const LunAddress lun = lun_address(address).value_or(LunAddress{});
  const bool logical = device_field(handle, DeviceField::device_type).ends_with("_LOGICAL_DEVICE");
  return logical ? lun[2] : lun[3] & 0x3F;
}

bool isSameDevice(std::string_view a, std::string_view b) {
  const auto same = [&](DeviceField field) { return device_field(a, field) == device_field(b, field); };
  return same(DeviceField::unique_key) && same(DeviceField::address);
}

std::optional<CSMIAddress> csmi_address(std::string_view address) {
  const auto [phy_digits, sas_digits] = csmi_parts(address);
  const auto phy = number_in<std::uint8_t>(phy_digits);
  const auto sas_address = eight_bytes(sas_digits);
  if (!phy || !sas_address) return std::nullopt;
  return CSMIAddress{*phy, *sas_address};
}

std::optional<ScsiAddress> scsi_address(std::string_view address) {
  if (!address.starts_with("SCSI:")) return std::nullopt;
  address.remove_prefix(5);
  const auto bus = number_in<std::uint8_t>(take_until(address, ":"));
  const auto target = number_in<std::uint8_t>(take_until(address, ":"));
  const auto lun = number_in<std::uint8_t>(address);
  if (!bus || !target || !lun) return std::nullopt;
  return ScsiAddress{*bus, *target, *lun};
}

std::optional<LunAddress> lun_address(std::string_view address) {
  if (address.starts_with("CISS:")) return eight_bytes(address.substr(5));
  const auto drive = address.starts_with("BMIC:") ? number_in<std::uint16_t>(address.substr(5)) : std::nullopt;
  if (!drive) return std::nullopt;
  return LunAddress{static_cast<std::uint8_t>(*drive), static_cast<std::uint8_t>(*drive >> 8), 0, 0x40};
}

}  // namespace Core::SysMod
