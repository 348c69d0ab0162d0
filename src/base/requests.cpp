#include "base/requests.hpp"

#include <bit>

namespace Interface::SysMod::Command {

std::array<std::uint8_t, 10> BMICRequest::cdb() const {
  struct Block {
    std::uint8_t operation;
    std::uint8_t driveLow;
    be32 index;
    std::uint8_t opcode;
    be16 length;
    std::uint8_t driveHigh;
  };
  const Block block{static_cast<std::uint8_t>(transferType == EnTransferType::In ? 0x26 : 0x27),
                    static_cast<std::uint8_t>(driveNumber),
                    index,
                    opcode,
                    static_cast<std::uint16_t>(blockCount ? blockCount : data.size()),
                    static_cast<std::uint8_t>(driveNumber >> 8)};
  return std::bit_cast<std::array<std::uint8_t, 10>>(block);
}

}  // namespace Interface::SysMod::Command
