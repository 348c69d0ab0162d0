#include "simulator/ciss_command.hpp"

#include <algorithm>

namespace simulator {

Delivery deliver(KestroArray& controller, Ciss_Command& command, host::Bytes data, Traffic& traffic) {
  Device* const device = controller.at(command.lun);
  if (!device) return Delivery::no_such_device;
  const bool simple_queue = (command.type >> 3 & 7) == 4;
  if (command.cdbLength < 6 || command.cdbLength > sizeof command.cdb || !simple_queue) return Delivery::wrong_command;

  const unsigned direction = command.type >> 6;  // 1 to the device, 2 from it, 3 both
  const std::optional<Answer> answer = traffic.pass(*device, {.block = std::span(command.cdb).first(command.cdbLength),
                                                              .sent = direction & 1 ? data : host::Bytes{},
                                                              .wanted = direction & 2 ? data.size() : 0,
                                                              .timeout = command.timeout});
  if (!answer) return Delivery::not_sent;
  if (answer->command_status == try_again) return Delivery::busy;
  if (answer->command_status == finds_none) return Delivery::no_such_device;

  if (direction & 2) std::copy_n(answer->data.begin(), std::min(answer->data.size(), data.size()), data.begin());
  command.scsiStatus = answer->status;
  command.commandStatus = answer->command_status;
  command.rest = answer->rest;
  command.senseLength = static_cast<std::uint8_t>(std::min(answer->sense.size(), sizeof command.sense));
  std::copy_n(answer->sense.begin(), command.senseLength, command.sense);
  return Delivery::done;
}

}  // namespace simulator
