#include "engine/runtime/component_logger.hpp"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>

#include "engine/service/file_logger.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/temporary_folder.hpp"

namespace {

std::string content(const std::string& path) {
  return FileManager::FileHandler(path, FileManager::FileHandler::Mode::read).read().value_or("none");
}

TEST(LogFile, BeginsEachLineWithTheTime) {
  const Machine machine{};
  FileLogStream log;
  log.toggleTimestamp(true);
  log << "a\nb\n";
  log << "c";
  log << "d\r\n";
  log << "\n"
      << "x\r\ny";
  std::string text = log.readBuffer();
  for (std::size_t time; (time = text.find("[ ")) != text.npos;)
    text.replace(time, text.find("] ", time) + 2 - time, "@");
  EXPECT_EQ(text, "@a\n@b\n@cd\n@\n@x\n@y");
}

TEST(LogFile, IsWrittenAgainWhenItVanished) {
  const TemporaryFolder folder;
  const std::string path = folder / "a.log";
  std::ofstream(path) << "earlier run\n";
  FileLogStream log;
  log << "in memory\n";
  log.reopen(path);
  log << "first\n";
  EXPECT_EQ(content(path), "earlier run\nfirst\n");
  std::filesystem::remove(path);
  log << "second\n";
  log << "third\n";
  EXPECT_EQ(content(path), "in memory\nfirst\nsecond\nthird\n");
}

TEST(LogFile, ThatIsNewTakesNoNameThatIsTaken) {
  const TemporaryFolder folder;
  FileLogStream logs[3];
  for (FileLogStream& log : logs) {
    log.create(folder / "CP.1_04.log");
    log << log.getPath();
  }
  for (const char* name : {"CP.1_04.log", "CP.1_04_2.log", "CP.1_04_3.log"})
    EXPECT_EQ(content(folder / name), folder / name);
  EXPECT_THROW(logs[0].create("/nowhere/a.log"), FileLogStream::FailedOpenException);
}

TEST(LogFile, ThatCanNotBeWrittenStopsNobody) {
  const TemporaryFolder folder;
  FileLogStream log;
  log.reopen("/dev/full");
  EXPECT_EQ(log.write("text"), 4);
  std::filesystem::create_directory(folder / "logs");
  log.reopen(folder / "logs/a.log");
  std::filesystem::remove_all(folder / "logs");
  EXPECT_EQ(log.printf("%d\n", 12), 3);
  std::filesystem::create_directory(folder / "logs");
  log << "end";
  EXPECT_EQ(content(folder / "logs/a.log"), "text12\nend");

  std::ofstream full("/dev/full");
  OutputLogStream console(full);
  EXPECT_EQ(console.write("text"), -1);
  EXPECT_TRUE(full.good());
}

TEST(LogFile, NeedsADirectoryThatExistsUnlessItIsItsOwn) {
  const TemporaryFolder folder;
  FileLogStream log(folder / "var/own");
  log.reopen(folder / "var/own/a.log");
  EXPECT_EQ(log.getPath(), folder / "var/own/a.log");
  EXPECT_TRUE(std::filesystem::exists(log.getPath()));
  EXPECT_THROW(log.reopen(folder / "var/other/a.log"), FileLogStream::FailedOpenException);
  log.reopen("");
  EXPECT_EQ(log.getPath(), "");
}

TEST(LogFile, TellsWhyItCanNotBeOpened) {
  const TemporaryFolder folder;
  const auto refusal_of = [](const std::string& path) -> std::string {
    try {
      FileLogStream(std::filesystem::path(path).parent_path()).reopen(path);
    } catch (const FileLogStream::FailedOpenException& error) {
      return error.what();
    }
    return "";
  };
  std::ofstream(folder / "file") << "text";
  std::filesystem::create_hard_link(folder / "file", folder / "name");
  std::filesystem::create_symlink(folder / "nowhere", folder / "link");
  EXPECT_NE(refusal_of(folder / "name").find("it has a second name"), std::string::npos);
  EXPECT_NE(refusal_of(folder / "link").find("it is a link"), std::string::npos);
  const std::string forbidden = refusal_of("/sys/logs/a.log");
  EXPECT_NE(forbidden, "");
  EXPECT_EQ(forbidden.find("No such file"), std::string::npos) << forbidden;
  EXPECT_THROW(FileLogStream(folder / "link").create(folder / "link/a.log"), FileLogStream::FailedOpenException);
}

TEST(ComponentLogger, WritesToTheOutputsOfTheMask) {
  std::ostringstream output, errors;
  ComponentLogger logger(output, errors);
  logger.printf(1, "%d", 1);
  logger.printf(2, "%d", 2);
  logger.printf(5, "%d", 5);
  logger.printf(9, "%d", 9);
  logger.printf(16, "%d", 6);
  EXPECT_EQ(logger.summaryLog().readBuffer(), "1596");
  EXPECT_EQ(logger.verboseLog().readBuffer(), "26");
  EXPECT_EQ(output.str(), "56");
  EXPECT_EQ(errors.str(), "9");
}

TEST(ComponentLogger, LetsGoOfTheEngineeringLog) {
  const TemporaryFolder folder;
  std::ostringstream output, errors;
  ComponentLogger logger(output, errors);
  logger.cleanLogs();
  EXPECT_EQ(logger.summaryLog().readBuffer(), "") << "there was no file";

  logger.verboseLog().reopen(folder / "a.log");
  logger.cleanLogs();
  logger.printf(ComponentLogger::engineering, "late");
  EXPECT_FALSE(std::filesystem::exists(folder / "a.log"));
  EXPECT_EQ(logger.summaryLog().readBuffer(), "Deleting engineering log file on successful completion\n");
  EXPECT_EQ(logger.verboseLog().readBuffer(), "late");

  const std::string undeletable = "/proc/self/comm";
  logger.verboseLog().reopen(undeletable);
  logger.cleanLogs();
  EXPECT_EQ(errors.str(), "Failed to delete engineering log file at " + undeletable + "\n");
}

TEST(FileLogger, FeedsSeveralLogs) {
  FileLogStream first, second;
  std::ofstream full("/dev/full");
  OutputLogStream console(full);
  FileLogger logger({&first, &console, &second, &first});
  EXPECT_EQ(logger.printf("%d\n", 12), 9);
  EXPECT_EQ(first.readBuffer(), "12\n12\n");
  EXPECT_EQ(second.readBuffer(), "12\n");
  EXPECT_THROW(FileLogger({nullptr}), FileLogger::InvalidNullStreamException);
  EXPECT_THROW(logger.addStream(&logger), FileLogger::InvalidRecursiveLoggerConfigurationException);
}

TEST(ComponentLogger, OutlivesItsConsole) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  auto console = std::make_unique<std::ofstream>("/dev/fd/" + std::to_string(ends[1]));
  close(ends[0]);
  close(ends[1]);
  ComponentLogger logger(*console);
  logger.printf(ComponentLogger::summary | ComponentLogger::terminal, "flashing");
  logger.printf(ComponentLogger::terminal, "for the console only");
  EXPECT_EQ(logger.summaryLog().readBuffer(), "flashing");
  EXPECT_EQ(logger.verboseLog().readBuffer(), "for the console only");
  console.reset();  // it tries again to write what it holds
}

