// Deleting logical drives: what goes, in which order, and what is left when it fails.
#include "storage/service/delete_logical_drives.hpp"

#include <set>

#include "storage/operations/cache_ratio.hpp"
#include "tests/support/impatient.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Fault;
using simulator::Passage;
using Cache = payload::CACHE_CONFIG_STATUS;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Parameters = payload::CONTROLLER_PARAMETERS;
using Steps = std::vector<std::string>;

enum Opcode : std::uint8_t { configure = 0x51, set_parameters = 0x63, set_cache = 0xC0 };

/// The commands to a controller that change something, as "delete 2", "dissolve 3", "share" and "boot".
Steps steps(const Machine& machine) {
  Steps found;
  for (const auto& [device, block, sent, wanted, timeout, interrupted] : machine->traffic.log()) {
    if (block.size() != 10 || block[0] != 0x27) continue;
    const auto number = [&](std::size_t place) { return " " + std::to_string(block[place]); };
    if (block[6] == configure) found.push_back("delete" + number(1));
    if (block[6] == set_cache) found.push_back(block[1] == 1 ? "dissolve" + number(5) : "share");
    if (block[6] == set_parameters) found.push_back("boot");
  }
  return found;
}

/// A controller with the logical drives 0 and 1 on its first drive, 2 on its second and 3 to 5 on its third; and
/// another controller with the last one.
struct Volumes {
  simulator::LogicalDrive& simulated(unsigned number) {
    const std::string name = "logical-drive";
    return machine->device<simulator::LogicalDrive>(number == 0 ? name : name + "-" + std::to_string(number + 1));
  }
  /// Has the first of each pair cached by the second.
  void cache(std::initializer_list<std::pair<unsigned, unsigned>> pairs) {
    constexpr std::uint8_t caches = 1, is_cached = 2, for_caching = 4;
    const auto tell = [&](unsigned number, std::uint8_t role, unsigned other, std::uint8_t property) {
      simulated(number).tells = [=](Configuration& c, payload::LOGICAL_DRIVE_STATUS&) {
        c.bLUCacheBits = role;
        c.wLUCacheOtherUnitNumber = static_cast<std::uint16_t>(other);
        c.bKVTScratchPadLogicalDriveProperty = property;
      };
    };
    for (const auto& [data, other] : pairs) {
      tell(data, is_cached, other, 0);
      tell(other, caches, data, for_caching);
    }
  }
  void enumerate() {
    root = read(machine, [](KestroArray& c) {
      add<payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE>(c, {.bFlags = 1 << 5});
      identity(c).dwYetMoreControllerFlags = identity(c).dwYetMoreControllerFlags | 1u << 28;  // keeps boot volumes
      cache_of(c).wTotalMemorySize = 1024;
    });
  }
  Core::Device& device(const std::string& below = "") {
    const auto found = root->find(root->children().at(0)->toString() + below);
    return found ? *found : throw std::out_of_range(below);
  }
  bool deletes(const std::string& below) { return bool(Operations::deleteLuns(device(below), false)); }
  std::set<unsigned> left() {
    std::set<unsigned> numbers;
    for (unsigned number = 0; number <= on_other_controller; ++number)
      if (!simulated(number).is_deleted()) numbers.insert(number);
    return numbers;
  }

  static constexpr unsigned on_other_controller = 6;
  const Machine machine{
      "controller", "sas-drive\nsas-drive\nsas-drive", "logical-drive\nlogical-drive\nlogical-drive drives=2",
      "logical-drive drives=3\nlogical-drive drives=3\nlogical-drive drives=3", "controller\nsas-drive\nlogical-drive"};
  KestroArray& controller = machine->device<KestroArray>("controller");
  std::shared_ptr<Schema::ModRoot> root;
};

/// A boot record, and a partition table whose second header stands in block 9.
simulator::Blocks with_partitions() {
  simulator::Blocks blocks;
  for (const std::uint64_t lba : {0, 1, 9}) blocks[lba].resize(512);
  std::ranges::copy(std::string_view("\x55\xAA"), &blocks[0][510]);
  for (const std::uint64_t lba : {1, 9}) std::ranges::copy(std::string_view("EFI PART"), blocks[lba].begin());
  blocks[1][32] = 9;
  return blocks;
}

class DeleteLogicalDrives : public testing::Test, protected Volumes {};

