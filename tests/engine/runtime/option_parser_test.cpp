#include "engine/runtime/option_parser.hpp"

#include <gtest/gtest.h>

namespace {

class Options : public testing::Test {
 protected:
  Options() {
    options_.onOpt('s', "silent", OptionParser::NO_ARG, "Be quiet");
    options_.onOpt('k', "keep", OptionParser::NO_ARG, "");
    options_.onOpt('?', "", OptionParser::NO_ARG, "Help");
    options_.onOpt("inventory", OptionParser::NO_ARG, "List");
    options_.onOpt('d', "discovery", OptionParser::OPTIONAL_ARG, "Discover");
    options_.onOpt('z', "", OptionParser::OPTIONAL_ARG, "Internal");
    options_.onOpt('b', "log-dir", OptionParser::REQUIRE_ARG, "Logs");
  }

  /// What is given, by letters ('i' for the inventory), each with its argument.
  std::string parse(std::vector<const char*> words) {
    words.insert(words.begin(), "program");
    try {
      options_.parse(static_cast<int>(words.size()), words.data());
    } catch (const OptionParser::FailedParseException& error) {
      return error.getMessage();
    }
    std::string given = options_.hasOpt("inventory") ? "i" : "";
    for (const char letter : {'s', 'k', '?', 'd', 'z', 'b'})
      if (options_.hasOpt(letter)) given += letter + options_.getOptArg(letter);
    return given;
  }

  OptionParser options_;
};

TEST_F(Options, AreTakenFromTheCommandLine) {
  const std::pair<std::vector<const char*>, std::string> lines[] = {
      {{}, ""},
      {{"-sk", "--inventory"}, "isk"},
      {{"--silent=yes"}, "s"},
      {{"-sbDIR"}, "sbDIR"},
      {{"-b", "DIR", "--log-dir", "--silent"}, "b--silent"},
      {{"--log-dir=A=B", "-s"}, "sbA=B"},
      {{"--log-dir="}, "b"},
      {{"-d", "-s"}, "sd"},
      {{"--discovery", "--inventory"}, "id"},
      {{"-d", "--bogus", "-z", "out"}, "d--boguszout"},
      {{"-s", "--", "-k", "word"}, "s"},
      {{"-?"}, "?"},
      {{"what?"}, "?"},
  };
  for (const auto& [words, given] : lines) EXPECT_EQ(parse(words), given);

  using Words = std::vector<std::string>;
  parse({"-s", "--", "-k", "--", "word"});
  EXPECT_EQ(options_.getAdditionArguments(), (Words{"-k", "--", "word"}));
  parse({"-s", "--"});
  EXPECT_EQ(options_.getAdditionArguments(), Words());
}

TEST_F(Options, ThatAreWrongAreNamed) {
  const std::pair<std::vector<const char*>, std::string> lines[] = {
      {{"word"}, "Unknown/Unexpected Option(s) at: word"},
      {{"-"}, "Unknown/Unexpected Option(s) at: -"},
      {{"-sx"}, "Unknown/Unexpected Option(s) at: -sx"},
      {{"--sil"}, "Unknown/Unexpected Option(s) at: --sil"},
      {{"--Silent"}, "Unknown/Unexpected Option(s) at: --Silent"},
      {{"-s", "--log-dir"}, "Missing option argument at: --log-dir"},
  };
  for (const auto& [words, message] : lines) EXPECT_EQ(parse(words), "Error while parsing arguments\n\t" + message);
}

TEST_F(Options, AreExplained) {
  EXPECT_EQ(options_.toStr(),
            "  -s, --silent           Be quiet\n"
            "  -?                     Help\n"
            "      --inventory        List\n"
            "  -d, --discovery[=ARG]  Discover\n"
            "  -z [ARG]               Internal\n"
            "  -b, --log-dir=<ARG>    Logs\n");
}

TEST_F(Options, MustBeDeclaredOnceAndBeforeTheirUse) {
  EXPECT_THROW(options_.onOpt('s', "other", OptionParser::NO_ARG, ""), OptionParser::DuplicateOptionException);
  EXPECT_THROW(options_.onOpt("silent", OptionParser::NO_ARG, ""), OptionParser::DuplicateOptionException);
  for (const char* const name : {"", "9lives", "two words"})
    EXPECT_THROW(options_.onOpt(name, OptionParser::NO_ARG, ""), OptionParser::InvalidOptionException) << name;
  EXPECT_THROW(options_.getOptArg('x'), OptionParser::InvalidOptionException);
  EXPECT_THROW(options_.getOptArg(""), OptionParser::InvalidOptionException);
  EXPECT_FALSE(options_.hasOpt(""));
}

}  // namespace
