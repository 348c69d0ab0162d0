// A controller with drives and an array of some of them, written as the library's own devices and operations are.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <set>

#include "base/payloads.hpp"
#include "base/reply.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/module.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/core/publisher.hpp"
#include "storage/core/relatives.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/own_process.hpp"
#include "tests/support/temporary_folder.hpp"

namespace {

using Core::AttributeSource;
using Core::Device;
using Core::DeviceOperation;
using Core::Kind;
using Core::on;
using Core::OperationReturn;
using DriveStatus = payload::PHYSICAL_DRIVE_STATUS;

/// What the operations below reach in place of commands.
struct Hardware {
  // Ordered by number, which makes the order of discovery predictable.
  std::map<int, DriveStatus> drives;
  std::set<int> silent;  ///< drives that don't answer
  int hanging = -1;      ///< the drive at which the thread is given up
  // Numbers of the drives in the array. While this is empty, no array is discovered.
  std::set<int> members;
  std::size_t flashed_bytes = 0;

  // Either returns the drive's status or records a failure in the caller's result and returns
  // nothing. A drive that is neither silent nor in the map makes at() throw, so a test that
  // removes drives also shows that nothing reads them any more.
  std::optional<Reply<DriveStatus>> identify(int drive, OperationReturn& result) const {
    if (!silent.contains(drive)) return Reply<DriveStatus>(bytes_of(drives.at(drive)));
    result.Fail(names::ATTR_VALUE_STATUS_FAILURE, {{names::ATTR_NAME_LOW_LEVEL_STATUS, -5}});
    return std::nullopt;
  }
} hardware;

struct Root : Device {
  // A clone of the root is itself re-enumerated in one test, and discover_controller needs a Root
  // there, hence the copying function.
  Root() : Device("test root", copy_of<Root>) {}

 private:
  std::string key() const override { return ""; }
  std::string toStringImpl() const override { return "R"; }
};

struct Controller : Device {
  Controller() : Device("test controller") {}

 private:
  std::string key() const override { return ""; }
  std::string toStringImpl() const override { return "C"; }
  // Gives 1 for an array and 0 for a drive. Arrays are discovered first, yet the children list
  // shows them behind the drives because of this.
  int rank(const Device& child) const override { return child.type() == "test array"; }
};

struct Drive : Device {
  explicit Drive(int index) : Device("test drive"), number(index) {}
  const int number;
  // Shared by all drives and set back to 0 by the fixture, so a test sees only its own calls.
  static inline int comparisons = 0;

 private:
  // Tells the drives of one controller apart. The other device types can return an empty key
  // because a parent here has at most one of each.
  std::string key() const override { return std::to_string(number); }
  // The incremented counter is never 0, so the answer is always true: the counter records how
  // often the tree had to ask at all.
  bool isSame(const Device&) const override { return ++comparisons; }
  // The id is put together from the parent's, as in "C,PD:1", so it makes sense only for a drive
  // that has been received by a controller.
  std::string toStringImpl() const override { return pParent()->toString() + ",PD:" + key(); }
};

struct Array : Device {
  explicit Array(std::set<int> drives) : Device("test array"), members(std::move(drives)) {}
  std::set<int> members;

