// Where a controller's replies have their sets of drives, a bit for each, and their tables with an entry for each. One
// for few drives has a field for them. One for more has them behind the reply's own fields, and says where.
#pragma once

#include <span>

#include "base/payloads.hpp"

namespace simulator {

/// As many as a controller for few drives can have.
constexpr std::uint16_t few_drives = 128;

/// The room for a set or table. `place` is where it begins behind the reply's own fields.
template <class Payload, std::size_t Size>
std::span<std::uint8_t> room_for_drives(std::uint16_t max_drives, Payload& reply, std::uint8_t (Payload::*field)[Size],
                                        le16 Payload::*offset, std::size_t place) {
  if (max_drives <= few_drives) return reply.*field;
  reply.*offset = static_cast<std::uint16_t>(place);
  return std::span(reinterpret_cast<std::uint8_t*>(&reply), sizeof reply).subspan(place);
}

inline void insert(std::span<std::uint8_t> set, std::size_t drive) {
  set[drive / 8] |= static_cast<std::uint8_t>(1 << drive % 8);
}

}  // namespace simulator
