// Reads the logs that a solid-state drive keeps of itself: the log pages of a SAS drive, such as 2Fh, and the logs of a
// SATA drive. They tell more than its controller does. What stands where in a page is in command/scsi_commands.hpp.
#include <algorithm>
#include <bitset>
#include <cstdio>

#include "storage/command/ata_commands.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/operations/operation.hpp"
#include "storage/operations/read/drive/wear.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

namespace {

using Logs = std::bitset<256>;

void publish_logs(Core::Device& drive, const Logs& logs) {
  std::string list;
  for (unsigned log = 0; log < logs.size(); ++log) {
    char number[4];
    std::snprintf(number, sizeof number, "%02x ", log & 0xFF);
    if (logs[log]) list += number;
  }
  drive.Receive(names::ATTR_NAME_EXINFO_SUPPORTED_LOG_PAGE_LIST, list);
}

/// Some makers have a log for it, which is the same on SAS and SATA drives.
std::optional<Wear> read_wear_log(Core::Device& drive, const Reply<WearPage>& log) {
  if (!log) return std::nullopt;
  const Wear wear{log->hundredthsOfPercentUsed / 100.0, log->powerOnHours};
  drive.Publish(names::ATTR_NAME_EXINFO_POWER_ON_HOURS, wear.hours);
  drive.Publish(names::ATTR_NAME_EXINFO_SSD_UTILIZATION, wear.percentUsed);
  drive.PublishFlag(names::ATTR_NAME_EXINFO_LOG_FULL, log->logFull == 0xFFFF);
  return wear;
}

/// Whether the drive itself says that it is worn out.
bool read_alert(Schema::AskedDrive& drive) {
  const auto& alert = drive.asked<ReadWLLSmartPageParam0>().result();
  const bool worn_out = alert->asc == 0x5D && alert->ascq == 0x73;
  if (alert) drive.device().PublishFlag(names::ATTR_NAME_EXINFO_HAS_SMART_TRIP_SSD_WEAROUT, worn_out);
  if (const auto& cycles = drive.asked<ReadWLLSmartPageParam4>().result())
    drive.device().Publish(names::ATTR_NAME_EXINFO_POWER_CYCLES, cycles->count);
  return worn_out;
}

void read_sas_drive(Schema::AskedDrive& drive) {
  const auto& question = drive.asked<ReadSupportedLogPages>();
  if (!question.result()) return;
  const Logs pages = question.pages();
  publish_logs(drive.device(), pages);
  std::optional<Wear> wear;
  if (pages[0x36])
    wear = read_wear_log(drive.device(), drive.asked<ReadWLLPage>().result());
  else if (pages[0x11] && pages[0x15])
    wear = readLogPageWear(drive);
  drive.device().PublishFlag(names::ATTR_NAME_EXINFO_SUPPORTED, wear.has_value());
  const bool worn_out = pages[0x2F] && read_alert(drive);
  if (!wear || worn_out) return;
  drive.device().PublishFlag(names::ATTR_NAME_EXINFO_HAS_56DAY_WARNING, false);
  drive.device().PublishChoice(names::ATTR_NAME_EXINFO_HAS_UTILIZATION_WARNING, "NONE");
  publishWearout(drive.device(), *wear);
}

void read_sata_drive(Schema::AskedDrive& drive) {
  const auto& directory = drive.asked<ATAReadLogExt<ATALogDirectory>>(0).result();
  if (!directory) return;
  Logs logs;
  for (std::size_t log = 0; log < logs.size(); ++log) logs[log] = directory->pages[log] != 0;
  publish_logs(drive.device(), logs);
  std::optional<Wear> wear;
  if (logs[0xB6])
    wear = read_wear_log(drive.device(), drive.asked<ATAReadLogExt<WearPage>>(0xB6).result());
  else if (logs[ataStatisticsLog])
    wear = readStatisticsWear(drive);
  drive.device().PublishFlag(names::ATTR_NAME_EXINFO_SUPPORTED, wear.has_value());
  if (wear) publishWearout(drive.device(), *wear);
}

void read_drive(Schema::AskedDrive& drive) {
  const std::string& interface = drive.device().getValueFor(names::ATTR_NAME_INTERFACE);
  if (interface == names::ATTR_VALUE_INTERFACE_SAS_SSD) read_sas_drive(drive);
  if (interface == names::ATTR_VALUE_INTERFACE_SATA_SSD) read_sata_drive(drive);
}

/// An NVMe drive told how it is when it was found.
void read_behind_adapter(Schema::NonKestroArrayPhysicalDrive& drive) {
  const auto adapter = Schema::storageSystemFinder(drive);
  const bool is_nvme =
      drive.getValueFor(names::ATTR_NAME_INTERFACE).starts_with(names::ATTR_VALUE_INTERFACE_NVME) ||
      (adapter && adapter->hasAttributeAndIs(names::ATTR_NAME_ADAPTER_TYPE, names::ATTR_VALUE_ADAPTER_TYPE_NVME));
  if (is_nvme)
    drive.PublishFlag(names::ATTR_NAME_EXINFO_SUPPORTED, true);
  else
    read_drive(drive);
}

bool keeps_no_logs(Core::Device& drive) {
  constexpr std::string_view keeping[] = {
      names::ATTR_VALUE_INTERFACE_SAS_SSD,  names::ATTR_VALUE_INTERFACE_SAS_SSD_4K,
      names::ATTR_VALUE_INTERFACE_SATA_SSD, names::ATTR_VALUE_INTERFACE_SATA_SSD_4K,
      names::ATTR_VALUE_INTERFACE_NVME_HDD, names::ATTR_VALUE_INTERFACE_NVME_HDD_4K,
      names::ATTR_VALUE_INTERFACE_NVME_SSD, names::ATTR_VALUE_INTERFACE_NVME_SSD_4K};
  return std::ranges::count(keeping, drive.getValueFor(names::ATTR_NAME_INTERFACE)) == 0;
}

const Core::OperationRows rows = {
    {names::OPERATION_READ_EXTENDED_INFO,
     Kind::read,
     on<read_behind_adapter, read_drive>,
     {{keeps_no_logs, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE},
      {Schema::hasFailed, names::ATTR_VALUE_UNAVAILABLE_REASON_HAS_FAILED_PHYSICAL_DRIVE}}}};

}  // namespace

}  // namespace Operations
