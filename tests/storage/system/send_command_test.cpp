/*
 * Sends SCSI, BMIC, ATA, SMP and CSMI requests through the drivers of a simulated machine and
 * checks the outcome along with what the traffic log recorded. A device handle carries protocol,
 * node and address, and these decide which road a request takes, so many tests repeat the same
 * steps for each road. Throughout, a request that never got an answer is kept apart from one that
 * the device answered with an error. Faults are set on the machine just before the call they are
 * meant to hit.
 */
#include "storage/system/send_command.hpp"

#include <gtest/gtest.h>

#include "base/payloads.hpp"
#include "base/reply.hpp"
#include "base/sense_data.hpp"
#include "base/text.hpp"
#include "simulator/scsi_device.hpp"
#include "storage/system/ciss_pass_through.hpp"
#include "storage/system/scsi_command_handler.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/roads.hpp"

namespace {

using namespace Interface::SysMod::Command;
using simulator::any_command;
using simulator::Fault;

/// An INQUIRY with what came of it.
struct Inquiry : SCSIRequest {
  // The views set here point into the object's own arrays, which are already initialised when the
  // body runs. The command is sent last, once the request is complete.
  explicit Inquiry(const std::string& device) {
    transferType = EnTransferType::In;
    cdb = block;
    data = reply;
    sense = sense_buffer;
    sent = SendSCSICommand(device, *this);
  }
  // A copy would have views that still point into the arrays of the original.
  Inquiry(const Inquiry&) = delete;

  // Takes seven characters of the product name, which starts at byte 16, so shorter names keep a
  // trailing space, as in "SAS900 ".
  std::string model() const { return {reply.begin() + 16, reply.begin() + 23}; }

