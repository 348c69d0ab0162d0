// How a logical drive is, and its drives with it. The engine flashes them only while it is OK.
#include "base/text.hpp"
#include "storage/operations/drive_extent.hpp"
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/drive_map.hpp"
#include "storage/schema/drive_table.hpp"
#include "storage/schema/logical_drive_status.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::as_flag;
using Core::bit;

// The reply states how long its fixed part is. It must be longer than the offset of this byte for
// the byte to be in it; at equal length it would be the first one behind the end.
constexpr auto tells_of_keys = [](const Status& s) {
  return s.dwFixedStructureLength > offsetof(Status, bAdditionalEncryptionFlags);
};
// Bits 1 to 5 of the encryption flags. Bit 0, whether the drive is encrypted, is left to
// publish_encryption, which decides by it whether these rows apply. The rows from the second flag
// byte depend on the length of the reply.
constexpr Core::Rule<Status> encryption_rules[] = {
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_KEYWAIT, as_flag<&Status::bEncryptionFlags, 1>},
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_REKEY_WAIT, as_flag<&Status::bEncryptionFlags, 2>},
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_REKEY_RUNNING, as_flag<&Status::bEncryptionFlags, 3>},
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_ENCODE_WAITING, as_flag<&Status::bEncryptionFlags, 4>},
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_ENCODE_RUNNING, as_flag<&Status::bEncryptionFlags, 5>},
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE, as_flag<&Status::bAdditionalEncryptionFlags, 0>,
     tells_of_keys},
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE_BACKUP, as_flag<&Status::bAdditionalEncryptionFlags, 1>,
     tells_of_keys},
    {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE_STATUS,
     [](const Status& s) {
       constexpr Core::Code operations[] = {{1, "BACKUP_IN_PROGRESS"},
                                            {2, "BACKUP_AND_SET_IN_PROGRESS"},
                                            {3, "RESTORE_IN_PROGRESS"},
                                            {4, "DELETE_IN_PROGRESS"}};
       // The operation lies in bits 2 to 4, above the two flags: 0x0D has the lowest flag set and
       // operation 3, RESTORE_IN_PROGRESS. Values outside the table, 0 among them, give NO_OP.
       return Core::Choice{Core::meaning_of(s.bAdditionalEncryptionFlags >> 2 & 7, operations, "NO_OP")};
     },
     tells_of_keys},
};

constexpr auto is_true = [](const Status&) { return true; };
// These attributes are either true or absent. That is why publishStatusInfo clears them before it
// publishes them.
constexpr Core::Rule<Status> marks[] = {
    {ATTR_NAME_MEDIA_EXCHANGE_READY, is_true, [](const Status& s) { return s.bMediaExchanged != 0; }},
    {ATTR_NAME_EXPAND_FAILURE, is_true, [](const Status& s) { return s.bExpandFailure != 0; }},
};

// Details of an earlier read go first, whatever is found now. A cache drive tells whether it is
// encrypted but gets no key states; the bit that marks it as a cache is in the configuration, not
// in the status, hence the second question.
void publish_encryption(Schema::LogicalDrive& drive, const Status& status) {
  Core::clear(drive, encryption_rules);
  if (!Schema::controllerHas(drive, ATTR_NAME_ENCRYPTION_ENABLED)) return;
  const bool is_encrypted = bit<&Status::bEncryptionFlags, 0>(status);
  drive.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, is_encrypted ? "ON" : "OFF");
  const auto configuration = ask<SenseLogicalDriveConfigurationTrait>(drive);
  const bool is_cache = bit<&Configuration::bKVTScratchPadLogicalDriveProperty, 2>(*configuration);
  if (is_encrypted && !is_cache) Core::publish(drive, status, encryption_rules);
}

// One counter serves rebuild, expansion, rekeying and parity initialization; the status word tells
// which of them it means. The 64-bit count is taken to be in use when it isn't 0.
std::uint64_t blocks_left(const Status& status) {
  return blocks_in(status.dwBlocksLeftToRecover, status.qwBigBlocksLeftToRecover, status.qwBigBlocksLeftToRecover != 0);
}

/// A logical drive that takes part in caching by solid-state drives is of no use to a controller that can't do that.
bool is_supported(Schema::LogicalDrive& drive) {
  // The caching association has to be published before the status, since a drive without that
  // attribute doesn't pass the second test.
  return Schema::controllerHas(drive, ATTR_NAME_SSD_CACHING_SUPPORTED) ||
         drive.hasAttributeAndIs(ATTR_NAME_CACHING_ASSOCIATION, ATTR_VALUE_CACHING_ASSOCIATION_NONE);
}

