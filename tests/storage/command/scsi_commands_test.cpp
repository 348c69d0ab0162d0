#include "storage/command/scsi_commands.hpp"

#include <gtest/gtest.h>

#include "storage/command/ata_commands.hpp"
#include "storage/command/enclosure_commands.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Texts = std::vector<std::string>;

TEST(SCSICommands, FindTheIdentifiersOfADevice) {
  const Bytes unique(16, 0x6A), name(8, 0x50);
  const Bytes makers{1, 2, 3, 4};
  Bytes page{0, 0x83, 0, 48, 1, 3, 0, 8};
  page.insert(page.end(), name.begin(), name.end());
  page.insert(page.end(), {1, 3, 0, 16});
  page.insert(page.end(), unique.begin(), unique.end());
  page.insert(page.end(), {1, 0, 0, 4, 1, 2, 3, 4});
  page.insert(page.end(), {1, 3, 0, 200, 1, 2, 3, 4});  // goes on beyond the page

  ScriptedDevice device;
  device.answers = {{.data = page}, {.data = page}, {.data = Bytes(page.begin(), page.begin() + 16)}};
  VPDPage83 names;
  ASSERT_TRUE(names(device));
  ASSERT_EQ(names.identifiers().size(), 3);
  EXPECT_TRUE(std::ranges::equal(names.identifiers()[0].identifier, name));
  VolumeIdentification volume;
  ASSERT_TRUE(volume(device));
  EXPECT_TRUE(std::ranges::equal(volume.identifier(), unique));
  EXPECT_TRUE(std::ranges::equal(volume.vendorSpecificIdentifier(), makers));
  EXPECT_FALSE(volume(device)) << "a volume without an identifier";
}

TEST(SCSICommands, ReadAndWriteBlocksAtAnyAddress) {
  ScriptedDevice drive;
  Bytes data(4096, 7);
  const auto transfer = [&](std::uint64_t lba, std::uint16_t block_size) {
    const bool is_read = SCSIReadBlocks(lba, data, block_size)(drive);
    EXPECT_EQ(SCSIWriteBlocks(lba, data, block_size)(drive), is_read);
    return is_read;
  };
  EXPECT_TRUE(transfer(1, 512));
  EXPECT_TRUE(transfer(0xFFFFFFFF, 4096));
  EXPECT_TRUE(transfer(0xFFFFFFFF, 512));
  EXPECT_FALSE(transfer(1, 0));
  EXPECT_FALSE(transfer(1, 520));
  EXPECT_FALSE(transfer(~std::uint64_t{0}, 512)) << "it would go on at the first block";
  EXPECT_EQ(drive.blocks(),
            (Texts{"28000000000100000800", "2A000000000100000800", "2800FFFFFFFF00000100", "2A00FFFFFFFF00000100",
                   "880000000000FFFFFFFF000000080000", "8A0000000000FFFFFFFF000000080000"}));
  EXPECT_EQ(drive.sent.back().data, data);
}

TEST(SCSICommands, SplitTheModePages) {
  ScriptedDevice drive;
  const Bytes two_pages{0, 17, 0, 0, 0, 0, 0, 2, 9, 9, 0x81, 2, 7, 7, 0x08, 40, 1, 2, 3, 4, 5};
  drive.answers = {{.data = two_pages},
                   {.data = {0, 6, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4}},
                   {.data = {0xFF, 0xFF, 0, 0, 0, 0, 0xFF, 0xFF}}};
  ModeSense10 all;
  ASSERT_TRUE(all(drive));
  EXPECT_EQ(all.header().size(), 10);
  const auto pages = all.pages();
  ASSERT_EQ(pages.size(), 2);
  EXPECT_TRUE(std::ranges::equal(pages.at(1), Bytes{0x81, 2, 7, 7}));
  EXPECT_TRUE(std::ranges::equal(pages.at(8), Bytes{0x08, 40, 1, 2, 3})) << "longer than the reply";
  EXPECT_FALSE(all(drive)) << "a header alone";
  EXPECT_FALSE(all(drive)) << "the pages would begin behind the reply";
  EXPECT_TRUE(all.pages().empty());
}

TEST(SCSICommands, ChangeSettingsOnlyAsFarAsTheirBlocksCanTell) {
  ScriptedDevice drive;
  const Bytes data(300), little(12), much(0x10000);
  EXPECT_TRUE(SCSIModeSelect(data, true, false)(drive));
  EXPECT_FALSE(SCSIModeSelect(much, true, true)(drive));
  EXPECT_TRUE(ModeSelect6(little)(drive));
  EXPECT_FALSE(ModeSelect6(data)(drive));
  EXPECT_TRUE(SCSILogSelect(little, {.values = 1, .save = true})(drive));
  EXPECT_TRUE(SCSILogSelect(little, {.page = 0x11, .subpage = 2, .values = 3, .reset = true})(drive));
  EXPECT_EQ(drive.blocks(),
            (Texts{"55100000000000012C00", "150000000C00", "4C014000000000000C00", "4C02D102000000000000"}));
  EXPECT_EQ(drive.sent.back().length, 0);
}