 private:
  std::string key() const override { return ""; }
  std::string toStringImpl() const override { return pParent()->toString() + ",A:1"; }
  // A rediscovered array stays the same object and takes over the new member list here. The cast
  // throws for any other type, so the tree must pair devices of equal type.
  void UpdateWith(const Device& found) override { members = dynamic_cast<const Array&>(found).members; }
};

void discover_controller(Root& root) { root.receive(std::make_shared<Controller>()); }

void discover_array(Controller& controller) {
  if (!hardware.members.empty()) controller.receive(std::make_shared<Array>(hardware.members));
}

void discover_drives(Controller& controller) {
  for (const auto& [number, status] : hardware.drives) {
    // Thrown in the middle of the loop: with 2 as the hanging drive, drive 1 has been received
    // already and drive 3 is never reached.
    if (number == hardware.hanging) throw host::Abandoned();
    controller.receive(std::make_shared<Drive>(number));
  }
}

// Runs twice in a pass, before and after the devices below. The drives are counted only on the way
// back up, since on the way down they have not been discovered yet.
void read_controller(Controller& controller, const DeviceOperation& operation) {
  if (operation.getOperationContext().isBottomUp)
    controller.Publish(names::ATTR_NAME_PHYSICAL_DRIVE_COUNT, Core::findDown<Drive>(controller).size());
}

// Maps a code from the status to a text. A code that is not listed, such as 1, falls to the
// unknown text given in the rule.
constexpr Core::Code reasons[] = {{0, names::ATTR_VALUE_STATUS_OK}, {7, names::ATTR_VALUE_STATUS_FAILED}};
// Each rule pairs an attribute with the way to get it, and an optional condition decides whether
// it is published. With flags of 8, bit 3 is set: NCQ capable becomes true, and hotplug, whose
// rule inverts the same bit, becomes false. The plain functions may return a number, 4096 / 8 =
// 512, or a bool, where 8 > 8 gives the false text. A speed of 0 fails its condition, so the
// attribute is left out.
constexpr Core::Rule<DriveStatus> drive_rules[] = {
    {names::ATTR_NAME_DRIVE_MODEL, Core::as_text<&DriveStatus::sDriveModel>},
    {names::ATTR_NAME_MARKETING_NAME, Core::as_trimmed_text<&DriveStatus::sDriveModel>},
    {names::ATTR_NAME_BLOCK_SIZE, Core::as_number<&DriveStatus::wLogicalBlockSize>},
    {names::ATTR_NAME_NCQ_CAPABLE, Core::as_flag<&DriveStatus::bDeviceFlags, 3>},
    {names::ATTR_NAME_HOTPLUG_SUPPORTED, Core::as_flag<&DriveStatus::bDeviceFlags, 3, false>},
    {names::ATTR_NAME_STATUS,
     Core::as_code<&DriveStatus::bLastFailureReason, reasons, names::ATTR_VALUE_STATUS_UNKNOWN>},
    {names::ATTR_NAME_ROTATIONAL_SPEED, Core::as_number<&DriveStatus::dwRPM>,
     [](const DriveStatus& status) { return status.dwRPM != 0; }},
    {names::ATTR_NAME_NATIVE_BLOCK_SIZE, [](const DriveStatus& status) { return status.wLogicalBlockSize / 8; }},
    {names::ATTR_NAME_NCQ_SUPPORTED, [](const DriveStatus& status) { return status.bDeviceFlags > 8; }},
};

OperationReturn read_drive(Drive& drive) {
  OperationReturn result;
  // Without a reply nothing is published, so a drive that falls silent keeps the attributes of its
  // last good read. The double star first opens the optional, then the reply.
  if (const auto status = hardware.identify(drive.number, result)) Core::publish(drive, **status, drive_rules);
  return result;
}

// Goes up to the controller and links those drives below it whose number is in the member list.
// Listing::both makes the link visible from the drive as well, which is_in_array relies on. A
// member number without a drive is passed over. The array has to be below a controller, as the
// result of findUp is dereferenced unchecked.
void associate_array(Array& array) {
  Core::buildAssociation<Drive>(array, names::ASSOCIATION_DATA_DRIVE, Core::Listing::both,
                                *Core::findUp<Controller>(array),
                                [&](const Drive& drive) { return array.members.contains(drive.number); });
}

// True also when there is no status at all, so a drive that was never read counts as broken. The
// answer is meaningful only after read_drive.
bool is_broken(Device& drive) { return !drive.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK); }
// Depends on the array's association having been made, so the filter must be evaluated after that
// step of the pass.
bool is_in_array(Device& drive) { return drive.hasAssociation(names::ASSOCIATION_DATA_DRIVE); }

