// What the drives of an array have in common.
#include "storage/operations/read/array/publishers.hpp"
#include "storage/operations/read/drive/drive_reply.hpp"

namespace Operations {

using Core::bit;

namespace {

struct Member {
  std::shared_ptr<Schema::PhysicalDrive> drive;
  Reply<DriveStatus> status;

  bool isGood() const { return status && bit<&DriveStatus::bDeviceFlags, 0>(*status); }
};

/// In the order of their numbers.
std::vector<Member> members(Schema::Array& array, const Schema::DriveMap& drives) {
  std::vector<Member> found;
  if (const auto controller = Core::findUp<Schema::ArrayController>(array))
    for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(*controller))
      if (drives.contains(drive->physicalDriveNumber()))
        found.push_back({drive, ask<IdentifyPhysicalDriveTrait>(*drive)});
  std::ranges::sort(found, {}, [](const Member& each) { return each.drive->physicalDriveNumber(); });
  return found;
}

/// By its place: its controller counts from 0, so the number of a drive would make people look at another one.
std::string name_of(const Member& spare) {
  const std::string& bay = spare.drive->getValueFor(names::ATTR_NAME_BAY);
  if (bay.empty() || bay == "0") return "a spare";
  return "its spare " + spare.drive->getValueFor(names::ATTR_NAME_PORT) + ":" +
         spare.drive->getValueFor(names::ATTR_NAME_BOX) + ":" + bay;
}

std::uint64_t blocks_of(const Member& member) {
  return DriveReply{*member.drive, *Core::findUp<Schema::ArrayController>(*member.drive), *member.status}.totalBlocks();
}

CommonSize size_of(const std::vector<Member>& drives) {
  std::vector<DriveSize> sizes;
  for (const Member& each : drives)
    sizes.push_back({blocks_of(each), each.status->dwReservedBlocks, each.status->wLogicalBlockSize,
                     each.status->bLogicalBlocksPerPhysicalBlockExponent});
  return common_size(sizes);
}

void publish(Schema::Array& array, const CommonSize& size) {
  const auto kilobytes = [&](std::uint64_t blocks) { return blocks * size.blockSize / 1024; };
  array.Publish(names::ATTR_NAME_TOTAL_BLOCKS_PER_PHYSICAL_DRIVE, size.blocks);
  array.Publish(names::ATTR_NAME_TOTAL_KB_PER_PHYSICAL_DRIVE, kilobytes(size.blocks));
  array.Publish(names::ATTR_NAME_RIS_BLOCKS_PER_PHYSICAL_DRIVE, size.reserved);
  array.Publish(names::ATTR_NAME_RIS_KB_PER_PHYSICAL_DRIVE, kilobytes(size.reserved));
  array.Publish(names::ATTR_NAME_PHYSICAL_DRIVE_BLOCK_SIZE, size.blockSize);
  array.Publish(names::ATTR_NAME_ALIGNMENT_SIZE, size.alignment);
}

/// The way in which all drives encrypt themselves, spares as well.
std::string_view self_encryption(Schema::Array& array) {
  Schema::DriveMap drives = array.drives().data;
  drives |= array.drives().spare;
  bool opal = true, enterprise = true;
  for (const Member& each : members(array, drives)) {
    if (!each.isGood()) continue;
    opal = opal && bit<&DriveStatus::dwDriveFeatureFlags, 13>(*each.status);
    enterprise = enterprise && bit<&DriveStatus::dwDriveFeatureFlags, 14>(*each.status);
  }
  return opal ? "OPAL" : enterprise ? "ENTERPRISE" : "NONE";
}

}  // namespace

std::optional<CommonSize> publishCommonDriveSize(Schema::Array& array, ArrayTroubles& troubles) {
  constexpr std::uint8_t hot_plug_error = 0x25;
  const std::vector<Member> drives = members(array, array.drives().data);
  const auto failed = std::ranges::find_if_not(drives, &Member::isGood);
  const bool are_good = !drives.empty() && drives.size() == array.drives().data.size() && failed == drives.end();
  troubles.hasFailedDrive = !are_good;
  for (const Member& each : drives)
    if (bit<&DriveStatus::wExtraDeviceFlags, 4>(*each.status)) troubles.hasErasingDrive = true;

  array.Clear(names::ATTR_NAME_ARRAY_HAS_HOTPLUG_ERROR_DRIVE);
  if (failed != drives.end() && failed->status->bLastFailureReason == hot_plug_error)
    array.PublishFlag(names::ATTR_NAME_ARRAY_HAS_HOTPLUG_ERROR_DRIVE, true);

  // They are alike, but a failed one may not tell how it is.
  auto example = are_good ? std::prev(drives.end()) : std::ranges::find_if(drives, &Member::isGood);
  if (example == drives.end()) example = drives.begin();
  if (example != drives.end())
    for (const std::string_view attribute :
         {names::ATTR_NAME_INTERFACE, names::ATTR_NAME_SHINGLED_MAGNETIC_RECORDING_SUPPORT})
      array.Publish(attribute, example->drive->getValueFor(attribute));

  if (!are_good) {
    const std::uint16_t block_size = example == drives.end() ? 0 : example->status->wLogicalBlockSize.value();
    publish(array, {.blockSize = block_size, .alignment = block_size});
    return std::nullopt;
  }
  const CommonSize size = size_of(drives);
  publish(array, size);
  array.PublishChoice(names::ATTR_NAME_ARRAY_MANAGED_SED_TYPE, self_encryption(array));
  return size;
}

/// A spare whose size nobody knows may be too small. People learn which one it is.
std::string_view checkSpareDriveSize(Schema::Array& array, const CommonSize& needed) {
  array.Clear(names::ATTR_NAME_UNAVAILABLE_REASON_COMMENT);
  const auto unknown = [&](const std::string& which) {
    array.Publish(names::ATTR_NAME_UNAVAILABLE_REASON_COMMENT, which + " is missing or doesn't tell its size");
    return names::ATTR_VALUE_STATUS_UNKNOWN;
  };
  Schema::DriveMap missing = array.drives().spare, found;
  for (const Member& spare : members(array, missing)) {
    const std::uint16_t number = spare.drive->physicalDriveNumber();
    const std::uint64_t blocks = blocks_of(spare);
    if (blocks == 0) return unknown(name_of(spare));
    if (blocks < needed.blocks) return names::ATTR_VALUE_STATUS_SPARE_DRIVE_SIZE_TOO_SMALL;
    found.insert(number);
  }
  missing -= found;
  return missing.empty() ? std::string_view() : unknown("a spare");
}

bool checkForPredictiveFailedDataDrive(Schema::Array& array) {
  return std::ranges::any_of(members(array, array.drives().data), [](const Member& each) {
    return each.drive->hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_FAILED_DUE_TO_PSA);
  });
}

bool arrayIsOnBootconnector(Schema::Array& array) {
  return std::ranges::any_of(members(array, array.drives().data), [](const Member& each) {
    return each.drive->hasAttributeAndIsTrue(names::ATTR_NAME_DRIVE_ON_BOOT_CONNECTOR);
  });
}

}  // namespace Operations
