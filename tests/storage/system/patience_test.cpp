/*
 * Feeds Patience::ask scripted endings and checks both its verdict and how often it asked.
 */
#include "storage/system/patience.hpp"

#include <gtest/gtest.h>

#include <tuple>
#include <vector>

#include "tests/support/machine.hpp"

namespace {

using Core::SysMod::Ending;

TEST(Patience, TakesNoNewsForAnAnswerThatWasLost) {
  const Machine machine{};
  // Eight pieces of news and a loss still leave room for a tenth call, which is answered. With
  // news alone, the ninth call is the last.
  for (const auto& [news, end, asked] : {std::tuple(8, Ending::answered, 10), {100, Ending::has_news, 9}}) {
    int count = 0;
    const auto send = [&, news = news] {
      ++count;
      return count <= news ? Ending::has_news : count == news + 1 ? Ending::failed : Ending::answered;
    };
    EXPECT_EQ(Core::SysMod::Patience().ask(send), end);
    EXPECT_EQ(count, asked);
  }
}

/// Some devices always tell a wrong length, and their answers get lost no less than others do.
TEST(Patience, AsksAgainAfterADoubtAndAfterALoss) {
  using enum Ending;
  const Machine machine{};
  // The second doubtful ending is accepted as the answer, whether the loss came between the doubts
  // or before them. A fourth call would read past the end of the vector.
  for (const std::vector<Ending>& told : {std::vector{doubtful, failed, doubtful}, {failed, doubtful, doubtful}}) {
    auto next = told.begin();
    EXPECT_EQ(Core::SysMod::Patience().ask([&] { return *next++; }), answered);
    EXPECT_EQ(next, told.end());
  }
}

}  // namespace
