/*
 * Feeds command lines to parseCommandLineOptions and compares how each run ends. The helper
 * outcome() folds three endings into one string: the code of an early exit, the message of an
 * exception, or nothing when the run goes on. Each call has its own PackageRun, so the rows don't
 * affect each other, but the environment is shared by the whole process.
 */
#include "engine/installer/options.hpp"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "engine/installer/tool_error.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

/// What a run with these words ends with, before it looked at anything. Empty when it goes on.
std::string outcome(std::vector<std::string> words) {
  const PackageRun run;
  run.write_file("selection.xml", "");
  // Parsing expects the program's name first, as in argv.
  std::vector<const char*> arguments = {"CP000001.zvexe"};
  // Goes by reference because the path is written back into the word: the pointers collected here
  // point into these strings and must stay valid until parsing is done.
  for (std::string& word : words) {
    if (word == "selection.xml") word = run.folder / word;
    arguments.push_back(word.c_str());
  }
  try {
    const auto early = parseCommandLineOptions(*run.context, static_cast<int>(arguments.size()), arguments.data());
    return early ? std::to_string(early->code()) : "";
  } catch (const DependencyOrToolException& error) {
    return error.getMessage();
  }
}

TEST(CommandLine, IsRefusedBeforeAnythingIsDone) {
  // Help wins over errors: the last row has a missing file and a forbidden pair of options, yet
  // ends with 10. An unknown option such as -z doesn't stop the run.
  const struct {
    std::vector<std::string> words;
    const char* outcome;
  } cases[] = {
      {{}, ""},
      {{"-u", "selection.xml", "-s"}, ""},
      {{"-u", "selection.xml", "-z", "file"}, ""},
      {{"-u", "selection.xml", "-d"}, "\n\tComponent cannot be run with both --usexml AND --discovery"},
      {{"--inventory", "-u", "selection.xml"},
       "\n\tComponent cannot be run with either --usexml OR --discovery when invoked with --inventory"},
      {{"--inventory", "-d"},
       "\n\tComponent cannot be run with either --usexml OR --discovery when invoked with --inventory"},
      {{"--usexml="}, "\n\tSelection XML <> was not found"},
      {{"-u", "nowhere/file"}, "\n\tSelection XML <nowhere/file> was not found"},
      {{"-u", "nowhere/file", "-d", "--help"}, "10"},
  };
  for (const auto& each : cases) EXPECT_EQ(outcome(each.words), each.outcome);
}

TEST(CommandLine, OfTheUpdateManagerSaysWhereTheDiscoveryFileGoes) {
  EXPECT_EQ(outcome({"--discovery"}), "");
  // With both variables set, --discovery needs a file name, which it did without before.
  setenv("HDU_BOOTENV_SMPJTB", "yes", 1);
  setenv("ZIDOVUD", "1", 1);
  EXPECT_NE(outcome({"--discovery"}).find("Missing option argument at: --discovery"), std::string::npos);
  EXPECT_EQ(outcome({"--discovery", "file"}), "");
  // Left set, the variables would change what later tests in this process see.
  unsetenv("HDU_BOOTENV_SMPJTB");
  unsetenv("ZIDOVUD");
}

}  // namespace
