// Firmware on its way to NVMe drives, from the command objects to what the drives run then.
#include <gtest/gtest.h>

#include "storage/command/concrete_devices.hpp"
#include "storage/command/firmware_commands.hpp"
#include "storage/system/nvme_management.hpp"
#include "tests/support/device_handle.hpp"
#include "tests/support/machine.hpp"

namespace {

using simulator::Fault;

constexpr std::uint16_t invalid_image = 0x107, needs_reset = 0x111;

/// A drive as the tree of devices has it.
class Drive : public ConcreteNVMEDevice {
 public:
  explicit Drive(const std::string& adapter)
      : ConcreteNVMEDevice(device_handle(Core::SysMod::Protocol::SPT_NONE, adapter, "")), adapter_(adapter) {}

  bool download(const simulator::Bytes& image) { return NVMEFirmwareDownload(image, 4096)(*this); }

  /// Returns the drive's status, or that of the driver where the command didn't reach the drive.
  int commit(NVMEFirmwareCommit::EnFirmwareCommitAction action) {
    NVMEFirmwareCommit command(action, 0, 60);
    const bool done = command(*this);
    const int status =
        command.Request().commandStatus ? command.Request().commandStatus : command.Request().lowLevelStatus;
    EXPECT_EQ(done, status == 0);
    return status;
  }

  std::string version() const {
    std::array<std::uint8_t, 4096> data{};
    EXPECT_EQ(Nvme_Identify(*Nvme_Open(adapterList, adapter_), -1, data), 0);
    return {&data[64], &data[68]};
  }

 private:
  std::string adapter_;
};

TEST(NvmeFirmware, RunsWhenTheCommitActionSays) {
  const Machine machine{"nvme-drive", "nvme-drive activation=by-reset"};
  ASSERT_EQ(Nvme_GetAdapterList(adapterList), 0);
  using enum NVMEFirmwareCommit::EnFirmwareCommitAction;
  Drive drive("vmhba1"), resetting_drive("vmhba2");

  ASSERT_TRUE(drive.download(simulator::firmware_image("nvme-drive", "SN02", 10000)));
  EXPECT_EQ(drive.commit(replace), 0);
  machine->reboot();
  EXPECT_EQ(drive.version(), "SN01");
  EXPECT_EQ(drive.commit(activateOnReset), 0);
  EXPECT_EQ(drive.version(), "SN01");
  machine->reboot();
  EXPECT_EQ(drive.version(), "SN02");

  for (Drive* const each : {&drive, &resetting_drive}) {
    ASSERT_TRUE(each->download(simulator::firmware_image("nvme-drive", "SN03", 4096)));
    EXPECT_EQ(each->commit(replaceAndActivateOnReset), 0);
  }
  EXPECT_EQ(drive.commit(activateWithoutReset), 0);
  EXPECT_EQ(drive.version(), "SN03");
  EXPECT_EQ(resetting_drive.commit(activateWithoutReset), needs_reset);
  EXPECT_EQ(resetting_drive.version(), "SN01");
  machine->reboot();
  EXPECT_EQ(resetting_drive.version(), "SN03");
}

TEST(NvmeFirmware, IsNeverTakenForFlashedWhenAStepFailed) {
  const Machine machine{"nvme-drive"};
  ASSERT_EQ(Nvme_GetAdapterList(adapterList), 0);
  using enum NVMEFirmwareCommit::EnFirmwareCommitAction;
  Drive drive("vmhba1");
  const auto image = simulator::firmware_image("nvme-drive", "SN02", 10000);
  const auto second_piece = [](const simulator::Passage& passage) {
    return simulator::nvme(0x11)(passage) && record_at<Nvme_PassThrough>(passage.block).dword11 == 1024;
  };
  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed}) {
    machine->traffic.disturb(fault, second_piece);
    EXPECT_FALSE(drive.download(image));
    EXPECT_TRUE(second_piece(machine->traffic.log().back())) << "no piece follows one that failed";
    EXPECT_EQ(drive.commit(replaceAndActivateOnReset), invalid_image) << "the image isn't whole";

    ASSERT_TRUE(drive.download(image));
    machine->traffic.disturb(fault, simulator::nvme(0x10));
    EXPECT_NE(drive.commit(replaceAndActivateOnReset), 0);
  }
  ASSERT_TRUE(drive.download(simulator::firmware_image("sas-drive", "SA02", 4096)));
  EXPECT_EQ(drive.commit(activateWithoutReset), invalid_image) << "the image is for another kind of drive";
  machine->reboot();
  EXPECT_EQ(drive.version(), "SN01");

  machine->end();
  EXPECT_FALSE(drive.download(image));
  EXPECT_NE(drive.commit(replace), 0) << "the driver is gone";
}

}  // namespace
