#include "storage/system/host_bus_adapters.hpp"

#include <algorithm>
#include <array>

#include "base/nvme_data.hpp"
#include "base/search_gaps.hpp"
#include "base/text.hpp"
#include "storage/common/conversion.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/csmi_command_handler.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/nvme_management.hpp"

namespace Interface::SysMod::Discovery {

namespace {

using Common::DebugLogger;
using Core::SysMod::CSMICommandHandler;
using Core::SysMod::device_field;
using Core::SysMod::DeviceField;
using Core::SysMod::Ending;
using Core::SysMod::PropertyTable;
using Core::SysMod::Protocol;

std::string pci_location(std::uint8_t bus, std::uint8_t device, std::uint8_t function) {
  return "0000" + Conversion::hexToString(bus) + Conversion::hexToString(device) + Conversion::hexToString(function);
}

std::string revision(const le16 (&parts)[4], char third = '.') {
  return std::to_string(parts[0]) + '.' + std::to_string(parts[1]) + third + std::to_string(parts[2]) + '.' +
         std::to_string(parts[3]);
}

void add_sas_adapters(std::vector<std::string>& handles) {
  for (unsigned number = 0; number < 256; ++number) {
    const std::string path = "/dev/mpt2ctl:" + std::to_string(number);
    auto node = Core::SysMod::OpenDeviceNode::at(path);
    if (!node.isOpen()) {
      search_gaps::add_unopened(path, node.error(), unseen::sas_and_sata_drives | unseen::processors);
      continue;
    }
    const std::string name = "the adapter " + path;
    const host::Asking adapter(name);
    std::optional<Csmi_ControllerConfiguration> configuration;
    const Ending ending = Core::SysMod::Patience().ask([&, told = Ending::failed]() mutable {
      configuration = CSMICommandHandler::SendHBAControllerConfigCommand(node, &told);
      return told;
    });
    if (ending != Ending::answered) search_gaps::add(name, unseen::only_itself);  // perhaps there is none
    if (!configuration) continue;
    PropertyTable fields;
    fields[DeviceField::device_type] = "CSMI_HBA";
    fields[DeviceField::pci_location] =
        pci_location(configuration->pciBus, configuration->pciDevice, configuration->pciFunction);
    fields[DeviceField::node] = path;
    if (constexpr std::uint16_t none = 0xFFFF; configuration->slot != none)
      fields[DeviceField::slot] = "S:" + std::to_string(configuration->slot);
    fields[DeviceField::serial_number] = field_text(configuration->serialNumber);
    fields[DeviceField::firmware_version] = revision(configuration->firmwareRevision, '-');
    fields[DeviceField::bios_version] = revision(configuration->biosRevision, '-');
    if (const auto driver = CSMICommandHandler::SendDriverInfoCommand(node))
      fields[DeviceField::driver_version] = revision(driver->revision);
    fields[DeviceField::status] = "OK";
    constexpr std::uint32_t good = 1;
    if (const auto told = CSMICommandHandler::SendControllerStatusCommand(node); told && told->status != good)
      DebugLogger::Log(DebugLogger::roads, "The adapter %s tells status %u", path.c_str(), told->status.value());
    // Several nodes can lead to one adapter.
    const auto is_same = [&](const std::string& handle) {
      return device_field(handle, DeviceField::pci_location) == fields[DeviceField::pci_location] &&
             device_field(handle, DeviceField::serial_number) == fields[DeviceField::serial_number];
    };
    if (trimmed(fields[DeviceField::serial_number]).empty() || std::ranges::none_of(handles, is_same))
      handles.push_back(toDeviceInfo(fields));
  }
}

void add_nvme_adapters(std::vector<std::string>& handles) {
  if (Nvme_GetAdapterList(adapterList) != 0) return;
  std::uint8_t number = 0;
  for (const Nvme_AdapterEntry& entry : adapterList.adapters()) {
    const std::string name(field_text(entry.name));
    const std::string words = "the adapter " + name;
    const host::Asking adapter(words);
    PropertyTable fields;
    fields[DeviceField::device_type] = "NVME_DEVICE";
    for (const DeviceField same : {DeviceField::node, DeviceField::unique_key, DeviceField::adapter_name})
      fields[same] = name;
    fields[DeviceField::adapter_description] = "Adapter: Intel Corporation";
    fields[DeviceField::interface_kind] = "NVME";
    fields[DeviceField::pci_id] = fields[DeviceField::board_id] = "00000000";
    fields[DeviceField::unread_2] = "0000";
    fields[DeviceField::pci_location] = pci_location(0, number++, 0);
    fields[DeviceField::driver] = fields[DeviceField::driver_description] = "nvme";
    fields[DeviceField::status] = "OK";
    fields[DeviceField::driver_capability] = "NO";
    fields[DeviceField::slot] = "UNKNOWN";
    const auto session = Nvme_Open(adapterList, name);
    std::array<std::uint8_t, 4096> data{};
    const bool answers = session && Nvme_IdentifyController(*session, data);
    if (!answers) search_gaps::add(words, unseen::only_itself);
    if (!session) continue;
    if (answers) {
      const auto controller = record_at<NvmeControllerData>(data);
      fields[DeviceField::pci_id] = Conversion::hexToString(controller.vendor.value());
      fields[DeviceField::board_id] = Conversion::hexToString(controller.subsystemVendor.value());
      fields[DeviceField::serial_number] = fields[DeviceField::volume_id] = field_text(controller.serialNumber);
    }
    handles.push_back(toDeviceInfo(fields));
  }
}

}  // namespace

std::vector<std::string> hostBusAdapters() {
  std::vector<std::string> handles;
  add_sas_adapters(handles);
  add_nvme_adapters(handles);
  return handles;
}

std::vector<std::string> storageVolumes(const std::string& adapter) {
  const PropertyTable above = Core::SysMod::toPropertyTable(adapter);
  if (above[DeviceField::device_type] != "NVME_DEVICE") return {};
  PropertyTable volume;
  for (const DeviceField same : {DeviceField::adapter_name, DeviceField::node, DeviceField::volume_id})
    volume[same] = above[DeviceField::adapter_name];
  volume[DeviceField::protocol] = std::to_string(static_cast<unsigned>(Protocol::SCSI));
  volume[DeviceField::interface_kind] = "NVME";
  return {toDeviceInfo(volume)};
}

StorageVolumeInformation GetStorageVolumeInformation(const std::string& /*volume*/) { return {}; }

std::vector<StorageExtentInfo> storageExtents(const std::string& /*volume*/) { return {}; }

}  // namespace Interface::SysMod::Discovery
