#include <gtest/gtest.h>

#include "storage/system/nvme_command_handler.hpp"
#include "storage/system/nvme_management.hpp"
#include "tests/support/machine.hpp"

namespace {

using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::NVMERequest;
using simulator::Fault;

enum Action : std::uint8_t { store, store_and_activate_at_reset, activate_at_reset, activate_now };

/// Three pieces, the last of them shorter.
const simulator::Bytes image = simulator::firmware_image("nvme-drive", "SN02", 20000);

class Nvme : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(Nvme_GetAdapterList(adapterList), 0); }

  static std::unique_ptr<host::ManagementSession> open(std::string_view name = "vmhba1") {
    return Nvme_Open(adapterList, name);
  }

  /// The version that the first drive runs; empty when it doesn't tell.
  static std::string version() {
    std::array<std::uint8_t, 4096> data{};
    if (Nvme_Identify(*open(), -1, data) != 0) return "";
    return std::string(&data[64], &data[68]);
  }

  /// Reboots the host, as a drive needs it that activates firmware at a reset.
  std::string version_after_reboot() {
    machine->reboot();
    return version();
  }

  const Machine machine{"nvme-drive", "nvme-drive model=\"Fast 1\" serial=77 activation=by-reset"};
};

TEST_F(Nvme, IdentifiesControllersAndNamespaces) {
  ASSERT_EQ(adapterList.adapters().size(), 2u);
  const auto adapter = open("vmhba2");
  std::array<std::uint8_t, 4096> data{};
  ASSERT_EQ(Nvme_Identify(*adapter, -1, data), 0);
  EXPECT_EQ(std::string(&data[4], &data[34]), "77" + std::string(18, ' ') + "Fast 1    ");
  ASSERT_EQ(Nvme_Identify(*adapter, 1, data), 0);
  EXPECT_GT(record_at<le64>(data), 0u);
  EXPECT_EQ(Nvme_Identify(*adapter, 2, data), 0x002) << "the drive has one namespace";

  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed}) {
    machine->traffic.disturb(fault, simulator::nvme(0x06));
    EXPECT_NE(Nvme_Identify(*adapter, -1, data), 0);
  }
}

TEST_F(Nvme, RunsNewFirmwareWhenTheCommitActionSays) {
  const auto adapter = open();
  ASSERT_EQ(Nvme_FWDownload(*adapter, image), 0);
  const auto log = machine->traffic.log();
  ASSERT_EQ(log.size(), 3u);
  EXPECT_EQ(log.back().sent, 3616u);
  EXPECT_EQ(record_at<Nvme_PassThrough>(log.back().block).dword10, 903u);
  EXPECT_EQ(record_at<Nvme_PassThrough>(log.back().block).dword11, 4096u);

  EXPECT_EQ(Nvme_FWActivate(*adapter, 0, store), 0);
  EXPECT_EQ(version_after_reboot(), "SN01");
  EXPECT_EQ(Nvme_FWActivate(*adapter, 0, activate_at_reset), 0);
  EXPECT_EQ(version(), "SN01");
  EXPECT_EQ(version_after_reboot(), "SN02");

  ASSERT_EQ(Nvme_FWDownload(*adapter, simulator::firmware_image("nvme-drive", "SN03", 8192)), 0);
  EXPECT_EQ(Nvme_FWActivate(*adapter, 0, activate_now), 0);
  EXPECT_EQ(version(), "SN03");

  const auto needs_reset = open("vmhba2");
  ASSERT_EQ(Nvme_FWDownload(*needs_reset, image), 0);
  EXPECT_EQ(Nvme_FWActivate(*needs_reset, 0, store_and_activate_at_reset), 0);
  EXPECT_EQ(Nvme_FWActivate(*needs_reset, 0, activate_now), 0x111);
}

