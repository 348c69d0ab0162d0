// What hangs on a storage system and is known there by a key: its id is that of the system with the key behind it,
// whatever lies between the two.
//
//   class Port : public AttachedDevice {
//    public:
//     explicit Port(std::uint16_t number) : AttachedDevice(names::ATTR_VALUE_TYPE_PORT, "Port", std::to_string(number))
//     {}
//   };
#pragma once

#include "storage/core/device.hpp"
#include "storage/schema/bmic_forward_device.hpp"

namespace Schema {

class AttachedDevice : public Core::Device, public BMICForwardDevice {
 protected:
  AttachedDevice(std::string_view type, std::string_view tag, std::string key)
      : Device(type), tag_(tag), key_(std::move(key)) {}

  std::string key() const final { return key_; }
  /// Only what the last discovery told counts, and what is read after it. The road to the device can have changed, too.
  void UpdateWith(const Core::Device& found) override;

 private:
  std::string toStringImpl() const override;

  const std::string_view tag_;
  const std::string key_;
};

}  // namespace Schema
