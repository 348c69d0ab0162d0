/*
 * Runs the re-enumerate operation on a simulated controller and checks which devices hang below it
 * afterwards. The fixture has read the machine once before a test begins, so a test either drops
 * the children or changes what the simulator replies, and then enumerates again. The tree under
 * root is shared by all steps of a test, and devices are looked up by path after each run, because
 * a run may replace them.
 */
#include <set>

#include "simulator/logical_drive.hpp"
#include "storage/core/device_operation.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;

class WriteReenumerate : public testing::Test {
 protected:
  bool reenumerate(std::string_view type) {
    Core::DeviceOperation operation(OPERATION_WRITE_REENUMERATE);
    // An empty type leaves the argument out altogether, which is a different request from sending
    // an empty value.
    if (!type.empty()) operation.SetArgument(ATTR_NAME_REENUMERATE_TYPE, type);
    return bool(controller->perform(operation));
  }

  /// The types of what hangs on the controller itself.
  std::set<std::string> found() const {
    std::set<std::string> types;
    for (const auto& child : controller->children()) types.insert(told::value_of(*child, ATTR_NAME_TYPE));
    return types;
  }

  // Members are built in the order of their declaration: root is read from machine and controller
  // is taken from root, so the order can't be changed.
  const Machine machine{"controller", "sas-drive", "logical-drive", "enclosure", "sas-drive"};
  const std::shared_ptr<Core::Device> root = told::read(machine);
  const std::shared_ptr<Core::Device> controller = root->children().front();
};

TEST_F(WriteReenumerate, FindsWhatItIsAskedFor) {
  const std::set<std::string> all = found();
  // With more types than the two that the narrower requests find, a full run can be told from a
  // partial one.
  EXPECT_GT(all.size(), 3u);
  const std::pair<std::string_view, std::set<std::string>> cases[] = {
      {ATTR_VALUE_REENUMERATE_TYPE_LOGICAL, {"ARRAY"}},
      {ATTR_VALUE_REENUMERATE_TYPE_PHYSICAL, {"STORAGE_ENCLOSURE"}},
      {ATTR_VALUE_REENUMERATE_TYPE_DEFAULT, all},
      {"anything", all},
      {"", all}};
  for (const auto& [type, types] : cases) {
    // Drops the children first. Otherwise those of the previous run would remain and hide what
    // this one found.
    controller->Reset();
    EXPECT_TRUE(reenumerate(type)) << type;
    EXPECT_EQ(found(), types) << type;
  }
}

TEST_F(WriteReenumerate, LeavesTheRestAsItIs) {
  Core::Device::RegisterOperation(ATTR_VALUE_TYPE_PHYSICAL_DRIVE, OPERATION_WRITE_FLASH_PHYSICAL_DRIVE);
  // The operation is registered after the fixture's read, so the tree is enumerated again before
  // the drive's offers are noted.
  root->Reenumerate();
  const auto children = controller->children();
  const auto drive = root->find(controller->toString() + ",PD:0");
  ASSERT_TRUE(drive);
  const auto offered = drive->operations();
  EXPECT_TRUE(reenumerate(ATTR_VALUE_REENUMERATE_TYPE_LOGICAL));
  // The children are shared pointers, so equality means the same objects and not just similar
  // ones.
  EXPECT_EQ(controller->children(), children);
  EXPECT_EQ(drive->operations(), offered) << "it can still be flashed";
}

/// An array that the controller has no more stays, but not its logical drives: their numbers are given out again.
TEST_F(WriteReenumerate, FindsLogicalDrivesInTheArrayThatHasThem) {
  const auto first = root->find(controller->toString() + ",LD:0")->pParent();
  auto& logical = machine->device<simulator::LogicalDrive>("logical-drive");
  logical.tells = [](payload::LOGICAL_DRIVE_CONFIG& configuration, payload::LOGICAL_DRIVE_STATUS&) {
    auto* const drives = reinterpret_cast<std::uint8_t*>(&configuration);
    // Moves the volume to the second drive, bit 1 of the map, so it belongs to another array. A
    // reply that assigns no drives is left alone.
    if (configuration.wAssignedDrives != 0) drives[configuration.wOffsetToExtendedDriveAssignmentMap] = 1 << 1;
  };
  EXPECT_TRUE(reenumerate(ATTR_VALUE_REENUMERATE_TYPE_LOGICAL));
  const auto moved = root->find(controller->toString() + ",LD:0");
  ASSERT_TRUE(moved);
  EXPECT_NE(moved->pParent(), first);
  EXPECT_TRUE(first->isValid() && first->children().empty());

  auto configuration = logical.configuration();
  configuration.wAssignedDrives = 0;
  logical.configure(configuration);
  EXPECT_FALSE(reenumerate(ATTR_VALUE_REENUMERATE_TYPE_LOGICAL)) << "the arrays can't be read any more";
  EXPECT_FALSE(root->find(controller->toString() + ",LD:0"));
}

TEST_F(WriteReenumerate, FailsWithAnyOfItsSteps) {
  for (const std::string_view type :
       {ATTR_VALUE_REENUMERATE_TYPE_LOGICAL, ATTR_VALUE_REENUMERATE_TYPE_PHYSICAL, std::string_view()}) {
    // Set anew for each type, so that every run meets refusals, including the last one, which has
    // no type argument.
    machine->traffic.disturb(simulator::Fault::refused, simulator::bmic(told::identify), 99);
    EXPECT_FALSE(reenumerate(type)) << type;
  }
}

}  // namespace
