// Commands to the first controller's devices, sent as the engine sends them: through the native driver.
#pragma once

#include "base/native_raid_driver.hpp"
#include "base/payloads.hpp"
#include "base/reply.hpp"
#include "base/sense_data.hpp"

namespace controller {

using Interface::SysMod::Command::EnTransferType;

/// What came back for one command.
struct Result {
  bool sent = false;
  bool good = false;
  std::uint8_t status = 0;
  SenseData sense;
  std::vector<std::uint8_t> data;
};

using Lun = LunAddress;

/// The address of a device behind the controller.
Lun lun(std::uint8_t number);

Result receive(std::span<const std::uint8_t> block, std::size_t wanted, const Lun& lun = {});
Result send(std::span<const std::uint8_t> block, std::span<const std::uint8_t> data, const Lun& lun = {});

/// The blocks of BMIC commands.
std::array<std::uint8_t, 10> sense_block(std::uint8_t opcode, std::size_t wanted, std::uint32_t index = 0);
std::array<std::uint8_t, 10> set_block(std::uint8_t opcode, std::size_t length = 0, std::uint32_t index = 0);

Result identify();

}  // namespace controller
