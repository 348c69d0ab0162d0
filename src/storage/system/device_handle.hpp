// The device handle: one text that names a device and says how commands reach it. Discovery writes it, the devices of
// the tree keep it, and every command begins with it. Its 28 fields are joined by CR LF.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/ciss_command.hpp"
#include "base/csmi_driver.hpp"

namespace Core::SysMod {

/// The fields by their place.
enum class DeviceField : std::size_t {
  pci_id,    ///< vendor and device, 8 hex digits
  board_id,  ///< vendor and device of the subsystem, 8 hex digits
  unread_2,
  unique_key,  ///< the same for an adapter and all that is reached through it
  node,        ///< path of the device node, the number of an adapter of a native driver, or an NVMe adapter's name
  slot,        ///< where the adapter is: "S:" and a number, another letter and what its machine tells, or "UNKNOWN"
  serial_number,
  firmware_version,
  bios_version,
  status,  ///< "OK", or why the adapter can't be used: "OFFLINE", "FAILED:1A" and so on
  unread_10,
  driver,
  driver_description,
  driver_version,
  driver_capability,  ///< "YES", "YES:ENABLED" or "NO"
  pci_location,       ///< domain (4 hex digits), bus, device and function (2 each)
  adapter_name,
  adapter_description,
  volume_id,     ///< of a logical device; of NVMe adapters the serial number, of their volumes the name
  device_index,  ///< decimal: the number by which the controller knows the device
  protocol,      ///< decimal: a Protocol
  address,  ///< "CISS:" and a LUN address, "CSMI:", a phy, ":" and a SAS address, "BMIC:" and a number, or "SCSI:" and
            ///< a bus, a target and a LUN
  interface_kind,  ///< "PCI", "NVME", "SCSI", "SCSIPT", "ATA" or "RAID"
  device_type,     ///< "ARRAY_CONTROLLER", "PHYSICAL_DRIVE", "EXPANDER" and so on
  parent_address,  ///< of the device through which this one is reached
  volume_model,
  volume_in_use,  ///< "YES" or "NO"
  ide_channel,    ///< of an adapter that has several
};

/// The road that commands take to a device.
enum class Protocol : std::uint16_t {
  CISS = 0,      ///< a KestroArray controller through the node of its legacy driver
  CISS_PQI = 1,  ///< the same for a PQI controller
  SIS = 2,       ///< an older RAID controller through the node of the aacraid driver
  CSMI = 3,      ///< behind a SAS host bus adapter
  CSMI_PQI = 4,
  SCSI = 5,      ///< a node that takes SCSI commands itself
  ESXnQNKA = 7,  ///< a KestroArray controller through its native driver
  ESXnPQI = 8,   ///< the same for a PQI controller
  SPT_NONE = 9,  ///< no road: a drive that its controller doesn't show
};

/// A handle taken apart, for whoever puts one together.
class PropertyTable {
 public:
  std::string& operator[](DeviceField field) { return texts_[static_cast<std::size_t>(field)]; }
  const std::string& operator[](DeviceField field) const { return texts_[static_cast<std::size_t>(field)]; }
  bool operator==(const PropertyTable&) const = default;

 private:
  std::array<std::string, 28> texts_;
  friend std::string toDeviceInfo(const PropertyTable&);
  friend PropertyTable toPropertyTable(std::string_view);
};

std::string toDeviceInfo(const PropertyTable& table);
PropertyTable toPropertyTable(std::string_view handle);

/// One field, looked at in place: it lives as long as the handle's text. Empty where the handle doesn't reach it.
std::string_view device_field(std::string_view handle, DeviceField field);
Protocol getDeviceProtocol(std::string_view handle);

/// What a person finds the device by: "the controller nqnka0 at PCI address 0000:0b:00.0", or "the device at
/// CISS:0000000000000001 behind" it, or "the adapter vmhba1" of an NVMe drive. The driver's name and the adapter's
/// number make one word.
std::string place_in_words(std::string_view handle);
/// The first of these words, from the address alone.
std::string device_in_words(std::string_view address);

// What a field lacks or has in another form reads as empty or 0.
std::string getDeviceUniqueKey(std::string_view handle);
std::uint16_t getDeviceIndex(std::string_view handle);
/// 0 physical drive, 1 tape drive, 5 expander, 6 enclosure processor, 8 anything else.
std::uint16_t getDeviceType(std::string_view handle);
/// The digits of a SAS address, or of the LUN address of a device behind an array controller.
std::string getSasAddress(std::string_view handle);
SasAddress getSasAddressBytes(std::string_view handle);
std::string getParentSasAddress(std::string_view handle);
std::uint16_t getPhyIdentifier(std::string_view handle);
std::uint16_t getParentPhyIdentifier(std::string_view handle);
/// The bus of a device behind an array controller.
std::uint16_t getDeviceBusIndex(std::string_view handle);
/// Whether both handles have the same unique key and the same address.
bool isSameDevice(std::string_view a, std::string_view b);

/// A device behind a SAS host bus adapter: the adapter's phy that leads to it, and its SAS address.
struct CSMIAddress {
  std::uint8_t phy = 0;
  SasAddress sasAddress{};
};

/// A device as a SCSI host numbers it.
struct ScsiAddress {
  std::uint8_t bus = 0, target = 0, lun = 0;
};

// An address field taken apart; none when it has another form.
std::optional<CSMIAddress> csmi_address(std::string_view address);
std::optional<ScsiAddress> scsi_address(std::string_view address);
/// "CISS:" with a LUN address, or "BMIC:" with the number of a logical drive.
std::optional<LunAddress> lun_address(std::string_view address);

}  // namespace Core::SysMod
