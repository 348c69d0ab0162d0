#include "storage/common/debug_logger.hpp"

#include <gtest/gtest.h>

#include <sstream>

#include "storage/common/output_streams.hpp"
#include "tests/support/machine.hpp"

using Common::DebugLogger;

namespace {

using Common::OutputStreamToBuffer;

TEST(DebugLogger, WritesToTheStreamsThatAskForALevel) {
  const Machine machine{};
  const auto commands = std::make_shared<OutputStreamToBuffer>();
  const auto others = std::make_shared<OutputStreamToBuffer>();
  EXPECT_FALSE(DebugLogger::QueryIsLoggable());
  DebugLogger::RegisterDebugOutputStream(1, commands);
  DebugLogger::RegisterDebugOutputStream(6, others);
  DebugLogger::LogCommand("%s %s", "Performing Operation: ", "X");
  DebugLogger::LogMessage(4100, "other", false, false);
  DebugLogger::Log(8, "nobody's");
  DebugLogger::Log(2, "12: %s", std::string(2044, 'x').c_str());
  DebugLogger::UnRegisterAllDebugOutputStreams();
  DebugLogger::LogCommand("late");
  EXPECT_EQ(commands->buffer().substr(22), "Performing Operation:  X\n") << commands->buffer();
  EXPECT_TRUE(others->buffer().starts_with("other[20")) << others->buffer();
  EXPECT_TRUE(others->buffer().ends_with("] 12: %s\n")) << others->buffer();
}

TEST(DebugLogger, ShowsBytesInRows) {
  const Machine machine{};
  const auto stream = std::make_shared<OutputStreamToBuffer>();
  DebugLogger::RegisterDebugOutputStream(1, stream);
  std::array<std::uint8_t, 20> bytes;
  bytes.fill('A');
  DebugLogger::LogDataBuffer(1, bytes);
  DebugLogger::UnRegisterAllDebugOutputStreams();
  EXPECT_TRUE(stream->buffer().ends_with(" 010  41 41 41 41 " + std::string(36, ' ') + "AAAA\n")) << stream->buffer();
}

TEST(OutputStreamToLog, LogsTextAsItIs) {
  const Machine machine{};
  const auto stream = std::make_shared<OutputStreamToBuffer>();
  DebugLogger::RegisterDebugOutputStream(1, std::make_shared<Common::OutputStreamToLog>());  // would log into itself
  DebugLogger::RegisterDebugOutputStream(1, stream);
  Common::OutputStreamToLog().Accept("100%s");
  DebugLogger::UnRegisterAllDebugOutputStreams();
  EXPECT_TRUE(stream->buffer().ends_with("] 100%s\n")) << stream->buffer();
}

TEST(OutputStreamToFile, StartsAFileAnewOrGoesOnWithIt) {
  const auto path = std::filesystem::temp_directory_path() / ("output_stream" + std::to_string(getpid()));
  const auto content = [&] { return (std::ostringstream() << std::ifstream(path).rdbuf()).str(); };
  std::ofstream(path) << "old";
  Common::OutputStreamToFile anew(path, false);
  anew.Accept("one\n");
  EXPECT_EQ(content(), "one\n") << "what is written can be read at once";
  Common::OutputStreamToFile(path, true).Accept("two\n");
  EXPECT_EQ(content(), "one\ntwo\n");
  std::filesystem::remove(path);
}

}  // namespace
