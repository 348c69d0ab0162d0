#include "storage/command/ata_commands.hpp"

#include <utility>

bool ATATextsInOrder::sendCommand(ATADevice& device) {
  if (!ATACommand::sendCommand(device)) return false;
  const auto data = Request().data;
  for (const auto& [begin, end] : {std::pair{20u, 40u}, {46u, 94u}, {216u, 224u}})
    for (std::size_t i = begin; i < end; i += 2) std::swap(data[i], data[i + 1]);
  return true;
}

ATAIdentify::ATAIdentify() : Query(512) { Request().current = {0, 0, 0, 0, 0, 0, 0xEC}; }

ATAGetSanitizeStatus::ATAGetSanitizeStatus(std::uint8_t count) { Request().current = {0, count, 0, 0, 0, 0, 0xB4}; }
