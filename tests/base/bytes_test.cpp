#include <gtest/gtest.h>

#include <cstddef>

#include "base/payloads.hpp"
#include "base/reply.hpp"
#include "base/requests.hpp"
#include "base/sense_data.hpp"
#include "base/text.hpp"

namespace {

TEST(Bytes, LieInTheOrderOfTheRecord) {
  const struct {
    le32 little = 0x01020304;
    be16 big = 0x0506;
    be24 three = 0x070809;
  } record;
  const std::array<std::uint8_t, 9> expected = {4, 3, 2, 1, 5, 6, 7, 8, 9};
  EXPECT_EQ((std::bit_cast<std::array<std::uint8_t, 9>>(record)), expected);
  EXPECT_EQ(record.little, 0x01020304u);
  EXPECT_EQ(record.three, 0x070809u);
  EXPECT_EQ(be64(0xFEDCBA9876543210).value(), 0xFEDCBA9876543210);
}

// The sizes are checked where the payloads are made; a gap at the wrong place would not show there.
TEST(Payloads, HaveTheirMembersBehindGapsInPlace) {
  EXPECT_EQ(offsetof(payload::IDENTIFY_CONTROLLER, bAccessModuleStatus), 116u);
  EXPECT_EQ(offsetof(payload::IDENTIFY_CONTROLLER, bMarketingRevisionMinor), 556u);
  EXPECT_EQ(offsetof(payload::VELQUIST_LOCAL_NVRAM, reserved1), 844u);
  EXPECT_EQ(offsetof(payload::KORBINAL_LOCAL_NVRAM, reserved2), 844u);
  EXPECT_EQ(offsetof(payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE, bLUCacheVersion), 6u);
  EXPECT_EQ(offsetof(payload::SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1, dwRAIDLevelSupportBitmap), 8u);
  EXPECT_EQ(offsetof(payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1, bFlags2), 7u);
  EXPECT_EQ(offsetof(payload::SENSE_FEATURE_PAGE_C_MISC_SUB_PAGE_1, bFlags3), 7u);
}

TEST(Reply, ReadsWhatDidNotComeAsZero) {
  struct Fields {
    le16 first;
    le32 second;
  };
  const Reply<Fields> shorter({0x34, 0x12, 0xFF, 0xEE});
  EXPECT_EQ(shorter->first, 0x1234);
  EXPECT_EQ(shorter->second, 0xEEFFu);

  const Reply<Fields> longer({1, 0, 2, 0, 0, 0, 0xAB, 0xCD});
  EXPECT_EQ(longer->second, 2u);
  EXPECT_EQ(longer.part<be16>(6), 0xABCD);
  EXPECT_EQ(longer.part<be32>(7), 0xCD000000u);
  EXPECT_EQ(longer.part<be32>(4096), 0u);
}

TEST(Text, EndsAtTheFirstNulAndLosesTheBlanksAroundIt) {
  const char full[4] = {'5', '.', '0', '0'};
  const char padded[8] = " AB 1 ";
  EXPECT_EQ(field_text(full), "5.00");
  EXPECT_EQ(trimmed(field_text(padded)), "AB 1");
  EXPECT_EQ(trimmed(std::string_view(" \0 ", 3)), "");
}

TEST(Text, HoldsANumberOrBeginsWithOne) {
  EXPECT_EQ(number_in<std::uint32_t>("1fA", 16), 0x1fau);
  for (const char* text : {"", " 1", "1g2", "0x12", "123456789"})
    EXPECT_EQ(number_in<std::uint32_t>(text, 16), std::nullopt) << text;

  EXPECT_EQ(leading_number<int>(" \t+12abc"), 12);
  EXPECT_EQ(leading_number<unsigned>("1Fx", 16), 31u);
  EXPECT_EQ(leading_number<std::int8_t>("-128"), -128);
  EXPECT_EQ(leading_number<std::uint8_t>("-1"), 255);
  EXPECT_EQ(leading_number<std::uint64_t>("18446744073709551615"), UINT64_MAX);
  for (const char* text : {"", "-", "x1", "+-1", "128", "-129"})
    EXPECT_EQ(leading_number<std::int8_t>(text), 0) << text;
}

TEST(SenseData, IsReadInBothFormats) {
  const SenseData fixed{0x02, 0x04, 0x01, {0x80, 0x12, 0x34}};
  EXPECT_EQ(SenseData::parse(fixed.fixed()), fixed);

  std::vector<std::uint8_t> descriptor = {0x72, 0x02, 0x04, 0x01, 0, 0, 0, 8, 0x02, 0x06, 0, 0, 0x80, 0x12, 0x34, 0};
  EXPECT_EQ(SenseData::parse(descriptor), fixed);
  descriptor[8] = 0x09;  // another descriptor comes first
  EXPECT_EQ(SenseData::parse(descriptor), (SenseData{0x02, 0x04, 0x01, {}}));

  EXPECT_EQ(SenseData::parse({}), SenseData{});
  EXPECT_EQ(SenseData::parse(std::vector<std::uint8_t>{0x70, 0, 0x06}), (SenseData{0x06, 0, 0, {}}));
  EXPECT_EQ(SenseData::parse(std::vector<std::uint8_t>{0x7F, 0xFF, 0xFF, 0xFF}), SenseData{});
}

TEST(BmicRequest, FormsItsBlock) {
  using namespace Interface::SysMod::Command;
  std::vector<std::uint8_t> data(1024);
  BMICRequest request;
  request.transferType = EnTransferType::In;
  request.opcode = 0x11;
  request.driveNumber = 0x0102;
  request.data = data;
  EXPECT_EQ(request.cdb(), (std::array<std::uint8_t, 10>{0x26, 0x02, 0, 0, 0, 0, 0x11, 0x04, 0x00, 0x01}));

  request.transferType = EnTransferType::Out;
  request.index = 0x01020304;
  request.driveNumber = 0;
  request.blockCount = 3;
  EXPECT_EQ(request.cdb(), (std::array<std::uint8_t, 10>{0x27, 0, 1, 2, 3, 4, 0x11, 0x00, 0x03, 0}));
}

}  // namespace
