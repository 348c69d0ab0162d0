/*
 * Checks how drives are planned, named and read from a tool's text. The tests set fields or hand
 * in sample text and compare the resulting strings; no hardware is touched.
 */
#include "engine/direct/direct_drive.hpp"

#include <gtest/gtest.h>

namespace {

TEST(DirectDrive, PlansByTheLastFourCharactersOfVersions) {
  PelloxDrive drive("");
  const struct {
    // Only the last four characters count: 0004 is below 0005, so the first case is an upgrade
    // whatever the letters before it, and QNG1 sorts after QND9, so the last one is a downgrade.
    const char *active, *target, *action;
  } cases[] = {{"ZZZZ0004", "AAAA0005", "upgrade"}, {"1.0004", "2.0004", "rewrite"}, {"QNG1", "QND9", "downgrade"}};
  for (const auto& [active, target, action] : cases) {
    drive.firmware = active;
    drive.component_firmware = target;
    drive.generateAction();
    EXPECT_EQ(drive.action, action) << active;
  }
}

TEST(DirectDrive, IsNamedByItsPlace) {
  DunmarDrive drive;
  drive.controller = {.id = 0, .pci_slot = 3, .model = "M9", .serial_number = "SV1"};
  drive.enclosure_id = 65535;
  drive.slot = 4;
  EXPECT_EQ(drive.title(), "Drive 0:65535:4(M9 in Slot 3)");
  EXPECT_EQ(drive.getXmlDeviceID(), "MC:SV1,PD:0:65535:4");
}

TEST(PelloxDrive, IsReadFromTheToolsText) {
  const PelloxDrive drive(
      "Info of PD ID: 2\r\n"
      "Model:  XY 100 \r\n"
      "Serial: S1:23\r\n"
      "Sector Size: 512\r\n"
      "Size: 480 GB\r\n"
      "Slot ID: 7\r\n"
      "Firmware version:  QNG1 \r\n"
      "Assigned: Yes\r\n");
  EXPECT_EQ(drive.id, "2");
  EXPECT_EQ(drive.model, "XY 100");
  EXPECT_EQ(drive.size, "512") << "the first line with the key, as the logs have always shown it";
  EXPECT_EQ(drive.firmware, "QNG1");
  EXPECT_EQ(drive.status, "");
  EXPECT_EQ(drive.assigned, "Yes");
  EXPECT_EQ(drive.title(), "Drive:S1:23 in Slot 7");
  EXPECT_EQ(drive.getXmlDeviceID(), "NC:S1:23");
  EXPECT_EQ(drive.active_slot, "");

  // Both slots stand on one line, so the first value has to end at the comma. The second keeps the
  // space after its colon.
  const PelloxDrive with_slots("", "Slot count: 3\nActive Slot: 1, next active slot: 2");
  EXPECT_EQ(with_slots.slot_count, "3");
  EXPECT_EQ(with_slots.active_slot, "1");
  EXPECT_EQ(with_slots.next_active_slot, " 2");
}

}  // namespace
