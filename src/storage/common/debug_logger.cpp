#include "storage/common/debug_logger.hpp"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <iterator>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/local_time.hpp"
#include "storage/common/output_streams.hpp"

namespace Common {

namespace {

struct Registration {
  int mask;
  std::shared_ptr<OutputStream> stream;
};

std::mutex DebugLogMutex;                         // guards the registry, and keeps the pieces of a message together
auto& registry = *new std::vector<Registration>;  // never destroyed: an abandoned thread may still wake up
std::atomic<int> wanted = 0;                      // the masks of all streams
std::atomic<bool> paused = false;

void log_formatted(int level, const char* format, std::va_list arguments) {
  char text[2048];
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  const bool fits = length >= 0 && length < std::ssize(text);
  DebugLogger::LogMessage(level, fits ? text : format);
}

}  // namespace

void DebugLogger::RegisterDebugOutputStream(int levelMask, std::shared_ptr<OutputStream> stream) {
  if (dynamic_cast<OutputStreamToLog*>(stream.get())) return;
  const std::lock_guard lock(DebugLogMutex);
  registry.push_back({levelMask, std::move(stream)});
  wanted |= levelMask;
}

void DebugLogger::UnRegisterAllDebugOutputStreams() {
  const std::lock_guard lock(DebugLogMutex);
  registry.clear();
  wanted = 0;
}

void DebugLogger::Pause() { paused = true; }
void DebugLogger::Resume() { paused = false; }
bool DebugLogger::QueryIsLoggable(int level) { return (wanted & level) && !paused; }

void DebugLogger::LogMessage(int level, std::string_view message, bool withTime, bool withNewline) {
  if (!QueryIsLoggable(level)) return;
  std::string line = withTime ? "[" + local_time_text("%Y-%m-%d %H:%M:%S") + "] " : "";
  line += message;
  if (withNewline) line += '\n';
  const std::lock_guard lock(DebugLogMutex);
  for (const Registration& each : registry)
    if (each.mask & level) each.stream->Accept(line);
}

void DebugLogger::Log(int level, const char* format, ...) {
  if (!QueryIsLoggable(level)) return;
  std::va_list arguments;
  va_start(arguments, format);
  log_formatted(level, format, arguments);
  va_end(arguments);
}

void DebugLogger::LogCommand(const char* format, ...) {
  if (!QueryIsLoggable(command)) return;
  std::va_list arguments;
  va_start(arguments, format);
  log_formatted(command, format, arguments);
  va_end(arguments);
}

void DebugLogger::LogDataBuffer(int level, std::span<const std::uint8_t> data) {
  constexpr std::size_t width = 16;
  if (!QueryIsLoggable(level)) return;
  LogMessage(level, "      00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 0123456789ABCDEF");
  LogMessage(level, "      ----------------------------------------------------------------");
  for (std::size_t offset = 0; offset < data.size(); offset += width) {
    const auto row = data.subspan(offset, std::min(width, data.size() - offset));
    char cell[24];
    std::snprintf(cell, sizeof cell, " %03zX  ", offset);
    std::string line = cell;
    for (const std::uint8_t byte : row) {
      std::snprintf(cell, sizeof cell, "%02X ", byte);
      line += cell;
    }
    line.append(3 * (width - row.size()), ' ');
    for (const std::uint8_t byte : row) line += std::isprint(byte) ? static_cast<char>(byte) : '.';
    LogMessage(level, line);
  }
}

}  // namespace Common
