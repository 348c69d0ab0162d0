#include "engine/service/print_buffer.hpp"

#include <gtest/gtest.h>

using Extensions::Data::printBuffer;

namespace {

TEST(PrintBuffer, ListsBytesWithTheirNumbers) {
  const std::uint8_t bytes[] = {10, 255, 7};
  EXPECT_EQ(printBuffer(bytes, 2, 16, 97), "\n  97: 0x0A 0xFF \n  99: 0x07 ");
  EXPECT_EQ(printBuffer(bytes, 3, 8), "\n 0: 0012 0377 0007 ");
  EXPECT_EQ(printBuffer(bytes, 3, 2), "\n 0: 00001010 11111111 00000111 ");
  EXPECT_EQ(printBuffer(bytes, 3, 10), "\n 0:  10 255   7 ");
  EXPECT_EQ(printBuffer(bytes, 0), "");
}

}  // namespace
