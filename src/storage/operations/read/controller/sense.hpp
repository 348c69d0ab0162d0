// For what a controller tells only when it is asked for it:
//
//   Core::OperationReturn result;
//   sense<GetPowerModeTrait>(controller, mode_rules, result);
//   sense<SenseI2CInfoTrait>(controller, i2c_rules, result);  // not sent when the first one failed
//
// Without an answer the attributes of the rules are gone.
#pragma once

#include "storage/command/controller_command.hpp"
#include "storage/command/device_command_return.hpp"
#include "storage/core/publisher.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

template <class Trait, std::size_t Count>
void sense(Schema::ArrayController& controller, const Core::Rule<typename Trait::Payload> (&rules)[Count],
           Core::OperationReturn& result) {
  Core::clear(controller, rules);
  SenseControllerCommand<Trait> command;
  if (DeviceCommandReturn::executeCommand(command, controller, result))
    Core::publish(controller, *command.result(), rules);
}

}  // namespace Operations
