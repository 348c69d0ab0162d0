/*
 * Answers questions about a drive from its plain record, through a small table of names and
 * values, and throws for a name outside it.
 */
#include "engine/direct/direct_device.hpp"

std::string DirectDevice::Record::getAttribute(const std::string&, std::string_view name) {
  const std::pair<std::string_view, std::string_view> told[] = {
      {names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE},
      {names::ATTR_NAME_FIRMWARE_REVISION, drive_.firmware},
      {names::ATTR_NAME_SERIAL_NUMBER, drive_.serial_number},
      {names::ATTR_NAME_INTERFACE, drive_.interface()},
      {names::PhysicalDriveAttrVendor, names::PhysicalDriveAttrVendorValueQN},
      {names::ATTR_NAME_DRIVE_MODEL, drive_.tree_model},
  };
  // An empty value is returned like any other; a missing name is what throws.
  for (const auto& [attribute, value] : told)
    if (name == attribute) return std::string(value);
  throw UntoldException() << " its " << name;
}
