// A driver's record as the host takes it.
#pragma once

#include "base/bytes.hpp"
#include "host/host.hpp"

/// The record is borrowed: the driver reads and writes it in place.
template <MadeOfBytes T>
host::Record driver_record(T& record) {
  return {{reinterpret_cast<std::uint8_t*>(&record), sizeof record}};
}
