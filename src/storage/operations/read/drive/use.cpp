// What a drive can be used for: whether the host sees it, whether arrays can be made of it, and of which kind.
#include "storage/operations/ports.hpp"
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

using Core::bit;

namespace {

constexpr auto holds_configuration = bit<&DriveStatus::dwMiscDriveFlags, 7>;  // of an array, so it is kept to itself
constexpr auto is_passed_on = bit<&DriveStatus::dwMiscDriveFlags, 8>;
constexpr auto is_exposed = bit<&DriveStatus::dwMiscDriveFlags, 14>;  // newer controllers say it outright

// Bit 14 counts just on controllers that claim support for it. In raid mode a drive with bit 8 set
// and bit 7 clear is seen by the host; with bit 7 set as well it stays hidden, unless a supporting
// controller also sets bit 14. In hba mode bit 7 alone decides.
bool is_exposed_to_host(const DriveReply& reply) {
  const DriveStatus& s = reply.status;
  const bool says_it = reply.controllerHas(names::ATTR_NAME_BIT14_MISCFLAGS_ID_PHYS_DRIVE_SUPPORT);
  const bool by_connector = reply.controllerHas(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED);
  const bool passes_on =
      reply.controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_HBA);
  // The mode belongs to the connector where the controller supports mixed mode. Elsewhere the one
  // mode of the controller stands for all its connectors, and bConnectorMode isn't looked at.
  switch (by_connector ? s.bConnectorMode : std::uint8_t{passes_on ? hba : raid}) {
    case raid: return (is_passed_on(s) && !holds_configuration(s)) || (says_it && is_exposed(s));
    case hba: return !holds_configuration(s);
    case mixed: {
      using enum Schema::PhysicalDrive::EnDriveType;
      // publishUse asks for this before it may set the type to UNSUPPORTED_FOR_RAID, so the type
      // here is the one the drive had until then.
      const auto type = reply.drive.driveType();
      const bool has_no_data =
          type == unassigned || type == dataOfArray || type == spareOfArray || type == unsupportedForRaid;
      return says_it ? is_exposed(s) : !holds_configuration(s) && (has_no_data || is_passed_on(s));
    }
    // A connector mode that isn't one of the three counts as hidden.
    default: return false;
  }
}

/// By what the controller says of the drive, or by what it can't do itself.
bool is_unfit_for_arrays(const DriveReply& reply) {
  constexpr std::uint8_t other_block_size = 6, shingled = 7;
  const DriveStatus& s = reply.status;
  // These two codes settle it, whatever bDeviceFlags says.
  if (s.bMKASupport == other_block_size || s.bMKASupport == shingled) return true;
  // With bit 0 clear the checks below are skipped, and the drive isn't called unfit.
  if (!bit<&DriveStatus::bDeviceFlags, 0>(s)) return false;
  if (reply.isNvmeDisk() && !reply.controllerHas(names::ATTR_NAME_CONTROLLER_SUPPORTS_NVME_CONFIGURATION)) return true;
  // Applies just when the controller reports code 0. A drive with 4096-byte blocks and NONE for
  // shingled recording is unfit on a controller without ATTR_NAME_4K_RAID_SUPPORTED, while the
  // same drive with 512-byte blocks is fit.
  return s.bMKASupport == 0 &&
         (!reply.drive.hasAttributeAndIs(names::ATTR_NAME_SHINGLED_MAGNETIC_RECORDING_SUPPORT,
                                         names::ATTR_VALUE_SHINGLED_MAGNETIC_RECORDING_SUPPORT_NONE) ||
          (s.wLogicalBlockSize == 4096 && !reply.controllerHas(names::ATTR_NAME_4K_RAID_SUPPORTED)));
}

// The presence checks come first, so the volumes are compared with an id the drive really has. The
// secondary volume is looked at when the primary one is present but doesn't match.
bool is_boot_target(const DriveReply& reply) {
  const auto is = [&](std::string_view volume) {
    return reply.controller.hasAttributeAndIs(volume, reply.drive.getValueFor(names::ATTR_NAME_DRIVE_UNIQUE_ID_LONG));
  };
  return reply.drive.hasAttribute(names::ATTR_NAME_DRIVE_UNIQUE_ID_LONG) &&
         reply.controller.hasAttribute(names::ATTR_NAME_BOOT_VOLUME_PRIMARY) &&
         (is(names::ATTR_NAME_BOOT_VOLUME_PRIMARY) || is(names::ATTR_NAME_BOOT_VOLUME_SECONDARY));
}

