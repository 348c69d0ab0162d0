// What an array is used for, as its logical drives tell. It counts as one half of a split mirror only while the other
// half's array has as many.
#include "storage/operations/read/array/publishers.hpp"
#include "storage/operations/read/logical_drive/publishers.hpp"

namespace Operations {

namespace {

using Drives = std::vector<std::shared_ptr<Schema::LogicalDrive>>;

constexpr std::string_view data = "DATA", cache = "CACHE", primary = "SPLIT_MIRROR_SET_PRIMARY",
                           backup = "SPLIT_MIRROR_SET_BACKUP", orphan = "SPLIT_MIRROR_SET_BACKUP_ORPHAN";

/// Empty when the logical drive hasn't been read.
std::string_view type_of(const Schema::LogicalDrive& drive) {
  constexpr std::size_t prefix = std::string_view("ATTR_VALUE_LOGICAL_DRIVE_TYPE_").size();
  const std::string_view value = drive.getValueFor(names::ATTR_NAME_LOGICAL_DRIVE_TYPE);
  return value.substr(std::min(prefix, value.size()));
}

/// The backup decides, and what is no backup holds data as soon as its logical drives differ.
std::string_view type_of(const Drives& drives) {
  std::string_view type = data;
  for (const auto& drive : drives) {
    const std::string_view next = type_of(*drive);
    if (next.empty()) return data;
    if (drive == drives.front() || next == orphan || (next == backup && type != orphan))
      type = next;
    else if (next == primary && (type == data || type == cache))
      type = data;
  }
  return type;
}

bool has_other_half(const Drives& drives) {
  const auto peer = mirrorPeerLogicalDriveFinder(*drives.front());
  const auto array = peer ? peer->pParent() : nullptr;
  return array && Core::findDown<Schema::LogicalDrive>(*array).size() == drives.size();
}

}  // namespace

void publishArrayType(Schema::Array& array) {
  if (array.hasAttributeAndIs(names::ATTR_NAME_ARRAY_TYPE, names::ATTR_VALUE_ARRAY_TYPE_CACHE)) return;
  const Drives drives = Core::findDown<Schema::LogicalDrive>(array);
  const std::string_view told = type_of(drives);
  const bool is_half = told == primary || told == backup, is_alone = is_half && !has_other_half(drives);
  const std::string_view type = !is_alone ? told : told == backup ? orphan : data;
  const bool holds_primary = std::ranges::any_of(drives, [](const auto& drive) { return type_of(*drive) == primary; });
  if (is_alone || (type == data && holds_primary))
    for (const auto& drive : drives) drive->PublishChoice(names::ATTR_NAME_LOGICAL_DRIVE_TYPE, type);
  array.PublishChoice(names::ATTR_NAME_ARRAY_TYPE, type);
}

}  // namespace Operations
