// What the lists of an array controller have in common: that of its physical devices and that of its logical ones.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/reply.hpp"
#include "base/search_gaps.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/patience.hpp"

namespace Core::SysMod {

struct ListHeader {
  be32 length;  ///< of the entries, which follow it
  std::uint8_t form;
  std::uint8_t others[3];
};

/// Sends a command block and has the controller fill the buffer. False when it didn't.
using Ask = std::function<bool(std::vector<std::uint8_t> block, std::span<std::uint8_t> buffer)>;

/// The list that the command brings. Empty when the controller doesn't answer.
Reply<ListHeader> list_of(const Ask& ask, std::uint8_t opcode, std::uint8_t form);
/// `hidden`: what the search for devices misses without the list.
Reply<ListHeader> list_of(const std::string& controller, std::uint8_t opcode, std::uint8_t form, Patience& patience,
                          std::optional<unsigned> hidden);

/// What didn't come has the address of the controller itself, which no list holds.
template <MadeOfBytes Entry>
std::vector<Entry> entries_in(const Reply<ListHeader>& list) {
  std::vector<Entry> entries = list.records<Entry>(sizeof(ListHeader), list->length);
  std::erase_if(entries, [](const Entry& entry) { return record_at<LunAddress>(bytes_of(entry)) == LunAddress{}; });
  return entries;
}
template <MadeOfBytes Entry>
std::vector<Entry> entries_of(const std::string& controller, std::uint8_t opcode, std::uint8_t form, Patience& patience,
                              std::optional<unsigned> hidden = {}) {
  return entries_in<Entry>(list_of(controller, opcode, form, patience, hidden));
}

/// The handle of a device behind the controller, as far as the controller's own says where it is.
PropertyTable behind(const std::string& controller, std::uint16_t index);

}  // namespace Core::SysMod
