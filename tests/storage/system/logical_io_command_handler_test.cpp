/*
 * Sends block reads and writes through SendLogicalIOCommand and compares the command blocks in the
 * traffic log with the expected bytes. One test addresses a drive directly, the other goes through
 * an adapter that must be told the drive's number. Where a request has to be refused beforehand,
 * the log must not grow.
 */
#include <gtest/gtest.h>

#include "storage/system/send_command.hpp"
#include "tests/support/device_handle.hpp"
#include "tests/support/machine.hpp"

namespace {

using Core::SysMod::Protocol;
using namespace Interface::SysMod::Command;
using simulator::Fault;

TEST(LogicalIO, ReadsAndWritesWholeBlocksOrFails) {
  const Machine machine{"controller", "sas-drive"};
  const std::string drive = device_handle(Protocol::ESXnQNKA, "0", "CISS:0000000000000001", "LOCAL_LOGICAL_DEVICE");
  std::vector<std::uint8_t> data(1024, 'A');
  LogicalIORequest request;
  request.lba = 0x1'2345'6789;
  request.data = data;
  const auto transfer = [&](EnTransferType type) {
    request.transferType = type;
    return SendLogicalIOCommand(drive, request);
  };
  EXPECT_TRUE(transfer(EnTransferType::Out));
  // Clearing the buffer in place keeps the request's view of it valid, and proves that the bytes
  // compared below came from the drive.
  std::ranges::fill(data, 0);
  EXPECT_TRUE(transfer(EnTransferType::In));
  EXPECT_EQ(data, std::vector<std::uint8_t>(1024, 'A'));
  // The block address 0x123456789 needs 33 bits, so it fills bytes 2 to 9, highest byte first.
  // Bytes 10 to 13 hold the block count: 1024 / 512 = 2.
  const simulator::Passage read{
      "sas-drive", {0x88, 0, 0, 0, 0, 1, 0x23, 0x45, 0x67, 0x89, 0, 0, 0, 2, 0, 0}, 0, 1024, 60};
  EXPECT_EQ(machine->traffic.log().back(), read);

  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::cut_short}) {
    machine->traffic.disturb(fault, simulator::any_command());
    EXPECT_FALSE(transfer(EnTransferType::In));
  }
  const auto sent = machine->traffic.log().size();
  // 1024 bytes are one block of 1000 and 24 bytes over, so the request fails before anything is
  // sent.
  request.blockSize = 1000;
  EXPECT_FALSE(transfer(EnTransferType::Out)) << "no part of a block can be written";
  EXPECT_EQ(machine->traffic.log().size(), sent);
}

TEST(LogicalIO, TellsAControllerWhichDriveTheBlocksAreOn) {
  const Machine machine{"host-bus-adapter", "sas-drive"};
  std::vector<std::uint8_t> data(512);
  LogicalIORequest request;
  request.lba = 0x1'2345'6789;
  request.data = data;
  const auto read = [&](Protocol protocol, const std::string& address) {
    return SendLogicalIOCommand(
        device_handle(protocol, "/dev/mpt2ctl:0", address, "LOCAL_LOGICAL_DEVICE", "CISS:5000510000000002"), request);
  };
  // Drive 258 is 0x0102: its low byte 2 stands in byte 1 and its high byte 1 in byte 9. The block
  // address is split as well, with the low 32 bits in bytes 2 to 5 and the rest, 1, in bytes 10 to
  // 13. Bytes 7 and 8 count one block. Both spellings of the drive must give this same block.
  const simulator::Bytes block = {0x26, 2, 0x23, 0x45, 0x67, 0x89, 0x20, 0, 1, 1, 0, 0, 0, 1, 0, 0};
  for (const std::string address : {"BMIC:258", "CISS:0201004000000000"}) {
    EXPECT_FALSE(read(Protocol::CSMI_PQI, address)) << "the drive that stands for a controller refuses its command";
    ASSERT_FALSE(machine->traffic.log().empty());
    EXPECT_EQ(machine->traffic.log().back().block, block) << address;
  }
  machine->traffic.answer(simulator::bmic(0x20), {simulator::Bytes(512)});
  EXPECT_TRUE(read(Protocol::CSMI_PQI, "BMIC:258"));
  machine->traffic.disturb(Fault::cut_short, simulator::bmic(0x20));
  EXPECT_FALSE(read(Protocol::CSMI_PQI, "BMIC:258")) << "a part of the blocks was read";
  const auto sent = machine->traffic.log().size();
  EXPECT_FALSE(read(Protocol::CSMI_PQI, "BMIC:x")) << "no other drive may be meant";
  EXPECT_FALSE(read(Protocol::CISS_PQI, "BMIC:258"));
  EXPECT_EQ(machine->traffic.log().size(), sent);
}

}  // namespace
