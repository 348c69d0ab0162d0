// A log that is written to several others.
#pragma once

#include <vector>

#include "engine/runtime/exception.hpp"
#include "engine/runtime/output.hpp"

/// It keeps nothing itself, and the streams must outlive it.
class FileLogger : public OutputInterface {
 public:
  FW_EXCEPTION(InvalidNullStreamException, RuntimeExceptionBase, "Pointer to stream cannot be NULL");
  FW_EXCEPTION(InvalidRecursiveLoggerConfigurationException, RuntimeExceptionBase,
               "Logger instance cannot be added as a stream of itself");

  explicit FileLogger(const std::vector<OutputInterface*>& streams = {}) {
    for (OutputInterface* const stream : streams) addStream(stream);
  }

  void addStream(OutputInterface* stream);

  /// Returns how many bytes were written in all.
  std::int64_t write(const void* data, std::size_t size) override;
  using OutputInterface::write;

 private:
  std::vector<OutputInterface*> streams_;
};
