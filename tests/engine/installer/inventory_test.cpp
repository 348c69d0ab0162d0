/*
 * Compares the printed inventory with whole tables, character by character. The tests describe
 * devices to the fake hardware, and tables() takes the inventory, prints it and cuts off the
 * introduction. The first test fixes the layout with one device of each kind, the second what
 * happens to names that are too long or contain control characters. Spaces in the expected text
 * count, so a change to a column's width has to be made there as well.
 */
#include "engine/installer/inventory.hpp"

#include <gtest/gtest.h>

#include "engine/runtime/extensions.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

struct Inventory : PackageRun, testing::Test {
  /// What is printed below the introduction.
  std::string tables() {
    take_inventory();
    // The device pointer comes from the inventory just taken, so the two calls can't be swapped.
    // Being listed as supported is what earns this drive the star at the start of its row.
    displayInventoryData({.run = context, .supportedDevices = {device("drive")}});
    const std::string text = terminal();
    // Keeps one of the two line breaks, because the expected raw strings start with one as well.
    return text.substr(text.find("\n\n---") + 1);
  }
};

TEST_F(Inventory, ShowsEachControllerWithWhatItHas) {
  // The name is cut to the 19 characters its column holds, giving "Adapter of twenty l". The
  // domain 0 is a real value and is printed, while the function and device that were not given
  // show as dashes.
  hardware->add("adapter", names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA,
                {{names::ATTR_NAME_MARKETING_NAME, "Adapter of twenty letters"}, {names::ATTR_NAME_PCI_DOMAIN, "0"}});
  hardware->add("sep", names::ATTR_VALUE_TYPE_SEP,
                {{names::ATTR_NAME_PRODUCT_ID, "SEP 1"}, {names::ATTR_NAME_FIRMWARE_REVISION, "0.1"}}, "adapter");
  // Port, box and bay are joined to the location 1I:2:3. The enclosure below has no bay and ends
  // up as 1I:2.
  add_drive("drive", {{names::ATTR_NAME_PORT, "1I"},
                      {names::ATTR_NAME_BOX, "2"},
                      {names::ATTR_NAME_BAY, "3"},
                      {names::ATTR_NAME_STATUS, "ATTR_VALUE_STATUS_FAILED"}});
  hardware->add(
      "box", names::ATTR_VALUE_TYPE_STORAGE_ENCLOSURE,
      {{names::ATTR_NAME_MARKETING_NAME, "BOX 12"}, {names::ATTR_NAME_PORT, "1I"}, {names::ATTR_NAME_BOX, "2"}},
      "adapter");
  // clang-format off
  EXPECT_EQ(tables(), R"(
-----------------|---------------------|------|----------------------|-----------|---------|---------|----------|---------|----------|
 Controller Type |   Controller Name   | Slot |    Serial Number     | Firmware  |   Bus   | Domain  | Function | Device  |  Status  |
-----------------|---------------------|------|----------------------|-----------|---------|---------|----------|---------|----------|
  Generic HBA    | Adapter of twenty l | 0    | -------------------- | --------- |         | 0       | -------- | ------- | -------- |
=====================================================================================================================================
-------------------|------|----------------------|-------------|
    SEP Model      |  FW  |    Serial Number     |  Location   |
-------------------|------|----------------------|-------------|
  SEP 1            | 0.1  |                      | ----------- |
===============================================================
------------|-------------------|------|----------------------|-------------|----------|
   Device   |       Model       |  FW  |    Serial Number     |  Location   |  Status  |
------------|-------------------|------|----------------------|-------------|----------|
  Enclosure | BOX 12            |      |                      | 1I:2        | -------- |
=======================================================================================

-------------------|----------|---------|--------------|-----------------|------|----------------------|-------------|----------|
       Model       | Protocol |  Type   |  NDU Method  | Deferred Method |  FW  |    Serial Number     |  Location   |  Status  |
-------------------|----------|---------|--------------|-----------------|------|----------------------|-------------|----------|
* XY100            | SAS      | non-SSD | NDU Direct   | Deferred Direct | 0001 | Sdrive               | 1I:2:3      | FAILED   |

)");
}

TEST_F(Inventory, LinesUpWhateverDevicesCallThemselves) {
  // Unlike the controller's name, these are not cut: the model column grows to fit the 22
  // characters left after "QN ", and the firmware column to fit eight. The heading, the rule and
  // the other rows are padded to match.
  add_drive("drive", {{names::ATTR_NAME_DRIVE_MODEL, "QN XY100-WITH-A-LONG-NAME"},
                      {names::ATTR_NAME_FIRMWARE_REVISION, "QNG10001"}});
  // The line break and the escape character each come out as a question mark. Printed as they are,
  // the first would tear the row apart and the second would start a terminal sequence that clears
  // the screen.
  add_drive("other", {{names::ATTR_NAME_DRIVE_MODEL, "QN X\n\x1b[2J"}});
  const std::string text = tables();
  // Skips the adapter's table, which ends at the first empty line, and compares only the drives.
  EXPECT_EQ(text.substr(text.find("\n\n") + 1), R"(
-------------------------|----------|---------|--------------|-----------------|----------|----------------------|-------------|----------|
       Model             | Protocol |  Type   |  NDU Method  | Deferred Method |  FW      |    Serial Number     |  Location   |  Status  |
-------------------------|----------|---------|--------------|-----------------|----------|----------------------|-------------|----------|
* XY100-WITH-A-LONG-NAME | SAS      | non-SSD | NDU Direct   | Deferred Direct | QNG10001 | Sdrive               | ----------- | OK       |
  X??[2J                 | SAS      | non-SSD | NDU Direct   | Deferred Direct | 0001     | Sother               | ----------- | OK       |

)");
  // clang-format on
}

}  // namespace
