#include "engine/service/replace.hpp"

#include <gtest/gtest.h>

using Extensions::String::replaceAlli;

namespace {

TEST(ReplaceAll, DoesNotLookAtTheCase) {
  EXPECT_EQ(replaceAlli("Drive ABC, abc", "aBc", "abcd"), "Drive abcd, abcd");
  EXPECT_EQ(replaceAlli("Drive", "", "x"), "Drive");
}

}  // namespace