TEST_F(DeleteLogicalDrives, DeletesThoseOfAnArrayFromItsEndOn) {
  enumerate();
  const unsigned searches = controller.disk_searches;
  EXPECT_TRUE(deletes(",A:2"));
  EXPECT_EQ(steps(machine), (Steps{"delete 5", "delete 4", "delete 3"}));
  EXPECT_EQ(left(), (std::set{0u, 1u, 2u, on_other_controller}));
  EXPECT_EQ(controller.disk_searches, searches + 1);
  EXPECT_FALSE(deletes(",LD:4")) << "the controller has none any more";

  root->Reenumerate();
  EXPECT_EQ(Core::findDown<Schema::LogicalDrive>(*root).size(), 4);
  EXPECT_TRUE(deletes(""));
  EXPECT_EQ(left(), std::set{on_other_controller});
}

TEST_F(DeleteLogicalDrives, RefusesWhatBelongsToNoController) {
  enumerate();
  const std::size_t sent = machine->traffic.log().size();
  EXPECT_FALSE(Operations::deleteLuns(*root, false));
  const auto drive = device(",LD:1").getDevicePtr();
  root->Reset();
  EXPECT_FALSE(Operations::deleteLuns(*drive, false)) << "it has left the tree";
  EXPECT_EQ(machine->traffic.log().size(), sent);
}

/// Of three drives the second one stays, and can still be booted from.
TEST_F(DeleteLogicalDrives, LeavesADriveAsItWasWhereItFails) {
  const simulator::Blocks before = with_partitions();
  for (const unsigned number : {3, 4, 5}) simulated(number).blocks = before;
  auto& boot = controller.tells<Parameters>(parameters);
  const auto identifier = simulated(4).identity();
  std::ranges::copy(identifier.bPage83Identifier, boot.sPrimaryBootLUN);
  std::ranges::copy(identifier.bPage83Identifier, boot.sSecondaryBootLUN);
  enumerate();

  const std::pair<std::uint8_t, Fault> troubles[] = {{drive_configuration, Fault::refused},
                                                     {drive_configuration, Fault::failed},
                                                     {drive_configuration, Fault::cut_short},
                                                     {configure, Fault::refused},
                                                     {configure, Fault::failed},
                                                     {configure, Fault::timed_out}};
  bool was_reset = false;  // the controller: then its drives refuse the next command
  for (const auto& [opcode, fault] : troubles) {
    machine->traffic.disturb(fault, [&, wanted = simulator::bmic(opcode)](const Passage& passage) {
      return was_reset = wanted(passage) && passage.block[1] == 4;
    });
    machine->traffic.disturb(Fault::not_ready,
                             [&](const Passage& passage) { return was_reset && simulator::scsi(0x88)(passage); });
    EXPECT_FALSE(deletes(",A:2"));
    EXPECT_EQ(left(), (std::set{0u, 1u, 2u, 3u, 4u, on_other_controller}));
    EXPECT_EQ(simulated(4).blocks, before);
    EXPECT_EQ(simulated(3).blocks, before);
    EXPECT_NE(boot.sPrimaryBootLUN[0], 0);
    root->Reenumerate();
  }

  machine->traffic.disturb(Fault::refused, simulator::bmic(set_parameters));
  EXPECT_FALSE(deletes(",A:2")) << "a drive that is gone is still to be booted from";
  EXPECT_EQ(left(), (std::set{0u, 1u, 2u, on_other_controller}));
  EXPECT_EQ(simulated(4).blocks[0][510], 0xDE);
  EXPECT_EQ(simulated(4).blocks[9][0], 'D');
}

/// Whoever ran it may have given it up: it ends between two drives, not between a drive's marks and its deletion.
TEST(DeleteLogicalDrivesOnAThread, LeavesNoDriveThatCannotBeBooted) {
  bool ended = false;
  for (int calls = 1; !ended; ++calls) {
    Volumes volumes;
    const simulator::Blocks before = with_partitions();
    for (const unsigned number : {3, 4, 5}) volumes.simulated(number).blocks = before;
    volumes.enumerate();
    Impatient watch(calls);
    try {
      const host::Watched thread(watch);
      ended = volumes.deletes(",A:2");
    } catch (const host::Abandoned&) {
    }
    for (const unsigned number : {3, 4, 5})
      EXPECT_TRUE(volumes.simulated(number).is_deleted() || volumes.simulated(number).blocks == before)
          << number << " after " << calls;
  }
}

TEST_F(DeleteLogicalDrives, TakesThemOutOfTheVolumesToBootFrom) {
  auto& boot = controller.tells<Parameters>(parameters);
  std::ranges::copy(simulated(1).identity().bPage83Identifier, boot.sPrimaryBootLUN);
  std::ranges::copy(simulated(0).identity().bPage83Identifier, boot.sSecondaryBootLUN);
  boot.wQueueDepth = 4;
  enumerate();
  EXPECT_TRUE(deletes(",LD:1"));
  EXPECT_TRUE(deletes(",LD:2"));
  EXPECT_EQ(steps(machine), (Steps{"delete 1", "boot", "delete 2"}));
  EXPECT_EQ(boot.sPrimaryBootLUN[0], 0);
  EXPECT_NE(boot.sSecondaryBootLUN[0], 0);
  EXPECT_EQ(boot.wQueueDepth, 4);
}

