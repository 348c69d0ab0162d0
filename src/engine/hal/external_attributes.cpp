#include "engine/hal/external_attributes.hpp"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>

#include "base/bytes.hpp"
#include "base/ddff.hpp"
#include "base/payloads.hpp"
#include "base/text.hpp"
#include "engine/hal/ata_revision.hpp"
#include "engine/runtime/lab_data.hpp"

namespace hal {
namespace {

using Bytes = DeviceCommands::Bytes;
using Modes = _WriteBufferModes;

/// A number in a reply. A flag is one of a single bit.
struct Field {
  std::string_view attribute;
  std::size_t byte;
  unsigned lowest_bit = 0;
  unsigned bits = 1;
};

/// The logs of a SATA drive that one of two commands reads. Log 0 is their directory: the number of pages of each log,
/// with the directory's version in place of its own.
struct AtaLogs {
  const char* name;
  std::optional<Bytes> (DeviceCommands::*command)(const std::string&, int, int, std::size_t);
  std::array<std::string_view, 4> listed;  ///< attributes of 64 bits, one for each log
  std::uint16_t oldest_version;
  std::uint16_t pages;                          ///< the bits of an entry that count them
  std::initializer_list<std::uint8_t> foreign;  ///< logs that the directory may list, but only the other command reads
};

constexpr std::size_t log_page_size = 512;
constexpr std::uint16_t newest_version = 1;

constexpr AtaLogs general_logs = {
    "GPL",
    &DeviceCommands::ATA_ReadLogExt,
    {names::PhysicalDriveAttrSuppGPLLogQWMask00, names::PhysicalDriveAttrSuppGPLLogQWMask40,
     names::PhysicalDriveAttrSuppGPLLogQWMask80, names::PhysicalDriveAttrSuppGPLLogQWMaskC0},
    1,
    0xFFFF,
    {0x01, 0x02, 0x06, 0x09},
};
constexpr AtaLogs smart_logs = {
    "SMART",
    &DeviceCommands::ATA_SMARTReadLog,
    {names::PhysicalDriveAttrSuppSMARTLogQWMask00, names::PhysicalDriveAttrSuppSMARTLogQWMask40,
     names::PhysicalDriveAttrSuppSMARTLogQWMask80, names::PhysicalDriveAttrSuppSMARTLogQWMaskC0},
    0,
    0x00FF,
    {0x03, 0x07, 0x08, 0x0A, 0x10, 0x11, 0x12, 0x13, 0x19, 0x21, 0x22, 0x24, 0x25},
};

/// Otherwise a reply was cut short, or is none.
bool is_text(std::string_view field) {
  return !trimmed(field).empty() &&
         std::ranges::all_of(field, [](char c) { return c == '\0' || (c >= ' ' && c <= '~'); });
}

class Reader : ExternalDevice {
 public:
  Reader(const ExternalDevice& device, std::string_view name) : ExternalDevice(device), name_(name) {}

  void identify_controller();
  void identify_drive();
  void deferred_update();
  void inquiry();
  void write_buffer_modes();
  void firmware_features();
  void extended_inquiry();
  void list_general_logs() { list(general_logs); }
  void list_smart_logs() { list(smart_logs); }

 private:
  bool has_interface(std::initializer_list<std::string_view> values) const;
  bool sas() const { return has_interface({names::ATTR_VALUE_INTERFACE_SAS, names::ATTR_VALUE_INTERFACE_SAS_SSD}); }
  bool sata() const { return has_interface({names::ATTR_VALUE_INTERFACE_SATA, names::ATTR_VALUE_INTERFACE_SATA_SSD}); }

  void announce() const {
    if (log) log->printf("\nFetching external attribute %s\n", std::string(name_).c_str());
  }
  std::string& value(std::string_view attribute) const { return known.values[std::string(attribute)]; }
  void set(const Bytes& reply, std::initializer_list<Field> fields) const;

  void firmware_revision() const;
  void firmware_mode_page() const;
  Modes download_microcode_modes() const;

  void list(const AtaLogs& logs) const;
  std::optional<Bytes> read_page(const AtaLogs& logs, std::uint8_t address, std::uint16_t page) const;
  std::optional<Bytes> read_page(std::uint8_t address, std::uint16_t page) const;

