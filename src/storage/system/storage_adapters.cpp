#include "storage/system/storage_adapters.hpp"

#include <algorithm>
#include <cstdio>
#include <sstream>

#include "base/driver_record.hpp"
#include "base/legacy_raid_driver.hpp"
#include "base/native_raid_driver.hpp"
#include "base/search_gaps.hpp"
#include "base/text.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/adapter_entry.hpp"
#include "storage/system/command_gate.hpp"
#include "storage/system/open_device_node.hpp"
#include "storage/system/scsi_command_handler.hpp"
#include "storage/system/sis_adapters.hpp"

namespace Interface::SysMod::Discovery {

namespace {

using Common::DebugLogger;
using Core::SysMod::DeviceField;
using Core::SysMod::OpenDeviceNode;
using Core::SysMod::PropertyTable;
using Core::SysMod::Protocol;

constexpr std::string_view array_controller = "ARRAY_CONTROLLER";

/// Tells the log how a driver answered, so that an empty list of controllers can be explained.
template <class... Answer>
void log_road(std::string_view road, const Answer&... answer) {
  if (!DebugLogger::QueryIsLoggable(DebugLogger::roads)) return;
  std::ostringstream line;
  line << "Asked " << road << " for controllers: ";
  (line << ... << answer);
  DebugLogger::LogMessage(DebugLogger::roads, line.str(), false);
}

template <class... Numbers>
std::string printed(const char* format, Numbers... numbers) {
  char text[64];
  std::snprintf(text, sizeof text, format, numbers...);
  return text;
}

PropertyTable controller_behind(Protocol protocol, std::string_view driver, const std::string& unique_key) {
  PropertyTable fields;
  fields[DeviceField::unique_key] = unique_key;
  fields[DeviceField::slot] = "UNKNOWN";
  fields[DeviceField::status] = "OK";
  fields[DeviceField::driver] = driver;
  fields[DeviceField::protocol] = std::to_string(static_cast<unsigned>(protocol));
  fields[DeviceField::address] = "CISS:0000000000000000";
  fields[DeviceField::device_type] = array_controller;
  return fields;
}

/// Up to the end mark, or the first characters where there is none.
std::string_view up_to(std::string_view end, std::string_view text, std::size_t otherwise) {
  text = trimmed(text);
  const auto at = text.find(end);
  return trimmed(text.substr(0, at != text.npos ? at : otherwise));
}

/// Completes what only the driver's node tells. False when it can't be opened.
bool ProcessCandidateKestroArray(PropertyTable& fields) {
  const host::Asking controller(Core::SysMod::place_in_words(toDeviceInfo(fields)));
  OpenDeviceNode node = OpenDeviceNode::at(fields[DeviceField::node]);
  if (!node.isOpen()) {
    search_gaps::add_unopened(fields[DeviceField::node], node.error(), unseen::all);
    return false;
  }
  const auto tells = [&](LegacyIoctl question, auto& answer) {
    return SendIOCTL(node, static_cast<unsigned long>(question), driver_record(answer)) == 0;
  };

  le32 version;
  if (std::string& text = fields[DeviceField::driver_version];
      text.empty() && tells(LegacyIoctl::driver_version, version)) {
    text = fields[DeviceField::driver_description] == "smartpqi"
               ? printed("%u.%u.%u", version >> 28, version >> 24 & 0xF, version >> 16 & 0xFF)
               : printed("%u.%u.0.%u", version >> 16, version >> 8 & 0xFF, version & 0xFF);
  }
  Legacy_PciInfo pci{};
  if (tells(LegacyIoctl::pci_info, pci))
    fields[DeviceField::pci_location] =
        printed("%04X%02X%02X%02X", pci.domain.value(), pci.bus, pci.deviceFunction >> 3, pci.deviceFunction & 7);

  constexpr std::size_t header = 4;
  constexpr std::uint32_t detail_timeout = 1;  // seconds
  constexpr std::uint8_t inquire_serial_number[] = {0x12, 1, 0x80, 0, 96, 0};
  std::array<std::uint8_t, 96> page{};
  Command::SCSIRequest request;
  request.transferType = Command::EnTransferType::In;
  request.timeout = detail_timeout;
  request.cdb = inquire_serial_number;
  request.data = page;
  if (Core::SysMod::SCSICommandHandler::SendSCSICommand(
          node, {.protocol = Protocol::SCSI, .deviceType = array_controller}, request) &&
      request.good()) {
    const std::string_view text(reinterpret_cast<const char*>(&page[header]), page.size() - header);
    fields[DeviceField::serial_number] = trimmed(text.substr(0, page[3]));
  }
  return true;
}

/// What a driver's entry says of its controller.
void read_entry(std::string_view text, bool tells_driver, PropertyTable& fields) {
  constexpr std::size_t version_width = 5;
  identify(text, fields);
  fields[DeviceField::firmware_version] = value_of(text, "Firmware Version:").substr(0, version_width);
  if (!tells_driver) return;
  fields[DeviceField::driver_description] = up_to("Driver", value_of(text, "Driver Version: "), 8);
  fields[DeviceField::driver_version] = up_to(")", value_of(text, "Driver (v"), 12);
}

void add_listed(std::vector<std::string>& handles, const AdapterFilter& mayDiscover) {
  for (const std::string driver : {"zciss", "qnka", "qnvka", "qndka"}) {
    const bool oldest = driver == "zciss";
    const std::string folder = "/proc/driver/" + driver;
    unsigned listed = 0;
    for (const std::string& name : host::machine().list_entries(folder)) {
      if (!name.starts_with(driver)) continue;
      ++listed;
      PropertyTable fields = controller_behind(Protocol::CISS, driver, name);
      read_entry(host::machine().read_entry(folder + '/' + name).value_or(""), !oldest, fields);
      if (!mayDiscover(fields)) continue;
      fields[DeviceField::node] = oldest ? "/dev/zciss-c" + name.substr(driver.size()) + "d0" : "/dev/" + name;
      if (ProcessCandidateKestroArray(fields))
        handles.push_back(toDeviceInfo(fields));
      else
        log_road(fields[DeviceField::node], "it can't be opened");
    }
    log_road(folder, listed, " listed");
  }
}

void PerformNativeDriverDiscoveryFor(std::vector<std::string>& handles, const AdapterFilter& mayDiscover,
                                     const host::ManagementSignature& signature, Protocol protocol,
                                     const std::string& prefix) {
  const host::Asking its_driver("the driver " + prefix);
  Native_DriverInfo driver{};
  int error = 0;
  const unsigned expected = EnumerateStorageAdaptersViaNativeDriver(signature, driver, error);
  if (error == 0)
    log_road(signature.name, expected, " listed");
  else
    log_road(signature.name, "no answer, status ", error);
  unsigned added = 0;
  for (std::size_t i = 0; expected != 0 && i < std::size(driver.adapters); ++i) {
    const Native_AdapterInfo& adapter = driver.adapters[i];
    if (!adapter.used()) continue;
    const std::string number = std::to_string(i);
    PropertyTable fields = controller_behind(protocol, field_text(driver.name), prefix + number);
    fields[DeviceField::pci_id] = printed("%04X%04X", adapter.vendorId.value(), adapter.deviceId.value());
    fields[DeviceField::board_id] =
        printed("%04X%04X", adapter.subsystemVendorId.value(), adapter.subsystemDeviceId.value());
    fields[DeviceField::node] = fields[DeviceField::device_index] = number;
    fields[DeviceField::driver_description] = fields[DeviceField::driver];
    fields[DeviceField::driver_version] = field_text(driver.version);
    fields[DeviceField::driver_capability] = "NO";
    fields[DeviceField::pci_location] = printed("%04x%02x%02x%02x", adapter.domain.value(), adapter.bus,
                                                adapter.deviceFunction >> 3, adapter.deviceFunction & 7);
    fields[DeviceField::adapter_name] = fields[DeviceField::unique_key];
    fields[DeviceField::adapter_description] = "Adapter: Microchip Technology";
    fields[DeviceField::interface_kind] = "PCI";
    if (!mayDiscover(fields)) continue;
    handles.push_back(toDeviceInfo(fields));
    ++added;
  }
  DebugLogger::Log(DebugLogger::adapters, "Adapters Expected = %u, Added = %u\n\n", expected, added);
}

}  // namespace

std::vector<std::string> arrayControllers(const AdapterFilter& mayDiscover) {
  std::vector<std::string> handles;
  add_listed(handles, mayDiscover);
  const std::vector<std::string> older = sisAdapters(mayDiscover);
  handles.insert(handles.end(), older.begin(), older.end());
  const std::string folder = "/proc/scsi/aacraid";
  log_road(folder, host::machine().list_entries(folder).size(), " listed, ", older.size(), " found");
  PerformNativeDriverDiscoveryFor(handles, mayDiscover, qnkaMgmtApiSig, Protocol::ESXnQNKA, "nqnka");
  PerformNativeDriverDiscoveryFor(handles, mayDiscover, pqiMgmtApiSig, Protocol::ESXnPQI, "npqi");
  if (Core::SysMod::GetCommandCacheState()) std::ranges::for_each(handles, Core::SysMod::InsertCacheState);
  return handles;
}

}  // namespace Interface::SysMod::Discovery
