/*
 * Checks how the drives of a logical drive are divided into mirror and parity groups, and how an
 * active spare is linked with the drive it replaces. A case builds a machine from text, reads it
 * and collects the drive numbers of each group, both from the group's own set and from its links,
 * which must agree. Other cases spoil the controller's replies and expect groups or links to be
 * left out.
 */
#include "storage/core/relatives.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Numbers = std::vector<std::uint16_t>;
using Groups = std::vector<Numbers>;
using Pairs = payload::MIRROR_DRIVE_PAIR_INFO;

constexpr std::uint8_t drive_pairs = 0x5D;

std::string drives(int count) {
  std::string lines;
  while (count-- > 0) lines += "sas-drive\n";
  return lines;
}

// Numbers come in the order of the links. A linked device that is not a physical drive makes the
// reference cast throw `std::bad_cast`.
Numbers associated(const Core::Device& device, std::string_view association) {
  Numbers numbers;
  for (const auto& drive : device.getAssociation(association))
    numbers.push_back(dynamic_cast<const Schema::PhysicalDrive&>(*drive).physicalDriveNumber());
  return numbers;
}

Schema::LogicalDrive& logical_drive(Core::Device& root) { return *Core::findDown<Schema::LogicalDrive>(root).at(0); }

/// The drives of each, by way of their links.
template <class Group>
Groups groups_of(Core::Device& logical) {
  Groups groups;
  for (const auto& group : Core::findDown<Group>(logical)) {
    EXPECT_EQ(group->drives().numbers(), associated(*group, ASSOCIATION_DATA_DRIVE));
    groups.push_back(group->drives().numbers());
  }
  return groups;
}

TEST(DriveGroups, FollowFromTheRaidLevel) {
  // Where a level has both kinds, each mirror group takes one drive from each parity group. With
  // raid=10 on four drives, 0 and 2 hold the same data, as do 1 and 3, so the mirrors are 0,1 and
  // 2,3.
  const struct {
    const char* level;
    int drives;
    Groups mirrors, parities;
  } cases[] = {
      {"1", 2, {{0}, {1}}, {}},
      {"10", 4, {{0, 1}, {2, 3}}, {{0, 2}, {1, 3}}},
      {"1adm", 3, {{2}, {1}, {0}}, {}},
      {"10adm", 6, {{2, 5}, {1, 4}, {0, 3}}, {{0, 1, 2}, {3, 4, 5}}},
      {"50", 6, {}, {{0, 1, 2}, {3, 4, 5}}},
      {"60", 8, {}, {{0, 1, 2, 3}, {4, 5, 6, 7}}},
      {"5", 3, {}, {}},
  };
  for (const auto& [level, count, mirrors, parities] : cases) {
    SCOPED_TRACE(level);
    const Machine machine{"controller", drives(count),
                          "logical-drive drives=1-" + std::to_string(count) + " raid=" + level};
    const auto root = read(machine);
    const auto questions = std::ranges::count_if(machine->traffic.log(), simulator::bmic(drive_pairs));
    Schema::LogicalDrive& logical = logical_drive(*root);
    // The pairs are asked for once for a level that has groups and not at all for raid=5, which
    // has none here.
    EXPECT_EQ(questions, mirrors.empty() && parities.empty() ? 0 : 1);
    EXPECT_EQ(groups_of<Schema::MirrorGroup>(logical), mirrors);
    EXPECT_EQ(groups_of<Schema::ParityGroup>(logical), parities);
    for (const auto& child : logical.children())
      EXPECT_TRUE(child->toString().starts_with(logical.toString() + ",")) << "two logical drives have their own";
  }
}

TEST(DriveGroups, AreNoneWhereTheControllerDoesNotTellThemAll) {
  const auto groups = [](std::string_view level, int count, const std::function<void(Pairs&)>& tell) {
    const Machine machine{"controller", drives(count),
                          "logical-drive drives=1-" + std::to_string(count) + " raid=" + std::string(level)};
    machine->device<simulator::LogicalDrive>("logical-drive").tells = [](auto& configuration, auto&) {
      configuration.wDrivesConsumedForFaultTolerance = 3;  // so that there can be too few of them
    };
    Pairs pairs{.dwTotalStructureLength = sizeof pairs};
    tell(pairs);
    machine->traffic.answer(simulator::bmic(drive_pairs), {bytes_of(pairs)});
    const auto root = read(machine);
    Schema::LogicalDrive& logical = logical_drive(*root);
    return std::pair(groups_of<Schema::MirrorGroup>(logical).size(), groups_of<Schema::ParityGroup>(logical));
  };
  using Found = std::pair<std::size_t, Groups>;
  const auto nothing = [](Pairs&) {};
  // Three copies need a multiple of three drives: 3 give three mirrors, 4 give none, and the
  // parity group then holds all the drives.
  EXPECT_EQ(groups("10adm", 3, nothing), Found(3, {{0, 1, 2}}));
  EXPECT_EQ(groups("10adm", 4, nothing), Found(0, {{0, 1, 2, 3}}));
  // 96 names none of the three drives, so the mirrors are dropped while the parity group stays.
  EXPECT_EQ(groups("10adm", 3, [](Pairs& p) { std::ranges::fill(p.pwPairedDrive, 96); }), Found(0, {{0, 1, 2}}));
  EXPECT_EQ(groups("50", 4, [](Pairs& p) { p.pwPairedDrive[0] = 0x0100; }), Found(0, {{0, 1, 2, 3}}))
      << "only the low byte is the group's number";

  const Machine machine{"controller", drives(2), "logical-drive raid=1 drives=1-2"};
  machine->traffic.disturb(simulator::Fault::failed, simulator::bmic(drive_pairs), 1000);
  EXPECT_TRUE(logical_drive(*read(machine)).children().empty());
}

TEST(ActiveSpare, IsLinkedWithTheDriveThatItStandsInFor) {
  for (const std::string limit : {"256", "128"}) {
    SCOPED_TRACE(limit);
    const Machine machine{"controller max-drives=" + limit, drives(2) + "sas-drive state=failed\n" + drives(3),
                          "logical-drive raid=5 drives=1-3 spares=\"4 5\"\nlogical-drive drives=6 spares=4"};
    const auto root = read(machine);
    const auto links = [&] {
      Groups found;
      for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(*root))
        found.push_back(associated(*drive, ASSOCIATION_ACTIVE_SPARE));
      return found;
    };
    // Host lines count drives from 1 and links from 0: the failed third drive is 2 and its spare,
    // the fourth, is 3. Each points to the other, and the unused spare 4 to nothing.
    EXPECT_EQ(links(), (Groups{{}, {}, {3}, {2}, {}, {}}));
    const auto status = simulator::bmic(drive_status);
    machine->traffic.disturb(simulator::Fault::cut_short, status, 1000);
    root->Reenumerate();
    // `Groups(6)` is six empty lists: the drives remain, but a status cut short must clear the
    // links found before.
    EXPECT_EQ(links(), Groups(6));
  }
}

}  // namespace