  const std::string_view name_;
};

struct Source {
  void (Reader::*read)();
  std::initializer_list<std::string_view> types;  ///< of the devices that have the attributes
  std::initializer_list<std::string_view> attributes;
};

constexpr auto controller = {names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER};
constexpr auto managed_drive = {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE};
constexpr auto drive = {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE};

constexpr Source sources[] = {
    {&Reader::identify_controller,
     controller,
     {names::CtrlAttrImmediate, names::CtrlAttr4KiBZephal, names::CtrlAttrFlashDirect}},
    {&Reader::identify_drive, managed_drive, {names::PhysicalDriveAttrImmediate}},
    {&Reader::deferred_update, managed_drive, {names::PhysicalDriveAttrDeferredFirmware}},
    {&Reader::inquiry,
     drive,
     {names::PhysicalDriveAttrSPCRev, names::ATTR_NAME_FIRMWARE_REVISION, names::PhysicalDriveAttrVendor}},
    {&Reader::write_buffer_modes, drive, {names::PhysicalDriveAttrSuppWrBufModes}},
    {&Reader::firmware_features,
     drive,
     {names::PhysicalDriveAttrDevBufSize, names::PhysicalDriveAttrNDU, names::PhysicalDriveAttrFFWDL,
      names::PhysicalDriveAttrTFWDL, names::PhysicalDriveAttrFastWrBufModes}},
    {&Reader::extended_inquiry,
     drive,
     {names::PhysicalDriveAttrActivateUcode, names::PhysicalDriveAttrPOA_SUP, names::PhysicalDriveAttrHRA_SUP}},
    {&Reader::list_general_logs,
     drive,
     {names::PhysicalDriveAttrSuppGPLLogQWMask00, names::PhysicalDriveAttrSuppGPLLogQWMask40,
      names::PhysicalDriveAttrSuppGPLLogQWMask80, names::PhysicalDriveAttrSuppGPLLogQWMaskC0}},
    {&Reader::list_smart_logs,
     drive,
     {names::PhysicalDriveAttrSuppSMARTLogQWMask00, names::PhysicalDriveAttrSuppSMARTLogQWMask40,
      names::PhysicalDriveAttrSuppSMARTLogQWMask80, names::PhysicalDriveAttrSuppSMARTLogQWMaskC0}},
};

/// What a laboratory can have a device say in place of its own answer.
struct LabValue {
  std::string_view attribute;
  std::string_view variable;
};
constexpr LabValue lab_values[] = {
    {names::CtrlAttrImmediate, LabData::CtrlImmediateVarName},
    {names::PhysicalDriveAttrImmediate, LabData::DriveImmediateVarName},
    {names::PhysicalDriveAttrSuppWrBufModes, LabData::SuppWriteBufferModesMaskVarName},
    {names::PhysicalDriveAttrFastWrBufModes, LabData::FastWriteBufferModesMaskVarName},
    {names::PhysicalDriveAttrTFWDL, LabData::TfwdlVarName},
    {names::PhysicalDriveAttrFFWDL, LabData::FfwdlVarName},
    {names::PhysicalDriveAttrPOA_SUP, LabData::PoaSupVarName},
    {names::PhysicalDriveAttrHRA_SUP, LabData::HraSupVarName},
};

bool Reader::has_interface(std::initializer_list<std::string_view> values_wanted) const {
  const std::string interface = cache.getAttribute(id, names::ATTR_NAME_INTERFACE);
  return std::ranges::any_of(values_wanted, [&](std::string_view wanted) { return interface == wanted; });
}

void Reader::set(const Bytes& reply, std::initializer_list<Field> fields) const {
  for (const Field& field : fields) {
    const unsigned byte = record_at<std::uint8_t>(reply, field.byte);
    value(field.attribute) = std::to_string(byte >> field.lowest_bit & ((1u << field.bits) - 1));
  }
}

void Reader::identify_controller() {
  announce();
  const auto reply = hardware.commands().BMIC_IdentifyController(id);
  if (!reply) return;
  const auto identity = record_at<payload::IDENTIFY_CONTROLLER>(*reply);
  const bool immediate = identity.dwEvenMoreControllerFlags >> 25 & 1;
  const bool direct = identity.dwExtraControllerFlags >> 9 & 1;
  value(names::CtrlAttrImmediate) = immediate ? "1" : "0";
  value(names::CtrlAttrFlashDirect) = immediate && direct ? "1" : "0";
  value(names::CtrlAttr4KiBZephal) = identity.dwExtraControllerFlags >> 8 & 1 ? "1" : "0";
}

void Reader::identify_drive() {
  announce();
  const auto reply = hardware.commands().BMIC_IdentifyPhysicalDrive(id);
  if (!reply) return;
  const auto status = record_at<payload::PHYSICAL_DRIVE_STATUS>(*reply);
  value(names::PhysicalDriveAttrImmediate) = status.wExtraDeviceFlags >> 15 & 1 ? "1" : "0";
}

/// The version that waits in the controller to be installed.
void Reader::deferred_update() {
  announce();
  const auto reply = hardware.commands().BMIC_SenseDeferredUpdateStatus(id);
  if (!reply) return;
  const auto told = DDFF::without_header(*reply);
  const auto update = record_at<payload::SENSE_DEFERRED_UPDATE_STATUS>(told);
  const auto& version = update.DDFFREquest.sComponentROMVersion;
  constexpr std::size_t version_end =
      sizeof update.DDFFStatus + offsetof(payload::DDFF_REQUEST, sComponentROMVersion) + sizeof version;
  const bool waits = update.DDFFStatus.dwStatus & (DDFF::STATUS::DDFF_LOADING | DDFF::STATUS::DDFF_PENDING);
  if (told.size() >= version_end && waits)
    value(names::PhysicalDriveAttrDeferredFirmware).assign(version, sizeof version);
}

void Reader::inquiry() {
  announce();
  constexpr std::size_t standard_size = 95;
  const Bytes reply = hardware.commands().SCSI_Inquiry(id).value_or(Bytes());
  const auto& field = record_at<payload::SCSI_STANDARD_INQUIRY_DATA>(reply).sVendorID;
  const std::string vendor(field, sizeof field);
  if (reply.size() >= standard_size && is_text(vendor)) {
    set(reply, {{names::PhysicalDriveAttrSPCRev, 2, 0, 8}});
    constexpr std::string_view own[] = {"QN", "QNW", "QNV", "ATA", "NVMe", "NVME"};
    const bool is_own = std::ranges::count(own, trimmed_right(vendor.c_str())) != 0;
    value(names::PhysicalDriveAttrVendor) = is_own ? names::PhysicalDriveAttrVendorValueQN : vendor;
  }
  firmware_revision();
}

/// The library reads SATA drives behind a host bus adapter by SCSI commands, which cut the revision.
void Reader::firmware_revision() const {
  std::string& revision = value(names::ATTR_NAME_FIRMWARE_REVISION);
  if (revision.size() > 4) return;
  revision.clear();
  if (cache.getAttribute(id, names::ATTR_NAME_TYPE) == names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE && sata())
    if (const auto identity = hardware.commands().ATA_IdentifyDevice(id)) revision = ata_revision(*identity);
  if (revision.empty()) revision = hardware.getAttribute(id, names::ATTR_NAME_FIRMWARE_REVISION);
}

/// The ways in which the drive takes firmware, or else those that drives of its kind usually know.
void Reader::write_buffer_modes() {
  announce();
  Modes modes, usual{Modes::mode_05 | Modes::mode_0e | Modes::deferred};
  if (sas()) {
    modes = hardware.commands().SCSI_GetSupportedWriteBufferModes(id).value_or(Modes());
    usual = {Modes::mode_07};
  } else if (sata()) {
    modes = download_microcode_modes();
    usual = {Modes::mode_05};
  }
  value(names::PhysicalDriveAttrSuppWrBufModes) = std::to_string(modes.flags ? modes.flags : usual.flags);
}

/// DOWNLOAD MICROCODE's modes, each under the name of the WRITE BUFFER mode that does the same.
Modes Reader::download_microcode_modes() const {
  Modes modes;
  const auto add = [&modes](const Bytes& reply, std::size_t byte, int bit, int mode) {
    if (record_at<std::uint8_t>(reply, byte) >> bit & 1) modes.flags |= static_cast<std::uint8_t>(mode);
  };
  const auto capabilities = read_page(0x30, 3);
  if (capabilities && record_at<std::uint8_t>(*capabilities, 23) >> 7) {
    add(*capabilities, 20, 2, Modes::mode_0e | Modes::deferred);
    add(*capabilities, 20, 1, Modes::mode_05);
    add(*capabilities, 20, 0, Modes::mode_07);
  } else if (const auto identity = hardware.commands().ATA_IdentifyDevice(id)) {
    add(*identity, 2 * 86, 0, Modes::mode_05);
    add(*identity, 2 * 120, 4, Modes::mode_07);
  }
  return modes;
}

/// A page of the drives' maker, which SATA drives keep as a log.
void Reader::firmware_features() {
  announce();
  constexpr std::uint8_t page_code = 0xD0;
  constexpr std::size_t page_size = 60;
  std::optional<Bytes> page;
  if (sas())
    page = hardware.commands().SCSI_GetVPDPage(id, page_code, page_size);
  else if (sata())
    page = read_page(page_code, 0);

  if (page && record_at<std::uint8_t>(*page, 1) == page_code) {
    const std::size_t length = 4 + record_at<be16>(*page, 2);
    page->resize(std::min(length, page_size));
    page->resize(page_size);
    if ((*page)[41] & 0x40) (*page)[53] |= 0x1F;  // a drive that goes on working meanwhile knows all fast modes
    value(names::PhysicalDriveAttrDevBufSize) = std::to_string(record_at<be16>(*page, 10) * 1024);
    set(*page, {{names::PhysicalDriveAttrNDU, 41, 6},
                {names::PhysicalDriveAttrFastWrBufModes, 53, 0, 5},
                {names::PhysicalDriveAttrTFWDL, 53, 7},
                {names::PhysicalDriveAttrFFWDL, 53, 6}});
  }
  if (value(names::PhysicalDriveAttrTFWDL) != "1" && value(names::PhysicalDriveAttrFFWDL) != "1" && sas())
    firmware_mode_page();
}

void Reader::firmware_mode_page() const {
  announce();
  if (const auto reply = hardware.commands().SCSI_ModeSense(id, 0x09, 0, 24))
    set(*reply, {{names::PhysicalDriveAttrFFWDL, 22, 6}, {names::PhysicalDriveAttrTFWDL, 22, 7}});
}

void Reader::extended_inquiry() {
  const bool nvme = StorageApiInterface::isNvmeDevice(cache.getAttribute(id, names::ATTR_NAME_INTERFACE));
  if (!nvme && !sas()) return;
  announce();
  if (const auto reply = hardware.commands().SCSI_GetVPDPage(id, 0x86, 64))
    set(*reply, {{names::PhysicalDriveAttrActivateUcode, 4, 6, 2},
                 {names::PhysicalDriveAttrPOA_SUP, 12, 7},
                 {names::PhysicalDriveAttrHRA_SUP, 12, 6}});
  else if (nvme)
    value(names::PhysicalDriveAttrActivateUcode) = "2";
}

/// A drive whose directory can't be read has no logs.
void Reader::list(const AtaLogs& logs) const {
  announce();
  const auto reply = read_page(logs, 0, 0);
  auto directory = record_at<std::array<le16, 256>>(reply.value_or(Bytes()));
  if (reply && directory[0] >= logs.oldest_version && directory[0] <= newest_version)
    directory[0] = 1;
  else
    directory = {};
  for (const std::uint8_t address : logs.foreign) directory[address] = 0;
  for (std::size_t part = 0; part < logs.listed.size(); ++part) {
    std::uint64_t listed = 0;
    for (std::size_t i = 0; i < 64; ++i)
      if (directory[64 * part + i] & logs.pages) listed |= std::uint64_t{1} << i;
    value(logs.listed[part]) = std::to_string(listed);
  }
}

/// Sends nothing for a log that the drive doesn't list.
std::optional<Bytes> Reader::read_page(const AtaLogs& logs, std::uint8_t address, std::uint16_t page) const {
  const auto listed = [&] {
    const std::string part = cache.getAttribute(id, logs.listed[address / 64]);
    return leading_number<std::uint64_t>(part) >> address % 64 & 1;
  };
  if (address == 0 || listed()) return (hardware.commands().*logs.command)(id, address, page, log_page_size);
  if (log) log->printf("\nRequest for unsupported %s log %02X/%02X dropped\n", logs.name, address, page);
  return std::nullopt;
}

std::optional<Bytes> Reader::read_page(std::uint8_t address, std::uint16_t page) const {
  if (auto reply = read_page(general_logs, address, page)) return reply;
  return read_page(smart_logs, address, page);
}

}  // namespace

bool read_external_attribute(const ExternalDevice& device, std::string_view name) {
  for (const Source& source : sources) {
    if (!std::ranges::count(source.attributes, name)) continue;
    const std::string type = device.cache.getAttribute(device.id, names::ATTR_NAME_TYPE);
    if (!std::ranges::count(source.types, type)) continue;
    if (device.known.reads[&source]++ < 2) (Reader(device, name).*source.read)();
    for (const auto& [attribute, variable] : lab_values)
      if (const auto value = LabData::getVar(variable); value && std::ranges::count(source.attributes, attribute))
        device.known.values[std::string(attribute)] = std::to_string(*value);
    return true;
  }
  return false;
}

}  // namespace hal
