// What a RAID controller makes of its drives. Drives that hold data of the same logical drives are an array, and the
// logical drives hang below it.
#pragma once

#include "storage/schema/attached_device.hpp"
#include "storage/schema/drive_map.hpp"

namespace Schema {

class Array : public Core::Device, public BMICForwardDevice {
 public:
  struct Drives {
    DriveMap logical;  ///< none in an array that was set up, but not used yet
    DriveMap data, spare;
    DriveMap transientData;  ///< they held data until the layout of a logical drive was changed
  };

  /// The number is the array's place among those of its controller, and can change.
  Array(std::uint16_t number, Drives drives);

  const Drives& drives() const { return drives_; }

 private:
  std::string key() const override { return ""; }
  /// One with the same data drives, or with the same logical drives and at least one of its data drives.
  bool isSame(const Core::Device& known) const override;
  std::string toStringImpl() const override;
  void UpdateWith(const Core::Device& found) override;

  std::uint16_t number_;
  Drives drives_;
};

/// A disk that the host sees, made of an array's drives.
class LogicalDrive : public AttachedDevice, public ConcreteSCSIDevice, public ConcreteLogicalIODevice {
 public:
  LogicalDrive(std::uint16_t number, const std::string& handle);

  std::uint16_t logicalDriveNumber() const { return number_; }
  /// So that a command about the logical drive can be made of the drive itself.
  operator LogicalDriveAddress() const { return number_; }

 private:
  void UpdateWith(const Core::Device& found) override;

  const std::uint16_t number_;
};

/// Those of a logical drive's drives that belong together.
class DriveGroup : public AttachedDevice {
 public:
  const DriveMap& drives() const { return drives_; }

 protected:
  DriveGroup(std::string_view type, std::string_view tag, std::uint8_t number, DriveMap drives)
      : AttachedDevice(type, tag, std::to_string(number)), drives_(std::move(drives)) {}

 private:
  std::shared_ptr<Core::Device> owner() const override { return pParent(); }
  void UpdateWith(const Core::Device& found) override;

  DriveMap drives_;
};

/// They hold one copy of the data.
class MirrorGroup : public DriveGroup {
 public:
  MirrorGroup(std::uint8_t number, DriveMap drives)
      : DriveGroup(names::ATTR_VALUE_TYPE_MIRROR_GROUP, "MG", number, std::move(drives)) {
    Publish(names::ATTR_NAME_MIRROR_GROUP_NUMBER, number);
  }
};

/// They can stand in for each other: what one of them holds follows from the others.
class ParityGroup : public DriveGroup {
 public:
  ParityGroup(std::uint8_t number, DriveMap drives)
      : DriveGroup(names::ATTR_VALUE_TYPE_PARITY_GROUP, "PG", number, std::move(drives)) {
    Publish(names::ATTR_NAME_PARITY_GROUP_NUMBER, number);
  }
};

}  // namespace Schema
