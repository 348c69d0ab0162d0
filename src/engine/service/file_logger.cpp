/*
 * Passes a write on to the streams in the order in which they were added. A count of 0 or less
 * leaves the sum alone.
 */
#include "engine/service/file_logger.hpp"

void FileLogger::addStream(OutputInterface* stream) {
  if (!stream) throw InvalidNullStreamException();
  if (stream == this) throw InvalidRecursiveLoggerConfigurationException();
  streams_.push_back(stream);
}

std::int64_t FileLogger::write(const void* data, std::size_t size) {
  std::int64_t written = 0;
  for (OutputInterface* const stream : streams_)
    if (const std::int64_t count = stream->write(data, size); count > 0) written += count;
  return written;
}
