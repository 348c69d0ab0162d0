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

}  // namespace
