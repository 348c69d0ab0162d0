// More forms in which devices tell of themselves. Those that a run needs stand in common/conversion.hpp.
#pragma once

#include <array>
#include <optional>

#include "storage/common/conversion.hpp"

namespace Conversion {

/// "2021-03-05" of 0x07E50305.
std::string dateToString(std::uint32_t date);

/// "00:1B:2C:3D:4E:5F".
inline std::string MacToString(std::span<const std::uint8_t, 6> address) { return arrayToString(address, ":"); }

/// The address that toIpV4String wrote; none for any other text.
std::optional<std::array<std::uint8_t, 4>> ipToNumber(std::string_view text);

}  // namespace Conversion
