#include "storage/system/boot_records.hpp"

#include "base/driver_record.hpp"
#include "base/health_driver.hpp"
#include "host/host.hpp"

namespace Interface::SysMod::System {

namespace {

bool IsUEFISystemBIOS() {
  constexpr std::size_t nothing = 0;  // it only has to be there
  return host::machine().read_entry("/proc/efi/systab", nothing) ||
         host::machine().read_entry("/sys/firmware/efi/systab", nothing);
}

/// Null where there are none.
std::unique_ptr<host::DeviceNode> open_variables() {
  if (IsUEFISystemBIOS()) return nullptr;
  return host::machine().open_node(CROM_DEVICE, host::Access::read_write).item;
}

}  // namespace

bool IsLegacyEVSupported() { return open_variables() != nullptr; }

std::optional<std::vector<std::uint8_t>> ReadLegacyEV(std::string_view name) {
  const auto variables = open_variables();
  EV_IOCTL_STRUCT variable{.length = sizeof variable.data};
  name.copy(variable.name, sizeof variable.name - 1);
  if (!variables || variables->control(read_variable, driver_record(variable)) != 0) return std::nullopt;
  return std::vector(std::begin(variable.data), std::end(variable.data));
}

}  // namespace Interface::SysMod::System

namespace Core::SysMod::BootUtils {

std::optional<bool> IsBootController(std::uint8_t slot, std::uint32_t subsystemId) {
  const auto records = Interface::SysMod::System::ReadLegacyEV(boot_records);
  if (!records) return std::nullopt;
  const auto first = record_at<BootRecord>(*records);
  return first.slot == slot && first.subsystemId == subsystemId;
}

}  // namespace Core::SysMod::BootUtils
