#include "storage/service/compound_list.hpp"

#include <gtest/gtest.h>

using Common::CompoundList;

namespace {

TEST(CompoundList, IsReadFromATextAndGivesItBack) {
  const struct {
    std::string_view text;
    std::vector<std::string> items;
    std::vector<std::string> distinct;
  } cases[] = {{"", {}, {}},
               {"a", {"a"}, {"a"}},
               {"a*-*b", {"a", "b"}, {"a", "b"}},
               {"a*-*b*-*", {"a", "b", ""}, {"a", "b", ""}},
               {"*-*", {"", ""}, {""}},
               {"*-*-*", {"", "-*"}, {"", "-*"}},
               {"x*-* x*-*x", {"x", " x", "x"}, {"x", " x"}}};
  for (const auto& [text, items, distinct] : cases) {
    EXPECT_EQ(CompoundList(text, true).items(), items) << text;
    EXPECT_EQ(CompoundList(text, true).toString(), text);
    EXPECT_EQ(CompoundList(text).items(), distinct) << text;
  }
  EXPECT_EQ(CompoundList("a*-*b").toString(", "), "a, b");
}

TEST(CompoundList, TakesAndLosesWhatAnotherHas) {
  CompoundList distinct("a*-*b"), all("a*-*b", true);
  const CompoundList other("b*-*c*-*c", true);
  distinct.Merge(other);
  EXPECT_EQ(distinct.toString(","), "a,b,c");
  all.Merge(other);
  EXPECT_EQ(all.toString(","), "a,b,b,c,c");
  all.Merge(all);
  EXPECT_EQ(all.toString(","), "a,b,b,c,c,a,b,b,c,c");
  all.Remove(CompoundList("c*-*b"));
  EXPECT_EQ(all.toString(","), "a,a");
  all.Remove(all);
  EXPECT_EQ(all, CompoundList(""));
}

TEST(CompoundList, IsTheSameInAnyOrder) {
  const auto same = [](std::string_view a, std::string_view b) {
    return CompoundList(a, true) == CompoundList(b, true) && CompoundList(b, true) == CompoundList(a, true);
  };
  EXPECT_TRUE(same("a*-*b*-*a", "b*-*a*-*a"));
  EXPECT_FALSE(same("a*-*a", "a*-*b"));
  EXPECT_FALSE(same("a*-*b*-*b", "a*-*a*-*b"));
  EXPECT_FALSE(same("a", "A"));
}

}  // namespace