TEST(ComponentLogger, TellsOnceThatALogIsIncomplete) {
  std::ostringstream output, errors;
  ComponentLogger logger(output, errors);
  logger.summaryLog().reopen("/dev/full");
  logger.verboseLog().reopen("/dev/full");
  for (int i = 0; i < 2; ++i) logger.printf(ComponentLogger::everywhere, "flashing ");
  EXPECT_EQ(output.str(), "flashing flashing ");
  EXPECT_EQ(errors.str(), "The log /dev/full is incomplete: No space left on device\n");
}

TEST(ComponentLogger, LetsNoDeviceCommandTheTerminal) {
  std::ostringstream output, errors;
  ComponentLogger logger(output, errors);
  logger.printf(ComponentLogger::everywhere | ComponentLogger::terminal_errors, "%s\n", "\x1B[1A\x1B[2K");
  EXPECT_EQ(output.str(), "?[1A?[2K\n");
  EXPECT_EQ(errors.str(), "?[1A?[2K\n");
  EXPECT_EQ(logger.summaryLog().readBuffer(), "\x1B[1A\x1B[2K\n");
}

TEST(ComponentLogger, ReportsWhatBecameOfTheFlashes) {
  ComponentLogger logger;
  EXPECT_EQ(logger.generateReport(), "");
  logger.logEvent(ComponentLogger::reboot_needed, 2);
  logger.logEvent(ComponentLogger::activated);
  logger.logEvent(ComponentLogger::refused_by_user, 3);
  logger.logEvent(ComponentLogger::flash_interrupted);
  EXPECT_EQ(logger.generateReport(),
            "User opted to not flash 3 devices\n1 new FW image has been activated\n"
            "Reboot needed to activate 2 new FW images\n1 flash attempt failed due to user interrupt");
}

}  // namespace
