// What hangs on a storage system and is known there by a key: its id is that of the system with the key behind it,
// whatever lies between the two. A type whose keys only tell its devices apart below something else has another owner.
//
//   class Port : public AttachedDevice {
//    public:
//     explicit Port(std::uint16_t number) : AttachedDevice(names::ATTR_VALUE_TYPE_PORT, "Port", std::to_string(number))
//     {}
//   };
#pragma once

#include "storage/command/concrete_devices.hpp"
#include "storage/command/controller_traits.hpp"
#include "storage/core/device.hpp"
#include "storage/schema/bmic_forward_device.hpp"

namespace Schema {

class AttachedDevice : public Core::Device, public BMICForwardDevice {
 protected:
  AttachedDevice(std::string_view type, std::string_view tag, std::string key)
      : Device(type), tag_(tag), key_(std::move(key)) {}

  std::string key() const final { return key_; }
  /// Only what the last discovery told counts, and what is read after it.
  void UpdateWith(const Core::Device& /*found*/) override { Clear(); }

 private:
  /// Whose id the device's begins with. Null for a device that is known by its key alone.
  virtual std::shared_ptr<Core::Device> owner() const;
  std::string toStringImpl() const final;

  const std::string_view tag_;
  const std::string key_;
};

/// One that its controller lists, by a handle in which its number stands. It takes SCSI commands.
class ListedDevice : public AttachedDevice, public ConcreteSCSIDevice {
 public:
  std::uint16_t bmicIndex() const;
  operator PhysicalDriveAddress() const { return bmicIndex(); }

 protected:
  /// Without a key it is known by its number.
  ListedDevice(std::string_view type, std::string_view tag, const std::string& handle, const std::string& key = "");

 private:
  void UpdateWith(const Core::Device& found) override;
};

}  // namespace Schema
