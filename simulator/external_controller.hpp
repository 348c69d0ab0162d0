// A RAID controller in a box elsewhere, which a controller of the host reaches. It offers the host one volume.
#pragma once

#include "simulator/scsi_device.hpp"

namespace simulator {

class ExternalController : public ScsiDevice {
 public:
  explicit ExternalController(Declaration& declaration);

  Answer execute(const Command& command) override;

  /// The volume's identifier. Boxes with the same serial number are one, wired to several controllers.
  std::array<std::uint8_t, 16> volume() const;

  const std::uint8_t box;
};

}  // namespace simulator
