// A mirror can be split into two logical drives. Each knows the other's signature.
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/operations/read/logical_drive/split_mirror.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::bit;

/// The backup is hidden from the host and bears the time of the split. A logical drive whose other half isn't what it
/// should be counts by itself.
std::string_view type_of(Schema::LogicalDrive& drive, const Configuration& configuration) {
  constexpr std::string_view data = "DATA", orphan = "SPLIT_MIRROR_SET_BACKUP_ORPHAN";
  if (bit<&Configuration::bKVTScratchPadLogicalDriveProperty, 2>(configuration)) return "CACHE";
  if (!drive.hasAttribute(ATTR_NAME_SIGNATURE) || !drive.hasAttribute(ATTR_NAME_SIGNATURE_OTHER)) return data;
  const bool is_backup = bit<&Configuration::bKVTScratchPadLogicalDriveProperty, 1>(configuration);
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  const auto other = mirrorPeerLogicalDriveFinder(drive);
  if (!other || !isSplitMirrorSibling(*controller, drive, *other)) return is_backup ? orphan : data;

  const bool is_hidden = other->hasAttributeAndIsTrue(ATTR_NAME_IS_VOLUME_HIDDEN),
             has_time = other->hasAttribute(ATTR_NAME_BACKUP_TIMESTAMP);
  if (!is_backup) return is_hidden && has_time ? "SPLIT_MIRROR_SET_PRIMARY" : data;
  const bool is_alone = is_hidden || has_time || other->hasAttributeAndIs(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_FAILED);
  return is_alone ? orphan : "SPLIT_MIRROR_SET_BACKUP";
}

}  // namespace

std::shared_ptr<Schema::LogicalDrive> mirrorPeerLogicalDriveFinder(Schema::LogicalDrive& drive) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (!controller || !drive.hasAttribute(ATTR_NAME_SIGNATURE)) return nullptr;
  const std::string& other = drive.getValueFor(ATTR_NAME_SIGNATURE_OTHER);
  for (const auto& candidate : Core::findDown<Schema::LogicalDrive>(*controller))
    if (!other.empty() && candidate->hasAttributeAndIs(ATTR_NAME_SIGNATURE, other)) return candidate;
  return nullptr;
}

void publishLogicalDriveType(Schema::LogicalDrive& drive) {
  const auto configuration = ask<SenseLogicalDriveConfigurationTrait>(drive);
  drive.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_TYPE, type_of(drive, *configuration));
}

}  // namespace Operations
