#include "storage/system/sis_adapters.hpp"

#include <optional>

#include "base/driver_record.hpp"
#include "base/search_gaps.hpp"
#include "base/sis_driver.hpp"
#include "base/text.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/adapter_entry.hpp"
#include "storage/system/open_device_node.hpp"
#include "storage/system/patience.hpp"
#include "storage/system/pci_devices.hpp"

namespace Interface::SysMod::Discovery {

namespace {

using Common::DebugLogger;
using Core::SysMod::DeviceField;
using Core::SysMod::OpenDeviceNode;
using Core::SysMod::PropertyTable;
using Core::SysMod::Protocol;

void log(const std::string& line) { DebugLogger::LogMessage(DebugLogger::adapters, line); }

constexpr const char *entries = "/proc/scsi/aacraid", *controller_name = "the controller ";

/// What the controller's firmware answers; none when it doesn't.
template <MadeOfBytes Answer>
std::optional<Answer> SendFIB2(OpenDeviceNode& node, std::uint16_t command, const std::string& path) {
  Sis_Fib fib;
  int error = 0;
  const auto ending = Core::SysMod::Patience().ask([&] {
    fib = {.command = command};
    error = SendIOCTL(node, static_cast<unsigned long>(SisIoctl::send_fib), driver_record(fib));
    return Core::SysMod::ending_of(error);
  });
  if (ending != Core::SysMod::Ending::answered) search_gaps::add(controller_name + path, unseen::all);
  if (error != 0) return std::nullopt;
  return record_at<Answer>(fib.data);
}

/// The firmware of some controllers doesn't tell where they take SCSI commands. There the system shows an enclosure
/// processor that stands for the controller. Both have the number of their host; a single controller needs none.
std::string address_of_virtual_processor(const std::string& host) {
  const bool is_single = host::machine().list_entries(entries).size() == 1;
  const std::string folder = "/sys/class/scsi_device/";
  for (const std::string& name : host::machine().list_entries("/sys/class/scsi_device")) {
    const auto tells = [&](const char* what, std::string_view begin) {
      return host::machine().read_entry(folder + name + "/device/" + what).value_or("").starts_with(begin);
    };
    const auto channel = name.find(':'), target = name.find(':', channel + 1);
    if (!tells("type", "13") || !tells("model", "Kestro Adapter") || target == name.npos) continue;
    if (!is_single && name.substr(0, channel) != host) continue;
    const auto number =
        static_cast<std::uint8_t>(leading_number<std::uint64_t>(std::string_view(name).substr(channel + 1)));
    const std::string address = "SCSI:" + std::to_string(number == 0 ? 0 : number - 1) + name.substr(target);
    log("Found virtual SEP with Address: " + address);
    return address;
  }
  return "";
}

/// Where the controller itself takes SCSI commands; empty when that can't be known.
std::string address_of(OpenDeviceNode& node, const std::string& path, const std::string& host) {
  const auto info = SendFIB2<Sis_AdapterInfo>(node, Sis_Fib::adapter_info, path);
  if (!info) {
    log("SendFIB Failed");
    return "";
  }
  if (!(info->features & 1)) {
    log("Supplemental adapter info flag not found");
    return address_of_virtual_processor(host);
  }
  const auto more = SendFIB2<Sis_SupplementalAdapterInfo>(node, Sis_Fib::supplemental_adapter_info, path);
  if (!more) {
    log("Error in supplemental adapter info FIB");
    return "";
  }
  const std::string place =
      std::to_string(more->bus) + ':' + std::to_string(more->target) + ':' + std::to_string(more->lun);
  log("Found SIS adapter at BTL:" + place);
  return place == "0:0:0" ? "" : "SCSI:" + place;
}

/// Completes what only the controller and its driver tell. False when the controller doesn't answer.
bool GetSISAdapterInfo(PropertyTable& fields, const std::string& host) {
  OpenDeviceNode node = OpenDeviceNode::at(fields[DeviceField::node]);
  if (!node.isOpen()) {
    log("Could not open device node");
    search_gaps::add_unopened(fields[DeviceField::node], node.error(), unseen::all);
    return false;
  }
  const std::string address = address_of(node, fields[DeviceField::node], host);
  if (address.empty()) return false;
  fields[DeviceField::address] = fields[DeviceField::parent_address] = address;
  Sis_Revision revision{};
  if (SendIOCTL(node, static_cast<unsigned long>(SisIoctl::revision_check), driver_record(revision)) == 0)
    fields[DeviceField::driver_version] = std::to_string(revision.major) + '.' + std::to_string(revision.minor) + '.' +
                                          std::to_string(revision.dash) + '.' + std::to_string(revision.build);
  else
    log("Error calling Rev. Check IOCTL");
  return true;
}

bool leads_to_device(const std::string& node) {
  const host::Link link = host::machine().link_at(node);
  if (link == host::Link::none) return false;
  const bool valid = link == host::Link::to_device_node;
  log("Node " + node + (valid ? " is a valid device node!" : " is not valid"));
  return valid;
}

}  // namespace

std::vector<std::string> sisAdapters(const std::function<bool(const PropertyTable&)>& mayDiscover) {
  std::vector<std::string> handles;
  unsigned listed = 0;
  for (const std::string& name : host::machine().list_entries(entries)) {
    const std::string number = std::to_string(listed++);  // entries that tell nothing count, too
    const std::string text = host::machine().read_entry(std::string(entries) + '/' + name).value_or("");
    if (text.empty()) continue;
    PropertyTable fields;
    identify(text, fields);
    std::string& board = fields[DeviceField::board_id];
    if (board.empty()) board = "90050565";
    if (!mayDiscover(fields)) continue;
    constexpr std::size_t version_width = 12;
    fields[DeviceField::driver_version] = trimmed(value_of(text, "Adaptec Raid Controller: ").substr(0, version_width));
    fields[DeviceField::driver] = "AACRAID";
    fields[DeviceField::driver_description] = "aacraid";
    const std::string node = fields[DeviceField::node] = "/dev/aac" + number;
    const host::Asking controller(controller_name + node);
    if (!leads_to_device(node)) continue;
    if (!GetSISAdapterInfo(fields, name)) {
      log("TestSISDeviceNode: Adapter fails!");
      continue;
    }
    log("TestSISDeviceNode: Adapter passes!");
    log("TestSISDeviceNode: Protocol Address: " + fields[DeviceField::address]);
    const auto device = pciDevice(board);
    fields[DeviceField::pci_location] = device ? device->location : "0000000000";
    fields[DeviceField::protocol] = std::to_string(static_cast<unsigned>(Protocol::SIS));
    fields[DeviceField::device_type] = "ARRAY_CONTROLLER";
    fields[DeviceField::status] = "OK";
    fields[DeviceField::serial_number] = "AAC" + number;
    fields[DeviceField::unique_key] = "/proc/driver/aacraid/" + number;
    fields[DeviceField::driver_capability] = "NO";
    handles.push_back(toDeviceInfo(fields));
  }
  return handles;
}

}  // namespace Interface::SysMod::Discovery
