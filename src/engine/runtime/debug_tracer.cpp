#include "engine/runtime/debug_tracer.hpp"

#include <cstdio>
#include <exception>
#include <utility>

#include "engine/runtime/synchronization.hpp"

namespace {

CommonRecursiveMutex mutex;  // the log may trace something itself
std::string trace;
OutputInterface* log = nullptr;

}  // namespace

OutputInterface* DebugTracer::setLogger(OutputInterface* logger) {
  const CommonLock lock(mutex);
  return std::exchange(log, logger);
}

std::string DebugTracer::dump() {
  const CommonLock lock(mutex);
  return std::exchange(trace, {});
}

std::int64_t DebugTracer::write(const void* data, std::size_t size) {
  if (enable) try {
      const CommonLock lock(mutex);
      trace.append(static_cast<const char*>(data), size);
      std::fwrite(data, 1, size, stderr);
      if (log) log->write(data, size);
    } catch (const std::exception& error) {  // what is traced matters more
      std::fprintf(stderr, "Warning: Exception thrown in debugger: %s\n", error.what());
    } catch (...) {
      std::fputs("Warning: Exception thrown in debugger\n", stderr);
      throw;
    }
  return static_cast<std::int64_t>(size);
}

int DebugTracer::print(const char* text) {
  if (!text) return 0;
  std::string line = text;
  if (!line.ends_with('\n')) line += '\n';
  return static_cast<int>(write(line.data(), line.size()));
}
