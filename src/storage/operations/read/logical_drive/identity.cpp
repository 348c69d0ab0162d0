// Which logical drive it is, and how it protects its data.
#include <algorithm>
#include <cstdio>
#include <functional>

#include "storage/command/questions.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/common/conversion.hpp"
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/raid_layout.hpp"

namespace Operations {

namespace {

using Core::as_flag;
using Core::as_number;

constexpr std::string_view unknown = "UNKNOWN";
// A factor that is not one of these three, such as 16, is published as UNKNOWN.
constexpr Core::Code parity_shifts[] = {{0, "EVERY_STRIPE"}, {4, "EVERY_16_STRIPES"}, {64, "NEVER"}};
// These four entries cover what two bits can hold, so the lookup below needs no fallback.
constexpr Core::Code parity_distributions[] = {
    {0, "LEFT_ASYMMETRIC"}, {1, "RIGHT_ASYMMETRIC"}, {2, "LEFT_SYMMETRIC"}, {3, "RIGHT_SYMMETRIC"}};

// Works by exclusion: a level other than these three counts as one with parity. Two rules below
// use it as their condition, so that a striped or mirrored drive shows no parity shift or
// distribution.
bool has_parity(const Configuration& configuration) {
  const std::string_view level = Schema::faultTolerance(configuration);
  return level != names::ATTR_VALUE_RAID_0 && level != names::ATTR_VALUE_RAID_1 && level != names::ATTR_VALUE_RAID_10;
}

/// Minutes, hours, days, months and years from the lowest bits on.
constexpr auto backup_time = [](const Configuration& c) -> std::string {
  // Zero stands for no backup and gives an empty text. Otherwise 0x7E4329C9 reads as 2020-03-05
  // 07:09: 0x7E4 is the year, 3 the month, and 0x29C9 holds day 5, hour 7 and minute 9.
  const std::uint32_t time = c.dwKVTScratchPadBackupTimestamp;
  // The sample text has the largest number that the bits of each field can hold, not a real date,
  // so even a senseless timestamp fits with its terminator.
  char text[sizeof "4095-15-31 31:63"] = "";
  if (time != 0)
    std::snprintf(text, sizeof text, "%u-%02u-%02u %02u:%02u", time >> 20, time >> 16 & 0xF, time >> 11 & 0x1F,
                  time >> 6 & 0x1F, time & 0x3F);
  return text;
};

// A third element is the condition under which a row is published. Other topics build on these
// rows: the two signatures and the RAID level pair up split mirrors, and the drives for fault
// tolerance go into the progress of a rebuild.
constexpr Core::Rule<Configuration> rules[] = {
    {names::ATTR_NAME_SIGNATURE, as_number<&Configuration::dwSignature>},
    {names::ATTR_NAME_SIGNATURE_OTHER, as_number<&Configuration::dwOtherVolumeSignature>},
    {names::ATTR_NAME_IS_VOLUME_HIDDEN, as_flag<&Configuration::bBIOSDisableFlag, 1>},
    {names::ATTR_NAME_BOOT_SUPPORT, Core::as_switch<&Configuration::bBIOSDisableFlag, 0, false>},
    {names::ATTR_NAME_DRIVE_MIX, [](const Configuration& c) { return c.bDriveTypeMixFlag == 1; }},
    {names::ATTR_NAME_DRIVE_MIX_FLAG, as_number<&Configuration::bDriveTypeMixFlag>},
    {names::ATTR_NAME_RAID, [](const Configuration& c) { return Schema::faultTolerance(c); }},
    {names::ATTR_NAME_PARITY_GROUP_COUNT, as_number<&Configuration::bNumberOfParityGroups>,
     [](const Configuration& c) { return c.bDataDistributionMode == 7; }},
    {names::ATTR_NAME_DRIVES_FOR_FAULT_TOLERANCE, as_number<&Configuration::wDrivesConsumedForFaultTolerance>},
    {names::ATTR_NAME_PARITY_SHIFT, Core::as_choice<&Configuration::bParityShiftFactor, parity_shifts, unknown>,
     has_parity},
    {names::ATTR_NAME_PARITY_DISTRIBUTION,
     [](const Configuration& c) {
       return Core::Choice{Core::meaning_of(c.bParityDistributionMode & 3, parity_distributions)};
     },
     has_parity},
    {names::ATTR_NAME_STATE, [](const Configuration&) { return Core::Choice{"POTENTIAL_STRIPE_SIZE_LOCK_UP"}; },
     Core::bit<&Configuration::bConfigurationFlags, 0>},
    {names::ATTR_NAME_BACKUP_TIMESTAMP, backup_time},
    {names::ATTR_NAME_SPARE_REBUILD_MODE,
     [](const Configuration& c) {
       return Core::Choice{Core::bit<&Configuration::bMoreUnitFlags, 0>(c) ? "ROAMING" : "DEDICATED"};
     }},
};

/// Whoever named the drive may have left anything between the letters and behind them. A label that fills its field
/// keeps its end.
std::string name_in(const payload::IDENTIFY_LOGICAL_DRIVE& identity) {
  const auto is_printable = [](char c) { return c >= ' ' && c <= '~'; };
  std::string name(identity.sVolumeLabel, sizeof identity.sVolumeLabel);
  // A closing null shows that the label is shorter than its field, so what follows the last
  // printable character goes. With no printable character the name becomes empty. Spaces are
  // printable and stay.
  if (name.back() == '\0') name.erase(std::find_if(name.rbegin(), name.rend(), is_printable).base(), name.end());
  // What is left between the letters is replaced one for one: the bytes A, 0, B, 0 end up as "A
  // B".
  std::ranges::replace_if(name, std::not_fn(is_printable), ' ');
  return name;
}

/// The identifier by which the host knows the drive, and its controller the drive to boot from.
std::string identifier_of(Schema::LogicalDrive& drive, const payload::IDENTIFY_LOGICAL_DRIVE& identity) {
  const std::span<const std::uint8_t> told = identity.bPage83Identifier;
  // A field of nothing but zeros holds no identifier. The drive itself is then asked, and if that
  // fails too, the result is empty.
  if (std::ranges::count(told, 0) != std::ssize(told)) return Conversion::arrayToString(told);
  VolumeIdentification question;
  question.SetTimeout(DriveQuestions::patience);
  return question(drive) ? Conversion::arrayToString(question.identifier()) : "";
}

}  // namespace

// Clearing comes first because a rule whose condition no longer holds publishes nothing, and its
// value from an earlier read would stay.
void publishIdentity(Schema::LogicalDrive& drive, const Configuration& configuration) {
  Core::clear(drive, rules);
  Core::publish(drive, configuration, rules);
  drive.Clear(names::ATTR_NAME_LOGICAL_DRIVE_NAME);
  drive.Clear(names::ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER);
  const auto identity = ask<IdentifyLogicalDriveTrait>(drive);
  drive.Publish(names::ATTR_NAME_LOGICAL_DRIVE_NAME, name_in(*identity));
  drive.Publish(names::ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER, identifier_of(drive, *identity));
}

}  // namespace Operations
