// A developer's trace: set `enable`, and what is printed here appears on standard error and in the engineering log, and
// is kept. Any thread may trace.
#pragma once

#include <atomic>
#include <string>

#include "engine/runtime/output.hpp"

class DebugTracer : public OutputInterface {
 public:
  static inline std::atomic<bool> enable = false;

  /// The log that shows the trace too, or none. Returns the one before it.
  static OutputInterface* setLogger(OutputInterface* logger);
  /// What was traced since the last call.
  static std::string dump();

  std::int64_t write(const void* data, std::size_t size) override;
  /// Ends the line if the text doesn't.
  int print(const char* text) override;
};
