#include "engine/runtime/ask_until.hpp"

#include <gtest/gtest.h>

#include <vector>

#include "tests/support/machine.hpp"

namespace {

using std::chrono::seconds;

TEST(AskUntil, AsksEachSecondAndOnceMoreWhenTheTimeIsOver) {
  const struct {
    seconds patience, held;  ///< each question is held so long
    std::size_t good;        ///< the number of the answer that will do
    std::vector<double> asked;
  } cases[] = {
      {seconds(3), seconds(0), 9, {0, 1, 2, 3}},
      {seconds(3), seconds(0), 2, {0, 1}},
      {seconds(3), seconds(2), 9, {0, 3}},
      {once_more, seconds(0), 9, {0, 1}},
  };
  for (const auto& [patience, held, good, expected] : cases) {
    const Machine machine{};
    const auto start = machine->steady_now();
    std::vector<double> asked;
    const bool is_good = ask_until(patience, [&] {
      asked.push_back(std::chrono::duration<double>(machine->steady_now() - start).count());
      machine->traffic.let_pass(held);
      return asked.size() == good;
    });
    EXPECT_EQ(asked, expected);
    EXPECT_EQ(is_good, good == expected.size());
  }
}

}  // namespace
