#include "base/byte_table.hpp"

#include <gtest/gtest.h>

#include "base/text.hpp"

namespace {

TEST(ByteTable, ShowsNumbersFromTheRightAndCharactersFromTheLeft) {
  EXPECT_EQ(byte_table(bytes_in("ABCDEFGHIJKLMNOP\x01QRS")),
            "0F 0E 0D 0C OB 0A 09 08 07 06 05 04 03 02 01 00 |    | 0123456789ABCDEF\n"
            "-- -- -- -- -- -- -- -- -- -- -- -- -- -- -- -- | -- | ----------------\n"
            "50 4F 4E 4D 4C 4B 4A 49 48 47 46 45 44 43 42 41 | 00 | ABCDEFGHIJKLMNOP\n"
            "                                    53 52 51 01 | 10 | .QRS            \n");
  EXPECT_EQ(byte_table({}), "");
}

}  // namespace