// A filter names the condition that refuses the operation, with the reason to report. When filters
// are added, the first that applies gives the reason: a broken drive in an array is reported as
// not OK.
const Core::Filter drive_works{{is_broken, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE, "The drive is not OK"}};
const Core::Filter drive_is_free{{is_in_array, names::ATTR_VALUE_UNAVAILABLE_REASON_UNKNOWN}};

// The missing argument is reported by name, so the caller can tell which one to supply. Otherwise
// the length of the bytes is added up in place of a real write.
OperationReturn flash_drive(Drive&, const DeviceOperation& operation) {
  OperationReturn result;
  if (!operation.hasArgument(names::ATTR_NAME_BUFFER_ADDRESS))
    result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_MISSING,
                {{names::ATTR_NAME_ARGUMENT_NAME, names::ATTR_NAME_BUFFER_ADDRESS}});
  else
    hardware.flashed_bytes += operation.getArgAnyValue(names::ATTR_NAME_BUFFER_ADDRESS).get<host::ConstBytes>().size();
  return result;
}

// Takes any device, so it can serve as the fallback beside functions for a particular type.
void locate(Device&) {}
void count_drive(Drive& drive) { drive.Publish("counted as", "drive"); }
void count_array(Array& array) { array.Publish("counted as", "array"); }

// The fixture pairs these rows by position with its list of device types, and the two references
// below pick rows by index. A row inserted or moved here needs the same change in both places.
const Core::OperationRow rows[] = {
    {names::OPERATION_DISCOVER_ARRAY_CONTROLLERS, Kind::discover, on<discover_controller>},
    {.name = names::OPERATION_READ_ARRAY_CONTROLLER_INFO,
     .kind = Kind::read,
     .perform = on<read_controller>,
     .modifier = Core::EnTypeModifier::twice},
    {names::OPERATION_DISCOVER_ARRAYS, Kind::discover, on<discover_array>},
    {names::OPERATION_DISCOVER_PHYSICAL_DRIVES, Kind::discover, on<discover_drives>},
    {names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE, Kind::write, on<flash_drive>, drive_works + drive_is_free},
    {names::OPERATION_READ_PHYSICAL_DRIVE_INFO, Kind::read, on<read_drive>},
    {.name = names::OPERATION_SEND_ATA_COMMAND,
     .kind = Kind::read,
     .perform = on<locate>,
     .modifier = Core::EnTypeModifier::on_request},
    {names::OPERATION_ASSOCIATION_ARRAY_PHYSICAL_DRIVE, Kind::association, on<associate_array>},
};
const Core::OperationRow &discover_row = rows[0], &read_drive_row = rows[5];

// Declares the operations and resets the simulated hardware before each test. Declarations outlive
// the test while the fixture is built anew, so the same rows are declared repeatedly; the expected
// steps hold only because a repeat adds nothing.
class DeviceTree : public testing::Test {
 protected:
  DeviceTree() {
    // Entry i is the device type that offers rows[i], so both arrays must have the same length and
    // order.
    constexpr const char* types[] = {"test root",  "test controller", "test controller", "test controller",
                                     "test drive", "test drive",      "test drive",      "test array"};
    for (std::size_t i = 0; i < std::size(rows); ++i) Core::DeclareOperation(types[i], rows[i], true);
    DriveStatus status{};
    // The two trailing spaces make the plain and the trimmed text differ.
    std::ranges::copy("Model X  ", status.sDriveModel);
    status.wLogicalBlockSize = 4096;
    // Exactly 8 sets bit 3 for the flag rules and is still not greater than 8 for the last rule.
    status.bDeviceFlags = 8;
    // Assigning the whole object also clears the silent drives, the hanging drive and the flashed
    // bytes left by an earlier test.
    hardware = {.drives = {{1, status}, {2, status}, {3, status}}, .members = {1, 2}};
    Drive::comparisons = 0;
  }

