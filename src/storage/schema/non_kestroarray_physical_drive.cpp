/*
 * Makes a drive's identity from its two handles: both become device texts, which are joined and
 * reduced to a checksum.
 */
#include "storage/schema/non_kestroarray_physical_drive.hpp"

#include <algorithm>
#include <array>

#include "base/attribute_names.hpp"
#include "base/checksum.hpp"
#include "storage/system/device_handle.hpp"

namespace Schema {

namespace {

std::string identifier_of(const std::string& handle, const std::string& nvmeHandle) {
  std::array<std::uint8_t, 1024> bytes{};
  std::string handles;
  for (const std::string& each : {handle, nvmeHandle})
    handles += Core::SysMod::toDeviceInfo(Core::SysMod::toPropertyTable(each));
  // At most 1023 characters are copied, so the last byte stays zero. The checksum covers the whole
  // buffer, zeros included, and text beyond the cut makes no difference.
  std::ranges::copy(handles.substr(0, bytes.size() - 1), bytes.begin());
  return std::to_string(checksum(bytes));
}

}  // namespace

NonKestroArrayPhysicalDrive::NonKestroArrayPhysicalDrive(const std::string& handle, const std::string& nvmeHandle)
    : Device(names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE),
      AskedDrive(handle),
      ConcreteCSMIDevice(handle),
      ConcreteNVMEDevice(nvmeHandle),
      identifier_(identifier_of(handle, nvmeHandle)) {}

}  // namespace Schema
