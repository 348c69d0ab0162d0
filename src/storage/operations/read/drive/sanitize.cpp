// How a drive can be made to erase all that it holds by itself. Its controller tells it; where the controller can't,
// the drive is asked, and its answer is put as a controller would put it.
#include <algorithm>

#include "base/text.hpp"
#include "storage/command/ata_commands.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/operations/read/drive/publishers.hpp"
#include "storage/schema/drive_quirks.hpp"

namespace Operations {

using Core::bit;

namespace {

/// In `bSanitizeEraseSupport`.
enum : std::uint8_t {
  overwrite = 0x01,
  block_erase = 0x02,
  crypto_scramble = 0x04,
  unrestricted = 0x10,
  qualified = 0x20
};

bool is_supported(const DriveStatus& s) {
  return s.bSanitizeEraseSupport != 0 && bit<&DriveStatus::bSanitizeEraseSupport, 7, false>(s);
}

bool is_known_to_sanitize(const DriveStatus& s) {
  return bit<&DriveStatus::bSanitizeEraseSupport, 5>(s) ||
         Schema::hasQuirk(trimmed(field_text(s.sDriveModel)), Schema::DriveQuirk::sanitizes_well);
}

std::uint16_t erase_time(const DriveStatus& s) {
  return s.wMaxOverwriteTime != 0 ? s.wMaxOverwriteTime : s.wMaxBlockEraseTime;
}

constexpr Core::Rule<DriveStatus> rules[] = {
    {names::ATTR_NAME_SANITIZE_WHITELISTED_DRIVE, [](const DriveStatus& s) { return is_known_to_sanitize(s); }},
    {names::ATTR_NAME_SANITIZE_METHOD_OVERWRITE_SUPPORTED, Core::as_flag<&DriveStatus::bSanitizeEraseSupport, 0>},
    {names::ATTR_NAME_SANITIZE_METHOD_BLOCK_ERASE_SUPPORTED, Core::as_flag<&DriveStatus::bSanitizeEraseSupport, 1>},
    {names::ATTR_NAME_SANITIZE_METHOD_CRYPTO_SCRAMBLE_SUPPORTED, Core::as_flag<&DriveStatus::bSanitizeEraseSupport, 2>},
    {names::ATTR_NAME_SANITIZE_UNRESTRICTED_SUPPORTED, Core::as_flag<&DriveStatus::bSanitizeEraseSupport, 4>},
    {names::ATTR_NAME_SANITIZE_ESTIMATED_TIME, [](const DriveStatus& s) { return erase_time(s); },
     [](const DriveStatus& s) { return erase_time(s) != 0; }},
    {names::ATTR_NAME_SANITIZE_CRYPTO_SCRAMBLE_ESTIMATED_TIME, Core::as_number<&DriveStatus::wMaxCryptoEraseTime>,
     [](const DriveStatus& s) { return s.wMaxCryptoEraseTime != 0 && s.wMaxCryptoEraseTime != 0xFFFF; }},
};

constexpr Core::Code locks[] = {{0, "NONE"}, {1, "FREEZE"}, {2, "ANTIFREEZE"}, {3, "UNKNOWN"}};
constexpr Core::Rule<DriveStatus> lock_rules[] = {
    {names::ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED, Core::as_flag<&DriveStatus::bSanitizePolicy, 0>},
    {names::ATTR_NAME_SANITIZE_LOCK_ANTIFREEZE_SUPPORTED, Core::as_flag<&DriveStatus::bSanitizePolicy, 1>},
    {names::ATTR_NAME_SANITIZE_LOCK_FREEZE_ERROR, Core::as_flag<&DriveStatus::bSanitizePolicy, 4>},
    {names::ATTR_NAME_SANITIZE_LOCK_ANTIFREEZE_ERROR, Core::as_flag<&DriveStatus::bSanitizePolicy, 5>},
    {names::ATTR_NAME_SANITIZE_LOCK,
     [](const DriveStatus& s) { return Core::Choice{Core::meaning_of(s.bSanitizePolicy >> 2 & 3, locks)}; }},
};

void add(DriveStatus& told, unsigned support) {
  told.bSanitizeEraseSupport = static_cast<std::uint8_t>(told.bSanitizeEraseSupport | support);
}

/// What some makers' drives tell of themselves, with the time that each method takes.
void take(const SanitizePage& page, std::string_view interface, DriveStatus& told) {
  using namespace names;
  static constexpr std::string_view rotating[] = {ATTR_VALUE_INTERFACE_SAS, ATTR_VALUE_INTERFACE_SAS_4K,
                                                  ATTR_VALUE_INTERFACE_SATA},
                                    solid_state[] = {ATTR_VALUE_INTERFACE_SAS_SSD, ATTR_VALUE_INTERFACE_SAS_SSD_4K,
                                                     ATTR_VALUE_INTERFACE_SATA_SSD};
  static constexpr struct {
    std::uint8_t method, bit;
    std::uint8_t SanitizePage::*unrestricted;
    be16 SanitizePage::*time;
    le16 DriveStatus::*told_time;
    std::span<const std::string_view> interfaces;  ///< all when empty
  } methods[] = {
      {crypto_scramble, 0x08, &SanitizePage::cryptoEraseUnrestricted, &SanitizePage::cryptoEraseTime,
       &DriveStatus::wMaxCryptoEraseTime},
      {overwrite, 0x02, &SanitizePage::overwriteUnrestricted, &SanitizePage::overwriteTime,
       &DriveStatus::wMaxOverwriteTime, rotating},
      {block_erase, 0x04, &SanitizePage::blockEraseUnrestricted, &SanitizePage::blockEraseTime,
       &DriveStatus::wMaxBlockEraseTime, solid_state},
  };
  for (const auto& each : methods) {
    const bool fits = each.interfaces.empty() || std::ranges::count(each.interfaces, interface) != 0;
    if (!fits || !(page.supported & each.bit)) continue;
    add(told, qualified | each.method | (page.*each.unrestricted & 1 ? unrestricted : 0));
    told.*each.told_time = (page.*each.time).value();
  }
}

bool is_whole(const Reply<SanitizePage>& page) { return page.part<std::uint8_t>(3) == 0x38; }

void ask_sas_drive(const DriveReply& reply, DriveStatus& told) {
  Schema::PhysicalDrive& drive = reply.drive;
  if (drive.asked<SupportedVPDPages>().pages()[0xD0])
    if (const auto& page = drive.asked<VPDPageD0>().result(); is_whole(page))
      return take(*page, reply.interface(), told);
  constexpr struct {
    std::uint8_t method;
    int action;
  } methods[] = {{crypto_scramble, 3}, {block_erase, 2}, {overwrite, 1}};
  for (const auto& [method, action] : methods) {
    constexpr int sanitize = 0x48;
    const auto& support = drive.asked<SCSIReportSupportedOpCodes>(sanitize, action).result();
    if ((support->support & 7) != 3) continue;
    add(told, method | (support->usage[1] & 0x20 ? unrestricted : 0));
  }
}

void ask_sata_drive(const DriveReply& reply, DriveStatus& told) {
  constexpr int log = 0xD0;
  Schema::PhysicalDrive& drive = reply.drive;
  if (drive.asked<ATAReadLogExt<ATALogDirectory>>(0).result()->pages[log] != 0)
    if (const auto& page = drive.asked<ATAReadLogExt<SanitizePage>>(log).result(); is_whole(page))
      return take(*page, reply.interface(), told);
  const unsigned support = drive.asked<ATAIdentify>().result()->sanitize;
  if (support & 0x2000) add(told, crypto_scramble | unrestricted);
  if (support & 0x4000) add(told, overwrite | unrestricted);
  if (support & 0x8000) add(told, block_erase | unrestricted);
}

DriveStatus ask_drive(const DriveReply& reply) {
  constexpr std::uint8_t unknown_lock = 0x0C;
  DriveStatus told{.bSanitizePolicy = unknown_lock};
  std::ranges::copy(reply.status.sDriveModel, told.sDriveModel);
  if (!drivesSanitizeThemselves(reply.controller)) return told;
  const std::string& protocol = reply.drive.getValueFor(names::ATTR_NAME_PROTOCOL);
  if (protocol == names::ATTR_VALUE_PROTOCOL_SATA) ask_sata_drive(reply, told);
  if (protocol == names::ATTR_VALUE_PROTOCOL_SAS) ask_sas_drive(reply, told);
  return told;
}

}  // namespace

bool drivesSanitizeThemselves(const Schema::ArrayController& controller) {
  using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;
  const std::string& family = controller.getValueFor(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY);
  return !controller.hasAttributeAndIsTrue(names::ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED) && Mask::m_SanitizeSupport &&
         Mask::m_DirectAccessSanitizeSupport &&
         (family == names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ARDENVIK ||
          family == names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MIRVOSTAN);
}

void publishSanitize(const DriveReply& reply) {
  Schema::PhysicalDrive& drive = reply.drive;
  const std::string& driver = reply.controller.getValueFor(names::ATTR_NAME_DRIVER_NAME);
  if (driver == "archba.sys" || driver == "aacraid") return;

  const bool by_controller = reply.controllerHas(names::ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED);
  const DriveStatus told = by_controller ? reply.status : ask_drive(reply);
  drive.PublishFlag(names::ATTR_NAME_SANITIZE_ERASE_SUPPORTED, is_supported(told));
  if (!is_supported(told)) return;
  Core::publish(drive, told, rules);
  if (drive.hasAttributeAndIs(names::ATTR_NAME_PROTOCOL, names::ATTR_VALUE_PROTOCOL_SATA) &&
      (reply.controllerHas(names::ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED) ||
       reply.controllerHas(names::ATTR_NAME_SANITIZE_LOCK_ANTIFREEZE_SUPPORTED)))
    Core::publish(drive, told, lock_rules);
}

}  // namespace Operations