  /// "device operation", with a mark behind those that failed.
  static std::vector<std::string> steps(const std::vector<OperationReturn>& results) {
    std::vector<std::string> steps;
    for (const OperationReturn& result : results)
      steps.push_back(result.getValueFor(names::ATTR_NAME_UNIQUE_ID) + " " +
                      result.getValueFor(names::ATTR_NAME_OPERATION_NAME) + (result ? "" : " FAILED"));
    return steps;
  }

  static std::vector<std::string> ids(const Device::Devices& devices) {
    std::vector<std::string> ids;
    for (const auto& device : devices) ids.push_back(device->toString());
    return ids;
  }

  using Texts = std::vector<std::string>;
  const std::shared_ptr<Device> root = std::make_shared<Root>();
};

TEST_F(DeviceTree, IsDiscoveredReadAndLinkedPassByPass) {
  // The controller is read and its children discovered before any drive is read; the association
  // follows, as it needs the drives, and then the controller's second read. The flash operation
  // and the one made on request don't appear, since a pass only offers them.
  EXPECT_EQ(steps(root->Reenumerate()),
            (Texts{"R OPERATION_DISCOVER_ARRAY_CONTROLLERS", "C OPERATION_READ_ARRAY_CONTROLLER_INFO",
                   "C OPERATION_DISCOVER_ARRAYS", "C OPERATION_DISCOVER_PHYSICAL_DRIVES",
                   "C,PD:1 OPERATION_READ_PHYSICAL_DRIVE_INFO", "C,PD:2 OPERATION_READ_PHYSICAL_DRIVE_INFO",
                   "C,PD:3 OPERATION_READ_PHYSICAL_DRIVE_INFO", "C,A:1 OPERATION_ASSOCIATION_ARRAY_PHYSICAL_DRIVE",
                   "C OPERATION_READ_ARRAY_CONTROLLER_INFO", "R OPERATION_DEVICE_INTERFACE"}));
  const auto controller = root->find("C");
  EXPECT_EQ(ids(controller->children()), (Texts{"C,PD:1", "C,PD:2", "C,PD:3", "C,A:1"}));
  EXPECT_EQ(controller->getValueFor(names::ATTR_NAME_PHYSICAL_DRIVE_COUNT), "3");
  EXPECT_EQ(ids(root->find("C,A:1")->getAssociation(names::ASSOCIATION_DATA_DRIVE)), (Texts{"C,PD:1", "C,PD:2"}));
  EXPECT_EQ(ids(root->find("C,PD:2")->getAssociation(names::ASSOCIATION_DATA_DRIVE)), (Texts{"C,A:1"}));
  root->find("C,A:1")->removeAssociation(names::ASSOCIATION_DATA_DRIVE, *root->find("C,PD:2"));
  EXPECT_EQ(ids(root->find("C,A:1")->getAssociation(names::ASSOCIATION_DATA_DRIVE)), (Texts{"C,PD:1"}));
  // The second round finds no association left and has to pass without effect. Only the drive's
  // own side is emptied: the array still has drive 1.
  for (int i = 0; i < 2; ++i) root->find("C,PD:2")->removeAssociation(names::ASSOCIATION_DATA_DRIVE);
  EXPECT_FALSE(root->find("C,PD:2")->hasAssociation(names::ASSOCIATION_DATA_DRIVE));
  EXPECT_TRUE(root->find("C,A:1")->hasAssociation(names::ASSOCIATION_DATA_DRIVE));

  const auto drive = root->find("C,PD:3");
  EXPECT_EQ(drive->getValueFor(names::ATTR_NAME_UNIQUE_ID), "C,PD:3");
  EXPECT_EQ(drive->getValueFor(names::ATTR_NAME_DRIVE_MODEL), "Model X  ");
  EXPECT_EQ(drive->getValueFor(names::ATTR_NAME_MARKETING_NAME), "Model X");
  EXPECT_EQ(drive->getValueFor(names::ATTR_NAME_BLOCK_SIZE), "4096");
  EXPECT_EQ(drive->getValueFor(names::ATTR_NAME_NATIVE_BLOCK_SIZE), "512");
  // The text is spelled out because it is formed for a rule that returns a plain bool.
  EXPECT_TRUE(drive->hasAttributeAndIs(names::ATTR_NAME_NCQ_SUPPORTED, "ATTR_VALUE_NCQ_SUPPORTED_FALSE"));
  EXPECT_TRUE(drive->hasAttributeAndIs(names::ATTR_NAME_NCQ_CAPABLE, names::ATTR_VALUE_NCQ_CAPABLE_TRUE));
  EXPECT_TRUE(drive->hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK));
  EXPECT_TRUE(drive->hasAttributeAndIsFalse(names::ATTR_NAME_HOTPLUG_SUPPORTED));
  EXPECT_FALSE(drive->hasAttribute(names::ATTR_NAME_ROTATIONAL_SPEED));
  EXPECT_EQ(Core::findUp<Controller>(*drive), controller);
  // Nearness doesn't decide among several types. No array is above the drive, and the root is
  // returned although the controller is closer.
  EXPECT_EQ((Core::findUp<Array, Root, Controller>(*drive)), root);
}

