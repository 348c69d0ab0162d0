#include <gtest/gtest.h>

#include <future>

#include "base/text.hpp"
#include "tests/support/controller.hpp"
#include "tests/support/machine.hpp"

namespace {

using simulator::Fault;

TEST(NativeRaidDriver, CarriesCommandsAndNeverTakesAFaultForAReply) {
  const Machine machine{"controller firmware=5.10", "sas-drive", "sata-drive"};

  const auto result = controller::identify();
  ASSERT_TRUE(result.good);
  const Reply<payload::IDENTIFY_CONTROLLER> identity(result.data);
  EXPECT_EQ(trimmed(field_text(identity->sProductID)), "Kestro Array 8i");
  EXPECT_EQ(trimmed(field_text(identity->sFWTag)), "5.10");
  EXPECT_EQ(identity->dwTotalStructureLength, 1024u);

  machine->traffic.disturb(Fault::refused, simulator::bmic(0x11));
  EXPECT_FALSE(controller::identify().sent);

  machine->traffic.disturb(Fault::timed_out, simulator::bmic(0x11));
  EXPECT_FALSE(controller::identify().good);

  machine->traffic.disturb(Fault::failed, simulator::bmic(0x11));
  const auto failed = controller::identify();
  EXPECT_EQ(failed.status, simulator::check_condition);
  EXPECT_EQ(failed.sense, simulator::hardware_error);

  machine->traffic.disturb(Fault::cut_short, simulator::bmic(0x11));
  const auto cut_short = controller::identify();
  EXPECT_TRUE(cut_short.good);
  EXPECT_EQ(Reply<payload::IDENTIFY_CONTROLLER>(cut_short.data)->dwTotalStructureLength, 0u);

  EXPECT_TRUE(controller::identify().good) << "a fault befalls one command";

  machine->traffic.disturb(Fault::unanswered, simulator::bmic(0x11));
  auto hanging = std::async(std::launch::async, controller::identify);
  machine->traffic.wait_for_hang();
  auto waiting = std::async(std::launch::async, controller::identify);
  EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout)
      << "the driver takes one command at a time";
  machine->end();
  EXPECT_FALSE(hanging.get().sent);
  EXPECT_FALSE(waiting.get().sent) << "a host that has ended refuses every call";
}

using Interface::SysMod::Command::SCSIRequest;
using NativeHandler = Core::SysMod::NativeCommandHandler;

TEST(NativeRaidDriver, MovesDataAsTheTransferTypeSays) {
  const struct {
    std::uint32_t type;
    std::size_t sent, wanted;
  } types[] = {{0, 0, 16}, {1, 0, 16}, {2, 16, 0}, {3, 16, 0}, {4, 16, 16}, {5, 0, 0}, {6, 0, 0}};
  const Machine machine{"controller"};
  for (const auto& [type, sent, wanted] : types) {
    std::uint8_t block[6] = {}, data[16] = {};
    SCSIRequest request;
    request.transferType = controller::EnTransferType{type};
    request.timeout = 60;
    request.cdb = block;
    request.data = data;
    EXPECT_TRUE(NativeHandler::SendPassthruCommand(0, {}, "nqnka", request));
    const simulator::Passage expected{"controller", simulator::Bytes(6), sent, wanted, 60};
    EXPECT_EQ(machine->traffic.log().back(), expected) << "type " << type;
  }
}

TEST(NativeRaidDriver, SaysHowARequestEndedHoweverOftenItIsSent) {
  const Machine machine{"controller"};
  const auto block = controller::sense_block(0x11, 0);
  std::vector<std::uint8_t> data(65536);
  std::uint8_t sense[64] = {};
  SCSIRequest request;
  request.transferType = controller::EnTransferType::In;
  request.cdb = block;
  request.sense = sense;
  const auto send = [&](std::size_t length) {
    request.data = std::span(data).first(length);
    return NativeHandler::SendPassthruCommand(0, {}, "nqnka", request);
  };

  machine->traffic.disturb(Fault::failed, simulator::any_command());
  EXPECT_TRUE(send(1024));
  EXPECT_FALSE(request.good());
  EXPECT_EQ(request.senseLength, 32u);

  EXPECT_FALSE(send(65536)) << "the packet can't hold the length";
  EXPECT_EQ(request.lowLevelStatus, 0x0BAD0006);
  EXPECT_EQ(request.scsiStatus, 0);
  EXPECT_EQ(machine->traffic.log().size(), 1u);

  EXPECT_TRUE(send(65535));
  EXPECT_TRUE(request.good());

  machine->traffic.disturb(Fault::failed, simulator::any_command());
  EXPECT_TRUE(send(1024));
  EXPECT_EQ(SenseData::parse(sense), simulator::hardware_error);
}

unsigned adapters_of(const host::ManagementSignature& driver, Native_DriverInfo& info) {
  int error = 0;
  return Interface::SysMod::Discovery::EnumerateStorageAdaptersViaNativeDriver(driver, info, error);
}

TEST(NativeRaidDriver, FailsWhereItsDriverOrControllerIsMissing) {
  Native_DriverInfo info{};
  const auto block = controller::sense_block(0x11, 0);
  SCSIRequest request;
  request.cdb = block;
  {
    const Machine machine{"controller"};
    EXPECT_FALSE(NativeHandler::SendPassthruCommand(1, {}, "nqnka", request)) << "there is one controller";
    EXPECT_NE(request.lowLevelStatus, 0);
    EXPECT_FALSE(NativeHandler::SendPassthruCommand(0, {}, "npqi", request)) << "the other driver is not loaded";
    EXPECT_FALSE(NativeHandler::SendPassthruCommand(0, {}, "", request));
    EXPECT_TRUE(NativeHandler::SendRegNewDisk(0, "nqnka"));
    EXPECT_FALSE(NativeHandler::SendRegNewDisk(1, "nqnka"));
    EXPECT_FALSE(NativeHandler::SendRegNewDisk(0, "npqi"));
    EXPECT_EQ(adapters_of(pqiMgmtApiSig, info), 0u);
  }
  const Machine empty{};
  EXPECT_EQ(adapters_of(qnkaMgmtApiSig, info), 0u);
}

TEST(NativeRaidDriver, ListsItsControllers) {
  const Machine machine{"controller", "controller pci=1590:0294:1590:02DB"};
  Native_DriverInfo info{};
  EXPECT_EQ(adapters_of(qnkaMgmtApiSig, info), 2u);
  EXPECT_EQ(field_text(info.name), "nqnka");
  EXPECT_EQ(info.adapters[0].vendorId, 0x9005);
  EXPECT_EQ(info.adapters[1].subsystemDeviceId, 0x02DB);
  EXPECT_FALSE(info.adapters[2].used());
}

}  // namespace
