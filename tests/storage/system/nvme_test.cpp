#include <gtest/gtest.h>

#include "storage/system/nvme_command_handler.hpp"
#include "storage/system/nvme_management.hpp"
#include "tests/support/machine.hpp"

namespace {

using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::NVMERequest;
using simulator::Fault;

enum CommitAction : std::uint8_t { store, store_and_activate_at_reset, activate_at_reset, activate_now };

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

  static bool send(std::uint8_t opcode, std::uint32_t dword10, std::uint32_t dword11, host::ConstBytes data = {}) {
    NVMERequest request;
    request.transferType = data.empty() ? EnTransferType::None : EnTransferType::Out;
    request.command.opcode = opcode;
    request.command.dword10 = dword10;
    request.command.dword11 = dword11;
    request.data = host::outgoing(data);
    return Core::SysMod::NVMECommandHandler::SendNVMECommand("vmhba1", request);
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

}  // namespace
