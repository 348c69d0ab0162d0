// A SAS drive: all it does is what every SCSI device does.
#include "simulator/devices.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

constexpr ScsiIdentity healthy{
    .peripheral_type = 0x00, .device_type = 2, .vendor = "SIMULATE", .model = "SAS900", .firmware = "SA01"};

class SasDrive : public ScsiDevice {
 public:
  explicit SasDrive(Declaration& declaration) : ScsiDevice(declaration, healthy) {}

  void describe(payload::PHYSICAL_DRIVE_STATUS& status) const override {
    ScsiDevice::describe(status);
    status.wLogicalBlockSize = 512;
    status.dwRPM = 10000;
  }
};

}  // namespace

std::unique_ptr<Device> make_sas_drive(Declaration& declaration) { return std::make_unique<SasDrive>(declaration); }

}  // namespace simulator
