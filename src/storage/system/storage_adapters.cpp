#include "storage/system/storage_adapters.hpp"

#include <cstdio>

#include "base/native_raid_driver.hpp"
#include "base/text.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/device_handle.hpp"

namespace Interface::SysMod::Discovery {

namespace {

using Core::SysMod::DeviceField;
using Core::SysMod::Protocol;

template <class... Numbers>
std::string printed(const char* format, Numbers... numbers) {
  char text[32];
  std::snprintf(text, sizeof text, format, numbers...);
  return text;
}

void PerformNativeDriverDiscoveryFor(std::vector<std::string>& handles, const host::ManagementSignature& signature,
                                     Protocol protocol, const std::string& prefix) {
  Native_DriverInfo driver{};
  const unsigned expected = EnumerateStorageAdaptersViaNativeDriver(signature, driver);
  unsigned added = 0;
  for (std::size_t i = 0; expected != 0 && i < std::size(driver.adapters); ++i) {
    const Native_AdapterInfo& adapter = driver.adapters[i];
    if (!adapter.used()) continue;
    const std::string number = std::to_string(i);
    const std::string driver_name(field_text(driver.name));
    Core::SysMod::PropertyTable fields;
    fields[DeviceField::pci_id] = printed("%04X%04X", adapter.vendorId.value(), adapter.deviceId.value());
    fields[DeviceField::board_id] =
        printed("%04X%04X", adapter.subsystemVendorId.value(), adapter.subsystemDeviceId.value());
    fields[DeviceField::unique_key] = fields[DeviceField::adapter_name] = prefix + number;
    fields[DeviceField::node] = fields[DeviceField::device_index] = number;
    fields[DeviceField::slot] = "UNKNOWN";
    fields[DeviceField::status] = "OK";
    fields[DeviceField::driver] = fields[DeviceField::driver_description] = driver_name;
    fields[DeviceField::driver_version] = field_text(driver.version);
    fields[DeviceField::driver_capability] = "NO";
    fields[DeviceField::pci_location] = printed("%04x%02x%02x%02x", adapter.domain.value(), adapter.bus,
                                                adapter.deviceFunction >> 3, adapter.deviceFunction & 7);
    fields[DeviceField::adapter_description] = "Adapter: Microchip Technology";
    fields[DeviceField::protocol] = std::to_string(static_cast<unsigned>(protocol));
    fields[DeviceField::address] = "CISS:0000000000000000";
    fields[DeviceField::interface_kind] = "PCI";
    fields[DeviceField::device_type] = "ARRAY_CONTROLLER";
    handles.push_back(toDeviceInfo(fields));
    ++added;
  }
  Common::DebugLogger::Log(0x2000, "Adapters Expected = %u, Added = %u\n\n", expected, added);
}

}  // namespace

std::vector<std::string> arrayControllers() {
  std::vector<std::string> handles;
  PerformNativeDriverDiscoveryFor(handles, qnkaMgmtApiSig, Protocol::ESXnQNKA, "nqnka");
  PerformNativeDriverDiscoveryFor(handles, pqiMgmtApiSig, Protocol::ESXnPQI, "npqi");
  return handles;
}

}  // namespace Interface::SysMod::Discovery