TEST_F(DeviceTree, FollowsTheHardware) {
  root->Reenumerate();
  const auto kept = root->find("C,PD:1");
  const auto gone = root->find("C,PD:2");
  hardware.drives.erase(2);
  // A drive with an all-zero status is still a drive: it is discovered and read like the others.
  hardware.drives.emplace(4, DriveStatus{});
  hardware.silent = {1};
  const auto results = root->Reenumerate();

  EXPECT_EQ(ids(root->find("C")->children()), (Texts{"C,PD:1", "C,PD:3", "C,PD:4", "C,A:1"}));
  // The array still names drive 2 as a member, but there is no such drive to link to any more.
  EXPECT_EQ(ids(root->find("C,A:1")->getAssociation(names::ASSOCIATION_DATA_DRIVE)), (Texts{"C,PD:1"}));
  // The same object, not an equal one: pointers held by callers stay good across a pass.
  EXPECT_EQ(root->find("C,PD:1"), kept);
  EXPECT_EQ(kept->getValueFor(names::ATTR_NAME_DRIVE_MODEL), "Model X  ");
  // Index 4 is the first drive read, after one step of the root and three of the controller.
  EXPECT_EQ(steps(results)[4], "C,PD:1 OPERATION_READ_PHYSICAL_DRIVE_INFO FAILED");
  EXPECT_EQ(results[4].getValueFor(names::ATTR_NAME_LOW_LEVEL_STATUS), "-5");

  EXPECT_EQ(root->find("C,PD:2"), nullptr);
  DeviceOperation read(read_drive_row);
  // The shared pointer keeps the removed drive alive, but it must refuse before the operation
  // runs: drive 2 is no longer in the map, and reaching it would throw.
  const OperationReturn refused = gone->perform(read);
  EXPECT_EQ(steps({refused}), Texts{"C,PD:2 OPERATION_READ_PHYSICAL_DRIVE_INFO FAILED"});
  EXPECT_TRUE(refused.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_DEVICE_DELETED));
}

TEST_F(DeviceTree, StaysAsItWasWhenItsThreadIsGivenUp) {
  root->Reenumerate();
  const auto controller = root->find("C");
  hardware.hanging = 2;
  EXPECT_THROW(root->Reenumerate(), host::Abandoned);
  EXPECT_EQ(root->find("C"), controller);
  // The pass broke off before drive 3. A child that was merely not reached yet must not be treated
  // as gone, nor lose the operations it offered.
  ASSERT_TRUE(root->find("C,PD:3"));
  EXPECT_TRUE(root->find("C,PD:3")->hasOperation(names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE));
}

