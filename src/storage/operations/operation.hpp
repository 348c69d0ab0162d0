// What operations are made of. This is a whole one, and the catalogue names it:
//
//   #include "storage/operations/operation.hpp"
//   ...
//   void read_extended_data(Schema::PhysicalDrive& drive) { ask<ExtendedDriveDataTrait>(drive, oem_rules); }
//
//   const Core::OperationRows rows = {{names::OPERATION_READ_EXTENDED_INFO, Kind::read, on<read_extended_data>}};
#pragma once

#include <cstddef>
#include <type_traits>

#include "storage/command/controller_command.hpp"
#include "storage/command/device_command_return.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/publisher.hpp"

namespace Operations {

using Core::DeviceOperation;
using Core::EnTypeModifier;
using Core::Kind;
using Core::on;
using Core::OperationReturn;
using DeviceCommandReturn::executeCommand;

/// The device's own address where the command is about one device of those behind a controller.
template <class Address, class Device>
Address address_of(const Device& device) {
  if constexpr (std::is_convertible_v<const Device&, Address>)
    return device;
  else
    return Address();
}

/// Asks a device by a controller command, and publishes the answer by the rules. Without an answer their attributes are
/// gone. When the result already holds a failure nothing is sent, so that of several questions none follows the first
/// that failed.
template <class Trait, class Device, std::size_t Count>
bool ask(Device& device, const Core::Rule<typename Trait::Payload> (&rules)[Count], OperationReturn& result) {
  Core::clear(device, rules);
  SenseControllerCommand<Trait> command(address_of<typename Trait::Address>(device));
  if (!executeCommand(command, device, result)) return false;
  Core::publish(device, *command.result(), rules);
  return true;
}

/// A question by itself.
template <class Trait, class Device, std::size_t Count>
OperationReturn ask(Device& device, const Core::Rule<typename Trait::Payload> (&rules)[Count]) {
  OperationReturn result;
  ask<Trait>(device, rules, result);
  return result;
}

}  // namespace Operations