std::vector<std::string_view> reasons_against(const DriveStatus& s) {
  // The last mask takes in the bits the others leave, so no set bit goes without a reason. 0x0022
  // gives SECURITY and UNKNOWN; several high bits together still give UNKNOWN once.
  constexpr struct {
    std::uint16_t bits;
    std::string_view reason;
  } reasons[] = {{0x0001, names::ATTR_VALUE_DRIVE_UNSUPPORTED_REASON_FORMAT},
                 {0x0002, names::ATTR_VALUE_DRIVE_UNSUPPORTED_REASON_SECURITY},
                 {0x0004, names::ATTR_VALUE_DRIVE_UNSUPPORTED_REASON_BACKPLANE},
                 {0x0008, names::ATTR_VALUE_DRIVE_UNSUPPORTED_REASON_CONTROLLER},
                 {0x0010, names::ATTR_VALUE_DRIVE_UNSUPPORTED_REASON_SWRAID_NVME},
                 {0xFFE0, names::ATTR_VALUE_DRIVE_UNSUPPORTED_REASON_UNKNOWN}};
  std::vector<std::string_view> found;
  // With code 0 the reason bits are ignored and the list stays empty, so publishUse publishes no
  // reason.
  if (s.bMKASupport != 0)
    for (const auto& [bits, reason] : reasons)
      if (s.wDriveUnsupportedReason & bits) found.push_back(reason);
  return found;
}

/// Only drives of the same class make an array: "ATTR_VALUE_ARRAY_DRIVE_SAS_SSD_OPAL_SED_4K", for example.
std::string array_class(const DriveReply& reply) {
  const auto has = [&](std::string_view word) { return reply.interface().find(word) != std::string_view::npos; };
  const auto is = [&](std::string_view flag) { return reply.drive.hasAttributeAndIsTrue(flag); };
  std::string name = "ATTR_VALUE_ARRAY_DRIVE_";
  // The words are looked for anywhere in the interface's text. Without "SSD" in it the drive is
  // classed as _HDD.
  name += has("NVME") ? "NVME" : has("SAS") ? "SAS" : has("SATA") ? "SATA" : "";
  name += has("SSD") ? "_SSD" : "_HDD";
  // Encryption splits the classes just while the controller manages it; otherwise an Opal drive
  // and a plain one get the same name. Opal goes before enterprise when both flags are set.
  if (reply.controllerHas(names::ATTR_NAME_CONTROLLER_MANAGED_SED_ENABLED))
    name += is(names::ATTR_NAME_DRIVE_MANAGED_SED_IS_OPAL)         ? "_OPAL_SED"
            : is(names::ATTR_NAME_DRIVE_MANAGED_SED_IS_ENTERPRISE) ? "_ENTERPRISE_SED"
                                                                   : "";
  if (reply.drive.hasAttributeAndIs(names::ATTR_NAME_SHINGLED_MAGNETIC_RECORDING_SUPPORT,
                                    names::ATTR_VALUE_SHINGLED_MAGNETIC_RECORDING_SUPPORT_DM))
    name += "_SMR_DM";
  if (reply.drive.hasAttributeAndIs(names::ATTR_NAME_BLOCK_SIZE, "4096")) name += "_4K";
  return name;
}

}  // namespace

void publishUse(const DriveReply& reply) {
  const auto& [drive, controller, s] = reply;
  drive.PublishFlag(names::ATTR_NAME_MASKED_FROM_HBA_HAS_RIS, holds_configuration(s));
  drive.PublishFlag(names::ATTR_NAME_DRIVE_EXPOSED_TO_OS, is_exposed_to_host(reply));
  // A member of an array keeps its type, even when the drive would be unfit for a new one.
  if (!drive.isInArray() && is_unfit_for_arrays(reply))
    drive.PublishChoice(names::ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID");
  if (is_boot_target(reply)) drive.PublishFlag(names::ATTR_NAME_BOOT_TARGET, true);
  if (auto reasons = reasons_against(s); !reasons.empty())
    drive.Receive(names::ATTR_NAME_DRIVE_UNSUPPORTED_REASON, std::move(reasons));
  drive.Receive(names::ATTR_NAME_ARRAY_DRIVE, array_class(reply));
}

}  // namespace Operations
