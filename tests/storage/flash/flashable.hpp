// A controller and the devices behind it that take firmware, after a full read of them.
#pragma once

#include "simulator/scsi_device.hpp"
#include "storage/common/conversion.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

struct Flashable {
  using Arguments = std::vector<std::pair<std::string_view, Core::AttributeValue>>;

  explicit Flashable(std::string_view lines = "controller\nenclosure\nenclosure-processor\nsas-drive\ntape-drive")
      : machine{lines}, root(told::read(machine)), read(machine->traffic.log().size()) {}

  /// The first of its type.
  template <class Device>
  Device& the() const {
    return *Core::findDown<Device>(*root).at(0);
  }
  Schema::ArrayController& controller() const { return the<Schema::ArrayController>(); }

  Core::OperationReturn perform(Core::Device& device, std::string_view name, const Arguments& arguments = {}) const {
    Core::DeviceOperation operation(name);
    for (const auto& [argument, value] : arguments) operation.SetArgument(argument, value);
    return device.perform(operation);
  }

  /// Since the devices were read: "controller 27 00 04 01 00 00 46 01 00 00".
  std::vector<std::string> sent() const {
    std::vector<std::string> commands;
    const auto log = machine->traffic.log();
    for (std::size_t i = read; i < log.size(); ++i)
      commands.push_back(log[i].device + " " + Conversion::arrayToString(log[i].block, " "));
    return commands;
  }

  const Machine machine;
  std::shared_ptr<Core::Device> root;
  std::size_t read;
};

/// Why the device doesn't offer the operation; empty when it does.
inline std::string refusal(Core::Device& device, std::string_view operation) {
  const auto reason = Core::operation(operation).filter.refusal(device);
  return reason ? reason->getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON) : "";
}
