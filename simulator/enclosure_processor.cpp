// The storage enclosure processor of a drive cage.
#include "simulator/devices.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

constexpr ScsiIdentity healthy{
    .peripheral_type = 0x0D, .device_type = 6, .vendor = "SIM BOX", .model = "CAGE8", .firmware = "1.00"};

}  // namespace

std::unique_ptr<Device> make_enclosure_processor(Declaration& declaration) {
  return std::make_unique<ScsiDevice>(declaration, healthy);
}

}  // namespace simulator
