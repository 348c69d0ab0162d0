// The boxes that drives sit in, and what else is in them.
#pragma once

#include <vector>

#include "storage/command/concrete_devices.hpp"
#include "storage/command/controller_traits.hpp"
#include "storage/schema/attached_device.hpp"
#include "storage/schema/drive_map.hpp"

namespace Schema {

/// A box: the index by which its controller is asked about it, and the numbers of the drives in it.
struct DriveCageLocation {
  std::uint8_t boxIndex;
  DriveMap installedDrives;
};

class StorageEnclosure : public AttachedDevice {
 public:
  /// What is no plain text in the identifier, which tells enclosures apart, is replaced by a checksum.
  StorageEnclosure(std::uint8_t box, std::string_view serialNumber, const std::string& uniqueIdentifier);

  /// Each becomes a cage.
  void AddDriveCageLocation(DriveCageLocation location) { locations_.push_back(std::move(location)); }
  const std::vector<DriveCageLocation>& driveCageLocationList() const { return locations_; }

 private:
  void UpdateWith(const Core::Device& found) override;

  std::vector<DriveCageLocation> locations_;
};

/// A group of bays.
class DriveCage : public AttachedDevice {
 public:
  DriveCage(DriveCageLocation location, std::string_view port);

  const DriveCageLocation& location() const { return location_; }

 private:
  void UpdateWith(const Core::Device& found) override;

  DriveCageLocation location_;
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
