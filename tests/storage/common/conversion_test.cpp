#include "storage/common/conversion.hpp"

#include <gtest/gtest.h>

using namespace Conversion;

namespace {

TEST(Conversion, ReadsNumbers) {
  EXPECT_EQ(toNumber<std::uint8_t>(" \t300"), 44);
  EXPECT_EQ(toNumber<std::uint8_t>("-1"), 255);
  EXPECT_EQ(toNumber<std::uint16_t>("+12abc"), 12);
  EXPECT_EQ(toNumber<std::uint64_t>("18446744073709551615"), UINT64_MAX);
  EXPECT_EQ(toNumber<int>("x"), 0);
  EXPECT_EQ(xtoi("1fA"), 0x1fau);
  for (const char* text : {"", "1g2", "0x12", "123456789"}) EXPECT_EQ(xtoi(text), std::nullopt) << text;
}

TEST(Conversion, WritesBytesAndReadsThemBack) {
  const std::vector<std::uint8_t> bytes = {0x00, 0x1b, 0xff};
  EXPECT_EQ(arrayToString(bytes), "001BFF");
  EXPECT_EQ(arrayToString(bytes, ":"), "00:1B:FF");
  EXPECT_EQ(hexToString(std::uint16_t{0xbee}), "0BEE");
  EXPECT_EQ(stringToArray("001bFF"), bytes);
  for (const char* text : {"001", "00x1"}) EXPECT_EQ(stringToArray(text), std::nullopt) << text;
  EXPECT_EQ(hexToVersion(std::vector<std::uint8_t>{'1', '.', '2', ' ', 0, '3'}), "1.23");
}

}  // namespace
