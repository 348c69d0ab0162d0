// Small parts of the machine, which are little more than their identity: whoever finds them says the rest by
// attributes.
#pragma once

#include "storage/schema/attached_device.hpp"

namespace Schema {

/// A connector of a controller.
class Port : public AttachedDevice {
 public:
  explicit Port(std::uint16_t number)
      : AttachedDevice(names::ATTR_VALUE_TYPE_PORT, "Port", std::to_string(number)), number_(number) {}

  std::uint16_t portNumber() const { return number_; }

 private:
  const std::uint16_t number_;
};

/// It measures a controller's temperature.
class Sensor : public AttachedDevice {
 public:
  explicit Sensor(std::uint16_t number)
      : AttachedDevice(names::ATTR_VALUE_TYPE_SENSOR, "Sensor", std::to_string(number)) {}
};

/// What a controller does in the background.
class Tasks : public AttachedDevice {
 public:
  explicit Tasks(const std::string& name) : AttachedDevice(names::ATTR_VALUE_TYPE_TASK, "Task", name) {}
};

/// One end of a SAS link, below the device that has it.
class Phy : public AttachedDevice {
 public:
  explicit Phy(std::uint16_t index) : AttachedDevice(names::ATTR_VALUE_TYPE_PHY, "PY", std::to_string(index)) {
    Publish(names::ATTR_NAME_PHY_NUMBER, index);
  }

 private:
  std::shared_ptr<Core::Device> owner() const override { return pParent(); }
};

/// The machine itself, by the name of the product.
class Server : public AttachedDevice {
 public:
  explicit Server(const std::string& product) : AttachedDevice(names::ATTR_VALUE_TYPE_SERVER, "SERVER", product) {}

 private:
  std::shared_ptr<Core::Device> owner() const override { return nullptr; }
};

/// One of its slots, by the name that it gives it.
class Slot : public AttachedDevice {
 public:
  explicit Slot(const std::string& designation) : AttachedDevice(names::ATTR_VALUE_TYPE_SLOT, "Slot", designation) {}

 private:
  std::shared_ptr<Core::Device> owner() const override { return nullptr; }
};

}  // namespace Schema
