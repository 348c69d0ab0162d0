/*
 * Checks the command blocks that the SCSI and ATA command classes form, the arguments they refuse
 * and the requests made from them. A command gives one CDB, or a list when its data is cut into
 * segments, and a CDB knows its bytes, its direction and the part of the caller's buffer it
 * covers. SCSIRequestSupport::build narrows the buffer to that part, and AtaRequest::build turns
 * the outcome into register values. Expected bytes are kept as hex text, so a failure shows the
 * block itself. The tests share no data, so their order does not matter.
 */
#include <gtest/gtest.h>

#include <functional>
#include <numeric>

#include "engine/hal/command/ata_commands.hpp"
#include "engine/hal/command/command_requests.hpp"
#include "engine/hal/command/scsi_commands.hpp"

using namespace hal;

namespace {

constexpr EnTransferType in = EnTransferType::In, out = EnTransferType::Out, none = EnTransferType::None;

std::string hex(std::span<const std::uint8_t> bytes) {
  std::string text;
  char digits[4];
  for (const std::uint8_t byte : bytes) {
    std::snprintf(digits, sizeof digits, "%02X ", byte);
    text += digits;
  }
  // Drops the blank after the last byte. For no bytes at all the size minus one wraps to the
  // largest value, which substr takes as up to the end, so the result is empty text.
  return text.substr(0, text.size() - 1);
}

// A formed block beside what it should hold. The segment is an offset into the caller's data and a
// length, both in bytes, and is {} where nothing is transferred.
struct Block {
  CDB made;
  const char* bytes;
  EnTransferType direction;
  Segment segment;
};

void expect(const std::vector<Block>& blocks) {
  for (const Block& each : blocks) {
    EXPECT_EQ(hex(each.made.get()), each.bytes);
    // Direction and segment say little on their own, so their failures print the expected bytes to
    // tell which row they belong to.
    EXPECT_EQ(each.made.direction(), each.direction) << each.bytes;
    EXPECT_EQ(each.made.segment(), each.segment) << each.bytes;
  }
}

// Numbers stand high byte first, except in the I2C blocks, where offset 0x110 and size 0x20 give
// 10 01 20 00. Some fields share a byte: mode specific bits 6 sit above the five mode bits, so
// mode 0x0D becomes 0xC0 + 0x0D = CD.
TEST(Commands, FormScsiBlocks) {
  // Long data is cut at 32768 bytes. Reading 40000 in mode 2 leaves 7232 for the second command,
  // with offset 00 80 00 and length 00 1C 40. Writing 100000 in mode 7 takes four commands, the
  // last at 3 * 32768 = 98304 with 1696 bytes, while mode 5 sends the same amount in one block.
  expect({
      {Inquiry(95, false, 0), "12 00 00 00 5F 00", in, {0, 95}},
      {Inquiry(0x1234, true, 0x80), "12 01 80 12 34 00", in, {0, 0x1234}},
      {ModeSense10(252, 0x1C, 0, PC_CURRENT, true, false), "5A 08 1C 00 00 00 00 00 FC 00", in, {0, 252}},
      {ModeSense10(0x1234, 0x3F, 0xFF, PC_SAVED, false, true), "5A 10 FF FF 00 00 00 12 34 00", in, {0, 0x1234}},
      {RequestSense(0, false), "03 00 00 00 00 00", none, {}},
      {RequestSense(32, true), "03 01 00 00 20 00", in, {0, 32}},
      {StartStopUnit(true, true), "1B 01 00 00 01 00", none, {}},
      {StartStopUnit(false, true), "1B 00 00 00 01 00", none, {}},
      {TestUnitReady(), "00 00 00 00 00 00", none, {}},
      {ReportSupportedOpCodes(3, true, 0x9E, 0x1234, 512), "A3 0C 83 9E 12 34 00 00 02 00 00 00", in, {0, 512}},
      {GetSupportedWriteBufferModes(44), "A3 0C 02 3B 00 01 00 00 00 2C 00 00", in, {0, 44}},
      {ReadBuffer(0x02, 40000)[1], "3C 02 00 00 80 00 00 1C 40 00", in, {32768, 7232}},
      {WriteBuffer(0x05, 100000, 0)[0], "3B 05 00 00 00 00 01 86 A0 00", out, {0, 100000}},
      {WriteBuffer(0x07, 100000, 0)[3], "3B 07 00 01 80 00 00 06 A0 00", out, {98304, 1696}},
      {WriteBuffer(0x0D, 512, 6)[0], "3B CD 00 00 00 00 00 02 00 00", out, {0, 512}},
      {WriteBuffer(0x0F, 0, 0)[0], "3B 0F 00 00 00 00 00 00 00 00", none, {}},
      {ReadI2CDevice(2048), "26 00 00 00 00 00 42 00 D4 01 00 00 00 00 00 00", in, {0, 2048}},
      {WriteI2CDevice(0x110, 0x20), "27 00 10 01 20 00 42 00 D4 01 00 00 00 00 00 00", out, {0, 32}},
      {WriteI2CDevice(2047, 2048), "27 00 FF 07 00 08 42 00 D4 01 00 00 00 00 00 00", out, {0, 2048}},
  });
}

// Byte 1 holds the protocol shifted left by one, plus 1 for an extended command, so udma_in, which
// is 10, gives 20 + 1 = 0x15. The high byte of a register comes before its low byte, which splits
// LBA 0x060504030201 into the pairs 04 01, 05 02 and 06 03.
TEST(Commands, FormAtaBlocks) {
  // Mode 0x0E sends 64 blocks at a time, so 200 blocks end with a fourth command of 8 at block 192
  // (C0). A larger offset is spread over two bytes: 599 is 0x257 and gives 57 and 02. Mode 7 sends
  // 300 blocks at once; the count is 0x12C, so 2C goes into the count register and 01 into the
  // lowest LBA byte.
  expect({
      {ATAIdentifyDevice(), "85 08 0E 00 00 00 01 00 00 00 00 00 00 00 EC 00", in, {0, 512}},
      {ATAReadLogExt(0x30, 0x0102, 1), "85 09 0E 00 00 00 01 00 30 01 02 00 00 00 2F 00", in, {0, 512}},
      {ATASMARTReadLog(0xE0, 0, 2), "85 08 0E 00 D5 00 02 00 E0 00 4F 00 C2 00 B0 00", in, {0, 1024}},
      {ATAPassThrough16({0x102, 0x304, 0x60504030201, 0x25, true}, AtaProtocol::udma_in, true, {0, 0x304 * 512}),
       "85 15 0E 01 02 03 04 04 01 05 02 06 03 00 25 00",
       in,
       {0, 0x304 * 512}},
      {ATAPassThrough16({.count = 7, .command = 0x35}, AtaProtocol::udma_out, false, {9, 8}),
       "85 16 02 00 00 00 07 00 00 00 00 00 00 00 35 00",
       out,
       {9, 8}},
      {ATADeviceReset(), "85 06 00 00 00 00 00 00 00 00 00 00 00 00 08 00", none, {}},
      {ATADownloadMicrocode(0x0E, 200)[0], "85 0A 06 00 0E 00 40 00 00 00 00 00 00 00 92 00", out, {0, 32768}},
      {ATADownloadMicrocode(0x0E, 200)[3], "85 0A 06 00 0E 00 08 00 00 00 C0 00 00 00 92 00", out, {98304, 4096}},
      {ATADownloadMicrocode(0x03, 600, 1)[599], "85 0A 06 00 03 00 01 00 00 00 57 00 02 00 92 00", out, {306688, 512}},
      {ATADownloadMicrocode(0x07, 300)[0], "85 0A 06 00 07 00 2C 00 01 00 00 00 00 00 92 00", out, {0, 153600}},
      {ATADownloadMicrocode(0x0F, 0)[0], "85 06 04 00 0F 00 00 00 00 00 00 00 00 00 92 00", none, {}},
  });
}

TEST(Commands, SendLongImagesOnceAndWhole) {
  std::vector<std::uint8_t> image(300000);
  std::iota(image.begin(), image.end(), std::uint8_t{1});
  // 585 blocks are 299520 bytes, the most whole blocks that fit into the image, so the last 480
  // bytes belong to no ATA command.
  constexpr std::size_t blocks = 585;
  const struct {
    std::vector<CDB> commands;
    // 300000 bytes fill nine segments of 32768 and part of a tenth. With segments of 4096 they
    // take 74, as 73 * 4096 = 299008 leaves 992. For ATA, 585 blocks are nine steps of 64 and one
    // of 9.
    std::size_t count;
    std::size_t size;
  } cases[] = {
      {WriteBuffer(0x07, image.size(), 0), 10, image.size()},
      {WriteBuffer(0x0E, image.size(), 0, 4096), 74, image.size()},
      {WriteBuffer(0x05, image.size(), 0), 1, image.size()},
      {ATADownloadMicrocode(0x03, blocks), 10, blocks * 512},
      {ATADownloadMicrocode(0x07, blocks), 1, blocks * 512},
  };
  for (const auto& [commands, count, size] : cases) {
    EXPECT_EQ(commands.size(), count);
    std::vector<std::uint8_t> received;
    for (const CDB& command : commands) {
      // The whole image is passed for each command, and build finds the command's part by its
      // segment.
      const auto request = SCSIRequestSupport::build(command, image, {});
      received.insert(received.end(), request.data.begin(), request.data.end());
    }
    EXPECT_EQ(received.size(), size);
    EXPECT_TRUE(std::ranges::equal(received, std::span(image).first(size)));
  }
}

// Wants an InvalidCDBParametersException whose text contains reason. An exception of another type
// is not caught here and fails the calling test. ADD_FAILURE does not end the test, so later table
// rows still run.
void expect_refusal(const std::function<void()>& make, const char* reason) {
  try {
    make();
    ADD_FAILURE() << "accepted: " << reason;
  } catch (const CDB::InvalidCDBParametersException& refusal) {
    EXPECT_NE(std::string(refusal.what()).find(reason), std::string::npos) << refusal.what();
  }
}

// Many rows sit just past a limit, like 0x10000 for 16 bits or 64 for 6 bits. Mode 7 with
// 0x1008001 bytes is refused because segments of 0x8000 bytes would reach a start at 0x1000000,
// which needs 25 bits. SMART page 2 of 2 blocks is refused because pages count from 0, which makes
// 1 the last.
TEST(Commands, RefuseWhatTheirFieldsCantHold) {
  const struct {
    std::function<void()> make;
    const char* reason;
  } cases[] = {
      {[] { Inquiry(0, false, 0); }, "Inquiry data size must be non-0"},
      {[] { Inquiry(0x10000, false, 0); }, "Inquiry data size must fit in 16 bits"},
      {[] { Inquiry(64, true, 0x100); }, "Inquiry VPD Page Code must fit in 8 bits"},
      {[] { Inquiry(64, false, 0x80); }, "Non-0 Page Code with clear EVPD flag"},
      {[] { ModeSense10(0x10000, 0, 0, PC_CURRENT, true, false); }, "Mode Sense 10 data size must fit in 16 bits"},
      {[] { ModeSense10(24, 64, 0, PC_CURRENT, true, false); }, "Mode Sense 10 page code must fit in 6 bits"},
      {[] { RequestSense(256, false); }, "Request Sense data size must fit in 8 bits"},
      {[] { ReportSupportedOpCodes(8, false, 0, 0, 44); }, "Reporting option 8 must fit in 3 bits"},
      {[] { GetSupportedWriteBufferModes(0); }, "Allocation length cannot be zero"},
      {[] { ReadBuffer(0x0A, 32768 + 512); }, "Offset for mode 10 must be 0\nSize for mode 10 must fit in 24 bits"},
      {[] { WriteBuffer(0x06, 512, 0); }, "Unknown WriteBuffer mode 6"},
      {[] { WriteBuffer(0x05, 0x1000000, 0); }, "Size for mode 5 must fit in 24 bits"},
      {[] { WriteBuffer(0x07, 0x1008001, 0); }, "Offset for mode 7 must fit in 24 bits"},
      {[] { WriteBuffer(0x07, 0x2000000, 0, 0x1000000); }, "segment size must fit in 24 bits"},
      {[] { WriteBuffer(0x07, 512, 0, 1000); }, "must be an integral number of 512-byte blocks"},
      {[] { WriteBuffer(0x07, 512, 0, 0); }, "segment size must be non-zero"},
      {[] { WriteBuffer(0x0D, 512, 8); }, "Mode specific bits for mode 13 must fit in 3 bits"},
      {[] { WriteBuffer(0x0D, 512, -1); }, "Mode specific bits for mode 13 must fit in 3 bits"},
      {[] { WriteBuffer(0x0F, 512, 0); }, "Size for mode 15 should be zero"},
      {[] { WriteBuffer(0x07, 0, 0); }, "Segment size of 0 is unsupported"},
      {[] { ReadI2CDevice(0); }, "Size must be between 1 to 2048"},
      {[] { WriteI2CDevice(5000, 2049); }, "Size must be between 1 to 2048"},
      {[] { WriteI2CDevice(2048, 1); }, "Offset must be between 0 to 2047"},
      {[] { ATAReadLogExt(0x100, 0, 1); }, "Bad logAddress value (0x100) - must fit into 8 bits"},
      {[] { ATAReadLogExt(0x30, 0x10000, 1); }, "Bad pageNum value (0x10000) - must fit into 16 bits"},
      {[] { ATAReadLogExt(0x30, 0, 256); }, "Bad block count value (0x100) - must fit into 8 bits"},
      {[] { ATASMARTReadLog(0x30, 2, 2); }, "Page number exceeds 0-based block count"},
      {[] { ATADownloadMicrocode(0x0F, 5); }, "Block count for mode 0xf must be zero"},
      {[] { ATADownloadMicrocode(0x07, 0); }, "Block count for mode 0x7 must be non-zero"},
      {[] { ATADownloadMicrocode(0x0E, 65536); }, "Block count for mode 0xe must fit into 16 bits"},
      {[] { ATADownloadMicrocode(0x05, 1); }, "Unsupported DownloadMicrocode mode 0x5"},
      {[] { ATADownloadMicrocode(0x0E, 1, 0); }, "Default segment size in blocks must be non-zero"},
  };
  for (const auto& [make, reason] : cases) expect_refusal(make, reason);
}

TEST(Commands, RefuseWhatNoAtaCommandCanSay) {
  using enum AtaProtocol;
  // The using enum above makes none mean AtaProtocol::none here and hides the EnTransferType
  // constant of the same name.
  const struct {
    AtaRegisters ata;
    AtaProtocol protocol;
    // When set, the count register is in blocks of 512 bytes, so a count of 2 needs 1024 bytes and
    // 512 are too few. Otherwise the count is compared with the byte size itself.
    bool in_blocks;
    std::size_t size;
    // The three LBA bytes of a command that is not extended hold 24 bits, so 1 << 24 is too large.
    // The row with a count of 256 gives the matching byte size, which leaves the count as the one
    // thing to refuse.
    const char* reason;
  } cases[] = {
      {{}, AtaProtocol(6), false, 0, "Unrecognized eProtocol value"},
      {{}, none, false, 1, "Non-zero byte count with protocol that does not transfer data"},
      {{}, pio_in, false, 0, "Zero byte count with protocol that transfers data"},
      {{.feature = 256}, pio_in, true, 512, "Feature value out of range for a 28b ATA command"},
      {{.count = 256}, pio_in, true, 512 * 256, "Count value out of range for a 28b ATA command"},
      {{.lba = 1 << 24}, pio_in, true, 512, "LBA value out of range for a 28b ATA command"},
      {{.lba = 1ull << 48, .extended = true}, pio_in, true, 512, "LBA value out of range for a 48b ATA command"},
      {{}, udma_out, true, 513, "byte count not an integral number of 512-byte blocks"},
      {{.count = 2}, udma_in, true, 512, "byte count less than value calculated from block count"},
      {{.count = 2}, pio_out, false, 1, "Byte count parameter must be greater than or equal to count parameter"},
  };
  for (const auto& each : cases)
    expect_refusal([&] { ATAPassThrough16(each.ata, each.protocol, each.in_blocks, {0, each.size}); }, each.reason);
}

TEST(Commands, NeverReachBeyondTheCallersData) {
  std::vector<std::uint8_t> data(40000);
  const CDB last = ReadBuffer(0x02, data.size()).back();
  const auto request = SCSIRequestSupport::build(last, data, {});
  EXPECT_EQ(request.data.data(), data.data() + 32768);
  EXPECT_EQ(request.data.size(), 7232u);
  EXPECT_EQ(request.timeout, 30u);

  const std::span<std::uint8_t> all(data);
  EXPECT_THROW(SCSIRequestSupport::build(last, all.first(39999), {}), SCSIRequestSupport::BufferOverRunException);
  // Here the buffer ends before the segment starts at 32768. Subtracting that offset from the size
  // would wrap round to a huge number, so this case is tested apart from the buffer that is one
  // byte short.
  EXPECT_THROW(SCSIRequestSupport::build(last, all.first(32767), {}), SCSIRequestSupport::BufferOverRunException);
  EXPECT_THROW(SCSIRequestSupport::build(last, {}, {}), SCSIRequestSupport::DataBufferRequiredException);
  EXPECT_THROW(SCSIRequestSupport::build(TestUnitReady(), data, {}),
               SCSIRequestSupport::DataBufferUnsupportedException);
}

/// What a device gets that takes ATA commands as they are.
Interface::SysMod::Command::ATARequest direct(const CDB& cdb, std::span<std::uint8_t> data) {
  // The SCSI step comes first because it checks the buffer and cuts it to the segment; the ATA
  // step works on the request it returns.
  return AtaRequest::build(SCSIRequestSupport::build(cdb, data, {}));
}

TEST(Commands, BecomeAtaRequests) {
  std::vector<std::uint8_t> data(256 * 512);
  const std::span<std::uint8_t> all(data);
  const struct {
    CDB cdb;
    std::size_t size;
    // Registers in the order feature, count, three LBA bytes, device, command and a last byte that
    // is 0. previous has the high halves and current the low ones: log page 0x0102 puts 01 into
    // the first and 02 into the second, both in the middle LBA place.
    const char *previous, *current;
  } cases[] = {
      {ATAIdentifyDevice(), 512, "00 00 00 00 00 00 00 00", "00 01 00 00 00 00 EC 00"},
      {ATAReadLogExt(0x30, 0x0102, 1), 512, "00 00 00 01 00 00 00 00", "00 01 30 02 00 00 2F 00"},
      {ATASMARTReadLog(0xE0, 0, 2), 1024, "00 00 00 00 00 00 00 00", "D5 02 E0 4F C2 00 B0 00"},
      {ATADownloadMicrocode(0x07, 256)[0], data.size(), "00 00 00 00 00 00 00 00", "07 00 01 00 00 00 92 00"},
      {ATADownloadMicrocode(0x0F, 0)[0], 0, "00 00 00 00 00 00 00 00", "0F 00 00 00 00 00 92 00"},
  };
  for (const auto& each : cases) {
    const auto request = direct(each.cdb, all.first(each.size));
    EXPECT_EQ(hex(request.previous), each.previous);
    EXPECT_EQ(hex(request.current), each.current);
    EXPECT_EQ(request.transferType, each.cdb.direction());
    EXPECT_EQ(request.data.size(), each.size);
  }

  // Forms a SMART block byte by byte, so that values can reach AtaRequest::build without passing
  // through a command class. features and lba_high are high halves of registers and have to be 0,
  // as the block is not extended.
  const auto smart = [](int features, int feature, int count, int lba_high, std::size_t size) {
    return CDB(in, {0, size}, 0x85, 8, 14, features, feature, 0, count, lba_high, 0, 0, 0x4F, 0, 0xC2, 0, 0xB0, 0);
  };
  // This block is accepted, and the ones below depart from it. A count of 1 means 512 bytes, so a
  // size of 256 is too small, and a count of 0 does not go with 512 bytes.
  EXPECT_NO_THROW(direct(smart(0, 0xD5, 1, 0, 512), data));
  EXPECT_THROW(direct(smart(0, 0xD0, 1, 0, 512), data), AtaRequest::UnsupportedCommandFeatureException);
  EXPECT_THROW(direct(smart(1, 0xD5, 1, 0, 512), data), AtaRequest::ParameterValueTooLargeException);
  EXPECT_THROW(direct(smart(0, 0xD5, 1, 1, 512), data), AtaRequest::ParameterValueTooLargeException);
  EXPECT_THROW(direct(smart(0, 0xD5, 1, 0, 256), data), AtaRequest::CountExceedsSizeException);
  EXPECT_THROW(direct(smart(0, 0xD5, 0, 0, 512), data), AtaRequest::InconsistentCountBufferSizeException);
  EXPECT_THROW(direct(smart(0, 0xD5, 0, 0, 0), data), AtaRequest::InconsistentSizeDirectionException);
}

}  // namespace