Schema::DriveMap replaced_drives(const Schema::LogicalDrive& drive, const Reply<Status>& status) {
  return Schema::driveMap<&Status::pbBigReplacementDriveMap, &Status::wOffsetToExtendedReplacementDriveMap>(
      status, drive.maxPhysicalUnits());
}

/// One is named, or all have a percentage.
Schema::DriveMap drives_at_work(const Schema::LogicalDrive& drive, const Reply<Status>& status) {
  // Two fields can name a drive, one of 8 and one of 16 bits, and each has its highest value for
  // none. The narrow one is looked at first, and the percentages count only when neither names a
  // drive.
  constexpr std::uint8_t none = 0xFF;
  constexpr std::uint16_t none_of_many = 0xFFFF;
  constexpr Schema::DriveTable<nullptr, &Status::wOffsetToDriveRebuildPercentage, std::uint8_t> percentages;
  Schema::DriveMap drives;
  if (status->bBigDriveRebuilding != none) {
    drives.insert(status->bBigDriveRebuilding);
  } else if (status->wExtendedDriveRebuilding != none_of_many) {
    drives.insert(status->wExtendedDriveRebuilding);
  } else {
    const std::uint16_t units = drive.maxPhysicalUnits();
    for (std::uint16_t number = 0; number < units; ++number) {
      // A drive without an entry in the table counts as 0 percent.
      const std::uint32_t percent = percentages.of(number, status, units).value_or(0);
      // Both ends are left out, so a drive at 0 or at 100 percent isn't marked as rebuilding.
      if (percent > 0 && percent < 100) drives.insert(number);
    }
  }
  return drives;
}

// Changes the status of physical drives, which must have been published before. With no drive at
// work nothing is marked, not even those that wait.
void mark_rebuilt_drives(Schema::LogicalDrive& drive, const Reply<Status>& status) {
  const Schema::DriveMap at_work = drives_at_work(drive, status), replaced = replaced_drives(drive, status);
  if (at_work.empty()) return;
  // Goes through the drives of the whole storage system; the drive numbers in the two maps pick
  // out those concerned.
  for (const auto& member : Core::findDown<Schema::PhysicalDrive>(*Schema::storageSystemFinder(drive))) {
    // A drive at work is marked whatever its status was. One that waits must have been OK, so that
    // a failure or another warning isn't covered up.
    if (at_work.contains(member->physicalDriveNumber()))
      member->Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_REBUILDING);
    else if (replaced.contains(member->physicalDriveNumber()) &&
             member->hasAttributeAndIs(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_OK))
      member->Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_REBUILD_WAIT);
  }
}

std::uint64_t number_of(const Schema::LogicalDrive& drive, std::string_view attribute) {
  return leading_number<std::uint64_t>(drive.getValueFor(attribute));
}

// Goes by the status already published on the drive, not by the reply, and leaves the drive
// unchanged. A status that isn't named here gives an empty result.
Core::AttributeSource progress_of(const Schema::LogicalDrive& drive, const Reply<Status>& status) {
  const std::string word = drive.getValueFor(ATTR_NAME_STATUS);
  const std::uint64_t left = blocks_left(*status);
  Core::AttributeSource progress;
  if (word == ATTR_VALUE_STATUS_RECOVERING) {
    progress.Publish(ATTR_NAME_BLOCKS_LEFT_TO_REBUILD, left);
    // A rebuild is measured against the blocks on one drive, an expansion further down against the
    // useable blocks of the logical drive.
    const auto percent = percentDone(number_of(drive, ATTR_NAME_BLOCKS_PER_DRIVE), left);
    if (!percent) return progress;
    progress.Publish(ATTR_NAME_REBUILD_PERCENT_COMPLETE, *percent);
    const std::size_t tolerated = number_of(drive, ATTR_NAME_DRIVES_FOR_FAULT_TOLERANCE),
                      replaced = replaced_drives(drive, status).size();
    // Guards the division against 0 and the unsigned subtraction against wrapping when more drives
    // are replaced than tolerated. With 2 tolerated, 1 replaced and 50 percent done, the fault
    // tolerance is restored to (50 + 100) / 2 = 75 percent; with 2 replaced, to 25.
    if (tolerated != 0 && replaced <= tolerated)
      progress.Publish(ATTR_NAME_REBUILD_FAULT_TOLERANCE_PERCENT_COMPLETE,
                       (*percent + 100.0 * static_cast<double>(tolerated - replaced)) / static_cast<double>(tolerated));
  } else if (word == ATTR_VALUE_STATUS_EXPANDING || word == ATTR_VALUE_STATUS_ENCRYPTED_VOLUME_REKEYING ||
             word == ATTR_VALUE_STATUS_ENCRYPTION_MIGRATION) {
    progress.Publish(ATTR_NAME_BLOCKS_LEFT_TO_EXPAND, left);
    if (const auto percent = percentDone(number_of(drive, ATTR_NAME_USEABLE_BLOCKS), left))
      progress.Publish(ATTR_NAME_EXPAND_PERCENT_COMPLETE, *percent);
  } else if (word == ATTR_VALUE_STATUS_READY_FOR_RECOVERY) {
    // Work that hasn't begun has a percentage but no count of blocks. publishStatusInfo adds the
    // count for both waiting states.
    progress.Publish(ATTR_NAME_REBUILD_PERCENT_COMPLETE, 0.0);
  } else if (word == ATTR_VALUE_STATUS_QUEUED_FOR_EXPANSION) {
    progress.Publish(ATTR_NAME_EXPAND_PERCENT_COMPLETE, 0.0);
  }
  return progress;
}

}  // namespace

