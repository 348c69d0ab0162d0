#include "engine/runtime/questioner.hpp"

#include <gtest/gtest.h>

#include <sstream>

namespace {

using Places = std::vector<std::size_t>;

class Menu : public testing::Test {
 protected:
  Places select(const std::string& answers, std::size_t rows = 6, std::size_t page_size = 0) {
    std::istringstream input(answers);
    shown_.str("");
    complaints_.str("");
    return Questioner(input, shown_, complaints_)
        .userSelectFromMenu(std::vector<std::string>(rows, "drive"), "Which? ", page_size);
  }

  std::ostringstream shown_, complaints_;
};

TEST_F(Menu, TakesNumbersRangesAllAndNone) {
  const std::pair<std::string, Places> answers[] = {
      {"1 , 3-5", {0, 2, 3, 4}}, {"5,1,,1", {0, 4}}, {"3-", {2}},  {"all", {0, 1, 2, 3, 4, 5}},
      {"a", {0, 1, 2, 3, 4, 5}}, {"None", {}},       {"n,1", {0}},
  };
  for (const auto& [answer, places] : answers) {
    EXPECT_EQ(select(answer + "\n"), places) << answer;
    EXPECT_EQ(complaints_.str(), "") << answer;
  }
}

TEST_F(Menu, AsksAgainAfterAnInvalidAnswer) {
  for (const char* const answer : {"0", "0-2", "3-3", "5-2", "7", "4-7", "1-4000000000", "1-99999999999999999999", "-1",
                                   "1--2", "x", "1;2", "1,n", "1 2"}) {
    EXPECT_EQ(select(std::string(answer) + "\n\n2\n"), Places{1}) << answer;
    EXPECT_EQ(complaints_.str(), "Invalid input, please try again \n") << answer;
  }
}

TEST_F(Menu, IsNotAnsweredByTheEndOfTheInput) {
  for (const char* const input : {"", "\n", "x\n", "1"})
    EXPECT_THROW(select(input), Questioner::EndOfInputException) << input;
  EXPECT_THROW(select("\n", 3, 2), Questioner::EndOfInputException);
}

TEST_F(Menu, IsShownInPages) {
  EXPECT_EQ(select("\n9\n", 9, 8), Places{8});
  EXPECT_EQ(shown_.str(),
            "1) drive\n2) drive\n3) drive\n4) drive\n5) drive\n6) drive\n7) drive\n8) drive\n[ENTER]\n"
            "9)  drive\nWhich? [#,#-#,(A)ll,(N)one]> ");
  EXPECT_THROW(select("1\n", 0), Questioner::EmptyOptionListException);
}

TEST(Questioner, GivesEachRowItsLine) {
  std::istringstream input("2\n");
  std::ostringstream shown, complaints;
  Questioner(input, shown, complaints).userSelectFromMenu({"a", "b\x1B[1A\n3) c"}, "Which? ", 0);
  EXPECT_EQ(shown.str(), "1) a\n2) b?[1A?3) c\nWhich? [#,#-#,(A)ll,(N)one]> ");
}

TEST(Questioner, TakesAnyAnswerButAnEmptyOne) {
  std::istringstream answers("\n a b \n\nc\n\n");
  std::ostringstream shown, complaints;
  Questioner questioner(answers, shown, complaints);
  EXPECT_EQ(questioner.getUserInput("Folder? "), " a b ");
  EXPECT_EQ(questioner.getUserInput("Folder? ", "/tmp"), "/tmp");
  EXPECT_EQ(questioner.getUserInput("Folder? ", "/tmp"), "c");
  EXPECT_THROW(questioner.getUserInput("Folder? "), Questioner::EndOfInputException);
  EXPECT_EQ(shown.str(), "Folder? Folder? Folder? Folder? Folder? Folder? ");
}

TEST(Questioner, WantsYesOrNo) {
  const struct {
    std::optional<bool> by_default;
    const char* answers;
    bool yes;
    const char* asked;
    bool complains;
  } cases[] = {
      {{}, "\nmaybe\nyes\n", true, "Flash? (y/n)? Flash? (y/n)? Flash? (y/n)? ", true},
      {true, "\n", true, "Flash? (Y/n)? ", false},
      {true, "No\n", false, "Flash? (Y/n)? ", false},
      {false, "\n", false, "Flash? (y/N)? ", false},
      {false, "yep\nY\n", true, "Flash? (y/N)? Flash? (y/N)? ", true},
  };
  for (const auto& each : cases) {
    std::istringstream answers(each.answers);
    std::ostringstream questions, complaints;
    EXPECT_EQ(Questioner(answers, questions, complaints).yesOrNo("Flash? ", each.by_default), each.yes) << each.answers;
    EXPECT_EQ(questions.str(), each.asked);
    EXPECT_EQ(complaints.str(), each.complains ? "Invalid input, please try again\n" : "");
  }
  std::istringstream end("y");
  std::ostringstream nowhere;
  EXPECT_THROW(Questioner(end, nowhere, nowhere).yesOrNo("Flash? ", true), Questioner::EndOfInputException);
}

}  // namespace