TEST_F(DeviceTree, TakesInWholeBranches) {
  const auto controller = std::make_shared<Controller>();
  // The drive joins the controller before the controller has a parent, so receiving the branch
  // must make its deeper devices reachable too.
  controller->receive(std::make_shared<Drive>(8));
  root->receive(controller);
  const auto drive = root->find("C,PD:8");
  ASSERT_TRUE(drive);
  // The search starts from the drive and still finds the root, so it covers the whole tree and not
  // just what is below.
  EXPECT_EQ(drive->find("R"), root);
  root->Reset();
  EXPECT_EQ(root->find("C,PD:8"), nullptr);
  // Reset marks even grandchildren as invalid, which a holder of the pointer can ask about.
  EXPECT_FALSE(drive->isValid());
}

TEST_F(DeviceTree, TakesNoMoreComparisonsThanDevices) {
  for (int drive = 0; drive < 1000; ++drive) hardware.drives.emplace(drive, DriveStatus{});
  root->Reenumerate();
  root->Reenumerate();
  EXPECT_EQ(root->find("C")->children().size(), 1001u);
  // The first pass has nothing to compare with and the second needs one comparison for each drive.
  // Checking every found drive against every known one would take up to 1,000,000, so the key has
  // to narrow the match to one candidate.
  EXPECT_EQ(Drive::comparisons, 1000);
}

TEST_F(DeviceTree, OffersOrRefusesWriteOperations) {
  // Drive 2 is also in the array, so both filters would refuse it and their order shows.
  hardware.drives[2].bLastFailureReason = 7;
  root->Reenumerate();
  const auto refusal = [&](const char* id) {
    const AttributeSource& reason =
        root->find(id)->unavailableOperationReasons().at(names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE);
    return reason.getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON) + ": " +
           reason.getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON_COMMENT);
  };
  EXPECT_EQ(refusal("C,PD:1"), "ATTR_VALUE_UNAVAILABLE_REASON_UNKNOWN: ");
  EXPECT_EQ(refusal("C,PD:2"), "ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE: The drive is not OK");
  EXPECT_EQ(root->find("C,PD:1")->getOperation(names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE), nullptr);

  const auto drive = root->find("C,PD:3");
  EXPECT_TRUE(drive->unavailableOperationReasons().empty());
  // Operations are offered with the write operation last, although its row comes before that of
  // the read. The one made on request is listed too, even though no pass runs it.
  EXPECT_EQ(drive->operations(),
            (std::vector{names::OPERATION_READ_PHYSICAL_DRIVE_INFO, names::OPERATION_SEND_ATA_COMMAND,
                         names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE}));
  EXPECT_TRUE(drive->perform(*drive->getOperation(names::OPERATION_SEND_ATA_COMMAND)));
  const auto flash = drive->getOperation(names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE);
  constexpr std::uint8_t image[512] = {};
  flash->SetArgument(names::ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(image));
  EXPECT_TRUE(drive->perform(*flash));
  EXPECT_EQ(hardware.flashed_bytes, 512);
  const OperationReturn second = drive->perform(*flash);  // the argument held for one run
  EXPECT_TRUE(second.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_ARGUMENT_MISSING));
  EXPECT_TRUE(second.hasAttributeAndIs(names::ATTR_NAME_ARGUMENT_NAME, names::ATTR_NAME_BUFFER_ADDRESS));
  // The operation belongs to drives, so the root reports that it can't be reached there instead of
  // passing the wrong device to flash_drive.
  const OperationReturn misplaced = root->perform(*flash);
  EXPECT_TRUE(misplaced.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_PERFORM_NOT_REACHABLE));
}

