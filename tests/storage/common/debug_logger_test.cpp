#include "storage/common/debug_logger.hpp"

#include <gtest/gtest.h>

#include "tests/support/machine.hpp"

using Common::DebugLogger;

namespace {

struct Collector : Common::OutputStream {
  void Accept(std::string_view line) override { text += line; }
  std::string text;
};

TEST(DebugLogger, WritesToTheStreamsThatAskForALevel) {
  const Machine machine{};
  const auto commands = std::make_shared<Collector>();
  const auto others = std::make_shared<Collector>();
  EXPECT_FALSE(DebugLogger::QueryIsLoggable());
  DebugLogger::RegisterDebugOutputStream(1, commands);
  DebugLogger::RegisterDebugOutputStream(6, others);
  DebugLogger::LogCommand("%s %s", "Performing Operation: ", "X");
  DebugLogger::LogMessage(4100, "other", false, false);
  DebugLogger::Log(8, "nobody's");
  DebugLogger::Log(2, "12: %s", std::string(2044, 'x').c_str());
  DebugLogger::UnRegisterAllDebugOutputStreams();
  DebugLogger::LogCommand("late");
  EXPECT_EQ(commands->text.substr(22), "Performing Operation:  X\n") << commands->text;
  EXPECT_TRUE(others->text.starts_with("other[20")) << others->text;
  EXPECT_TRUE(others->text.ends_with("] 12: %s\n")) << others->text;
}

TEST(DebugLogger, ShowsBytesInRows) {
  const Machine machine{};
  const auto stream = std::make_shared<Collector>();
  DebugLogger::RegisterDebugOutputStream(1, stream);
  std::array<std::uint8_t, 20> bytes;
  bytes.fill('A');
  DebugLogger::LogDataBuffer(1, bytes);
  DebugLogger::UnRegisterAllDebugOutputStreams();
  EXPECT_TRUE(stream->text.ends_with(" 010  41 41 41 41 " + std::string(36, ' ') + "AAAA\n")) << stream->text;
}

}  // namespace
