// What operations are made of. This is a whole one, and the catalogue names it:
//
//   #include "storage/operations/operation.hpp"
//   ...
//   void read_extended_data(Schema::PhysicalDrive& drive) {
//     if (Schema::controllerHas(drive, names::ATTR_NAME_EXTENDED_DRIVE_DATA_SUPPORTED))
//       ask<ExtendedDriveDataTrait>(drive, oem_rules);
//   }
//
//   const Core::OperationRows rows = {{names::OPERATION_READ_EXTENDED_INFO, Kind::read, on<read_extended_data>}};
//
// This one succeeds in any case. One that has to have its answer returns an OperationReturn: `return ask<...>(...);`
#pragma once

#include <cstddef>
#include <type_traits>

#include "storage/command/device_command_return.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/publisher.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

using Core::DeviceOperation;
using Core::EnTypeModifier;
using Core::Kind;
using Core::on;
using Core::OperationReturn;
using DeviceCommandReturn::executeCommand;

/// The device's own address where the command is about one device of those behind a controller.
template <class Trait, class Device>
typename Trait::Address address_of(const Device& device) {
  if constexpr (std::is_convertible_v<const Device&, typename Trait::Address>)
    return device;
  else
    return {};
}

// ask<Trait>(device, ...) asks the controller that the device belongs to, and within one re-enumeration nothing twice:
// who needs an answer asks for it, and needn't know who did before. When the result already holds a failure nothing is
// sent, so that of several questions none follows the first that failed.

/// For whoever looks at the reply itself. It is false without an answer, and reads as zero.
template <class Trait>
Reply<typename Trait::Payload> ask(Core::Device& device, const typename Trait::Address& address,
                                   OperationReturn& result) {
  if (!result) return {};
  const auto controller = Core::findUp<Schema::ArrayController>(device);
  if (!controller) {
    result.Fail(names::ATTR_VALUE_STATUS_FAILURE);
    return {};
  }
  const auto& question = controller->asked<Trait>(address);
  if (!question.result()) DeviceCommandReturn::recordFailure(question, result);
  return question.result();
}
template <class Trait>
Reply<typename Trait::Payload> ask(Core::Device& device, const typename Trait::Address& address) {
  OperationReturn result;
  return ask<Trait>(device, address, result);
}
template <class Trait, class Device>
Reply<typename Trait::Payload> ask(Device& device, OperationReturn& result) {
  return ask<Trait>(device, address_of<Trait>(device), result);
}
template <class Trait, class Device>
Reply<typename Trait::Payload> ask(Device& device) {
  return ask<Trait>(device, address_of<Trait>(device));
}

/// As it is now, whatever was asked before: for what changes by itself.
template <class Trait>
Reply<typename Trait::Payload> ask_now(BMICDevice& device, const typename Trait::Address& address,
                                       OperationReturn& result) {
  SenseControllerCommand<Trait> question(address);
  question.PassThrough(true);
  executeCommand(question, device, result);
  return question.result();
}

/// The same for what is changed and sent back, or kept. A record of which a part didn't come is a failure.
template <class Trait>
Reply<typename Trait::Payload> ask_whole(BMICDevice& device, const typename Trait::Address& address,
                                         OperationReturn& result) {
  const auto told = ask_now<Trait>(device, address, result);
  if (!told || told.bytes().size() >= sizeof(typename Trait::Payload)) return told;
  result.Fail(names::ATTR_VALUE_STATUS_FAILURE);
  return {};
}

/// Publishes the answer by the rules. Without one their attributes are gone.
template <class Trait, class Device, std::size_t Count>
void ask(Device& device, const Core::Rule<typename Trait::Payload> (&rules)[Count], OperationReturn& result) {
  Core::clear(device, rules);
  if (const auto reply = ask<Trait>(device, result)) Core::publish(device, *reply, rules);
}
template <class Trait, class Device, std::size_t Count>
OperationReturn ask(Device& device, const Core::Rule<typename Trait::Payload> (&rules)[Count]) {
  OperationReturn result;
  ask<Trait>(device, rules, result);
  return result;
}

// What an operation returns that lacks an argument, or can't use it.
inline OperationReturn argument_missing(std::string_view argument) {
  return OperationReturn(names::ATTR_VALUE_STATUS_ARGUMENT_MISSING, {{names::ATTR_NAME_ARGUMENT_NAME, argument}});
}
inline OperationReturn argument_invalid(std::string_view argument) {
  return OperationReturn(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{names::ATTR_NAME_ARGUMENT_NAME, argument}});
}

}  // namespace Operations
