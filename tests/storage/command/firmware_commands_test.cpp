#include "storage/command/firmware_commands.hpp"

#include <gtest/gtest.h>

#include "tests/support/machine.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Texts = std::vector<std::string>;

Bytes image(std::size_t size) {
  Bytes bytes(size);
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 7 + i / 251);
  return bytes;
}

Bytes received(const ScriptedDevice& device) {
  Bytes all;
  for (const auto& sent : device.sent) all.insert(all.end(), sent.data.begin(), sent.data.end());
  return all;
}

TEST(FirmwareCommands, SendTheWholeImageInPieces) {
  const Machine machine{};
  const Bytes firmware = image(10240);
  ScriptedDevice drive, processor, sata, nvme;

  EXPECT_TRUE(FlashPhysicalDriveFirmware(14, firmware, 4096, 1)(drive));
  EXPECT_TRUE(FlashPhysicalDriveFirmware(5, firmware)(drive));
  EXPECT_TRUE(FlashPhysicalDriveFirmware(15)(drive));
  EXPECT_EQ(drive.blocks(), (Texts{"3B0E0100000000100000", "3B0E0100100000100000", "3B0E0100200000080000",
                                   "3B050000000000280000", "3B0F0000000000000000"}));
  drive.sent.resize(3);
  EXPECT_EQ(received(drive), firmware);

  EXPECT_TRUE(FlashSESFirmware(7, firmware, 5120)(processor));
  EXPECT_EQ(processor.blocks(), (Texts{"3B070000000000140000", "3B070000140000140000"}));

  EXPECT_TRUE(FlashATAPhysicalDriveFirmware(3, firmware, 8192)(sata));
  EXPECT_EQ(sata.blocks(), (Texts{"850A060003001000000000000000"
                                  "9200",
                                  "850A060003000400000010000000"
                                  "9200"}));

  EXPECT_TRUE(NVMEFirmwareDownload(firmware, 8192)(nvme));
  const auto last = record_at<Interface::SysMod::Command::NVMEAdminCommand>(nvme.sent.at(1).block);
  EXPECT_EQ(last.opcode, 0x11);
  EXPECT_EQ(last.dword10, 2048 / 4 - 1);
  EXPECT_EQ(last.dword11, 8192 / 4);
  EXPECT_EQ(received(nvme), firmware);
  EXPECT_TRUE(NVMEFirmwareCommit(NVMEFirmwareCommit::replaceAndActivateOnReset, 2, 60)(nvme));
  EXPECT_EQ(record_at<Interface::SysMod::Command::NVMEAdminCommand>(nvme.sent.at(2).block).dword10, 0x0A);
}

TEST(FirmwareCommands, SendNothingOfAnImageThatTheyCannotCarry) {
  const Machine machine{};
  const Bytes small = image(1000), large = image((1 << 24) + 4096);
  const std::string good = "S1020A0B\r\n";
  const auto text = [](const std::string& content) { return Bytes(content.begin(), content.end()); };
  const Bytes truncated = text(good + "S1050A"), foreign = text(good + "X\r\n"), blank = text("\r\n\x1A");
  ScriptedDevice device;
  EXPECT_FALSE(FlashPhysicalDriveFirmware(7, small, 0)(device));
  EXPECT_FALSE(FlashPhysicalDriveFirmware(7, {}, 4096)(device));
  EXPECT_FALSE(FlashPhysicalDriveFirmware(7, large, 4096)(device));
  EXPECT_FALSE(FlashPhysicalDriveFirmware(5, large)(device));
  EXPECT_FALSE(FlashPhysicalDriveFirmware(2, small, 512)(device));
  EXPECT_FALSE(FlashSESFirmware(4, small, 512)(device));
  for (const Bytes& records : {truncated, foreign, blank})
    EXPECT_FALSE(FlashSESFirmware(FlashSESFirmware::records | 14, records)(device));
  EXPECT_FALSE(FlashATAPhysicalDriveFirmware(7, small)(device));
  EXPECT_FALSE(FlashATAPhysicalDriveFirmware(3, image(1024), 1000)(device));
  EXPECT_FALSE(NVMEFirmwareDownload(image(1002), 4096)(device));
  EXPECT_TRUE(device.sent.empty());
}

TEST(FirmwareCommands, StopAtTheFirstPieceThatFails) {
  const Machine machine{};
  const Bytes firmware = image(4096);
  ScriptedDevice device;
  const auto sent = [&](auto command, Answer failure) {
    device.sent.clear();
    device.answers = {{}, failure};
    EXPECT_FALSE(command(device));
    return device.sent.size();
  };
  EXPECT_EQ(sent(FlashPhysicalDriveFirmware(7, firmware, 1024), Answer::check(5, 0x26)), 2);
  EXPECT_EQ(sent(FlashSESFirmware(7, firmware, 1024), {.sent = false}), 2);
  EXPECT_EQ(sent(FlashSESFirmware(7, firmware, 1024), {.commandStatus = 2}), 2) << "a rest wasn't taken";
  EXPECT_EQ(sent(FlashATAPhysicalDriveFirmware(3, firmware, 1024), Answer::check(11, 0)), 2);
  EXPECT_EQ(sent(NVMEFirmwareDownload(firmware, 1024), {.commandStatus = 0x107}), 2);
}

TEST(FlashSESFirmware, RepeatsAPieceWhileTheProcessorIsBusy) {
  const Machine machine{};
  const Bytes firmware = image(1024);
  FlashSESFirmware flash(14, firmware, 1024);
  ScriptedDevice processor;
  processor.answers = {Answer{.scsiStatus = 0x28}, Answer{.scsiStatus = 0x28}, Answer::check(6, 0x29)};
  EXPECT_TRUE(flash(processor));
  EXPECT_EQ(processor.sent.size(), 4);

  processor.sent.clear();
  processor.answers.assign(20, Answer::check(6, 0x29));
  EXPECT_FALSE(flash(processor));
  EXPECT_EQ(processor.sent.size(), 11);
  EXPECT_EQ(flash.bSenseKey(), 6);

  processor.sent.clear();
  processor.answers = {Answer::check(2, 4, 1), {}, Answer::check(2, 4, 1)};
  EXPECT_FALSE(FlashSESFirmware(7, image(2048), 1024)(processor));
  EXPECT_EQ(processor.sent.size(), 3) << "with its last piece it may have begun to run the image";

  processor.answers = {{.scsiStatus = 2, .sense = {5, 0x2C, 0, {}}, .information = 0x01020304}};
  EXPECT_FALSE(flash(processor));
  EXPECT_EQ(flash.addtionalStatus(), 0x01020304);
}

TEST(FlashSESFirmware, SendsRecordsWhole) {
  const Machine machine{};
  const std::string record = "S1FF" + std::string(510, 'A') + "\r\n";
  std::string records;
  for (int i = 0; i < 30; ++i) records += record;
  const std::string text = "\r\n" + records + "\r\n\x1A";
  const Bytes firmware(text.begin(), text.end());

  ScriptedDevice processor;
  EXPECT_TRUE(FlashSESFirmware(FlashSESFirmware::records | 14, firmware)(processor));
  ASSERT_EQ(processor.sent.size(), 2);
  EXPECT_EQ(processor.blocks()[0], "3B0E00000002002C5800");  // 22 records of 516 characters
  const Bytes all = received(processor);
  EXPECT_EQ(std::string(all.begin(), all.end()), records);
}

}  // namespace