TEST_F(DeleteLogicalDrives, DissolvesCachesBeforeAnythingIsDeleted) {
  const struct {
    std::string device;
    Steps steps;
  } cases[] = {
      {",A:0", {"dissolve 5", "delete 5", "dissolve 4", "delete 4", "delete 0", "delete 1"}},
      {",A:1", {}},  // its cache isn't the last one
      {",LD:5", {"dissolve 5", "delete 5"}},
      {",A:2", {"dissolve 5", "dissolve 4", "dissolve 3", "delete 5", "delete 4", "share", "delete 3"}},
      {"",
       {"dissolve 5", "dissolve 4", "dissolve 3", "delete 5", "delete 4", "share", "delete 3", "delete 1", "delete 0",
        "delete 2"}},
  };
  for (const auto& [below, expected] : cases) {
    Volumes volumes;
    volumes.cache({{0, 5}, {1, 4}, {2, 3}});
    volumes.enumerate();
    EXPECT_EQ(volumes.deletes(below), !expected.empty()) << below;
    EXPECT_EQ(steps(volumes.machine), expected) << below;
  }
}

/// The cache may hold data that no other drive has yet.
TEST(DeleteCachedDrives, KeepsACacheThatCannotBeDissolved) {
  for (const std::string below : {",A:0", ",LD:5", ",A:2", ""}) {
    Volumes volumes;
    volumes.cache({{0, 5}, {1, 4}, {2, 3}});
    volumes.enumerate();
    volumes.machine->traffic.disturb(Fault::failed, simulator::bmic(set_cache));
    EXPECT_FALSE(volumes.deletes(below)) << below;
    EXPECT_EQ(volumes.left().size(), 7) << below;
  }
}

TEST(DeleteCachedDrives, DeletesNoOtherDriveForACache) {
  Volumes volumes;
  volumes.cache({{0, 5}, {1, 5}});  // which says that it caches the second one
  volumes.enumerate();
  EXPECT_FALSE(volumes.deletes(",LD:0"));
  EXPECT_EQ(steps(volumes.machine), Steps());
}

TEST(CacheRatio, IsThatOfTheControllerAsFarAsItsBatteryReaches) {
  const struct {
    std::uint8_t reads, writes;
    std::uint16_t total, notBacked;
    std::uint8_t shift;
    std::string_view withoutBattery;
    std::uint16_t read, written;
  } cases[] = {{25, 75, 1024, 0, 0, "DISABLED", 256, 768},       {0, 0, 1000, 0, 0, "DISABLED", 100, 900},
               {0, 0, 1024, 200, 0, "DISABLED", 205, 819},       {0, 0, 1024, 200, 0, "ENABLED", 103, 921},
               {25, 75, 40000, 0, 16, "DISABLED", 10000, 30000}, {0, 100, 1024, 0, 0, "DISABLED", 0, 1024},
               {25, 75, 1024, 1024, 0, "DISABLED", 1024, 0}};
  for (const auto& [reads, writes, total, not_backed, shift, without_battery, read, written] : cases) {
    Volumes volumes;
    volumes.enumerate();
    Cache& cache = cache_of(volumes.controller);
    cache = {.wTotalMemorySize = total,
             .bMemorySizeShiftFactor = shift,
             .wNonBatteryBackedMemorySize = not_backed,
             .bPercentReadCache = 7,
             .bDefaultPercentReadCache = reads,
             .bDefaultPercentWriteCache = writes};
    volumes.device().PublishChoice(ATTR_NAME_NO_BATTERY_WRITE_CACHE, without_battery);
    auto& array = dynamic_cast<Schema::Array&>(volumes.device(",A:0"));

    volumes.machine->traffic.disturb(Fault::cut_short, simulator::bmic(told::cache));
    EXPECT_FALSE(Operations::ResetCachePctsToDefault(array));
    EXPECT_EQ(steps(volumes.machine), Steps()) << "what didn't come would be overwritten";
    EXPECT_TRUE(Operations::ResetCachePctsToDefault(array));
    EXPECT_EQ(cache.wReadCacheSize, read);
    EXPECT_EQ(cache.wWriteCacheSize, written);
    EXPECT_EQ(cache.bPercentReadCache, 7);
  }
}

}  // namespace
