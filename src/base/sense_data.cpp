#include "base/sense_data.hpp"

#include <algorithm>

SenseData SenseData::parse(std::span<const std::uint8_t> bytes) {
  std::array<std::uint8_t, 18> sense{};
  std::copy_n(bytes.begin(), std::min(bytes.size(), sense.size()), sense.begin());

  SenseData data;
  switch (sense[0] & 0x7F) {
    case 0x70:
    case 0x71:
      data = {static_cast<std::uint8_t>(sense[2] & 0x0F), sense[12], sense[13], {sense[15], sense[16], sense[17]}};
      break;
    case 0x72:
    case 0x73: {
      data = {static_cast<std::uint8_t>(sense[1] & 0x0F), sense[2], sense[3], {}};
      const bool key_specific_first = sense[7] != 0 && sense[8] == 0x02 && sense[9] == 0x06;
      if (key_specific_first) data.key_specific = {sense[12], sense[13], sense[14]};
      break;
    }
  }
  return data;
}

std::array<std::uint8_t, 18> SenseData::fixed() const {
  return {0x70, 0, key, 0, 0, 0, 0, 10, 0, 0, 0, 0, asc, ascq, 0, key_specific[0], key_specific[1], key_specific[2]};
}
