/*
 * Checks the text that commands leave in the debug log. A stream registered for some categories
 * collects the lines, the Begin and End functions write a line before and after a command, and
 * CommandTimer writes one when it goes out of scope. Requests are filled in by hand and changed
 * between calls, so each expected line depends on the changes above it. No command is sent.
 */
#include "storage/system/command_logger.hpp"

#include <gtest/gtest.h>

#include "storage/common/debug_logger.hpp"
#include "storage/core/module.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/own_process.hpp"

namespace {

using Common::DebugLogger;
using namespace Core::SysMod;
using Interface::SysMod::Command::EnTransferType;

struct Lines : Common::OutputStream {
  // Drops everything up to the first "] ", so that the expected text holds only the message.
  void Accept(std::string_view line) override { text += line.substr(line.find("] ") + 2); }
  std::string text;
};

TEST(CommandLogger, TracesEachKindOfCommandInItsOwnForm) {
  const Machine machine{};
  std::uint8_t data[512] = {}, sense[32] = {};
  Interface::SysMod::Command::BMICRequest bmic;
  bmic.transferType = EnTransferType::In;
  bmic.opcode = 0x11;
  bmic.data = data;
  const std::uint8_t inquiry[6] = {0x12, 0, 0, 0, 0x60, 0};
  Interface::SysMod::Command::SCSIRequest scsi;
  // The value 3 appears as "Message" in the pass-through form; the plain SCSI form shows no
  // direction.
  scsi.transferType = EnTransferType{3};
  scsi.cdb = inquiry;
  scsi.data = data;
  scsi.sense = sense;

  const auto lines = std::make_shared<Lines>();
  DebugLogger::RegisterDebugOutputStream(DebugLogger::bmic | DebugLogger::scsi | DebugLogger::csmi, lines);
  BeginLogBMICCommand(bmic);
  // A block count takes the place of the size in bytes: "DBS:4(Blocks)" instead of "DBS:512".
  bmic.blockCount = 4;
  bmic.index = 0xA0B0C;
  BeginLogBMICCommand(bmic);
  EndLogBMICCommand(true, bmic);
  BeginLogSCSICommand(scsi);
  scsi.lowLevelStatus = 11;
  EndLogSCSICommand(false, scsi);
  BeginLogPTSCSICommand(scsi);
  EndLogPTSCSICommand(true, scsi);
  // The low-level status is written as 32 bits, so -1 becomes FFFFFFFF, and 11 above becomes
  // 0000000B. It stays set for the CSMI lines below.
  scsi.lowLevelStatus = -1;
  EndLogPTSCSICommand(false, scsi);
  scsi.transferType = EnTransferType::InOut;
  BeginLogPTCSMICommand(3, {0x50, 0x06, 0x05, 0xB0, 0x01, 0x23, 0x45, 0x67}, scsi);
  scsi.scsiStatus = 40;
  EndLogPTCSMICommand(false, scsi);
  // With a secret in the request, just the first two bytes of the command are logged: "1200"
  // instead of "120000006000".
  scsi.hasSecret = true;
  BeginLogSCSICommand(scsi);
  DebugLogger::UnRegisterAllDebugOutputStreams();

  EXPECT_EQ(lines->text,
            "BMIC(11,00000000) Dir:In,DBS:512\n"
            "BMIC(11,000A0B0C) Dir:In,DBS:4(Blocks)\n"
            "BMIC(11) Status:OK\n"
            "SCSI(120000006000)\n"
            "SCSI(120000006000) Status:Failed,bStatus:0,LLCode:0x0000000B\n"
            "SCSIPT(120000006000) Dir:Message,DBS:512,SBS:32\n"
            "SCSIPT(120000006000) Status:OK,DBS:512\n"
            "SCSIPT(120000006000) Status:Failed,LLCode:0xFFFFFFFF,DBS:512\n"
            "CSMIPT(120000006000) Address:03,500605B001234567,Dir:InOut,DBS:512,SBS:32\n"
            "CSMIPT(120000006000),Status:Failed,DBS:512,bStatus:40,LLCode:FFFFFFFF\n"
            "SCSI(1200)\n");
}

TEST(CommandLogger, TellsHowLongCommandsTookWhenAsked) {
  // InitializeModule changes settings for the whole process, so this runs in one of its own and
  // can't turn on timing for other tests.
  in_own_process([] {
    const Machine machine{};
    const auto lines = std::make_shared<Lines>();
    DebugLogger::RegisterDebugOutputStream(DebugLogger::command | DebugLogger::bmic, lines);
    { const CommandTimer unasked("ATA Command"); }
    // The stream listens already, so the silence comes from timing not being asked for.
    EXPECT_EQ(lines->text, "");
    Interface::VantleMod::InitializeModule(false, true);
    { const CommandTimer timer("ATA Command"); }
    { const CommandTimer timer("BMIC Opcode", 0x1A, DebugLogger::bmic); }
    DebugLogger::UnRegisterAllDebugOutputStreams();
    const std::string& text = lines->text;
    // Only the leading "0." is compared, as the digits after it vary from run to run.
    EXPECT_TRUE(text.starts_with("ATA Command took 0.")) << text;
    EXPECT_NE(text.find(" seconds\nBMIC Opcode 0x1A took 0."), text.npos) << text;
  });
}

}  // namespace
