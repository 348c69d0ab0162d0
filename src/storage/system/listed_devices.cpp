#include "storage/system/listed_devices.hpp"

#include "storage/system/command_cache.hpp"

namespace Core::SysMod {

namespace {

using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

struct Header {
  be32 length;  ///< of the entries
  std::uint8_t unread[4];
};

/// Up to `size` bytes; nothing when the controller doesn't answer.
std::vector<std::uint8_t> report(const std::string& controller, std::uint8_t opcode, std::uint8_t form,
                                 std::size_t size) {
  std::vector<std::uint8_t> data(size);
  const be32 length = static_cast<std::uint32_t>(size);
  std::vector<std::uint8_t> block = {opcode, form, 0, 0, 0, 0};
  for (const std::uint8_t byte : bytes_of(length)) block.push_back(byte);
  block.resize(12);
  SCSIRequest request;
  request.transferType = EnTransferType::In;
  request.timeout = 30;
  request.cdb = block;
  request.data = data;
  if (!ProcessSCSICommand(controller, request, false, false) || !request.good()) data.clear();
  return data;
}

}  // namespace

std::vector<std::uint8_t> list_of(const std::string& controller, std::uint8_t opcode, std::uint8_t form) {
  constexpr std::size_t most = 0xFFFF;  // bytes that the native drivers bring at once
  const auto length = record_at<Header>(report(controller, opcode, form, sizeof(Header))).length.value();
  if (length == 0) return {};
  std::vector<std::uint8_t> list =
      report(controller, opcode, form, std::min<std::size_t>(most, std::size_t{length} + sizeof(Header)));
  list.resize(std::min<std::size_t>(list.size(), std::size_t{record_at<Header>(list).length} + sizeof(Header)));
  list.erase(list.begin(), list.begin() + std::min<std::ptrdiff_t>(std::ssize(list), sizeof(Header)));
  return list;
}

PropertyTable behind(const std::string& controller, std::uint16_t index) {
  const PropertyTable above = toPropertyTable(controller);
  PropertyTable device;
  for (const DeviceField same : {DeviceField::unique_key, DeviceField::node}) device[same] = above[same];
  device[DeviceField::device_index] = std::to_string(index);
  device[DeviceField::parent_address] = above[DeviceField::address];
  return device;
}

}  // namespace Core::SysMod
