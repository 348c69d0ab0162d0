// Finds the drives that no RAID controller stands before. One on the expander of an enclosure hangs on the enclosure,
// every other one on its adapter.
#include <set>

#include "base/text.hpp"
#include "storage/operations/discover/adapter_enclosures.hpp"
#include "storage/operations/operation.hpp"
#include "storage/operations/read/adapter_drive.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/host_bus_adapter.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/schema/storage_system.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/host_bus_adapters.hpp"
#include "storage/system/physical_devices.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::SysMod::DeviceField;
using Schema::HostBusAdapter;
using Schema::NonKestroArrayPhysicalDrive;
using Schema::StorageEnclosure;

/// The drives that some road has led to already. Their ports have addresses of their own. Where one was found before
/// this look at the host doesn't count: it may have moved.
class KnownDrives {
 public:
  explicit KnownDrives(Core::Device& parent) {
    const auto root = Core::findUp<Schema::ModRoot>(parent);
    if (!root) return;
    for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(*root))
      if (!drive->isAwaited()) add(*drive);
    for (const auto& drive : Core::findDown<NonKestroArrayPhysicalDrive>(*root))
      if (!drive->isAwaited()) add(*drive);
  }

  /// False when it was there. One that hides its serial number is always a new one.
  bool add(const Core::Device& drive) {
    constexpr std::size_t shown = 24;  // characters of a model by SCSI: a controller can tell more
    const std::string_view serial = trimmed(drive.getValueFor(ATTR_NAME_SERIAL_NUMBER)),
                           model = drive.getValueFor(ATTR_NAME_DRIVE_MODEL);
    return serial.empty() || drives_.emplace(serial, trimmed(model.substr(0, shown))).second;
  }

 private:
  std::set<std::pair<std::string, std::string>> drives_;
};

void receive_sas_drive(Core::Device& parent, const std::string& handle, KnownDrives& known) {
  const auto drive = std::make_shared<NonKestroArrayPhysicalDrive>(handle, handle);
  if (readSasDrive(*drive) && known.add(*drive)) parent.receive(drive);
}

/// A disk of the host, by what the host calls it.
bool read_volume(HostBusAdapter& adapter, NonKestroArrayPhysicalDrive& drive) {
  const std::string_view kind =
      Core::SysMod::device_field(drive.ConcreteSCSIDevice::handle(), DeviceField::interface_kind);
  if (kind == "NVME" || adapter.hasAttributeAndIs(ATTR_NAME_ADAPTER_TYPE, ATTR_VALUE_ADAPTER_TYPE_NVME))
    return readNvmeDrive(adapter, drive);
  if (kind == "SCSI") return readSasDrive(drive);
  return (kind == "SCSIPT" || kind == "ATA") && readSataDrive(drive);
}

void discover_behind_adapter(HostBusAdapter& adapter) {
  KnownDrives known(adapter);
  std::set<std::string> in_enclosures;
  for (const auto& enclosure : Core::findDown<StorageEnclosure>(adapter))
    in_enclosures.insert(enclosure->onExpander.drives.begin(), enclosure->onExpander.drives.end());
  if (adapter.hasAttributeAndIs(ATTR_NAME_ADAPTER_TYPE, ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA)) {
    for (const std::string& handle : adapter.physicalDevices())
      if (Core::SysMod::getDeviceType(handle) == PHYSICAL_DRIVE && !in_enclosures.contains(handle))
        receive_sas_drive(adapter, handle, known);
    return;
  }
  for (const std::string& volume : Interface::SysMod::Discovery::storageVolumes(adapter.handle())) {
    const auto drive = std::make_shared<NonKestroArrayPhysicalDrive>(volume, adapter.handle());
    if (read_volume(adapter, *drive) && known.add(*drive)) adapter.receive(drive);
  }
}

void discover_in_enclosure(StorageEnclosure& enclosure) {
  if (enclosure.onExpander.drives.empty()) return;
  KnownDrives known(enclosure);
  for (const std::string& handle : enclosure.onExpander.drives) receive_sas_drive(enclosure, handle, known);
}

/// A drive that is looked at by itself may have been pulled since it was found. Where the adapter gives out the
/// addresses, another one may answer in its place.
void look_again(NonKestroArrayPhysicalDrive& drive, const DeviceOperation& operation) {
  const auto adapter = Core::findUp<HostBusAdapter>(drive);
  if (!adapter || operation.getOperationContext().sourceDeviceId != drive.toString()) return;
  const std::string& handle = drive.ConcreteSCSIDevice::handle();
  const bool is_volume = is_no_sas_adapter(*adapter);
  const auto found = std::make_shared<NonKestroArrayPhysicalDrive>(handle, is_volume ? adapter->handle() : handle);
  const bool answers = is_volume ? read_volume(*adapter, *found) : readSasDrive(*found);
  if (answers && found->hasAttribute(ATTR_NAME_SERIAL_NUMBER) == drive.hasAttribute(ATTR_NAME_SERIAL_NUMBER))
    drive.pParent()->receive(found);
  else
    drive.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_UNKNOWN);
}

/// Other libraries speak to these adapters.
template <const char* Name>
bool is_called(Core::Device& device) {
  const auto system = Schema::storageSystemFinder(device);
  return system && upper_case(system->getValueFor(ATTR_NAME_MARKETING_NAME)).find(Name) != std::string::npos;
}
constexpr char megaraid[] = "MEGARAID", perc[] = "PERC";

/// A SAS adapter never tells its identifiers.
bool lacks_identifiers(Core::Device& device) {
  const auto system = Schema::storageSystemFinder(device);
  return system && system->hasAttribute(ATTR_NAME_MARKETING_NAME) &&
         !device.hasAttributeAndIs(ATTR_NAME_ADAPTER_TYPE, ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA) &&
         (device.hasAttributeAndIs(ATTR_NAME_SUBSYSTEM_ID, "0") || device.hasAttributeAndIs(ATTR_NAME_DEVICE_ID, "0"));
}

const Core::OperationRows rows = {
    {OPERATION_DISCOVER_NON_KESTROARRAY_PHYSICAL_DRIVES,
     Kind::discover,
     on<discover_behind_adapter, discover_in_enclosure, look_again>,
     {{is_called<megaraid>, ATTR_VALUE_UNAVAILABLE_REASON_NOT_SUPPORTED,
       "VANTLEAPI doesn't know how to talk to MegaRAID controllers"},
      {is_called<perc>, ATTR_VALUE_UNAVAILABLE_REASON_NOT_SUPPORTED,
       "VANTLEAPI doesn't know how to talk to PERC controllers"},
      {lacks_identifiers, ATTR_VALUE_UNAVAILABLE_REASON_NOT_SUPPORTED, "The HBA was not correctly discovered"}}}};

}  // namespace

}  // namespace Operations
