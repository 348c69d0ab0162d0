// The devices behind an array controller, as it lists them: each has a handle by which SCSI commands reach it.
//
//   const PhysicalDeviceIterator devices(controller.handle(), patience);
//   for (const std::string& handle : devices.ofType(ENCLOSURE_PROCESSOR)) ...
//   const std::string drive = devices.find(17);
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "storage/system/patience.hpp"

/// A controller can list other kinds, too.
enum EnPhysicalDeviceType : std::uint8_t {
  PHYSICAL_DRIVE = 0,
  TAPE_DRIVE = 1,
  EXPANDER = 5,
  ENCLOSURE_PROCESSOR = 6,
  EXTERNAL_ARRAY_CONTROLLER = 7,
};

class PhysicalDeviceIterator {
 public:
  PhysicalDeviceIterator() = default;
  /// Asks the controller. One that doesn't answer has no devices.
  PhysicalDeviceIterator(const std::string& controller, Core::SysMod::Patience& patience);

  /// In the controller's order.
  const std::vector<std::string>& ofType(EnPhysicalDeviceType type) const;

  /// The device that the controller knows by this number. One that it doesn't list has a handle without a road to it.
  std::string find(std::uint16_t index) const;

 private:
  std::string controller_;
  std::map<std::uint8_t, std::vector<std::string>> by_type_;
  std::map<std::uint16_t, std::string> by_index_;
};
