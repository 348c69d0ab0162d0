/*
 * Sends one status request to the management controller and unpacks some values of its kind into
 * text. sendPacket stops at the first node that opens: if the exchange fails there, the exception
 * leaves and no other node is tried.
 */
#include "engine/service/bexo_status.hpp"

#include <array>
#include <cstddef>

#include "engine/runtime/extensions.hpp"
#include "host/host.hpp"

using Extensions::Container::join;

namespace BexoStatus {
namespace {

// The request is the header alone, 8 bytes, though the whole packet has 110.
constexpr std::uint16_t request_size = offsetof(DataPacket, data);
constexpr std::uint16_t status_request = 2;

DataPacket exchange(host::DeviceNode& node, const std::string& path) {
  const auto request = bytes_of(DataPacket{.size = request_size, .type = status_request});
  const std::string whole = "/" + std::to_string(request_size) + " bytes to " + path;
  if (const std::size_t count = node.write({request.data(), request_size}); count != request_size)
    throw FailedWritePacketException() << "Wrote " << count << whole;
  std::uint8_t reply[sizeof(DataPacket)];
  const std::size_t count = node.read(reply);
  if (count == 0) throw FailedReadPacketException() << "Read " << count << whole;
  return record_at<DataPacket>({reply, count});
}

unsigned bits(std::uint32_t value, int lowest, int count) { return value >> lowest & ((1u << count) - 1); }

}  // namespace

DataPacket sendPacket() {
  const host::Asking asked("the management controller");
  const std::string nodes = "/dev/qnbexo";
  for (const std::string& name : host::machine().list_entries(nodes)) {
    const std::string path = nodes + "/" + name;
    if (const auto node = host::machine().open_node(path, host::Access::read_write).item) return exchange(*node, path);
  }
  throw FailedOpenBexoNodeException();
}

// 37191 is 9 * 4096 + 5 * 64 + 7 and gives 9:5:7, without padding.
std::string toTime(std::uint32_t value) {
  return join(std::array{bits(value, 12, 5), bits(value, 6, 6), bits(value, 0, 6)}, ":");
}

// The year takes six bits and counts from 1990, so 30 is 2020 and 2053 is the last. The lowest 17
// bits, where toTime looks, are ignored.
std::string toDate(std::uint32_t value) {
  return join(std::array{bits(value, 22, 4), bits(value, 17, 5), 1990 + bits(value, 26, 6)}, "/");
}

std::string toFwVersion(std::uint16_t value) { return join(std::array{value >> 8, value & 0xFF}, "."); }

}  // namespace BexoStatus
