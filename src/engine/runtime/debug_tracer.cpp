#include "engine/runtime/debug_tracer.hpp"

#include <cstdio>
#include <string>

std::int64_t DebugTracer::write(const void* data, std::size_t size) {
  if (enable) {
    std::fwrite(data, 1, size, stderr);
    if (OutputInterface* const logger = logger_) logger->write(data, size);
  }
  return static_cast<std::int64_t>(size);
}

int DebugTracer::print(const char* text) {
  if (!text) return 0;
  std::string line = text;
  if (!line.ends_with('\n')) line += '\n';
  return static_cast<int>(write(line.data(), line.size()));
}
