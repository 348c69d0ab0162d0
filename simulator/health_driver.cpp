// The health driver, which reads the variables of a BIOS.
#include "base/health_driver.hpp"

#include "base/text.hpp"
#include "simulator/device_node.hpp"
#include "simulator/driver.hpp"

namespace simulator {

Control health_node(const KestroArray& controller, std::uint8_t slot, Traffic& traffic) {
  return [&controller, slot, &traffic](unsigned long request, const host::Record& record) {
    auto variable = record_at<EV_IOCTL_STRUCT>(record.bytes);
    if (request != read_variable || record.bytes.size() != sizeof variable || field_text(variable.name) != boot_records)
      return EINVAL;
    const KestroArray::PciIdentity& pci = controller.pci();
    const BootRecord first{pci.subsystem_vendor * 0x10000u + pci.subsystem_device, slot};
    const auto answer = traffic.pass(controller, request, bytes_of(first));
    if (const int error = ioctl_error(answer)) return error;
    if (!put(*answer, variable.data)) return EIO;
    variable.length = static_cast<std::uint32_t>(answer->data.size());
    write(record, variable);
    return 0;
  };
}

}  // namespace simulator
