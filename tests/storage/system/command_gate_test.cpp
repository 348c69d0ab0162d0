/*
 * Checks the memory that answers repeated read commands without asking the device again. Commands
 * go through the Process functions to a simulated machine, and its traffic log tells whether a
 * command really went out. Replies are kept apart by device and request, while changes drop what
 * is remembered for the whole controller. The switches are global, so the fixture turns the memory
 * on before each test and off after it.
 */
#include "storage/system/command_gate.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <utility>

#include "tests/support/device_handle.hpp"
#include "tests/support/machine.hpp"

namespace {

using namespace Core::SysMod;
using namespace Interface::SysMod::Command;
using simulator::Fault;

// The drives share the controller's key "0" and differ from it in address and type; that is how a
// command to a drive can affect the controller's memory.
std::string native(const std::string& lun, const std::string& type) {
  return device_handle(Protocol::ESXnQNKA, "0", "CISS:" + lun, type);
}
const std::string controller = native("0000000000000000", "ARRAY_CONTROLLER");
const std::string sas_drive = native("0000000000000001", "PHYSICAL_DRIVE");
const std::string sata_drive = native("0000000000000101", "PHYSICAL_DRIVE");

class CommandCache : public testing::Test {
 protected:
  void SetUp() override {
    SetCommandCacheState(true);
    SetDefaultCacheFlag(true);
    InsertCacheState(controller);
  }
  void TearDown() override { SetCommandCacheState(false); }

  /// Whether a command went to a device since the last question.
  bool sent() { return std::exchange(sent_, machine->traffic.log().size()) != machine->traffic.log().size(); }

  // The two flags of ProcessSCSICommand: not_used sets the first and goes to the device even if a
  // reply is remembered, not_filled sets the second and doesn't keep the reply.
  enum Memory { used, not_filled, not_used };
  // Sends an INQUIRY, with the length in byte 4. A failed call or a SCSI status other than 0 gives
  // an empty result, so a failure can't be taken for data. The request is a member so that a test
  // can look at its status afterwards.
  std::vector<std::uint8_t> inquire(const std::string& device, std::uint8_t length = 96, Memory memory = used) {
    const std::uint8_t block[6] = {0x12, 0, 0, 0, length, 0};
    std::vector<std::uint8_t> data(length);
    request = {};
    request.transferType = EnTransferType::In;
    request.cdb = block;
    request.data = data;
    if (!ProcessSCSICommand(device, request, memory == not_used, memory == not_filled) || request.scsiStatus) return {};
    return data;
  }

  const Machine machine{"controller", "sas-drive", "sata-drive"};
  SCSIRequest request;

 private:
  std::size_t sent_ = 0;
};

TEST_F(CommandCache, AnswersARepeatedReadFromMemory) {
  const auto first = inquire(sas_drive);
  EXPECT_TRUE(sent());
  EXPECT_EQ(inquire(sas_drive), first);
  // A shorter read is cut from the 96 remembered bytes.
  EXPECT_EQ(inquire(sas_drive, 36), std::vector(first.begin(), first.begin() + 36));
  EXPECT_EQ(request.commandStatus, 3) << "there is more";
  EXPECT_FALSE(sent());
  EXPECT_EQ(inquire(sas_drive, 200).size(), 200u);
  EXPECT_TRUE(sent()) << "more is wanted than is remembered";
  EXPECT_NE(inquire(sata_drive), first);
  EXPECT_TRUE(sent()) << "the other drive has its own reply";

  BMICRequest bmic;
  std::vector<std::uint8_t> data(512);
  bmic.transferType = EnTransferType::In;
  bmic.opcode = 0x15;
  bmic.data = data;
  for (const std::uint32_t drive : {0u, 1u}) {
    // The drive number goes into the top byte, so the requests differ only in their index: 0 and
    // 0x01000000. Each must go out once.
    bmic.index = drive << 24;
    EXPECT_TRUE(ProcessBMICCommand(controller, bmic, false, false) && bmic.good());
    EXPECT_TRUE(sent()) << "drive " << drive;
  }
  EXPECT_TRUE(ProcessBMICCommand(controller, bmic, false, false) && bmic.good());
  EXPECT_FALSE(sent());
}

TEST_F(CommandCache, RemembersOnlyWhatItMay) {
  inquire(sas_drive, 96, not_filled);
  EXPECT_TRUE(sent());
  inquire(sas_drive, 96, not_used);
  EXPECT_TRUE(sent());
  // The first round also proves that neither call above left a reply behind, since this read may
  // use the memory.
  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed}) {
    machine->traffic.disturb(fault, simulator::scsi(0x12));
    inquire(sas_drive);
    EXPECT_TRUE(sent()) << "a failure is no reply to remember";
  }
  EXPECT_FALSE(inquire(sas_drive).empty());
  EXPECT_TRUE(sent());
  // By now a good reply is remembered, and not_used must pass it by.
  inquire(sas_drive, 96, not_used);
  EXPECT_TRUE(sent());

  SetCacheStateForDevice(controller, false);
  EXPECT_FALSE(GetCacheHasContentsForDevice(controller));
  SetCommandCacheState(false);
  // With the memory off, the second read must go out like the first.
  for (int i = 0; i < 2; ++i) {
    inquire(sas_drive);
    EXPECT_TRUE(sent());
  }
}

TEST_F(CommandCache, ForgetsWhatACommandMayHaveChanged) {
  std::uint8_t data[512] = {};
  const std::uint8_t test_unit_ready[6] = {};
  // One command of each kind that may change something: SCSI and BMIC without a transfer, ATA and
  // logical I/O with data going out. Two of them go to a drive, yet the controller's contents must
  // be gone.
  const std::function<void()> commands[] = {
      [&] {
        SCSIRequest scsi;
        scsi.cdb = test_unit_ready;
        ProcessSCSICommand(sas_drive, scsi, true, false);
      },
      [&] {
        BMICRequest bmic;
        bmic.opcode = 0xD3;
        ProcessBMICCommand(controller, bmic, false, false);
      },
      [&] {
        ATARequest ata;
        ata.transferType = EnTransferType::Out;
        ata.data = data;
        ProcessATACommand(sata_drive, ata);
      },
      [&] {
        LogicalIORequest io;
        io.transferType = EnTransferType::Out;
        ProcessLogicalIOCommand(controller, io);
      },
  };
  for (const auto& command : commands) {
    // Fills the memory anew, since the command before emptied it.
    inquire(sas_drive);
    EXPECT_TRUE(GetCacheHasContentsForDevice(controller));
    command();
    EXPECT_FALSE(GetCacheHasContentsForDevice(controller)) << "command " << &command - commands;
  }
}

TEST_F(CommandCache, DoesNotRememberWhatAChangeOvertook) {
  // The condition is used for its side effect: it runs while the command is under way and returns
  // false, so the fault itself never strikes. The read succeeds, but its reply may be older than
  // the change and mustn't be kept.
  machine->traffic.disturb(Fault::failed, [](const auto&) {
    ClearCacheContentsForDevice(controller);  // as a command of another thread does while this one is under way
    return false;
  });
  EXPECT_FALSE(inquire(sas_drive).empty());
  EXPECT_FALSE(GetCacheHasContentsForDevice(controller));
}

}  // namespace
