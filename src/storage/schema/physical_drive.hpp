// The drives behind an array controller, which knows each by a number.
#pragma once

#include "storage/schema/asked_drive.hpp"
#include "storage/schema/attached_device.hpp"

namespace Schema {

class PhysicalDrive : public AttachedDevice, public AskedDrive {
 public:
  /// The drive's role, as its discovery saw it. The last two but one belong to an array without logical drives.
  enum EnDriveType { data, spare, unassigned, hbaMode, hbaModePending, dataOfArray, spareOfArray, unsupportedForRaid };

  PhysicalDrive(const std::string& handle, std::uint16_t number, EnDriveType type);

  std::uint16_t physicalDriveNumber() const { return number_; }
  /// So that a command about the drive can be made of the drive itself.
  operator PhysicalDriveAddress() const { return number_; }
  EnDriveType driveType() const { return driveType_; }
  /// As its discovery saw it: a read that says otherwise does so until the next one.
  void publishType();
  /// Its type stays that, whatever else speaks for another.
  bool isInArray() const {
    return driveType_ == data || driveType_ == spare || driveType_ == dataOfArray || driveType_ == spareOfArray;
  }

  Core::Device& device() override { return *this; }

 private:
  void UpdateWith(const Core::Device& found) override;

  const std::uint16_t number_;
  EnDriveType driveType_;
};

/// Tapes, and other devices that are no disks.
class TapeDrive : public ListedDevice {
 public:
  explicit TapeDrive(const std::string& handle) : ListedDevice(names::ATTR_VALUE_TYPE_TAPE_DRIVE, "TD", handle) {}
};

}  // namespace Schema
