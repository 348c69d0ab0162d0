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
}

}  // namespace
