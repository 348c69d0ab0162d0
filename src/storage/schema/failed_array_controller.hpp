// A RAID controller that was found but can't be used: its attributes tell why.
#pragma once

#include "storage/core/device.hpp"

namespace Schema {

class FailedArrayController : public Core::Device {
 public:
  explicit FailedArrayController(std::string uniqueId)
      : Device(names::ATTR_VALUE_TYPE_FAILED_ARRAY_CONTROLLER, copy_of<FailedArrayController>),
        uniqueId_(std::move(uniqueId)) {}

 private:
  std::string key() const override { return uniqueId_; }
  std::string toStringImpl() const override { return "FAC:" + uniqueId_; }

  std::string uniqueId_;
};

}  // namespace Schema
