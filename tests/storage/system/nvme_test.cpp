/*
 * Drives the NVMe calls against simulated drives, both through an opened adapter and through
 * SendNVMECommand, which takes the adapter's name. The tests share one adapterList, so each fills
 * it again from its own machine before it opens an adapter. Results are zero for success, a
 * positive NVMe status when the drive refuses, and a negative errno value for refusals such as a
 * bad argument.
 */
#include <gtest/gtest.h>

#include "storage/system/nvme_command_handler.hpp"
#include "storage/system/nvme_management.hpp"
#include "tests/support/machine.hpp"

namespace {

using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::NVMERequest;
using simulator::Fault;

TEST(Nvme, IdentifiesControllersAndNamespaces) {
  const Machine machine{"nvme-drive", "nvme-drive model=\"Fast 1\" serial=77"};
  ASSERT_EQ(Nvme_GetAdapterList(adapterList), 0);
  ASSERT_EQ(adapterList.adapters().size(), 2u);
  const auto adapter = Nvme_Open(adapterList, "vmhba2");
  std::array<std::uint8_t, 4096> data{};
  ASSERT_EQ(Nvme_Identify(*adapter, -1, data), 0);
  // The serial number takes 20 bytes from byte 4, padded with spaces, and the model follows at
  // byte 24. Bytes 4 to 33 therefore hold "77", 18 spaces and the first ten characters of the
  // model.
  EXPECT_EQ(std::string(&data[4], &data[34]), "77" + std::string(18, ' ') + "Fast 1    ");
  ASSERT_EQ(Nvme_Identify(*adapter, 1, data), 0);
  EXPECT_GT(record_at<le64>(data), 0u);
  EXPECT_EQ(Nvme_Identify(*adapter, 2, data), 0x002) << "the drive has one namespace";

  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::busy}) {
    machine->traffic.disturb(fault, simulator::nvme(0x06));
    EXPECT_NE(Nvme_Identify(*adapter, -1, data), 0);
  }
}

TEST(Nvme, AnswersRequestsWithTheStatusOfDriveOrDriver) {
  const Machine machine{"nvme-drive"};
  ASSERT_EQ(Nvme_GetAdapterList(adapterList), 0);
  std::array<std::uint8_t, 4096> data{};
  NVMERequest request;
  request.transferType = EnTransferType::Out;
  request.command.opcode = 0x11;
  // The count of 32-bit words is one less than the number sent: 31 stands for 32 words, which are
  // the 128 bytes of the span.
  request.command.dword10 = 31;
  request.data = std::span(data).first(128);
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
  // The two statuses tell who failed. After a timeout the drive has said nothing, so commandStatus
  // must be zero; below, the drive itself refuses and lowLevelStatus is the one that is zero.
  EXPECT_NE(request.lowLevelStatus, 0);
  EXPECT_EQ(request.commandStatus, 0);

  request.transferType = EnTransferType::None;
  request.command.opcode = 0x10;
  request.command.dword10 = 3 << 3;
  EXPECT_FALSE(send());
  EXPECT_EQ(request.lowLevelStatus, 0);
  EXPECT_EQ(request.commandStatus, 0x107);

  request.transferType = EnTransferType::In;
  request.command.opcode = 0x06;
  request.command.dword10 = 1;
  request.data = data;
  EXPECT_FALSE(send()) << "nothing would fill the buffer";

  EXPECT_FALSE(send("vmhba2"));
  machine->end();
  EXPECT_FALSE(send());
  // A listing that fails must also empty the list, or the adapters of the earlier call would still
  // be offered.
  EXPECT_NE(Nvme_GetAdapterList(adapterList), 0);
  EXPECT_TRUE(adapterList.adapters().empty());
}

