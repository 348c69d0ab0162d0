/*
 * Checks the totals and warnings that a controller publishes about the arrays and drives below it.
 * The fixture reads one machine; a test then overwrites attributes in the tree and calls
 * `count()`, which runs the controller's read operation on the tree as it stands. Published values
 * last, so the order of steps matters.
 */
#include "storage/core/operation_registry.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/storage/operations/told_drive.hpp"

namespace {

using namespace names;
using namespace told;

/// The counts are made of what the tree holds.
class DriveCounts : public testing::Test {
 protected:
  template <class Type>
  Type& find(std::size_t number = 0) {
    // `at` throws when the tree holds too few; `root_` keeps the device alive behind the
    // reference.
    return *Core::findDown<Type>(*root_).at(number);
  }
  Core::Device& count() {
    Core::DeviceOperation read(Core::operation(OPERATION_READ_ARRAY_CONTROLLER_INFO), {.isBottomUp = true});
    EXPECT_TRUE(controller.perform(read));
    return controller;
  }

 private:
  const Machine machine_{"controller", R"(
    sas-drive
    sas-drive
    sas-drive
    sas-drive
    sas-drive
    sas-drive
    sas-drive
    logical-drive raid=1 drives=1-2 spares=4
    logical-drive raid=1 drives=1-2
    logical-drive drives=3)"};
  // Members are initialised in the order of declaration: machine, tree, then the reference into
  // the tree. Another order would use a member before it exists.
  const std::shared_ptr<Schema::ModRoot> root_ = read(machine_);

 protected:
  Core::Device& controller = find<Schema::ArrayController>();
};

TEST_F(DriveCounts, SayWhatDrivesAreUsedFor) {
  // The first two logical drives share drives 1-2, so there are two arrays, and array 1 is the one
  // on drive 3.
  find<Schema::Array>(1).PublishChoice(ATTR_NAME_ARRAY_TYPE, "CACHE");
  const auto type = [&](std::size_t drive, std::string_view text, bool is_exposed) {
    find<Schema::PhysicalDrive>(drive).PublishChoice(ATTR_NAME_DRIVE_TYPE, text);
    find<Schema::PhysicalDrive>(drive).PublishFlag(ATTR_NAME_DRIVE_EXPOSED_TO_OS, is_exposed);
  };
  // The HBA count of 2 is drive 4, exposed though unassigned, and drive 6. Drive 5 is pending and
  // counts only once it is exposed.
  type(4, "UNASSIGNED", true);
  type(5, "HBA_MODE_PENDING", false);
  type(6, "HBA_MODE", false);
  expect(count(), {{ATTR_NAME_ARRAY_COUNT, "2"},
                   {ATTR_NAME_CACHE_ARRAY_COUNT, "1"},
                   {ATTR_NAME_CACHE_ARRAY_COUNT_ERROR, ""},
                   {ATTR_NAME_DATA_PHYSICAL_DRIVE_COUNT, "2"},
                   {ATTR_NAME_CACHE_PHYSICAL_DRIVE_COUNT, "1"},
                   {ATTR_NAME_SPARE_PHYSICAL_DRIVE_COUNT, "1"},
                   {ATTR_NAME_UNASSIGNED_PHYSICAL_DRIVE_COUNT, "1"},
                   {ATTR_NAME_HBA_MODE_PHYSICAL_DRIVE_COUNT, "2"}});
  type(5, "HBA_MODE_PENDING", true);
  find<Schema::Array>(0).PublishChoice(ATTR_NAME_ARRAY_TYPE, "CACHE");
  expect(count(), {{ATTR_NAME_HBA_MODE_PHYSICAL_DRIVE_COUNT, "3"}, {ATTR_NAME_CACHE_ARRAY_COUNT_ERROR, "TRUE"}});
}

TEST_F(DriveCounts, SayWhatLogicalDrivesHold) {
  const auto type = [&](std::size_t number, std::string_view text) {
    auto& drive = find<Schema::LogicalDrive>(number);
    drive.Clear(ATTR_NAME_LOGICAL_DRIVE_TYPE);
    drive.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_TYPE, text);
    drive.PublishChoice(ATTR_NAME_ARRAY_ACCELERATOR, "ENABLED");
    // Two drives are encrypted and three accelerated, but one and two are counted as data, which
    // fits leaving out the CACHE drive.
    drive.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, number < 2 ? "ON" : "OFF");
  };
  type(0, "DATA");
  type(1, "CACHE");
  type(2, "");
  expect(count(), {{ATTR_NAME_DATA_LOGICAL_DRIVE_COUNT, "1"},
                   {ATTR_NAME_CACHE_LOGICAL_DRIVE_COUNT, "1"},
                   {ATTR_NAME_CACHED_DATA_LOGICAL_DRIVE_COUNT, "2"},
                   {ATTR_NAME_ENCRYPTED_DATA_LOGICAL_DRIVE_COUNT, "1"},
                   {ATTR_NAME_ENCRYPTION_PHYSICAL_DRIVE_COUNT, ""}});
  // Both encrypted logical drives lie on physical drives 1-2, so the count is 2 and not 4.
  controller.PublishFlag(ATTR_NAME_ENCRYPTION_ENABLED, true);
  expect(count(), {{ATTR_NAME_ENCRYPTION_PHYSICAL_DRIVE_COUNT, "2"}});
}

TEST_F(DriveCounts, WarnOfWritesThatNoBatteryKeeps) {
  const auto expect_warning = [&](std::string_view warning) {
    expect(count(), {{ATTR_NAME_SSD_CACHING_NOBATTERY_WARNING, warning}});
  };
  controller.Clear(ATTR_NAME_BATTERY_STATUS);
  controller.PublishChoice(ATTR_NAME_NO_BATTERY_WRITE_CACHE, "ENABLED");
  controller.PublishFlag(ATTR_NAME_SSD_CACHING_ENABLED, true);
  controller.Publish(ATTR_NAME_SSD_CACHING_VERSION, 2);
  expect_warning("");
  find<Schema::LogicalDrive>(1).PublishChoice(ATTR_NAME_CACHE_WRITE_POLICY, "WRITEBACK");
  expect_warning("TRUE");
  controller.PublishChoice(ATTR_NAME_BATTERY_STATUS, "OK");
  expect_warning("");
  // Battery and version change together: at version 1 even a failed battery gives no warning.
  controller.PublishChoice(ATTR_NAME_BATTERY_STATUS, "FAILED");
  controller.Publish(ATTR_NAME_SSD_CACHING_VERSION, 1);
  expect_warning("");
}

}  // namespace