TEST(SCSICommands, EraseADrive) {
  ScriptedDevice drive;
  EXPECT_TRUE(SCSISanitize(SCSISanitize::block_erase, true)(drive));
  EXPECT_TRUE(SCSISanitize(SCSISanitize::crypto_erase, false)(drive));
  EXPECT_EQ(drive.sent.back().length, 0);
  EXPECT_TRUE(SCSISanitize(SCSISanitize::overwrite, false)(drive));
  EXPECT_EQ(drive.sent.back().data, (Bytes{1, 0, 0, 4, 0, 0, 0, 0}));
  EXPECT_EQ(drive.blocks(), (Texts{"48A20000000000000000", "48830000000000000000", "48810000000000000800"}));
}

TEST(ATACommands, EraseADrive) {
  ScriptedDevice drive;
  ATASanitizeOverwrite overwrite(true);
  EXPECT_TRUE(overwrite(drive));
  EXPECT_EQ(overwrite.Request().previous, (ATARequest::TaskFile{0, 0, 0, 0x57, 0x4F}));
  ATASanitizeBlockErase block_erase(false);
  EXPECT_TRUE(block_erase(drive));
  EXPECT_EQ(block_erase.Request().previous, (ATARequest::TaskFile{0, 0, 0x42}));
  EXPECT_TRUE(ATASanitizeCryptoScramble(true)(drive));
  EXPECT_EQ(drive.blocks(), (Texts{"141100000000B400", "120072456B00B400", "111070797200B400"}));
}

TEST(ATACommands, ReadTheSanitizeStatus) {
  struct Drive : ATADevice {
    bool sendATACommand(ATACommand& command) override {
      command.Request().returned = {4, 0x40, 1, 0, 0x34, 0, 0x12, 0x40, 0, 0, 0x51, 0x72};
      return true;
    }
  } drive;
  ATAGetSanitizeStatus status;
  ASSERT_TRUE(status(drive));
  EXPECT_TRUE(status.isCommandAborted());
  EXPECT_FALSE(status.isFixedFormat());
  EXPECT_TRUE(status.GetUpperCount());
  EXPECT_EQ(status.GetCount(), 0x4001);
  EXPECT_EQ(status.GetLBA(), 0x1234);
  EXPECT_EQ(status.ResultRegisters(), "04 40 01 00 34 00 12 40 00 00 51");

  ATARequestSense request;
  ASSERT_TRUE(request(drive));
  EXPECT_TRUE(request.SenseDataAvailable());
}

TEST(EnclosureCommands, FindTheVersionsOfParts) {
  const auto put = [](Bytes& bytes, std::size_t offset, std::string_view text) {
    std::ranges::copy(text, bytes.begin() + offset);
  };
  ScriptedDevice processor;

  Bytes parts(164);
  put(parts, 4,
      {"\x10\0\0\0"
       "1.20"
       "\x10\0\2\0"
       "3.45"
       "\x10\0\0\0"
       "1.21"
       "\x10\0\x09\0"
       "9.99"
       "\x11\0\0\0"
       "8.88",
       40});
  processor.answers = {{.data = parts}};
  ReadEnclosureSubcomponentVersions numbered;
  ASSERT_TRUE(numbered(processor));
  const auto by_number = numbered.getEnclosureSubcomponentVersions();
  EXPECT_EQ(by_number[0], "(1) 1.20, (2) 1.21");
  EXPECT_EQ(by_number[2], "(1) 3.45");

  // One part of kind 0, two power supplies (3), and a link module (6) that is described as a whole.
  Bytes configuration(1032), descriptors(1032);
  configuration[11] = 36;
  put(configuration, 44, "2.50");
  for (const auto& [kind, count] : {std::pair{0, 1}, {3, 2}, {6, 1}})
    configuration[48 + 4 * kind + 1] = static_cast<std::uint8_t>(count);
  const std::string_view none("\0\0\0\0", 4), bay("\0\0\0\2XX", 6);
  std::string text;
  text.append(none).append(bay).append(none).append(none).append(none);
  text.append(
          "\0\0\0\4"
          "1.01",
          8)
      .append(
          "\0\0\0\4"
          "1.02",
          8);
  text.append(none)
      .append(none)
      .append(
          "\0\0\0\4"
          "3.07",
          8)
      .append(none);
  put(descriptors, 8, text);
  processor.answers = {{.data = configuration}, {.data = descriptors}};
  ReadEnclosureConfigurationDiagnosticPage page;
  ReadEnclosureSubcomponentVersions2 described;
  ASSERT_TRUE(page(processor) && described(processor));
  EXPECT_EQ(page.getSEPRevisionLevel(), "2.50");
  const auto by_page = described.getEnclosureSubcomponentVersions(page);
  EXPECT_EQ(by_page[0], "");
  EXPECT_EQ(by_page[3], "(1) 1.01, (2) 1.02");
  EXPECT_EQ(by_page[6], "(1) 3.07");
  EXPECT_EQ(by_page[12], by_page[6]) << "the other module shows the same";
}

}  // namespace
