// What the server's management controller tells of itself, through the nodes of its driver.
#pragma once

#include <cstdint>
#include <string>

#include "base/bytes.hpp"
#include "engine/runtime/exception.hpp"

namespace BexoStatus {

struct FailedSendPacketException : RuntimeExceptionBase {
  using RuntimeExceptionBase::RuntimeExceptionBase;
};
FW_EXCEPTION(FailedOpenBexoNodeException, FailedSendPacketException, "Failed to open file handle on Bexo");
FW_EXCEPTION(FailedWritePacketException, FailedSendPacketException, "Failed to write packet to Bexo");
FW_EXCEPTION(FailedReadPacketException, FailedSendPacketException, "Failed to read packet from Bexo");

struct DataPacket {
  le16 size;
  le16 reserved;
  le16 type;
  le16 reserved_too;
  std::uint8_t data[102];
};
static_assert(sizeof(DataPacket) == 110);

/// Asks the controller for its status, through the first node that can be opened. Bytes that it doesn't send are 0.
DataPacket sendPacket();

// How the controller packs some of its values.
/// "9:5:7"
std::string toTime(std::uint32_t value);
/// "12/5/2020", the month first.
std::string toDate(std::uint32_t value);
/// "2.16"
std::string toFwVersion(std::uint16_t value);

}  // namespace BexoStatus
