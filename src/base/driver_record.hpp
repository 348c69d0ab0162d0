// A driver's record as the host takes it.
#pragma once

#include "base/bytes.hpp"
#include "host/host.hpp"

/// The record is borrowed: the driver reads and writes it in place. The attachments are the buffers whose addresses it
/// carries, and the time limit is the one that stands in it.
template <MadeOfBytes T>
host::Record driver_record(T& record, std::vector<host::Attachment> attachments = {},
                           std::chrono::milliseconds time_limit = {}) {
  return {{reinterpret_cast<std::uint8_t*>(&record), sizeof record}, std::move(attachments), time_limit};
}
