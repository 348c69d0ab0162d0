// The boxes that drives sit in, and what else is in them.
#pragma once

#include <vector>

#include "storage/schema/attached_device.hpp"
#include "storage/schema/drive_map.hpp"

namespace Schema {

/// A box: the index by which its controller is asked about it, and the numbers of the drives in it.
struct DriveCageLocation {
  std::uint8_t boxIndex;
  DriveMap installedDrives;
};

/// What hangs on one expander behind a host bus adapter, by the handles.
struct ExpanderContent {
  std::string processor;
  std::vector<std::string> drives;
};

class StorageEnclosure : public AttachedDevice {
 public:
  /// What is no plain text in the identifier, which tells enclosures apart, is replaced by a checksum.
  StorageEnclosure(std::uint8_t box, std::string_view serialNumber, const std::string& uniqueIdentifier);

  /// Each becomes a cage.
  void AddDriveCageLocation(DriveCageLocation location) { locations_.push_back(std::move(location)); }
  const std::vector<DriveCageLocation>& driveCageLocationList() const { return locations_; }

  /// Empty behind a RAID controller.
  ExpanderContent onExpander;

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
class SEP : public ListedDevice {
 public:
  explicit SEP(const std::string& handle, const std::string& sasAddress = "")
      : ListedDevice(names::ATTR_VALUE_TYPE_SEP, "S", handle, sasAddress) {}
};

class Expander : public ListedDevice {
 public:
  explicit Expander(const std::string& handle) : ListedDevice(names::ATTR_VALUE_TYPE_EXPANDER, "E", handle) {}
};

}  // namespace Schema