  // Byte 4 is the length the drive may return and has to match the size of the reply.
  std::array<std::uint8_t, 6> block{0x12, 0, 0, 0, 96};
  std::array<std::uint8_t, 96> reply{};
  std::array<std::uint8_t, 32> sense_buffer{};
  bool sent;
};

TEST(SendCommand, ReachesAControllerByEachRoad) {
  for (const Road& road : roads_to_controllers()) {
    SCOPED_TRACE(road.adapter);
    const Machine machine{road.adapter};
    std::vector<std::uint8_t> data(1024);
    BMICRequest request;
    request.transferType = EnTransferType::In;
    request.opcode = 0x11;
    request.driveNumber = 0x0102;
    request.data = data;
    const std::string handle = road.to(controller_address, "ARRAY_CONTROLLER");
    ASSERT_TRUE(SendBMICCommand(handle, request));
    EXPECT_TRUE(request.good());
    EXPECT_EQ(trimmed(field_text(Reply<payload::IDENTIFY_CONTROLLER>(data)->sProductID)), "Kestro Array 8i");
    // The drive number 0x0102 is split, with 2 in byte 1 and 1 in byte 9. Bytes 7 and 8 hold the
    // length, highest byte first: 4, 0 for 1024.
    EXPECT_EQ(machine->traffic.log().back().block, (simulator::Bytes{0x26, 2, 0, 0, 0, 0, 0x11, 4, 0, 1}));

    machine->traffic.disturb(Fault::timed_out, any_command());
    EXPECT_FALSE(SendBMICCommand(handle, request));
    // 65536 is one more than the 16-bit length can express.
    std::vector<std::uint8_t> too_much(65536);
    request.data = too_much;
    EXPECT_FALSE(SendBMICCommand(handle, request)) << "the block has 16 bits for the length";
    EXPECT_FALSE(request.good());
    // With a block count the length field holds 128, that is 65536 / 512, so the same buffer can
    // now be described.
    request.blockCount = 128;
    const bool native = road.node == "0";
    EXPECT_EQ(SendBMICCommand(handle, request), !native) << "only the native drivers' packet is too small";
  }
}

TEST(SendCommand, ReachesDrivesByEachRoadAndReportsEachFailure) {
  for (const Road& road : all_roads()) {
    SCOPED_TRACE(road.adapter);
    const Machine machine{road.adapter, "sas-drive", "sata-drive"};
    const std::string drive = road.to(road.sas_drive);
    EXPECT_EQ(Inquiry(drive).model(), "SAS900 ");
    EXPECT_EQ(Inquiry(road.to(road.sata_drive)).model(), "SATA400");
    // Bytes 7 and 8 are 0x01D4, or 468: the 372 bytes of the empty frame and the 96 bytes of the
    // reply.
    const simulator::Bytes passed_on = {0x27, 0, 0, 0, 0, 0x18, 0x68, 0x01, 0xD4, 0, 0, 0, 0, 0, 0, 0};
    if (road.node == "/dev/bsg/qnka0") {
      EXPECT_EQ(machine->traffic.log().back().block, passed_on) << "an empty frame has 372 bytes";
    }

    // Both marks are checked, because a caller may look at the result of the call or at the
    // request afterwards.
    const auto expect_failure = [&](const std::string& device, const char* why) {
      const Inquiry inquiry(device);
      EXPECT_FALSE(inquiry.sent) << why;
      EXPECT_FALSE(inquiry.good()) << why;
    };
    machine->traffic.disturb(Fault::refused, any_command());
    expect_failure(drive, "the driver's call fails");
    machine->traffic.disturb(Fault::timed_out, any_command());
    expect_failure(drive, "the driver or the transport gave the command up");
    expect_failure(device_handle(road.protocol, road.missing_node, road.sas_drive), "there is no such node");
    expect_failure(road.to("CISS:0000000000000701"), "there is no such device");
    expect_failure(road.to("CSMI:7:5000510000000009"), "there is no such device");
    expect_failure(road.to("CISS:"), "the address is not one");

    // Here the drive does answer, with an error. The command therefore counts as sent, and the
    // failure shows in the SCSI status and the sense data.
    machine->traffic.disturb(Fault::failed, any_command());
    const Inquiry failed(drive);
    EXPECT_TRUE(failed.sent);
    EXPECT_EQ(failed.scsiStatus, simulator::check_condition);
    EXPECT_EQ(SenseData::parse(failed.sense), simulator::hardware_error);
  }
}

TEST(SendCommand, ReachesNothingWhereThereIsNoRoad) {
  const Machine machine{"controller driver=legacy", "sas-drive"};
  for (const int protocol : {2, 6, 7, 8, 9, 10}) {
    // The address is the one that other tests use to reach a drive, and the empty log below shows
    // that no command got as far as the driver.
    const Inquiry inquiry(device_handle(Protocol{static_cast<std::uint16_t>(protocol)}, "0", std::string(first_drive)));
    EXPECT_FALSE(inquiry.sent) << protocol;
    EXPECT_NE(inquiry.lowLevelStatus, 0) << protocol;
  }
  EXPECT_TRUE(machine->traffic.log().empty());
}

TEST(SendCommand, CallsABusyDriverAgain) {
  const Machine machine{"controller driver=legacy", "sas-drive"};
  const std::string drive = device_handle(Protocol::CISS, "/dev/qnka0", std::string(first_drive));
  // The wait doubles from one second to eight and then stays at ten. Four busy answers cost 15
  // seconds before the fifth call succeeds; ten cost 15 + 50 = 65 seconds, and after the tenth the
  // command is given up. A refusal is not tried again, so it costs no time.
  const struct {
    Fault fault;
    unsigned times;
    bool sent;
    int seconds;
  } cases[] = {{Fault::busy, 4, true, 1 + 2 + 4 + 8},
               {Fault::busy, 10, false, 1 + 2 + 4 + 8 + 5 * 10},
               {Fault::refused, 1, false, 0}};
  for (const auto& [fault, times, sent, seconds] : cases) {
    machine->traffic.disturb(fault, any_command(), times);
    const auto before = machine->now();
    EXPECT_EQ(Inquiry(drive).sent, sent);
    EXPECT_EQ(std::chrono::floor<std::chrono::seconds>(machine->now() - before).count(), seconds) << times;
  }
}

TEST(SendCommand, KeepsToTheRecordOfTheAacraidDriver) {
  const Machine machine{"controller driver=aacraid", "sas-drive"};
  const auto handle = [](const char* address) {
    return device_handle(Protocol::SIS, "/dev/aac0", address, "PHYSICAL_DRIVE", "SCSI:2:7:1");
  };
  // The array is one byte longer than the 16 that the driver's record takes, so that both sides of
  // the limit can be tried.
  std::array<std::uint8_t, 17> block{0x12, 0, 0, 0, 96};
  std::array<std::uint8_t, 96> data{};
  const auto ask = [&](std::size_t block_size, std::size_t data_size) {
    SCSIRequest request;
    request.transferType = EnTransferType::In;
    request.cdb = std::span(block).first(block_size);
    request.data = std::span(data).first(data_size);
    return SendSCSICommand(handle("SCSI:2:7:1"), request);
  };
  EXPECT_FALSE(ask(17, 96)) << "the command block is too long";
  EXPECT_FALSE(ask(16, 0)) << "there is no room for the answer";
  EXPECT_FALSE(Inquiry(handle("SCSI:2:7:0")).sent) << "there is no such device";
  // The three requests above must have been turned down without a command being sent.
  EXPECT_TRUE(machine->traffic.log().empty());
  EXPECT_TRUE(ask(16, 96));
  EXPECT_EQ(Inquiry(handle("CISS:0000000000000702")).model(), "Kestro ") << "as the controller may list itself";
  EXPECT_EQ(Inquiry(handle("CISS:0000000000000001")).model(), "SAS900 ");

  // The device offers 200 bytes of sense data and the inquiry has room for 32, so a length of 30
  // can come from neither of them.
  machine->traffic.answer(any_command(), {.status = simulator::check_condition, .sense = simulator::Bytes(200, 7)});
  const Inquiry refused(handle("SCSI:2:7:1"));
  EXPECT_TRUE(refused.sent);
  EXPECT_EQ(refused.senseLength, 30) << "the record has no more";
}

/// Learns how long the thread may be silent.
struct TimeLimit : host::Watch {
  std::chrono::milliseconds longest{};
  // Keeps the largest limit, so that a shorter call later on cannot hide a longer one.
  void call_begins(std::string_view, std::chrono::milliseconds limit) override { longest = std::max(longest, limit); }
  void call_returned() override {}
  bool abandoned() const override { return false; }
};

TEST(SendCommand, KeepsTimeoutsWithinWhatDriversTake) {
  const Machine machine{"controller driver=legacy", "controller driver=block-scsi", "controller"};
  // Zero stands for the default of 30 seconds. The first node cuts 1000 down to 600 under CISS,
  // while the bsg node raises 10 to 30 and lets 1000 pass. A value within the range goes out as
  // given, such as 1 or 45.
  const struct {
    Protocol protocol;
    std::string node;
    std::uint32_t given, sent;
  } cases[] = {{Protocol::CISS, "/dev/qnka0", 0, 30},      {Protocol::CISS, "/dev/qnka0", 1000, 600},
               {Protocol::CISS, "/dev/bsg/qnka0", 10, 30}, {Protocol::CISS, "/dev/bsg/qnka0", 1000, 1000},
               {Protocol::SCSI, "/dev/qnka0", 0, 30},      {Protocol::SCSI, "/dev/qnka0", 1, 1},
               {Protocol::SCSI, "/dev/bsg/qnka0", 0, 30},  {Protocol::ESXnQNKA, "0", 45, 45}};
  for (const auto& [protocol, node, given, sent] : cases) {
    // Six zero bytes are TEST UNIT READY, which moves no data, so the request needs no buffer.
    const std::uint8_t block[6] = {};
    SCSIRequest request;
    request.timeout = given;
    request.cdb = block;
    TimeLimit limit;
    // The watch is declared after the limit it refers to, so it is destroyed first.
    const host::Watched thread(limit);
    EXPECT_TRUE(SendSCSICommand(device_handle(protocol, node, ""), request));
    EXPECT_EQ(machine->traffic.log().back().timeout, sent) << node << " " << given;
    // The watch has to be told at least the time the driver was given, or a slow command would
    // pass for a hung thread. Rounding down allows for a fraction of a second on top.
    EXPECT_EQ(std::chrono::floor<std::chrono::seconds>(limit.longest).count(), sent) << node << " " << given;
  }
}

// A drive takes the image only when all of it has come, so the length and the direction were right too.
TEST(SendCommand, SendsLongDataWholeOrNotAtAll) {
  for (const Road& road : all_roads()) {
    SCOPED_TRACE(road.adapter);
    const Machine machine{road.adapter, "sas-drive firmware=OLD1"};
    // This is a reference to the state of the simulated drive, so each later look at it shows what
    // the drive runs by then.
    const auto& firmware = machine->device<simulator::ScsiDevice>("sas-drive").firmware();
    const auto flash = [&](std::size_t length, const char* version) {
      const auto image = simulator::firmware_image("sas-drive", version, length);
      const auto byte = [&](int shift) { return static_cast<std::uint8_t>(length >> shift); };
      // The length goes into bytes 6 to 8, highest byte first: 65000 is 0x00FDE8 and 100000 is
      // 0x0186A0.
      const std::uint8_t block[10] = {0x3B, 0x05, 0, 0, 0, 0, byte(16), byte(8), byte(0), 0};
      SCSIRequest request;
      request.transferType = EnTransferType::Out;
      request.cdb = block;
      request.data = host::outgoing(image);
      // Being sent is not enough, since a drive that rejects the image still answers. Only status
      // zero means that it was taken.
      return SendSCSICommand(road.to(road.sas_drive), request) && request.scsiStatus == 0;
    };
    EXPECT_TRUE(flash(65000, "NEW1"));
    EXPECT_EQ(firmware.running(), "NEW1");
    // 100000 does not fit into 16 bits, unlike 65000. A road without a longer form must fail and
    // leave the drive on NEW1, not pass on a part of the image.
    const bool sent = flash(100000, "NEW2");
    EXPECT_EQ(firmware.running(), sent ? "NEW2" : "NEW1");
    const bool has_long_form = road.protocol == Protocol::CSMI || road.node == "/dev/qnka0";
    EXPECT_EQ(sent, has_long_form);
  }
}

TEST(SendCommand, TellsWhetherADriveCarriedOutAnATACommand) {
  for (const Road& road : all_roads()) {
    SCOPED_TRACE(road.adapter);
    const Machine machine{road.adapter, "sas-drive", "sata-drive"};
    std::vector<std::uint8_t> data(512);
    const auto send = [&](std::uint8_t command, const std::string& handle) {
      ATARequest request;
      request.transferType = EnTransferType::In;
      request.current[6] = command;
      request.data = data;
      const bool done = SendATACommand(handle, request);
      return std::pair(done, int{request.returned[10]});
    };
    // The two differ in the lowest bit, which is the error bit of the ATA status.
    constexpr int ready = 0x50, ready_with_error = 0x51;
    const std::string drive = road.to(road.sata_drive);
    EXPECT_EQ(send(0xEC, drive), std::pair(true, ready));
    // "SATA40" is stored in pairs of letters, each turned round: AS, AT, 04.
    EXPECT_EQ(std::string(data.begin() + 54, data.begin() + 60), "ASAT04") << "words have their bytes exchanged";
    // The drive answers an unknown command, but that is still a failure for the caller, who finds
    // the drive's status in the request.
    EXPECT_EQ(send(0xFF, drive), std::pair(false, ready_with_error));
    EXPECT_FALSE(send(0xEC, road.to("BMIC:1")).first);
  }
}

TEST(SendCommand, SendsToANodeThatTakesScsiCommandsItself) {
  const Machine machine{"controller driver=legacy", "controller driver=block-scsi"};
  for (const std::string node : {"/dev/qnka0", "/dev/bsg/qnka0"}) {
    const std::uint8_t block[6] = {};
    std::uint8_t sense[32];
    SCSIRequest request;
    request.cdb = block;
    request.sense = sense;
    // The address is empty because the node itself is the device that takes the command.
    const std::string handle = device_handle(Protocol::SCSI, node, "");
    EXPECT_TRUE(SendSCSICommand(handle, request));
    for (const Fault fault : {Fault::timed_out, Fault::refused}) {
      machine->traffic.disturb(fault, any_command());
      EXPECT_FALSE(SendSCSICommand(handle, request));
      EXPECT_NE(request.lowLevelStatus, 0);
    }
    machine->traffic.disturb(Fault::failed, any_command());
    EXPECT_TRUE(SendSCSICommand(handle, request));
    EXPECT_EQ(SenseData::parse(sense), simulator::hardware_error);
  }
}

TEST(SendCommand, AsksExpanders) {
  // Each row names the adapter to simulate, the way to it and the phy count that the expander's
  // answer must show on that road. Only the aacraid road needs a parent address.
  const struct {
    std::string adapter;
    Protocol protocol;
    std::string node;
    int phys;
    std::string parent = "";
  } roads[] = {{"host-bus-adapter", Protocol::CSMI_PQI, "/dev/mpt2ctl:0", 2},
               {"controller driver=native-pqi", Protocol::ESXnPQI, "0", 0},
               {"controller driver=aacraid", Protocol::SIS, "/dev/aac0", 0, "SCSI:2:7:1"},
               {"controller driver=legacy", Protocol::CISS_PQI, "/dev/qnka0", 0}};
  for (const auto& [adapter, protocol, node, phys, parent] : roads) {
    SCOPED_TRACE(adapter);
    const Machine machine{adapter, "expander", "sas-drive", "sata-drive"};
    const std::string handle = device_handle(protocol, node, std::string(first_drive), "EXPANDER", parent);
    EXPECT_TRUE(CanSendSMPCommand(handle));
    std::vector<std::uint8_t> response(28);
    SMPRequest request;
    request.sasAddress = {0x50, 0, 0x51, 0, 0, 0, 0, 2};
    request.frameType = 0x40;
    request.response = response;
    EXPECT_TRUE(SendSMPCommand(handle, request));
    // The request is overwritten with the answer: the frame type turns from 0x40, a request, into
    // 0x41, a response.
    EXPECT_EQ(request.frameType, 0x41);
    EXPECT_EQ(response[5], phys);
    request.sasAddress[7] = 9;
    EXPECT_FALSE(SendSMPCommand(handle, request)) << "there is no such expander";
    EXPECT_NE(request.status, 0u);
  }
  // Node and address are empty in both handles, so the protocol and the kind of device must settle
  // the matter. The first handle fails though it names an expander, the second though CISS_PQI can
  // reach one.
  EXPECT_FALSE(CanSendSMPCommand(device_handle(Protocol::CSMI, "", "", "EXPANDER")));
  EXPECT_FALSE(CanSendSMPCommand(device_handle(Protocol::CISS_PQI, "", "", "SEP")));
}

TEST(SendCommand, AsksDriversForMoreThanCommands) {
  const Machine machine{"controller", "controller driver=legacy", "host-bus-adapter", "sas-drive"};
  const std::string address(controller_address);
  const std::string native = device_handle(Protocol::ESXnQNKA, "0", address);
  const std::string legacy = device_handle(Protocol::CISS, "/dev/qnka0", address);
  EXPECT_TRUE(SendRegNewDiskMessage(native));
  EXPECT_FALSE(SendRegNewDiskMessage(legacy));
  // The legacy handle is refused by the call above, yet its driver takes the message when it is
  // given the open node directly.
  Core::SysMod::OpenDeviceNode node = Core::SysMod::OpenDeviceNode::of(legacy);
  EXPECT_TRUE(Core::SysMod::SCSICommandHandler::SendRegNewDisk(node));
  constexpr std::uint8_t reset_the_device[] = {1, 4, 0, 0, 0, 0};
  SCSIRequest message;
  message.cdb = reset_the_device;
  // Zero means success here, unlike the calls around it, which return true.
  EXPECT_EQ(Core::SysMod::SendCISSPassthruMessage(node, {}, message), 0);
  EXPECT_TRUE(simulator::driver_ioctl(0x01040000)(machine->traffic.log().back())) << "it went out as a command";
  ControllerResetRequest reset;
  EXPECT_TRUE(SendControllerResetCommand(legacy, reset));
  EXPECT_FALSE(SendControllerResetCommand(native, reset));
  CSMIRequest pause{.pause = 1};
  // The address needs the number in front of the SAS address; without it the next call is refused.
  EXPECT_TRUE(SendCSMICommand(device_handle(Protocol::CSMI, "/dev/mpt2ctl:0", "CSMI:0:5000510000000004"), pause));
  EXPECT_FALSE(SendCSMICommand(device_handle(Protocol::CSMI, "/dev/mpt2ctl:0", "CSMI:5000510000000004"), pause));
  EXPECT_FALSE(SendCSMICommand(legacy, pause));
}

}  // namespace
