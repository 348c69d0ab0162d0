// A device that others hang on.
#pragma once

#include <vector>

#include "simulator/device.hpp"

namespace simulator {

/// How a device shows on the phy that it is attached to.
struct SasAttachment {
  std::uint8_t type;       ///< 10h end device, 20h expander
  std::uint8_t protocols;  ///< 01h SATA, 02h SMP, 08h SSP
};
SasAttachment attachment_of(const Device& device);

class Adapter : public Device {
 public:
  using Device::Device;

  virtual void attach(Device& device) { attached_.push_back(&device); }

  /// The device with the address here or further down; null when there is none.
  Device* find(const SasAddress& address) const;

 protected:
  std::vector<Device*> attached_;
};

}  // namespace simulator
