#include "engine/runtime/extensions.hpp"

#include <gtest/gtest.h>

using namespace Extensions;

namespace {

using Pieces = std::vector<std::string>;

TEST(Extensions, SplitsAndReplaces) {
  EXPECT_EQ(String::split("", ",", true), Pieces());
  EXPECT_EQ(String::split("a,;b", ",;"), (Pieces{"a", "b"}));
  EXPECT_EQ(String::split("a,,b,", ",", true), (Pieces{"a", "", "b", ""}));
  EXPECT_EQ(String::replaceAll("aaa", "a", "aa"), "aaaaaa");
  EXPECT_EQ(String::replaceAll("aaa", "", "b"), "aaa");
  EXPECT_EQ(String::replaceAlli("xABCyabcZ", "Abc", "-"), "x-y-Z");
}

TEST(Extensions, ReadsTheNumberATextBeginsWith) {
  EXPECT_EQ(String::toNumber<unsigned>("1F", 16), 31u);
  EXPECT_EQ(String::toNumber<int>(" 12abc"), 12);
  EXPECT_EQ(String::toNumber<int>("abc"), 0);
  EXPECT_EQ(String::toNumber<int>("99999999999"), 0);
}

TEST(Extensions, PrintsBytesAsANumberedList) {
  const std::uint8_t bytes[] = {10, 255, 7};
  EXPECT_EQ(Data::printBuffer(bytes, 2, 16, 97), "\n  97: 0x0A 0xFF \n  99: 0x07 ");
  EXPECT_EQ(Data::printBuffer(bytes, 3, 8), "\n 0: 0012 0377 0007 ");
  EXPECT_EQ(Data::printBuffer(bytes, 3, 2), "\n 0: 00001010 11111111 00000111 ");
  EXPECT_EQ(Data::printBuffer(bytes, 3, 10), "\n 0:  10 255   7 ");
  EXPECT_EQ(Data::printBuffer(bytes, 0), "");
}

}  // namespace
