#include "storage/common/conversion.hpp"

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

}  // namespace
