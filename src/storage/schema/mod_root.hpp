// The root of the storage library's tree of devices. It stands for no hardware: what is discovered first hangs below
// it.
#pragma once

#include "storage/core/device.hpp"

namespace Schema {

class ModRoot : public Core::Device {
 public:
  ModRoot();

 private:
  std::string key() const override { return name_; }
  std::string toStringImpl() const override { return name_; }

  std::string name_;
};

}  // namespace Schema

namespace Core::DeviceFactory {

/// The one root of the process. The catalogue is filled before the first call.
std::shared_ptr<Device> pRoot();

}  // namespace Core::DeviceFactory
