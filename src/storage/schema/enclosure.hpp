// The boxes that drives sit in, and what else is in them.
#pragma once

#include <vector>

#include "storage/command/concrete_devices.hpp"
#include "storage/command/controller_traits.hpp"
#include "storage/schema/attached_device.hpp"
#include "storage/schema/drive_map.hpp"

namespace Schema {

class StorageEnclosure : public AttachedDevice {
 public:
  /// What is no plain text in the identifier, which tells enclosures apart, is replaced by a checksum.
  StorageEnclosure(std::uint8_t box, std::string_view serialNumber, const std::string& uniqueIdentifier);

  /// Where its controller finds one of its cages: the index by which it is asked about the box.
  void AddDriveCageLocation(std::uint8_t boxIndex) { locations_.push_back(boxIndex); }
  const std::vector<std::uint8_t>& driveCageLocationList() const { return locations_; }

 private:
  void UpdateWith(const Core::Device& found) override;

  std::vector<std::uint8_t> locations_;
};

/// A group of bays.
class DriveCage : public AttachedDevice {
 public:
  DriveCage(std::uint8_t boxIndex, const std::string& port, DriveMap installedDrives);

  /// By their numbers.
  const DriveMap& installedDriveList() const { return installedDrives_; }

 private:
  void UpdateWith(const Core::Device& found) override;

  DriveMap installedDrives_;
};

/// A storage enclosure processor.
class SEP : public AttachedDevice, public ConcreteSCSIDevice {
 public:
  /// Without an address it is known by the number that its controller gives it.
  explicit SEP(const std::string& handle, const std::string& sasAddress = "");

  std::uint16_t bmicIndex() const { return number_; }
  operator PhysicalDriveAddress() const { return number_; }

 private:
  const std::uint16_t number_;
};

class Expander : public AttachedDevice, public ConcreteSCSIDevice {
 public:
  explicit Expander(const std::string& handle);

  std::uint16_t bmicIndex() const { return number_; }
  operator PhysicalDriveAddress() const { return number_; }

 private:
  const std::uint16_t number_;
};

}  // namespace Schema
