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
  auto drive = std::make_unique<ScsiDevice>(declaration, healthy);
  constexpr std::uint8_t percent_used = 1, hours = 100;
  drive->logs = {{0x1100, {0x11, 0, 0, 8, 0, 1, 3, 4, 0, 0, 0, percent_used}},
                 {0x1500, {0x15, 0, 0, 16, 0, 0, 3, 12, 0, 0, hours * 60 / 256, hours * 60 % 256}}};
  return drive;
}

}  // namespace simulator
