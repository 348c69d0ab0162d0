#include "storage/system/listed_devices.hpp"

#include <algorithm>
#include <array>

#include "storage/system/command_gate.hpp"

namespace Core::SysMod {

using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

constexpr std::uint32_t list_timeout = 30;  // seconds

Reply<ListHeader> list_of(const Ask& ask, std::uint8_t opcode, std::uint8_t form) {
  struct Block {
    std::uint8_t opcode;
    std::uint8_t form;
    std::uint8_t others1[4]{};
    be32 length;
    std::uint8_t others2[2]{};
  };
  const auto report = [&](std::size_t length) {
    std::vector<std::uint8_t> list(length);
    const Block block{.opcode = opcode, .form = form, .length = static_cast<std::uint32_t>(length)};
    return ask(bytes_of(block), list) ? Reply<ListHeader>(std::move(list)) : Reply<ListHeader>();
  };
  constexpr std::size_t most = 0xFFFF;  // bytes that the native drivers bring at once
  const auto header = report(sizeof(ListHeader));
  return header->length == 0 ? header : report(std::min(most, header->length + sizeof(ListHeader)));
}

Reply<ListHeader> list_of(const std::string& controller, std::uint8_t opcode, std::uint8_t form, Patience& patience,
                          std::optional<unsigned> hidden) {
  const auto ask = [&](const std::vector<std::uint8_t>& block, std::span<std::uint8_t> buffer) {
    std::array<std::uint8_t, 32> sense{};
    SCSIRequest request{{.sense = sense}, EnTransferType::In, list_timeout, block, buffer};
    bool came = false;
    const Ending ending = patience.ask([&] {
      std::ranges::fill(buffer, 0);
      came = ProcessSCSICommand(controller, request, false, false) && request.good();
      if (!came) return ending_of(came, request);
      return request.rest != 0 ? Ending::doubtful : Ending::answered;  // no more was asked for than the list has
    });
    if (ending != Ending::answered && hidden) search_gaps::add(place_in_words(controller), *hidden);
    return came;
  };
  return list_of(ask, opcode, form);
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
