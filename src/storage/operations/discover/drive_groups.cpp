// Finds the groups that the drives of a logical drive fall into: those that hold one copy of its data, and those that
// can stand in for each other.
#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"

namespace Operations {

namespace {

using Schema::DriveMap;

/// By the RAID level. Others than these have no groups.
struct Layout {
  std::string_view level;
  unsigned copies;  ///< of the data
  bool isStriped;   ///< over several sets of drives, each with a redundancy of its own
};
constexpr Layout layouts[] = {
    {names::ATTR_VALUE_RAID_1, 2, false},    {names::ATTR_VALUE_RAID_10, 2, true},
    {names::ATTR_VALUE_RAID_1ADM, 3, false}, {names::ATTR_VALUE_RAID_10ADM, 3, true},
    {names::ATTR_VALUE_RAID_50, 1, true},    {names::ATTR_VALUE_RAID_60, 1, true},
};
Layout layout_of(const Schema::LogicalDrive& drive) {
  const auto layout = std::ranges::find(layouts, drive.getValueFor(names::ATTR_NAME_RAID), &Layout::level);
  return layout == std::end(layouts) ? Layout{} : *layout;
}

/// Drives that stand in for each other, by the number of their set.
using Sets = std::map<std::uint16_t, std::vector<std::uint16_t>>;

/// The controller tells of each drive its partner, or with other than two copies the number of its set. It tells that
/// of the first 256 drives only: a logical drive with others has no sets.
Sets sets_of(Schema::LogicalDrive& drive, const Layout& layout) {
  const auto array = Core::findUp<Schema::Array>(drive);
  const auto reply = array ? ask<MirrorDrivePairInfoTrait>(drive) : Reply<payload::MIRROR_DRIVE_PAIR_INFO>();
  if (!reply) return {};
  Sets sets;
  DriveMap partners;
  for (const std::uint16_t each : array->drives().data.numbers()) {
    if (each >= std::size(reply->pwPairedDrive)) return {};
    const std::uint16_t told = reply->pwPairedDrive[each];
    if (layout.copies != 2) {
      sets[told].insert(sets[told].begin(), each);
    } else if (!partners.contains(each)) {
      sets[static_cast<std::uint16_t>(sets.size())] = {each, told};
      partners.insert(told);
    }
  }
  return sets;
}

template <class Group>
void receive(Schema::LogicalDrive& drive, std::map<std::uint8_t, DriveMap>& groups) {
  for (auto& [number, drives] : groups) drive.receive(std::make_shared<Group>(number, std::move(drives)));
}

/// Either all copies are known or none.
void discover_mirror_groups(Schema::LogicalDrive& drive) {
  const Layout layout = layout_of(drive);
  if (layout.copies < 2) return;
  const Sets sets = sets_of(drive, layout);
  std::map<std::uint8_t, DriveMap> groups;
  for (const auto& [number, drives] : sets) {
    if (number >= sets.size() || drives.size() != layout.copies) return;
    for (std::uint8_t copy = 0; copy < layout.copies; ++copy) groups[copy].insert(drives[copy]);
  }
  receive<Schema::MirrorGroup>(drive, groups);
}

void discover_parity_groups(Schema::LogicalDrive& drive) {
  const Layout layout = layout_of(drive);
  if (!layout.isStriped) return;
  std::map<std::uint8_t, DriveMap> groups;
  for (const auto& [number, drives] : sets_of(drive, layout))
    for (const std::uint16_t each : drives) groups[static_cast<std::uint8_t>(number)].insert(each);
  receive<Schema::ParityGroup>(drive, groups);
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_MIRROR_GROUPS, Kind::discover, on<discover_mirror_groups>},
    {names::OPERATION_DISCOVER_PARITY_GROUPS, Kind::discover, on<discover_parity_groups>, Schema::notDuringActivation},
};

}  // namespace

}  // namespace Operations
