// A drive behind an array controller, which knows it by a number.
#pragma once

#include "storage/command/concrete_devices.hpp"
#include "storage/command/controller_traits.hpp"
#include "storage/core/device.hpp"
#include "storage/schema/bmic_forward_device.hpp"

namespace Schema {

class PhysicalDrive : public Core::Device,
                      public BMICForwardDevice,
                      public ConcreteSCSIDevice,
                      public ConcreteATADevice {
 public:
  /// The drive's role, as its discovery saw it. An array that is in the tree already lists the last two.
  enum EnDriveType { data, spare, unassigned, hbaMode, hbaModePending, dataOfArray, spareOfArray, unsupportedForRaid };

  PhysicalDrive(const std::string& handle, std::uint16_t number, EnDriveType type);

  std::uint16_t physicalDriveNumber() const { return number_; }
  /// So that a command about the drive can be made of the drive itself.
  operator PhysicalDriveAddress() const { return number_; }
  EnDriveType driveType() const { return driveType_; }

 private:
  std::string key() const override { return std::to_string(number_); }
  std::string toStringImpl() const override;
  void UpdateWith(const Core::Device& found) override;

  std::uint16_t number_;
  EnDriveType driveType_;
};

}  // namespace Schema
