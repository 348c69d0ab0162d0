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

TEST(Extensions, KeepsTextsFromCommandingATerminal) {
  const std::pair<const char*, const char*> cases[] = {
      {"\x1B[1A\x1B[2K", "?[1A?[2K"},
      {"\x9B[A\r\x7F", "?[A??"},
      {"\xC2\x9B[A", "\xC2?[A"},   // the same in UTF-8
      {"\xE0\x82\x9B", "\xE0??"},  // and in more bytes than it needs
      {"\xC3\x9C \xE2\x80\x93 \xF0\x9F\x92\xBE", "\xC3\x9C \xE2\x80\x93 \xF0\x9F\x92\xBE"},
      {"a\tb\n", "a?b\n"},
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(String::without_controls(text, "\n"), shown);
}

}  // namespace