TEST(Nvme, DestroysOnlyWhatWasNamed) {
  const Machine machine{"nvme-drive"};
  ASSERT_EQ(Nvme_GetAdapterList(adapterList), 0);
  const auto adapter = Nvme_Open(adapterList, "vmhba1");
  // 0x101 would become namespace 1 if it were cut to its low byte, and 0xFF is not the 0xFFFFFFFF
  // that stands for all namespaces. Each must be turned down before a command goes out, which the
  // empty log confirms.
  for (const std::uint32_t number : {0u, 0xFFu, 0x101u, 0xFFFFFFFEu}) {
    EXPECT_EQ(Nvme_FormatNvm(*adapter, number, {}), -EINVAL) << number;
    EXPECT_EQ(Nvme_DeleteNamespace_IDT(*adapter, number), -EINVAL) << number;
  }
  // The block format has four bits and the secure erase setting three, so 16 and 8 are the first
  // values that would spill into neighbouring bits.
  EXPECT_EQ(Nvme_FormatNvm(*adapter, 1, {.blockFormat = 16}), -EINVAL);
  EXPECT_EQ(Nvme_FormatNvm(*adapter, 1, {.secureErase = 8}), -EINVAL);
  EXPECT_TRUE(machine->traffic.log().empty());
  EXPECT_EQ(Nvme_FormatNvm(*adapter, 1, {}), 0x001) << "the drive refuses";

  for (const std::uint8_t opcode : simulator::Bytes{0x80, 0xC1}) machine->traffic.answer(simulator::nvme(opcode), {});
  const Nvme_Format format{.blockFormat = 2, .metadata = 1, .protection = 3, .protectionLocation = 1, .secureErase = 1};
  EXPECT_EQ(Nvme_FormatNvm(*adapter, 3, format), 0);
  EXPECT_EQ(Nvme_CreateNamespace_IDT(*adapter, 4, 5, 6), 0);
  EXPECT_EQ(Nvme_DeleteNamespace_IDT(*adapter, 0xFFFFFFFF), 0);
  std::vector<std::array<std::uint32_t, 6>> sent;
  for (const auto& passage : machine->traffic.log()) {
    const auto block = record_at<Nvme_PassThrough>(passage.block);
    sent.push_back({block.namespaceId, block.dword10, block.dword12, block.dword13, block.dword14, passage.timeout});
  }
  // The format that the drive refused above is in the log too and would shift the rows.
  sent.erase(sent.begin());
  // 0x372 is put together from the format: 2, 1 << 4, 3 << 5, 1 << 8 and 1 << 9. Formatting gets
  // 1800 seconds where the other two commands get 2.
  EXPECT_EQ(sent, (decltype(sent){{3, 0x372, 0, 0, 0, 1800}, {4, 0, 3, 5, 6, 2}, {0xFFFFFFFF, 0, 2, 0, 0, 2}}));
}

TEST(Nvme, FindsASlotForFirmware) {
  const Machine machine{"nvme-drive"};
  ASSERT_EQ(Nvme_GetAdapterList(adapterList), 0);
  EXPECT_EQ(Nvme_SetLogLevel(1, 2), 0);
  const auto adapter = Nvme_Open(adapterList, "vmhba1");
  int slot = 0;
  EXPECT_EQ(Nvme_FWFindSlot(*adapter, slot), -EIO);
  simulator::Bytes log(512, 'A');
  // Each slot has eight bytes of text, with slot 1 at byte 8, so byte 24 begins slot 3. A zero
  // there marks it as free, while the letters elsewhere make the other slots look taken.
  log[8 + 2 * 8] = 0;
  machine->traffic.answer(simulator::nvme(0x02), {log});
  EXPECT_EQ(Nvme_FWFindSlot(*adapter, slot), 0);
  EXPECT_EQ(slot, 3);
}

TEST(Nvme, IsMissedOnAHostWithoutNvmeDrives) {
  const Machine machine{"controller"};
  EXPECT_NE(Nvme_GetAdapterList(adapterList), 0);
  // Earlier tests in the same process may have left a vmhba1 in the shared list, and it must not
  // be found here.
  EXPECT_FALSE(Nvme_Open(adapterList, "vmhba1"));
  NVMERequest request;
  EXPECT_FALSE(Core::SysMod::NVMECommandHandler::SendNVMECommand("vmhba1", request));
}

}  // namespace
