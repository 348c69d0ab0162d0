#include "simulator/adapter.hpp"

namespace simulator {

SasAttachment attachment_of(const Device& device) {
  payload::PHYSICAL_DRIVE_STATUS status{};
  device.describe(status);
  switch (status.bDeviceType) {
    case 1: return {0x10, 0x01};
    case 5: return {0x20, 0x02};
    default: return {0x10, 0x08};
  }
}

Device* Adapter::find(const SasAddress& address) const {
  for (Device* const device : attached_) {
    if (device->sas_address() == address) return device;
    const auto* const expander = dynamic_cast<Adapter*>(device);
    if (Device* const found = expander ? expander->find(address) : nullptr) return found;
  }
  return nullptr;
}

}  // namespace simulator
