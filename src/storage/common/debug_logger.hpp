// The storage library's log. It writes to the streams that are registered with it, and a level that none of them takes
// costs nothing: guard whatever is expensive to put into words with QueryIsLoggable().
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

namespace Common {

class OutputStream {
 public:
  virtual ~OutputStream() = default;
  virtual void Accept(std::string_view text) = 0;
};

/// A message's level is a set of bits. A stream gets the messages that share one with its mask. Any thread may log.
class DebugLogger {
 public:
  static constexpr int command = 1, sas_topology = 8, bmic = 16, scsi = 32, csmi = 64, nvme = 256;
  static constexpr int adapters = 0x2000;  ///< what is found out of each adapter on the way to its handle
  static constexpr int roads = 0x4000;     ///< who was asked for adapters, and what they answered

  static void RegisterDebugOutputStream(int levelMask, std::shared_ptr<OutputStream> stream);
  static void UnRegisterAllDebugOutputStreams();
  static void Pause();
  static void Resume();
  /// Whether a stream takes a message of that level.
  static bool QueryIsLoggable(int level = ~0);

  static void LogMessage(int level, std::string_view message, bool withTime = true, bool withNewline = true);
  /// At most 2047 characters. Of a longer message only the format is logged.
  static void Log(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));
  /// At the level of commands.
  static void LogCommand(const char* format, ...) __attribute__((format(printf, 1, 2)));
  /// In rows of 16 bytes, as numbers and as characters.
  static void LogDataBuffer(int level, std::span<const std::uint8_t> data);
};

}  // namespace Common