TEST_F(DeviceTree, DoesOnlyWhatThePredicateAllows) {
  root->Reenumerate();
  const auto controller = root->find("C");
  // Refresh repeats only the reads of this one device. It discovers nothing, so the three drives
  // and the array stay although the hardware has none.
  hardware.drives.clear();
  EXPECT_EQ(steps(controller->Refresh()),
            (Texts{"C OPERATION_READ_ARRAY_CONTROLLER_INFO", "C OPERATION_READ_ARRAY_CONTROLLER_INFO",
                   "C OPERATION_DEVICE_INTERFACE"}));
  EXPECT_EQ(controller->children().size(), 4u);
  EXPECT_EQ(controller->operations().size(), 3u);

  struct : Device::ReenumeratePredicate {
    // Puts off the filters of write operations until somebody asks for the operations.
    bool deferWriteOperationRegistration() const override { return true; }
    // Needed here because the drives are gone from the map, and reading one would throw.
    bool canPerformReadFor(Device& device, std::string_view) const override { return device.type() != "test drive"; }
    // Keeps the drives that discovery no longer finds, so that drive 3 is still there to be asked.
    bool canRemoveStaleChildrenFor(Device&) const override { return false; }
  } deferring;
  controller->Reenumerate(deferring);
  const auto drive = root->find("C,PD:3");
  // Set after the pass and before the first question about operations, so the refusal proves that
  // the filter saw the new status.
  drive->Receive(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_FAILED);
  EXPECT_FALSE(drive->hasOperation(names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE));  // decided only now

  EXPECT_EQ(steps(controller->Reset()), Texts{"C OPERATION_DEVICE_INTERFACE"});
  EXPECT_TRUE(controller->children().empty());
  // Reset drops the children but leaves what the controller itself can do: one read and two
  // discoveries.
  EXPECT_EQ(controller->operations().size(), 3u);
}

TEST_F(DeviceTree, TakesTheFunctionThatServesADevice) {
  // The device's type selects the function. The controller fits neither of the first two and gets
  // locate, which publishes nothing, so its text stays empty.
  const Core::OperationRow count = {"count", Kind::read, on<count_drive, count_array, locate>};
  root->Reenumerate();
  const std::pair<const char*, std::string_view> cases[] = {{"C,PD:1", "drive"}, {"C,A:1", "array"}, {"C", ""}};
  for (const auto& [id, counted] : cases) {
    DeviceOperation operation(count);
    EXPECT_TRUE(root->find(id)->perform(operation));
    EXPECT_EQ(root->find(id)->getValueFor("counted as"), counted);
  }
}

TEST_F(DeviceTree, RunsDeclaredOperationsOnceTheyAreSwitchedOn) {
  constexpr std::string_view discover = names::OPERATION_DISCOVER_ARRAY_CONTROLLERS;
  Core::DeclareOperation("test other", discover_row, false);
  // The first declaration counts. The operation stays switched off despite this second one, until
  // it is registered by name.
  Core::DeclareOperation("test other", discover_row, true);
  EXPECT_TRUE(Core::registeredOperations("test other").empty());
  // Only a declared pair of type and operation can be switched on: here the type is known but not
  // with this operation, and below the type is unknown.
  EXPECT_THROW(Device::RegisterOperation("test other", names::OPERATION_DISCOVER_ARRAYS), std::logic_error);
  EXPECT_THROW(Device::RegisterOperation("test unknown", discover), std::logic_error);
  Device::RegisterOperation("test other", discover);
  // Registering again must not make the operation run twice in a pass.
  Device::RegisterOperation("test other", discover);
  EXPECT_EQ(Core::registeredOperations("test other").size(), 1u);
}

