/*
 * Calls single steps of a package run, the reading of the component and task files and the opening
 * of the logs, against files put into the fixture's folder. Each step gets the run's context and
 * reports trouble by an exception, whose message the tests compare word for word. The helper that
 * catches it returns an empty text for success, so one comparison covers both outcomes. The log
 * tests first send a --log-dir through the command line parser, since the log steps take their
 * directory from the context.
 */
#include "engine/installer/run_files.hpp"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>

#include "engine/installer/discovery.hpp"
#include "engine/installer/options.hpp"
#include "engine/installer/tool_error.hpp"
#include "engine/runtime/extensions.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

struct RunFiles : PackageRun, testing::Test {
  /// What a person is told when the step fails.
  std::string failure(void (*step)(RunContext&)) const {
    // An exception of another type isn't caught here, so it fails the test instead of passing for
    // a message to the user.
    try {
      step(*context);
      return "";
    } catch (const DependencyOrToolException& error) {
      return error.getMessage();
    }
  }

  // The words are laid out like argv, with the program's name first, which is why the count is 3
  // for a single option and its value.
  void log_to(const std::string& directory) const {
    const char* const words[] = {"CP000001.zvexe", "--log-dir", directory.c_str()};
    EXPECT_FALSE(parseCommandLineOptions(*context, 3, words));
  }

  // A file that can't be opened gives an empty text, so a missing log shows as a failed
  // comparison.
  std::string text(const std::string& file) const {
    std::ifstream stream(folder / file);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
};

TEST_F(RunFiles, DescriptionIsFoundByItsName) {
  const std::string missing = "\n\tCould not find a CPXXXXXX.xml component XML file";
  // One name goes on after .xml and the other has a character before CP, so neither counts as a
  // description.
  for (const char* name : {"CP000001.xml.bak", "0CP000001.xml"}) write_file(name, description);
  EXPECT_EQ(failure(parseComponentXmlFile), missing);
  // The discovery file starts with the component's name and ends in .xml as well. Were it taken
  // for the description, a discovery would spoil later runs in the same folder.
  generateDiscoveryFile({.run = context}, "");
  ASSERT_TRUE(std::filesystem::exists(folder / "CP000001_disc.xml"));
  EXPECT_EQ(failure(parseComponentXmlFile), missing);
  write_file("CP000001.xml", "<any><sw_keys/></any>");
  // A blank sorts before a dot, yet the error must name CP000001.xml, the file that holds software
  // keys.
  write_file("CP000001 selection.xml", "<any><devices/></any>");  // it comes first, and its root is called as you like
  EXPECT_NE(failure(parseComponentXmlFile).find("Element Value At: /filename\nFile: " + (folder / "CP000001.xml")),
            std::string::npos)
      << failure(parseComponentXmlFile);
  std::filesystem::remove(folder / "CP000001.xml");
  EXPECT_NE(failure(parseComponentXmlFile).find("File: " + (folder / "CP000001 selection.xml")), std::string::npos);
  // Letter case and the number of digits don't matter, and the valid description wins over the
  // selection file that is still there.
  write_file("cp1.XML", description);
  EXPECT_EQ(failure(parseComponentXmlFile), "");
}

TEST_F(RunFiles, ComponentIsCalledLikeItsProgram) {
  const auto describe = [&](const char* program) {
    write_file("CP1.xml", Extensions::String::replaceAll(description, "CP000001.zvexe", program));
    return failure(parseComponentXmlFile);
  };
  EXPECT_EQ(describe("CP1234.zvexe"),
            "\n\tInvalid component XML file: Should be at least 8 characters: the name \"CP1234\" in <filename>");
  // Directories and the extension are cut off but the inner dot stays, which leaves CP.00001 with
  // just the 8 characters needed.
  EXPECT_EQ(describe("../../CP.00001.zvexe"), "");
  EXPECT_EQ(getComponentName(*context), "CP.00001");  // log files are named after it
}

TEST_F(RunFiles, TaskFileIsObeyedOrTheRunEnds) {
  const std::string offline =
      "<task><installation><install><install_caps online='no'/></install></installation></task>";
  // Were the .bak file read, this step would fail as the next one does.
  write_file("TASK.xml.bak", offline);
  EXPECT_EQ(failure(parseTaskXmlFile), "");
  write_file("task.XML", offline);
  EXPECT_EQ(failure(parseTaskXmlFile), "\n\tThis component cannot be run online");
  write_file("task.XML", "<task>");
  EXPECT_NE(failure(parseTaskXmlFile).find("exception while parsing TASK.xml"), std::string::npos);
}

TEST_F(RunFiles, LogsHoldWhatWasSaidBeforeTheyWereOpened) {
  // Months count from 0 and years from 1900, so this is 3 February 2024, 09:07:05 local time, as
  // in the log's name below.
  std::tm start{.tm_sec = 5, .tm_min = 7, .tm_hour = 9, .tm_mday = 3, .tm_mon = 1, .tm_year = 124, .tm_isdst = -1};
  context->start = CommonTime(std::chrono::system_clock::from_time_t(std::mktime(&start)));
  write_file("CP000001.xml", description);
  write_file("Component.log", "an earlier run\n");
  // No log is open yet, so the logger has to keep this line and hand it to both logs later.
  context->logger.printf(ComponentLogger::summary | ComponentLogger::engineering, "Hello\n");
  log_to(folder.path());
  generateComponentLog(*context);
  generateVerboseLog(*context);
  const std::string summary = text("Component.log"), engineering = text("CP000001_2024_02_03_09_07_05.log");
  EXPECT_TRUE(summary.starts_with("an earlier run\n" + (folder / "Component.log") + "\nHello\n")) << summary;
  EXPECT_NE(summary.find("CP000001.zvexe - Drives\n    Component Version: 0002\n"), std::string::npos) << summary;
  EXPECT_NE(engineering.find("Hello\n"), std::string::npos) << engineering;
}

TEST_F(RunFiles, LogsNeedADirectoryThatExists) {
  log_to("nowhere");
  EXPECT_EQ(failure(generateComponentLog),
            "\n\tThere is no directory <nowhere> for the logs. Create it, or name another one with --log-dir");
}

TEST_F(RunFiles, LogThatCanNotBeOpenedIsNamedWithTheReason) {
  // A directory of that name makes the opening fail whatever rights the user of the test has.
  std::filesystem::create_directory(folder / "Component.log");
  log_to(folder.path());
  EXPECT_EQ(failure(generateComponentLog), "Failed to open stream\n\tThe log <" + (folder / "Component.log") +
                                               "> can't be opened: Is a directory\n"
                                               "\tMend that, or name another directory with --log-dir\n"
                                               "exception while opening/writing to component log file");
}

}  // namespace
