#include "engine/hal/flash_device.hpp"

#include <initializer_list>
#include <string_view>
#include <utility>

#include "base/payloads.hpp"
#include "base/text.hpp"
#include "engine/hal/ata_revision.hpp"
#include "engine/hal/system_interface.hpp"
#include "engine/runtime/ask_until.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/lab_data.hpp"
#include "engine/runtime/version.hpp"

namespace hal {

bool FlashDeviceBase::setFlashType(FlashType type, bool force) {
  const bool supported = supportFlashType(type);
  if (supported || force) flash_type_ = type;
  return supported;
}

std::int64_t FlashDeviceBase::write(const void* data, std::size_t size) {
  log_.append(static_cast<const char*>(data), size);
  return static_cast<std::int64_t>(size);
}

std::string FlashDeviceBase::toStr() const {
  std::string text = DeviceBase::toStr();
  if (!log_.empty()) text += "\tLog:\n\t  " + Extensions::String::replaceAll(log_, "\n", "\n\t  ") + "\n";
  return text;
}

std::string FlashDeviceBase::toStr(FlashType type) {
  if (type == FlashType::ndu) return "NDU";
  return type == FlashType::deferred ? "Deferred" : "Unknown";
}

namespace FlashDevice {
namespace {

struct Interface {
  std::string_view value;
  Disk::ProtocolType protocol;
  Disk::DiskType type;
};

constexpr Interface interfaces[] = {
    {names::ATTR_VALUE_INTERFACE_SATA, Disk::ProtocolSATA, Disk::DiskNonSSD},
    {names::ATTR_VALUE_INTERFACE_SATA_SSD, Disk::ProtocolSATA, Disk::DiskSSD},
    {names::ATTR_VALUE_INTERFACE_SAS, Disk::ProtocolSAS, Disk::DiskNonSSD},
    {names::ATTR_VALUE_INTERFACE_SAS_SSD, Disk::ProtocolSAS, Disk::DiskSSD},
    {names::PhysicalDriveAttrInterfaceValueNVME, Disk::ProtocolNVMe, Disk::DiskSSD},
    {names::ATTR_VALUE_INTERFACE_NVME_SSD, Disk::ProtocolNVMe, Disk::DiskSSD},
};

/// A mode of WRITE BUFFER, and what a drive that has it says.
struct Mode {
  std::uint8_t mode;
  std::uint8_t flags;
};

constexpr Mode mode_05{0x05, _WriteBufferModes::mode_05};
constexpr Mode mode_07{0x07, _WriteBufferModes::mode_07};
constexpr Mode mode_0d{0x0d, _WriteBufferModes::mode_0d | _WriteBufferModes::deferred};
constexpr Mode mode_0e{0x0e, _WriteBufferModes::mode_0e | _WriteBufferModes::deferred};
constexpr std::initializer_list<Mode> sas_modes = {mode_07, mode_0e, mode_05, mode_0d};
constexpr std::initializer_list<Mode> nvme_modes = {mode_0e, mode_05};
constexpr std::initializer_list<Mode> other_modes = {mode_07, mode_0e, mode_0d, mode_05};

/// What a drive's inquiry data says of the standard that it follows (SPC-3 to SPC-5) ...
constexpr std::string_view spc3 = "5", spc4 = "6", spc5 = "7";
/// ... and of when firmware that was sent without activation takes effect.
constexpr std::string_view activation_untold = "0", activates_at_once = "1", activates_after_reset = "2";

/// Only the last four characters of a whole revision tell the version. Shorter ones are padded at either end.
bool is_revision(std::string_view revision, std::string_view version) {
  const std::string expected = last_four(version);
  return last_four(revision).starts_with(expected) || (revision.size() < 8 && revision.starts_with(expected));
}

/// A port that hands its drives to the host, or is about to, leaves the controller no way to them.
bool bypasses_controller(const DeviceBase& port, bool unassigned_drive) {
  const std::string mode = port.getAttr(names::ATTR_NAME_PORT_MODE),
                    pending = port.getAttr(names::ATTR_NAME_PENDING_PORT_MODE);
  return mode == names::ATTR_VALUE_PORT_MODE_HBA || pending == names::ATTR_VALUE_PENDING_PORT_MODE_HBA ||
         (unassigned_drive &&
          (mode == names::ATTR_VALUE_PORT_MODE_MIXED || pending == names::ATTR_VALUE_PENDING_PORT_MODE_MIXED));
}

}  // namespace

bool Ctrl::supportFlashType(FlashType type) const { return getInterface() && type == FlashType::deferred; }

bool Ctrl::is_silent() const {
  return !getInterface()->exists(getID()) ||
         getAttr(names::ATTR_NAME_TYPE) == names::ATTR_VALUE_TYPE_FAILED_ARRAY_CONTROLLER ||
         (!isOk() && getAttr(names::ATTR_NAME_CONTROLLER_STATE) ==
                         names::ATTR_VALUE_CONTROLLER_STATE_CONTROLLER_COMMUNICATION_ERROR);
}

bool Ctrl::useDDFF(FlashType type) const {
  if (!getInterface() || type == FlashType::unknown || !isType(TypeKestroArray)) return false;
  const std::string mode = getAttr(names::ATTR_NAME_CONTROLLER_MODE);
  return mode != names::ATTR_VALUE_CONTROLLER_MODE_HBA && mode != names::ATTR_VALUE_CONTROLLER_MODE_UNKNOWN &&
         getAttr(names::ATTR_NAME_PENDING_CONTROLLER_MODE) != names::ATTR_VALUE_PENDING_CONTROLLER_MODE_HBA &&
         !(type == FlashType::ndu && getAttr(names::CtrlAttrFlashDirect) == "1") &&
         getAttr(names::ATTR_NAME_CONTROLLER_ZMR_MODE) != names::ATTR_VALUE_CONTROLLER_ZMR_MODE_TRUE;
}

bool SEP::supportFlashType(FlashType type) const { return getInterface() && type == FlashType::deferred; }

std::pair<Disk::ProtocolType, Disk::DiskType> Disk::interface() const {
  const std::string value = getAttr(names::ATTR_NAME_INTERFACE);
  for (const Interface& known : interfaces)
    if (value == known.value) return {known.protocol, known.type};
  return {ProtocolUnknown, DiskUnknown};
}

bool Disk::isDiskType(int mask) const {
  const auto [protocol, type] = interface();
  return (mask & ~(int{protocol} | type)) == 0;
}

bool Disk::supportFlashType(FlashType type) const {
  return getInterface() && type != FlashType::unknown && !getWriteBufferModeDescs(type).empty();
}

bool Disk::useDDFF(FlashType type) const {
  const auto* controller = dynamic_cast<const Ctrl*>(getCtrl());
  if (!getInterface() || !controller || isType(TypeDrive4k) || !controller->useDDFF(type)) return false;
  const std::string use = getAttr(names::ATTR_NAME_DRIVE_TYPE);
  if (use == names::PhysicalDriveAttrTypeValue4kn || use == names::ATTR_VALUE_DRIVE_TYPE_HBA_MODE ||
      use == names::ATTR_VALUE_DRIVE_TYPE_HBA_MODE_PENDING)
    return false;
  const bool unassigned = use == names::ATTR_VALUE_DRIVE_TYPE_UNASSIGNED;
  for (const DeviceBase* associate : getAssociates())
    if (associate->isType(TypePort) && bypasses_controller(*associate, unassigned)) return false;
  return true;
}

bool Disk::useDownloadMicrocode() const {
  if (LabData::hasVar(LabData::EnableDownloadMicrocodeVarName)) return true;
  if (!getCtrl() || !isDiskType(ProtocolSATA)) return false;
  const DeviceType adapter = getCtrl()->type();
  return adapter == TypeGenericHba || adapter == TypeCsmiHba;
}

std::vector<std::uint8_t> Disk::write_buffer_modes(FlashType type, ProtocolType protocol) const {
  bool slow_ones_too = true;
  if (type == FlashType::ndu) {
    bool by_controller = false;
    if (isType(TypeDrive)) {
      const auto* controller = dynamic_cast<const Ctrl*>(getCtrl());
      if (!controller) return {};
      by_controller = useDDFF(type);
      if (by_controller &&
          (getAttr(names::PhysicalDriveAttrImmediate) != "1" || controller->getAttr(names::CtrlAttrImmediate) != "1"))
        return {};
    }
    if (!by_controller && SystemInterface::isOnline()) slow_ones_too = getAttr(names::PhysicalDriveAttrTFWDL) == "1";
  }
  int flags = leading_number<int>(getAttr(names::PhysicalDriveAttrFastWrBufModes));
  if (slow_ones_too) flags |= leading_number<int>(getAttr(names::PhysicalDriveAttrSuppWrBufModes));
  const _WriteBufferModes supported{static_cast<std::uint8_t>(flags)};
  std::vector<std::uint8_t> modes;
  for (const Mode& each : protocol == ProtocolSAS ? sas_modes : protocol == ProtocolNVMe ? nvme_modes : other_modes)
    if (supported.has(each.flags)) modes.push_back(each.mode);
  return modes;
}

std::vector<Disk::_WriteBufferModeDesc> Disk::getWriteBufferModeDescs(FlashType type) const {
  const ProtocolType drive = protocol();
  const std::vector<std::uint8_t> modes = write_buffer_modes(type, drive);
  if (modes.empty()) return {};
  // A controller that flashes the drive later itself uses the modes that activate at once.
  const bool at_once = type == FlashType::ndu || useDDFF(FlashType::deferred);
  return at_once ? immediate_descs(modes, drive, type == FlashType::deferred) : deferred_descs(modes, drive);
}

std::vector<Disk::_WriteBufferModeDesc> Disk::immediate_descs(const std::vector<std::uint8_t>& modes,
                                                              ProtocolType drive, bool by_controller) const {
  const std::string standard = getAttr(names::PhysicalDriveAttrSPCRev);
  const std::string activation = getAttr(names::PhysicalDriveAttrActivateUcode);
  const bool older = drive == ProtocolSATA || standard == spc3 ||
                     (standard == spc4 && (activation == activates_at_once || activation == activation_untold));
  const bool newer = drive == ProtocolSAS || (standard == spc5 && activation == activates_at_once);
  std::vector<_WriteBufferModeDesc> descs;
  for (const std::uint8_t mode : modes) {
    const bool deferring = mode == mode_0d.mode || mode == mode_0e.mode;
    const int tries = deferring ? 1 : (older || by_controller) + (newer || by_controller);
    descs.insert(descs.end(), tries, {FlashType::ndu, mode, 0});
  }
  return descs;
}

std::vector<Disk::_WriteBufferModeDesc> Disk::deferred_descs(const std::vector<std::uint8_t>& modes,
                                                             ProtocolType drive) const {
  constexpr std::uint8_t at_power_on_or_hard_reset = 6;
  const bool late = getAttr(names::PhysicalDriveAttrSPCRev) == spc4 &&
                    getAttr(names::PhysicalDriveAttrActivateUcode) == activates_after_reset;
  std::vector<_WriteBufferModeDesc> descs;
  for (const std::uint8_t mode : modes) {
    if (mode == mode_0d.mode) {
      if (getAttr(names::PhysicalDriveAttrPOA_SUP) == "1" && getAttr(names::PhysicalDriveAttrHRA_SUP) == "1")
        descs.push_back({FlashType::deferred, mode, at_power_on_or_hard_reset});
    } else if (mode == mode_0e.mode ? drive != ProtocolSATA : late) {
      descs.push_back({FlashType::deferred, mode, 0});
    }
  }
  return descs;
}

std::optional<bool> Disk::isNDUStatusOk(const std::string& version) const {
  if (trimmed(version).empty()) return false;
  return changes_over([&, drive = protocol()] { return runs(version, drive); });
}

std::optional<bool> changes_over(const std::function<std::optional<bool>()>& runs_it) {
  const int most =
      SystemInterface::isOnline() ? Disk::MAX_ONLINE_NDU_CONF_INQUIRIES : Disk::MAX_OFFLINE_NDU_CONF_INQUIRIES;
  return ask_until(to_be_back, runs_it, [&, answers = 0](const std::optional<bool>& is_run) mutable {
    return is_run && (*is_run || ++answers == most);
  });
}

std::optional<bool> Disk::runs(const std::string& version, ProtocolType drive) const {
  if (drive == ProtocolSATA) {
    const auto answer = commands().ATA_IdentifyDevice(getID());
    return answer ? std::optional(is_revision(ata_revision(*answer), version)) : std::nullopt;
  }
  const auto answer = commands().SCSI_Inquiry(getID());
  if (!answer) return std::nullopt;
  const auto inquiry = record_at<payload::SCSI_STANDARD_INQUIRY_DATA>(*answer);
  const std::string expected = drive == ProtocolNVMe ? last_four(version) : version;
  return field_text(inquiry.sProductRevisionLevel) == expected.substr(0, 4);
}

DeviceCommands::Readiness Disk::readiness(int most_silences) const {
  return readiness_after_news([&] { return commands().SCSI_TestUnitReady(getID()); }, most_silences);
}

DeviceCommands::Readiness readiness_after_news(const std::function<DeviceCommands::Readiness()>& ask,
                                               int most_silences) {
  constexpr int most_news = 8;
  for (int news = 0, silences = 0;;) {
    const auto told = ask();
    const bool is_final = told.has_news() ? ++news > most_news : told.answers || ++silences == most_silences;
    if (is_final) return told;
    if (!told.answers) host::machine().sleep(std::chrono::seconds(1));
  }
}

std::string Disk::toStr(FlashType type) const {
  if (!supportFlashType(type)) return {};
  return FlashDeviceBase::toStr(type) + (useDDFF(type) ? " DDFF" : " Direct");
}

std::string Disk::toStr(ProtocolType protocol) {
  switch (protocol) {
    case ProtocolSAS: return "SAS";
    case ProtocolSATA: return "SATA";
    case ProtocolNVMe: return "NVMe";
    default: return "Unknown";
  }
}

std::string Disk::toStr(DiskType type) {
  switch (type) {
    case DiskSSD: return "SSD";
    case DiskNonSSD: return "non-SSD";
    default: return "Unknown";
  }
}

}  // namespace FlashDevice
}  // namespace hal