TEST_F(DeviceTree, IsCopiedWithAllThatIsKnown) {
  root->Reenumerate();
  const auto copy = root->clone();
  const auto drive = copy->find("C,PD:1");
  ASSERT_TRUE(drive);
  EXPECT_NE(drive, root->find("C,PD:1"));
  EXPECT_EQ(drive->getValueFor(names::ATTR_NAME_DRIVE_MODEL), "Model X  ");
  // The clone has the attributes and children but no operations or links, which would otherwise
  // lead back to devices of the original tree.
  EXPECT_TRUE(drive->operations().empty() && drive->associations().empty());
  EXPECT_EQ(ids(root->find("C")->clone()->children()), (Texts{"C,PD:1", "C,PD:2", "C,PD:3", "C,A:1"}));

  hardware.drives.erase(1);
  copy->Reenumerate();
  // The copy follows the hardware by itself; the original, not re-enumerated, still has drive 1.
  EXPECT_EQ(ids(copy->find("C")->children()), (Texts{"C,PD:2", "C,PD:3", "C,A:1"}));
  EXPECT_EQ(ids(copy->find("C,A:1")->getAssociation(names::ASSOCIATION_DATA_DRIVE)), Texts{"C,PD:2"});
  EXPECT_TRUE(root->find("C,PD:1"));
}

TEST_F(DeviceTree, DecidesAnewOnWriteOperationsWhenAsked) {
  root->Reenumerate();
  const auto drive = root->find("C,PD:3");
  const auto offered = drive->operations();
  drive->Receive(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_FAILED);
  // A changed attribute alone doesn't alter the offer. The filters are evaluated again only by
  // RefreshOperations.
  EXPECT_EQ(drive->operations(), offered);
  drive->RefreshOperations();
  EXPECT_EQ(drive->operations().size(), offered.size() - 1);
  EXPECT_EQ(drive->unavailableOperationReasons().size(), 1u);
  drive->Receive(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
  drive->RefreshOperations();
  // The operation returns to its old place, and its reason for refusal disappears.
  EXPECT_EQ(drive->operations(), offered);
  EXPECT_TRUE(drive->unavailableOperationReasons().empty());
}

struct Log : Common::OutputStream {
  void Accept(std::string_view line) override { text += line; }
  std::string text;
};

TEST_F(DeviceTree, LogsFailedOperationsAndLeavesAFile) {
  // Log streams, the module's settings and the working directory belong to the whole process, so
  // changing them here would affect the other tests.
  in_own_process([&] {
    const Machine machine{};
    const TemporaryFolder folder;
    const auto log = std::make_shared<Log>();
    Common::DebugLogger::RegisterDebugOutputStream(Common::DebugLogger::command, log);
    Interface::VantleMod::InitializeModule(true, true);
    // This second call must not undo the first: the perform time, the log lines and the file are
    // all still expected below.
    Interface::VantleMod::InitializeModule(false, false);
    DeviceOperation misplaced(read_drive_row);
    const OperationReturn result = root->perform(misplaced);
    Common::DebugLogger::UnRegisterAllDebugOutputStreams();
    EXPECT_TRUE(result.hasAttribute(names::ATTR_NAME_PERFORM_TIME));
    EXPECT_NE(log->text.find("Performing Operation:  OPERATION_READ_PHYSICAL_DRIVE_INFO\n"), std::string::npos);
    EXPECT_NE(log->text.find("ATTR_NAME_STATUS = ATTR_VALUE_STATUS_PERFORM_NOT_REACHABLE\n"), std::string::npos);

    const auto before = std::filesystem::current_path();
    // The file is written to the working directory under a fixed name. The old directory is
    // restored before the temporary folder goes out of scope.
    std::filesystem::current_path(folder.path());
    root->Reenumerate();
    // Only the controller is refreshed last, so the file would begin with the controller if it
    // held just the refreshed part.
    root->find("C")->Refresh();
    std::filesystem::current_path(before);
    std::string first_line;
    std::getline(std::ifstream(folder / "application.exe.xml"), first_line);
    EXPECT_EQ(first_line, "<test root>") << "whatever was re-enumerated, it has the whole tree";
  });
}

}  // namespace
