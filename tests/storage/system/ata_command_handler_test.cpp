/*
 * Checks both ends of sending ATA commands through SCSI. On the way out, a request's two register
 * sets and its data length become a 16-byte pass-through block, or nothing if the length can't be
 * expressed. On the way back, sense data counts as success only if it holds the drive's status
 * register without the error bit.
 */
#include "storage/system/ata_command_handler.hpp"

#include <gtest/gtest.h>

namespace {

using Core::SysMod::ATACommandHandler;
using Interface::SysMod::Command::ATARequest;
using Interface::SysMod::Command::EnTransferType;
using Block = std::array<std::uint8_t, 16>;

TEST(ATACommandHandler, PutsRequestsIntoPassThroughBlocks) {
  // Byte 1 of each set is the sector count, filled in from each row.
  const ATARequest::TaskFile previous = {0xA0, 0, 0xA2, 0xA3, 0xA4}, current = {0xB0, 0, 0xB2, 0xB3, 0xB4, 0xB5, 0xB6};
  std::vector<std::uint8_t> data(65536 * 512);
  const struct {
    EnTransferType type;
    std::size_t length;
    std::uint8_t count_high, count;
    std::uint8_t protocol, flags, expected_count_high, expected_count;
  } rows[] = {
      {EnTransferType::In, 512, 0, 0, 0x09, 0x2E, 0, 1},
      {EnTransferType::Out, 65535 * 512, 0, 0, 0x0B, 0x26, 0xFF, 0xFF},
      {EnTransferType::InOut, 512, 0x12, 0x34, 0x0B, 0x26, 0x12, 0x34},
      {EnTransferType::None, 0, 0, 0x10, 0x07, 0x26, 0, 0x10},
  };
  // One request serves all rows, so each row sets type, data and both register sets again. A count
  // of zero is derived from the data: 65535 * 512 bytes give 0xFF 0xFF. A count that is set, such
  // as 0x12 0x34, stays.
  ATARequest request;
  for (const auto& row : rows) {
    request.transferType = row.type;
    request.data = std::span(data).first(row.length);
    request.previous = previous;
    request.previous[1] = row.count_high;
    request.current = current;
    request.current[1] = row.count;
    const Block expected = {
        0x85, row.protocol, row.flags, 0xA0, 0xB0, row.expected_count_high, row.expected_count, 0xA2, 0xB2, 0xA3, 0xB3,
        0xA4, 0xB4,         0xB5,      0xB6, 0};
    EXPECT_EQ(ATACommandHandler::ConvertToSCSIRequest(request), expected);
  }
  // 513 bytes aren't whole sectors, and 65536 sectors don't fit into a count of 16 bits.
  for (const std::size_t length : {513, 65536 * 512}) {
    request.data = std::span(data).first(length);
    EXPECT_FALSE(ATACommandHandler::ConvertToSCSIRequest(request)) << length << " bytes";
  }
}

TEST(ATACommandHandler, TakesOnlyRegistersWithoutErrorForSuccess) {
  using Sense = std::vector<std::uint8_t>;
  // Builds sense data in descriptor format with one descriptor at byte 8. The status is its last
  // byte, at 21, so a length of 21 cuts off just that.
  const auto descriptor = [](std::uint8_t type, std::uint8_t status, std::size_t length = 22) {
    Sense sense = {0x72, 0x01, 0x00, 0x1D, 0, 0, 0, 14, type, 0x0C};
    sense.resize(22);
    sense[21] = status;
    sense.resize(length);
    return sense;
  };
  // 0x50 is a ready drive, 0x51 the same with the error bit. Fixed format, 0x70 or 0xF0, has the
  // status in byte 4.
  const std::pair<Sense, bool> rows[] = {
      {{}, false},
      {Sense(32), false},
      {descriptor(0x09, 0), false},
      {descriptor(0x09, 0x50), true},
      {descriptor(0x09, 0x51), false},
      {descriptor(0x02, 0x50), false},
      {descriptor(0x09, 0x50, 21), false},
      {{0x70, 0, 0, 0, 0x50}, true},
      {{0xF0, 0, 0, 0, 0x51}, false},
      {{0x70, 0, 0x05, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x20, 0}, false},
      {{0x70, 0, 0, 0}, false},
      {{0x7E, 0, 0, 0, 0x50}, false},
  };
  for (const auto& [sense, done] : rows)
    EXPECT_EQ(ATACommandHandler::CheckSenseData(sense), done) << testing::PrintToString(sense);
}

}  // namespace