TEST_F(Nvme, NeverTakesAFailedFlashForADoneOne) {
  const auto adapter = open();
  const auto second_piece = [](const simulator::Passage& passage) {
    return simulator::nvme(0x11)(passage) && record_at<Nvme_PassThrough>(passage.block).dword11 == 2048;
  };
  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed}) {
    machine->traffic.disturb(fault, second_piece);
    EXPECT_NE(Nvme_FWDownload(*adapter, image), 0);
    EXPECT_TRUE(second_piece(machine->traffic.log().back())) << "no piece is sent after one that failed";
    EXPECT_EQ(Nvme_FWActivate(*adapter, 0, store_and_activate_at_reset), 0x107) << "the image isn't whole";

    ASSERT_EQ(Nvme_FWDownload(*adapter, image), 0);
    machine->traffic.disturb(fault, simulator::nvme(0x10));
    EXPECT_NE(Nvme_FWActivate(*adapter, 0, store_and_activate_at_reset), 0);
  }
  EXPECT_EQ(Nvme_FWDownload(*adapter, simulator::firmware_image("sas-drive", "SA02", 8192)), 0);
  EXPECT_EQ(Nvme_FWActivate(*adapter, 0, activate_now), 0x107) << "the image is for another kind of drive";
  EXPECT_EQ(version_after_reboot(), "SN01");

  const auto sent = machine->traffic.log().size();
  EXPECT_NE(Nvme_FWDownload(*adapter, {}), 0);
  EXPECT_NE(Nvme_FWDownload(*adapter, std::span(image).first(4097)), 0) << "the command counts double words";
  EXPECT_EQ(machine->traffic.log().size(), sent);
}

TEST_F(Nvme, AnswersRequestsWithTheStatusOfDriveOrDriver) {
  NVMERequest request;
  request.transferType = EnTransferType::Out;
  request.command.opcode = 0x11;
  request.command.dword10 = 31;
  request.data = host::outgoing(std::span(image).first(128));
  const auto send = [&](std::string_view adapter = "vmhba1") {
    return Core::SysMod::NVMECommandHandler::SendNVMECommand(adapter, request);
  };
  EXPECT_TRUE(send());
  EXPECT_EQ(machine->traffic.log().back().sent, 128u);
  EXPECT_EQ(machine->traffic.log().back().timeout, 2u);

  request.timeout = 5000;  // more microseconds than 32 bits hold
  machine->traffic.disturb(Fault::timed_out, simulator::nvme(0x11));
  EXPECT_FALSE(send());
  EXPECT_EQ(machine->traffic.log().back().timeout, 5000u);
  EXPECT_NE(request.lowLevelStatus, 0);
  EXPECT_EQ(request.commandStatus, 0);

  request.transferType = EnTransferType::None;
  request.command.opcode = 0x10;
  request.command.dword10 = activate_now << 3;
  EXPECT_FALSE(send());
  EXPECT_EQ(request.lowLevelStatus, 0);
  EXPECT_EQ(request.commandStatus, 0x107);

  std::array<std::uint8_t, 4096> data;
  request.transferType = EnTransferType::In;
  request.command.opcode = 0x06;
  request.command.dword10 = 1;
  request.data = data;
  EXPECT_FALSE(send()) << "nothing would fill the buffer";

  EXPECT_FALSE(send("vmhba3"));
  machine->end();
  EXPECT_FALSE(send());
  EXPECT_NE(Nvme_GetAdapterList(adapterList), 0);
  EXPECT_TRUE(adapterList.adapters().empty());
}

TEST(NvmeDriver, IsMissedOnAHostWithoutNvmeDrives) {
  const Machine machine{"controller"};
  EXPECT_NE(Nvme_GetAdapterList(adapterList), 0);
  EXPECT_FALSE(Nvme_Open(adapterList, "vmhba1"));
  NVMERequest request;
  EXPECT_FALSE(Core::SysMod::NVMECommandHandler::SendNVMECommand("vmhba1", request));
}

}  // namespace
