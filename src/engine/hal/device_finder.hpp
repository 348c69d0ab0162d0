// Searches the tree for devices by what their attributes say.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/hal/device_base.hpp"

namespace hal {

/// Finds the devices that have all of the values, one for an attribute.
///
///   DeviceBase::AndDeviceFinder drives;
///   drives.add(names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, true);
///   controller.find(drives).size();
class DeviceBase::DeviceFinder {
 public:
  FW_EXCEPTION(InvalidFinderAttributeNameException, RuntimeExceptionBase,
               "Invalid search parameter for attribute name");
  FW_EXCEPTION(EmptyMatcherListException, RuntimeExceptionBase, "Searching without any matchers");
  FW_EXCEPTION(DuplicateMatcherException, RuntimeExceptionBase, "Tried to add matcher already registered with finder");

  DeviceFinder() = default;

  /// Asks for a value, in exactly this case or in any. The empty value finds devices that lack the attribute.
  void add(std::string_view name, std::string_view value, bool exact);
  bool deviceMatches(const DeviceBase& device) const;

 protected:
  explicit DeviceFinder(bool any) : any_(any) {}

 private:
  struct Value {
    std::string text;
    bool exact;
  };

  /// By attribute, so that each is read once for a device.
  std::map<std::string, std::vector<Value>, std::less<>> matchers_;
  bool any_ = false;
};

/// Finds the devices that have one of the values. An attribute can have several.
class DeviceBase::OrDeviceFinder : public DeviceFinder {
 public:
  OrDeviceFinder() : DeviceFinder(true) {}
};

}  // namespace hal
