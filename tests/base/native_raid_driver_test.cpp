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
  ASSERT_TRUE(result.good());
  const Reply<payload::IDENTIFY_CONTROLLER> identity(result.data);
  EXPECT_EQ(trimmed(field_text(identity->sProductID)), "Kestro Array 8i");
  EXPECT_EQ(trimmed(field_text(identity->sFWTag)), "5.10");
  EXPECT_EQ(identity->dwTotalStructureLength, 1024u);

  machine->traffic.disturb(Fault::refused, simulator::bmic(0x11));
  EXPECT_FALSE(controller::identify().sent);

  machine->traffic.disturb(Fault::timed_out, simulator::bmic(0x11));
  EXPECT_FALSE(controller::identify().good());

  machine->traffic.disturb(Fault::failed, simulator::bmic(0x11));
  const auto failed = controller::identify();
  EXPECT_EQ(failed.status, simulator::check_condition);
  EXPECT_EQ(failed.sense, simulator::hardware_error);

  machine->traffic.disturb(Fault::cut_short, simulator::bmic(0x11));
  const auto cut_short = controller::identify();
  EXPECT_TRUE(cut_short.good());
  EXPECT_EQ(Reply<payload::IDENTIFY_CONTROLLER>(cut_short.data)->dwTotalStructureLength, 0u);

  EXPECT_TRUE(controller::identify().good()) << "a fault befalls one command";

  machine->traffic.disturb(Fault::unanswered, simulator::bmic(0x11));
  auto hanging = std::async(std::launch::async, controller::identify);
  machine->traffic.wait_for_hang();
  machine->end();
  EXPECT_FALSE(hanging.get().sent);
  EXPECT_FALSE(controller::identify().sent) << "a host that has ended refuses every call";
}

TEST(NativeRaidDriver, RefusesWhatThePacketCanNotHold) {
  const Machine machine{"controller"};
  const auto block = controller::sense_block(0x11, 0);
  std::vector<std::uint8_t> data(65535);
  Interface::SysMod::Command::SCSIRequest request;
  request.transferType = controller::EnTransferType::In;
  request.cdb = block;
  request.data = data;
  Core::SysMod::NativeCommandHandler handler;
  EXPECT_TRUE(handler.SendPassthruCommand(0, {}, "nqnka", request));

  data.resize(65536);
  request.data = data;
  EXPECT_FALSE(handler.SendPassthruCommand(0, {}, "nqnka", request));
  EXPECT_EQ(handler.lowLevelStatus(), 0x0BAD0006u);
  EXPECT_EQ(machine->traffic.log().size(), 1u);
}

TEST(NativeRaidDriver, FailsWhereItsDriverOrControllerIsMissing) {
  Native_DriverInfo info{};
  const auto block = controller::sense_block(0x11, 0);
  Interface::SysMod::Command::SCSIRequest request;
  request.cdb = block;
  Core::SysMod::NativeCommandHandler handler;
  {
    const Machine machine{"controller"};
    EXPECT_FALSE(handler.SendPassthruCommand(1, {}, "nqnka", request)) << "there is one controller";
    EXPECT_NE(handler.lowLevelStatus(), 0u);
    EXPECT_FALSE(handler.SendPassthruCommand(0, {}, "npqi", request)) << "the other driver is not loaded";
    EXPECT_FALSE(handler.SendPassthruCommand(0, {}, "", request));
    EXPECT_TRUE(handler.SendRegNewDisk(0, "nqnka"));
    EXPECT_FALSE(handler.SendRegNewDisk(0, "npqi"));
    EXPECT_EQ(Interface::SysMod::Discovery::EnumerateStorageAdaptersViaNativeDriver(pqiMgmtApiSig, info), 0u);
  }
  const Machine empty{};
  EXPECT_EQ(Interface::SysMod::Discovery::EnumerateStorageAdaptersViaNativeDriver(qnkaMgmtApiSig, info), 0u);
}

TEST(NativeRaidDriver, ListsItsControllers) {
  const Machine machine{"controller", "controller pci=1590:0294:1590:02DB"};
  Native_DriverInfo info{};
  EXPECT_EQ(Interface::SysMod::Discovery::EnumerateStorageAdaptersViaNativeDriver(qnkaMgmtApiSig, info), 2u);
  EXPECT_EQ(field_text(info.name), "nqnka");
  EXPECT_EQ(info.adapters[0].vendorId, 0x9005);
  EXPECT_EQ(info.adapters[1].subsystemDeviceId, 0x02DB);
  EXPECT_FALSE(info.adapters[2].used());
}

}  // namespace