std::optional<double> percentDone(std::uint64_t total, std::uint64_t left) {
  if (total == 0) return std::nullopt;
  // The comparison comes before the subtraction, which would wrap around in unsigned numbers. A
  // total of 200 with 50 left gives 75.
  return left > total ? 0.0 : static_cast<double>(total - left) * 100.0 / static_cast<double>(total);
}

// Progress of an earlier state is cleared first, because progress_of fills in just what belongs to
// the present one. Otherwise a finished rebuild would keep its last percentage.
Core::AttributeSource publishProgress(Schema::LogicalDrive& drive, const Reply<Status>& status) {
  for (const std::string_view attribute :
       {ATTR_NAME_BLOCKS_LEFT_TO_REBUILD, ATTR_NAME_BLOCKS_LEFT_TO_EXPAND, ATTR_NAME_REBUILD_PERCENT_COMPLETE,
        ATTR_NAME_REBUILD_FAULT_TOLERANCE_PERCENT_COMPLETE, ATTR_NAME_EXPAND_PERCENT_COMPLETE})
    drive.Clear(attribute);
  // The status is taken from the reply only if that is whole for this number of drives; if not, it
  // is UNKNOWN.
  const bool is_whole = Schema::isWhole(*status, drive.maxPhysicalUnits());
  const std::string_view word = is_whole ? Schema::volumeStatus(status) : ATTR_VALUE_STATUS_UNKNOWN;
  // Must come before progress_of, which reads this attribute back. An unsupported drive thereby
  // shows no progress, whatever the reply says.
  drive.Publish(ATTR_NAME_STATUS, is_supported(drive) ? word : ATTR_VALUE_STATUS_UNSUPPORTED_ON_THIS_CONTROLLER);
  Core::AttributeSource progress = progress_of(drive, status);
  drive.Receive(progress);
  return progress;
}

// The full read. It starts with publishProgress because the steps below go by the status word that
// it leaves on the drive.
void publishStatusInfo(Schema::LogicalDrive& drive, const Reply<Status>& status) {
  publishProgress(drive, status);
  const std::string word = drive.getValueFor(ATTR_NAME_STATUS);
  const std::uint64_t left = blocks_left(*status);
  if (word == ATTR_VALUE_STATUS_READY_FOR_RECOVERY) drive.Publish(ATTR_NAME_BLOCKS_LEFT_TO_REBUILD, left);
  if (word == ATTR_VALUE_STATUS_QUEUED_FOR_EXPANSION) drive.Publish(ATTR_NAME_BLOCKS_LEFT_TO_EXPAND, left);
  if (word == ATTR_VALUE_STATUS_RECOVERING) mark_rebuilt_drives(drive, status);
  drive.Clear(ATTR_NAME_PARITY_INITIALIZATION_PERCENTAGE_EXTENDED);
  // Parity initialization uses the same counter of blocks left, measured against the blocks on one
  // drive. When that size isn't known, the percentage stays cleared.
  if (word == ATTR_VALUE_STATUS_RPI_IN_PROGRESS)
    if (const auto percent = percentDone(number_of(drive, ATTR_NAME_BLOCKS_PER_DRIVE), left))
      drive.Publish(ATTR_NAME_PARITY_INITIALIZATION_PERCENTAGE_EXTENDED, *percent);

  publish_encryption(drive, *status);
  if (Schema::controllerHas(drive, ATTR_NAME_MULTI_PATH_SUPPORTED))
    drive.PublishChoice(ATTR_NAME_MULTI_DOMAIN_STATUS,
                        bit<&Status::bRedundantCablingFlags, 1>(*status) ? "PATH_FAILURE" : "OK");
  Core::clear(drive, marks);
  Core::publish(drive, *status, marks);
  if (Schema::controllerHas(drive, ATTR_NAME_MISSING_DRIVE_COUNT_SUPPORTED))
    drive.Publish(ATTR_NAME_MISSING_DRIVE_COUNT, status->wMissingDriveCount);
}

}  // namespace Operations
