// What kind of drive it is: later publishers choose their questions by it, and the engine the way to flash it.
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

using Core::bit;
using Core::Choice;

namespace {

constexpr Core::Code disks[] = {{sata, "SATA"}, {sas, "SAS"}, {nvme, "NVME"}};
constexpr Core::Code other_devices[] = {
    {5, "EXPANDER"}, {6, "SEP"}, {7, "CONTROLLER"}, {8, "SMP"}, {0xFF, "PHY_NOT_CONNECTED"}};
constexpr std::string_view other = "OTHER";

std::string_view medium_of(const DriveStatus& s) {
  if (s.dwRPM == 1 || bit<&DriveStatus::wExtraDeviceFlags, 5>(s)) return "SSD";
  return s.dwRPM != 0 || bit<&DriveStatus::bDeviceFlags, 0>(s) ? "HDD" : other;
}

/// A disk's protocol with its medium, which goes without saying for a rotating one unless it is NVMe; with a mark for
/// blocks of 4096 bytes. "..._SAS_SSD_4K", for example.
std::string interface_of(const DriveStatus& s) {
  std::string name = "ATTR_VALUE_INTERFACE_";
  const std::string_view protocol = Core::meaning_of(s.bDeviceType, disks), medium = medium_of(s);
  name += protocol.empty() ? Core::meaning_of(s.bDeviceType, other_devices, "UNKNOWN") : protocol;
  if (!protocol.empty() && (medium != "HDD" || s.bDeviceType == nvme))
    name.append("_").append(medium == other ? "UNKNOWN" : medium);
  return s.wLogicalBlockSize == 4096 ? name + "_4K" : name;
}

/// Drives that write their tracks over one another, and who takes care of it: the host is aware of it, manages it, or
/// leaves it to the drive.
std::string_view shingled_recording(const DriveStatus& s) {
  return bit<&DriveStatus::dwMiscDriveFlags, 11>(s)   ? "HA"
         : bit<&DriveStatus::dwMiscDriveFlags, 12>(s) ? "HM"
         : bit<&DriveStatus::dwMiscDriveFlags, 13>(s) ? "DM"
                                                      : "NONE";
}

bool has_several_actuators(const DriveStatus& s) { return s.bMultiLUNDeviceLUNCount != 0; }

constexpr Core::Rule<DriveStatus> rules[] = {
    {names::ATTR_NAME_INTERFACE, [](const DriveStatus& s) { return interface_of(s); }},
    {names::ATTR_NAME_IS_MULTI_ACTUATOR_DRIVE, [](const DriveStatus& s) { return has_several_actuators(s); }},
    {names::ATTR_NAME_MULTI_ACTUATOR_LUN_COUNT, Core::as_number<&DriveStatus::bMultiLUNDeviceLUNCount>,
     has_several_actuators},
    {names::ATTR_NAME_PROTOCOL, Core::as_choice<&DriveStatus::bDeviceType, disks, other>},
    {names::ATTR_NAME_MEDIA_TYPE,
     [](const DriveStatus& s) {
       return Choice{Core::meaning_of(s.bDeviceType, disks).empty() ? other : medium_of(s)};
     }},
    {names::ATTR_NAME_SHINGLED_MAGNETIC_RECORDING_SUPPORT,
     [](const DriveStatus& s) { return Choice{shingled_recording(s)}; }},
    // The ways in which it takes firmware.
    {names::ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_D, Core::as_mark<&DriveStatus::dwMiscDriveFlags, 2>},
    {names::ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_E, Core::as_mark<&DriveStatus::dwMiscDriveFlags, 3>},
    {names::ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_7, Core::as_mark<&DriveStatus::dwMiscDriveFlags, 4>},
    {names::ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_5, Core::as_mark<&DriveStatus::dwMiscDriveFlags, 5>},
};

}  // namespace

void publishKind(const DriveReply& reply) {
  Core::publish(reply.drive, reply.status, rules);
  if (!reply.drive.isInArray() && reply.interface() == names::ATTR_VALUE_INTERFACE_UNKNOWN)
    reply.drive.PublishChoice(names::ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID");
}

}  // namespace Operations
