/*
 * Publishes how far a solid-state drive is worn and how many days it has left. A controller with
 * ATTR_NAME_GASGAUGE_SUPPORTED has the figures in the drive's status; behind other controllers a
 * SAS drive is asked for its log pages and a SATA drive for its statistics log. The readers
 * publish the raw figures and hand them back, and publishWearout turns percent and hours into a
 * forecast and warnings.
 */
#include "storage/operations/read/drive/wear.hpp"

#include <algorithm>

#include "storage/command/ata_commands.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

using Core::bit;

namespace {

// wPercentEnduranceUsed holds two things: bit 15 says that the log is full, and the rest counts
// hundredths of a percent, so 1250 is 12.5. The utilization rule therefore applies just while bit
// 15 is clear.
constexpr Core::Rule<DriveStatus> rules[] = {
    {names::ATTR_NAME_EXINFO_LOG_FULL, Core::as_flag<&DriveStatus::wPercentEnduranceUsed, 15>},
    {names::ATTR_NAME_EXINFO_POWER_ON_HOURS, Core::as_number<&DriveStatus::wPowerOnHours>},
    {names::ATTR_NAME_EXINFO_HAS_SMART_TRIP_SSD_WEAROUT, Core::as_flag<&DriveStatus::wExtraDeviceFlags, 9>},
    {names::ATTR_NAME_EXINFO_SSD_UTILIZATION, [](const DriveStatus& s) { return s.wPercentEnduranceUsed / 100.0; },
     bit<&DriveStatus::wPercentEnduranceUsed, 15, false>},
};

void publish_what_controller_knows(const DriveReply& reply) {
  constexpr std::string_view worn[] = {names::ATTR_VALUE_INTERFACE_SATA_SSD, names::ATTR_VALUE_INTERFACE_SAS_SSD,
                                       names::ATTR_VALUE_INTERFACE_NVME_SSD, names::ATTR_VALUE_INTERFACE_NVME_SSD_4K};
  if (std::ranges::count(worn, reply.interface()) == 0) return;
  const DriveStatus& status = reply.status;
  // Bit 10 tells whether there are endurance figures at all. The answer is published either way,
  // but nothing else is when it is clear.
  const bool known = bit<&DriveStatus::wExtraDeviceFlags, 10>(status);
  reply.drive.PublishFlag(names::ATTR_NAME_EXINFO_SUPPORTED, known);
  if (!known) return;
  Core::publish(reply.drive, status, rules);
  const bool worn_out = bit<&DriveStatus::wExtraDeviceFlags, 9>(status);
  const bool log_full = bit<&DriveStatus::wPercentEnduranceUsed, 15>(status);
  // No forecast for a drive already worn out. With bit 15 set the word would read as 327.68
  // percent or more, so it can't be used either.
  if (!worn_out && !log_full) publishWearout(reply.drive, {status.wPercentEnduranceUsed / 100.0, status.wPowerOnHours});
}

}  // namespace

void publishWear(const DriveReply& reply) {
  std::optional<Wear> wear;
  // This branch publishes its own forecast, so wear stays empty and the last step is skipped.
  if (reply.controllerHas(names::ATTR_NAME_GASGAUGE_SUPPORTED))
    publish_what_controller_knows(reply);
  else if (reply.interface() == names::ATTR_VALUE_INTERFACE_SAS_SSD)
    wear = readLogPageWear(reply.drive);
  else if (reply.interface() == names::ATTR_VALUE_INTERFACE_SATA_SSD)
    wear = readStatisticsWear(reply.drive);
  if (wear) publishWearout(reply.drive, *wear);
}

std::optional<Wear> readLogPageWear(Schema::AskedDrive& drive) {
  const auto& media = drive.asked<ReadSSMLogPage>().result();
  const auto& scan = drive.asked<ReadPDLogPage>().result();
  const Wear wear{static_cast<double>(std::min<unsigned>(media->percentUsed, 100)), scan->powerOnMinutes / 60};
  if (media) drive.device().Publish(names::ATTR_NAME_EXINFO_SSD_UTILIZATION, wear.percentUsed);
  if (scan) drive.device().Publish(names::ATTR_NAME_EXINFO_POWER_ON_HOURS, wear.hours);
  return media ? std::optional(wear) : std::nullopt;
}

std::optional<Wear> readStatisticsWear(Schema::AskedDrive& drive) {
  const auto& general = drive.asked<ATAReadLogExt<ATAGeneralStatistics>>(ataStatisticsLog, 1).result();
  const auto& solid_state = drive.asked<ATAReadLogExt<ATASolidStateStatistics>>(ataStatisticsLog, 7).result();
  // The hours are worth publishing even when the solid-state page is missing; a forecast needs
  // both pages.
  if (general) drive.device().Publish(names::ATTR_NAME_EXINFO_POWER_ON_HOURS, general->powerOnHours);
  if (!general || !solid_state) return std::nullopt;
  const unsigned percent = std::min<unsigned>(solid_state->percentUsed, 100);
  drive.device().Publish(names::ATTR_NAME_EXINFO_SSD_UTILIZATION, percent);
  return Wear{static_cast<double>(percent), general->powerOnHours};
}

void publishWearout(Core::Device& drive, const Wear& wear) {
  // Both numbers end up as divisors below, so neither may be zero.
  if (wear.hours == 0 || wear.percentUsed <= 0) return;
  const double used = std::min(100.0, wear.percentUsed);
  // Assumes steady use. 10 percent in 2400 hours is 0.1 percent a day, which leaves 900 days; 98
  // percent in 23520 hours is the same rate but leaves 20 days, with the 56-day warning and
  // "2PERCENT".
  const double used_each_day = 24.0 * (used / static_cast<double>(wear.hours));
  // A hardly used drive would give a huge number, so the days stop at the largest 32-bit value.
  const double days = std::min((100.0 - used) / used_each_day, 4294967295.0);
  drive.Publish(names::ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, static_cast<std::uint64_t>(days));
  drive.PublishFlag(names::ATTR_NAME_EXINFO_HAS_56DAY_WARNING, days <= 56.0);
  drive.PublishChoice(names::ATTR_NAME_EXINFO_HAS_UTILIZATION_WARNING, used >= 98.0   ? "2PERCENT"
                                                                       : used >= 95.0 ? "5PERCENT"
                                                                                      : "NONE");
}

}  // namespace Operations
