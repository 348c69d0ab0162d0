// A SAS drive: all it does is what every SCSI device does.
#include "simulator/devices.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

constexpr ScsiIdentity healthy{.peripheral_type = 0x00,
                               .device_type = 2,
                               .vendor = "SIMULATE",
                               .model = "SAS900",
                               .firmware = "SA01",
                               .rpm = 10000,
                               .capacity = 900'185'481'216,
                               .phys = 2};

}  // namespace

std::unique_ptr<Device> make_sas_drive(Declaration& declaration) {
  return std::make_unique<ScsiDevice>(declaration, healthy);
}

}  // namespace simulator
