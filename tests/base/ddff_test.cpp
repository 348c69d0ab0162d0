#include "base/ddff.hpp"

#include <gtest/gtest.h>

#include <cstdio>
#include <stdexcept>
#include <string>

#include "base/payload_fields.hpp"
#include "base/text.hpp"

namespace {

void fill(std::span<char> field, std::string_view text, char with = ' ') {
  std::ranges::fill(field, with);
  std::ranges::copy(text, field.begin());
}

/// Written by hand from the records' layout: a WRITE BUFFER, a sleep, a reset, and eight bytes of data.
constexpr std::string_view whole_package =
    "72426c4330000000d165ed3a300000002c000000c60efbad5c000000e8000000bc31b39b4401000008000000c4d7ecd5"
    "2c0000000000000001000000160cea07033a130000000000000000004657303100000000000000000000000070000000"
    "1200000043503030303030312e786d6c2020202020202020202020202020202020202020465730324657303230313031"
    "56454e444f5220204d4f44454c20202020202020202020204657303153455249414c0000000000000000000000000000"
    "700000000300000028000000533c6000040000000000000008000000000000000000000a3b0700000000000008000000"
    "0000000043000000000000000000000000000000000000000000000301d0070000000000000000000000000043000000"
    "0000000000000000000000000000000000000001020000000000000000000000000000006669726d77617265";

TEST(DDFF, IsRightToTheByte) {
  payload::DDFF_STATUS status{};
  status.dwStatus = DDFF::STATUS::DDFF_LOADING;
  status.dwRequestDate = 2026u << 16 | 12 << 8 | 22;
  status.dwRequestTime = 19 << 16 | 58 << 8 | 3;
  fill(status.sOldRomVersion, "FW01");
  payload::DDFF_REQUEST request{};
  request.dwFlags = DDFF::REQUEST::DDFF_FLAG_DOWNGRADE | DDFF::REQUEST::DDFF_FLAG_IMMED;
  fill(request.sComponentName, "CP000001.xml");
  fill(request.sComponentVersion, "FW02");
  fill(request.sComponentROMVersion, "FW02");
  fill(request.sMinimumEngineVersion, "0101");
  fill(request.sDeviceVendorId, "VENDOR");
  fill(request.sDeviceProductId, "MODEL");
  fill(request.sDeviceFWRevision, "FW01");
  fill(request.sDeviceSerialNumber, "SERIAL", '\0');

  auto write_buffer = DDFF::scsi_instruction(std::array<std::uint8_t, 10>{0x3B, 7, 0, 0, 0, 0, 0, 0, 8, 0});
  write_buffer.bTimeout = 60;
  write_buffer.wFlags = DDFF::INSTRUCTION::DDFF_PAUSE_IO;
  write_buffer.dwSCSIParameterFlags = DDFF::INSTRUCTION::DDFF_DATA_OUT;
  write_buffer.dwDataLength = 8;
  const std::vector<DDFF::Instruction> program = {write_buffer, DDFF::sleep_instruction(2000),
                                                  DDFF::bus_device_reset_instruction()};
  std::string hex;
  for (const std::uint8_t byte : DDFF::package(status, request, program, bytes_in("firmware"))) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", byte);
    hex += digits;
  }
  EXPECT_EQ(hex, whole_package);
}

TEST(DDFF, RefusesBlocksThatNoInstructionHolds) {
  EXPECT_THROW(DDFF::scsi_instruction(std::array<std::uint8_t, 5>{}), std::length_error);
  EXPECT_THROW(DDFF::scsi_instruction(std::array<std::uint8_t, 17>{}), std::length_error);
}

TEST(PayloadFields, CoverTheirPayload) {
  const auto fields = payload::fields_of("DDFF_REQUEST");
  std::size_t size = 0;
  for (const payload::Field& field : fields) size += field.size;
  EXPECT_EQ(size, sizeof(payload::DDFF_REQUEST));
  EXPECT_EQ(fields[2].name, "sComponentName");
  EXPECT_TRUE(fields[2].text);
  EXPECT_FALSE(fields[1].text);
  EXPECT_TRUE(payload::fields_of("no payload").empty());
}

}  // namespace
