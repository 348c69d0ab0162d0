#include "storage/service/conversion.hpp"

#include <gtest/gtest.h>

using namespace Conversion;

namespace {

TEST(Conversion, WritesBytes) {
  const std::vector<std::uint8_t> bytes = {0x00, 0x1b, 0xff};
  EXPECT_EQ(arrayToString(bytes), "001BFF");
  EXPECT_EQ(arrayToString(bytes, ":"), "00:1B:FF");
  EXPECT_EQ(hexToString(std::uint16_t{0xbee}), "0BEE");
  EXPECT_EQ(hexToVersion(std::vector<std::uint8_t>{'1', '.', '2', ' ', 0, '3'}), "1.23");
}

TEST(Conversion, WritesDates) {
  EXPECT_EQ(dateToString(0x07E50305), "2021-03-05");
  EXPECT_EQ(dateToString(0x07E50C1F), "2021-12-31");
}

TEST(Conversion, WritesAndReadsAddresses) {
  EXPECT_EQ(MacToString(std::array<std::uint8_t, 6>{0x00, 0x1B, 0x2C, 0x3D, 0x4E, 0x5F}), "00:1B:2C:3D:4E:5F");
  for (const std::string_view text : {"10.1.2.3", "0.0.0.0", "255.255.255.255"}) {
    const auto address = ipToNumber(text);
    ASSERT_TRUE(address) << text;
    EXPECT_EQ(toIpV4String(*address), text);
  }
  for (const std::string_view text : {"", "10", "10.1.2", "10.1.2.", "10.0.0.256", "10.1.2.3.4", "10..2.3", "a.b.c.d"})
    EXPECT_FALSE(ipToNumber(text)) << text;
}

}  // namespace
