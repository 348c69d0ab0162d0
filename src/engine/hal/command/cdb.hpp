// A SCSI command block. The functions of this folder make them: they refuse what a command's fields can't hold, so
// that nothing is sent that says something else than was meant.
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <source_location>
#include <span>
#include <string_view>
#include <vector>

#include "base/requests.hpp"
#include "engine/runtime/exception.hpp"

namespace hal {

using Interface::SysMod::Command::EnTransferType;

/// Which of the caller's bytes a command carries.
struct Segment {
  std::size_t offset = 0;
  std::size_t size = 0;

  bool operator==(const Segment&) const = default;
};

/// Long data, cut into parts of which only the last can be shorter.
inline std::vector<Segment> segments(std::size_t size, std::size_t most) {
  std::vector<Segment> parts;
  for (std::size_t offset = 0; offset < size; offset += most) parts.push_back({offset, std::min(most, size - offset)});
  return parts;
}

class CDB {
 public:
  FW_EXCEPTION(InvalidCDBParametersException, RuntimeExceptionBase, "CDB was created with invalid parameters");

  /// Each number gives its low byte.
  template <std::integral... Numbers>
  requires(sizeof...(Numbers) == 6 || sizeof...(Numbers) == 10 || sizeof...(Numbers) == 12 || sizeof...(Numbers) == 16)
      CDB(EnTransferType direction, const Segment& data, Numbers... bytes)
      : bytes_{static_cast<std::uint8_t>(bytes)...}, size_(sizeof...(bytes)), direction_(direction), data_(data) {}

  std::span<const std::uint8_t> get() const { return {bytes_.data(), size_}; }
  std::uint8_t opCode() const { return bytes_[0]; }
  EnTransferType direction() const { return direction_; }
  const Segment& segment() const { return data_; }

  /// Throws unless the parameters of a block are valid.
  static void require(bool valid, std::string_view otherwise,
                      std::source_location place = std::source_location::current()) {
    if (!valid) throw InvalidCDBParametersException(place) << otherwise;
  }

 private:
  std::array<std::uint8_t, 16> bytes_;
  std::size_t size_;
  EnTransferType direction_;
  Segment data_;
};

}  // namespace hal
