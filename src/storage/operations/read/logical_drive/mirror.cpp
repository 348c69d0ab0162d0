// A mirror can be split into two logical drives. Each knows the other's signature.
#include <algorithm>

#include "base/text.hpp"
#include "storage/operations/read/logical_drive/publishers.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::bit;
using Schema::LogicalDrive;

// Looks in one direction. A pair needs it both ways, which is why isSplitMirrorSibling calls it
// twice.
bool names_by_signature(const LogicalDrive& drive, const LogicalDrive& other) {
  return drive.hasAttribute(ATTR_NAME_SIGNATURE_OTHER) &&
         other.hasAttributeAndIs(ATTR_NAME_SIGNATURE, drive.getValueFor(ATTR_NAME_SIGNATURE_OTHER));
}

bool is_striped(const LogicalDrive& drive) { return drive.hasAttributeAndIs(ATTR_NAME_RAID, ATTR_VALUE_RAID_0); }
bool is_mirrored(const LogicalDrive& drive) {
  return drive.hasAttributeAndIs(ATTR_NAME_RAID, ATTR_VALUE_RAID_1) ||
         drive.hasAttributeAndIs(ATTR_NAME_RAID, ATTR_VALUE_RAID_10);
}

/// A half that is a mirror itself counts both copies of its blocks.
std::uint64_t blocks_of_data(const LogicalDrive& drive) {
  // Shifting by the bool halves the count of a mirror and leaves others as they are: 4000 blocks
  // mirrored match 2000 striped. A total that isn't a number counts as 0.
  return number_in<std::uint64_t>(drive.getValueFor(ATTR_NAME_TOTAL_BLOCKS)).value_or(0) >> is_mirrored(drive);
}

/// The backup is hidden from the host and bears the time of the split. A logical drive whose other half isn't what it
/// should be counts by itself.
std::string_view type_of(LogicalDrive& drive, const Configuration& configuration) {
  constexpr std::string_view data = "DATA", orphan = "SPLIT_MIRROR_SET_BACKUP_ORPHAN";
  // The cache bit decides before the signatures are looked at.
  if (bit<&Configuration::bKVTScratchPadLogicalDriveProperty, 2>(configuration)) return "CACHE";
  // Without both signatures there is no pair to judge, so even a set backup bit doesn't make it an
  // orphan.
  if (!drive.hasAttribute(ATTR_NAME_SIGNATURE) || !drive.hasAttribute(ATTR_NAME_SIGNATURE_OTHER)) return data;
  const bool is_backup = bit<&Configuration::bKVTScratchPadLogicalDriveProperty, 1>(configuration);
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  const auto other = mirrorPeerLogicalDriveFinder(drive);
  // The controller may be dereferenced here because the finder returns null when there is none,
  // and the test for that comes first.
  if (!other || !isSplitMirrorSibling(*controller, drive, *other)) return is_backup ? orphan : data;

  const bool is_hidden = other->hasAttributeAndIsTrue(ATTR_NAME_IS_VOLUME_HIDDEN),
             has_time = other->hasAttribute(ATTR_NAME_BACKUP_TIMESTAMP);
  // Seen from the half that isn't the backup, the other one must be both hidden and stamped with a
  // time. One of the two isn't enough.
  if (!is_backup) return is_hidden && has_time ? "SPLIT_MIRROR_SET_PRIMARY" : data;
  // Seen from the backup, the other half must be neither hidden, stamped nor failed. Two halves
  // that both look like backups are therefore both orphans.
  const bool is_alone = is_hidden || has_time || other->hasAttributeAndIs(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_FAILED);
  return is_alone ? orphan : "SPLIT_MIRROR_SET_BACKUP";
}

}  // namespace

// Compares published attributes and asks the controller nothing, so a half that hasn't been read
// fails the comparison. Swapping the two drives doesn't change the result.
bool isSplitMirrorSibling(const Core::AttributeSource& controller, const LogicalDrive& drive,
                          const LogicalDrive& other) {
  // An attribute that is missing on either side counts as a mismatch.
  const auto match = [&](std::initializer_list<std::string_view> attributes) {
    return std::ranges::all_of(attributes, [&](std::string_view name) {
      return drive.hasAttribute(name) && other.hasAttributeAndIs(name, drive.getValueFor(name));
    });
  };
  // Keeps a drive that names its own signature from being paired with itself.
  if (drive.logicalDriveNumber() == other.logicalDriveNumber()) return false;
  if (!names_by_signature(drive, other) || !names_by_signature(other, drive)) return false;

  const bool one_is_mirrored = (is_striped(drive) && is_mirrored(other)) || (is_mirrored(drive) && is_striped(other));
  // Two striped halves will do on any controller, a striped and a mirrored one only with n-way
  // mirroring enabled. Two mirrored halves are refused.
  if (!(is_striped(drive) && is_striped(other)) &&
      !(one_is_mirrored && controller.hasAttributeAndIsTrue(ATTR_NAME_NWAY_MIRRORING_ENABLED)))
    return false;
  if (blocks_of_data(drive) != blocks_of_data(other)) return false;
  if (!match({ATTR_NAME_STRIPE_SIZE, ATTR_NAME_SECTORS, ATTR_NAME_ARRAY_ACCELERATOR, ATTR_NAME_DATA_OFFSET}))
    return false;

  if (!controller.hasAttributeAndIsTrue(ATTR_NAME_ENCRYPTION_ENABLED)) return true;
  if (!match({ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION})) return false;
  // Both have the same setting by now, so looking at one is enough. Unless it is ON, there are no
  // key states to compare.
  if (!drive.hasAttributeAndIs(ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, ATTR_VALUE_LOGICAL_DRIVE_ENCRYPTION_ON)) return true;
  // The attribute is published only when the status reply is long enough to hold it. Missing on
  // both sides is fine, missing on one is a mismatch.
  const bool keeps_keys = !drive.hasAttribute(ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE) &&
                          !other.hasAttribute(ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE);
  return match({ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_KEYWAIT, ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_REKEY_WAIT,
                ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_REKEY_RUNNING, ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_ENCODE_WAITING,
                ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_ENCODE_RUNNING}) &&
         (keeps_keys || match({ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE}));
}

// Returns the first logical drive with the wanted signature, without checking that it names this
// one in return. Callers that need a true pair ask isSplitMirrorSibling as well.
std::shared_ptr<LogicalDrive> mirrorPeerLogicalDriveFinder(LogicalDrive& drive) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (!controller || !drive.hasAttribute(ATTR_NAME_SIGNATURE)) return nullptr;
  const std::string& other = drive.getValueFor(ATTR_NAME_SIGNATURE_OTHER);
  for (const auto& candidate : Core::findDown<LogicalDrive>(*controller))
    if (!other.empty() && candidate->hasAttributeAndIs(ATTR_NAME_SIGNATURE, other)) return candidate;
  return nullptr;
}

// Belongs to the bottom-up pass of the read. The configuration is asked for again because type_of
// needs its cache and backup bits.
void publishLogicalDriveType(LogicalDrive& drive) {
  const auto configuration = ask<SenseLogicalDriveConfigurationTrait>(drive);
  drive.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_TYPE, type_of(drive, *configuration));
}

}  // namespace Operations
