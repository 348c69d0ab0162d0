// What the lists of an array controller have in common: that of its physical devices and that of its logical ones.
#pragma once

#include <string>

#include "base/bytes.hpp"
#include "storage/system/device_handle.hpp"

namespace Core::SysMod {

/// The entries of the list that the command brings, one after the other. Empty when the controller doesn't answer.
std::vector<std::uint8_t> list_of(const std::string& controller, std::uint8_t opcode, std::uint8_t form);
template <MadeOfBytes Entry>
std::vector<Entry> entries_of(const std::string& controller, std::uint8_t opcode, std::uint8_t form) {
  const std::vector<std::uint8_t> list = list_of(controller, opcode, form);
  std::vector<Entry> entries;
  for (std::size_t at = 0; at + sizeof(Entry) <= list.size(); at += sizeof(Entry))
    entries.push_back(record_at<Entry>(list, at));
  return entries;
}

/// The handle of a device behind the controller, as far as the controller's own says where it is.
PropertyTable behind(const std::string& controller, std::uint16_t index);

}  // namespace Core::SysMod
