// Devices below an array controller take controller commands, too: they hand them to their parent, and so up to the
// controller. Without one above them nothing is sent.
#pragma once

#include "storage/command/command.hpp"

class BMICForwardDevice : public BMICDevice {
 public:
  bool sendBMICCommand(BmicCommand& command) override;
  std::uint16_t maxLogicalUnits() const override;
  std::uint16_t maxPhysicalUnits() const override;
  std::uint32_t readSizeFromCacheFor(std::uint8_t opcode) const override;
  void WriteSizeToCacheFor(std::uint8_t opcode, std::uint32_t size) override;
  unsigned vainWaits() const override;
  void setVainWaits(unsigned count) override;
};
