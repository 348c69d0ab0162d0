/*
 * Turns frames for SAS devices into commands, whose blocks are views into the frame and need it to
 * stay alive, and puts the devices' answers back into the same frames.
 */
#include "simulator/sas_frame.hpp"

#include <algorithm>

namespace simulator {

Command command_in(const Csmi_SspFrame& frame, host::Bytes data) {
  // A declared length beyond the array is cut to it, and with neither direction flag nothing is
  // sent or wanted.
  return {.block = std::span(frame.cdb).first(std::min<std::size_t>(frame.cdbLength, sizeof frame.cdb)),
          .sent = frame.flags & Csmi_SspFrame::to_device ? data : host::Bytes{},
          .wanted = frame.flags & Csmi_SspFrame::from_device ? data.size() : 0};
}

Command command_in(const Csmi_SmpFrame& frame) {
  const auto* const request = reinterpret_cast<const std::uint8_t*>(&frame) + offsetof(Csmi_SmpFrame, frameType);
  // The block starts at frameType, not at the request array, hence the four bytes more.
  constexpr std::size_t longest = sizeof frame.request + 4;
  return {.block = {request, std::min<std::size_t>(frame.requestLength, longest)}, .wanted = sizeof frame.response + 4};
}

void put_answer(const Answer& answer, Csmi_SspFrame& frame, host::Bytes data) {
  constexpr std::uint8_t completed = 2, fatal_error = 3;
  if (answer.command_status == out_of_time) {
    frame.sspStatus = fatal_error;
    return;
  }
  if (answer.command_status == finds_none) {
    frame.connectionStatus = no_destination;
    return;
  }
  frame.sspStatus = completed;
  frame.scsiStatus = answer.status;
  const std::size_t came = std::min(answer.data.size(), data.size());
  std::copy_n(answer.data.begin(), came, data.begin());
  const bool goes_out = frame.flags & Csmi_SspFrame::to_device;
  // What went out is all but the rest: of 4096 bytes with a rest of 512, 3584. With to_device set,
  // this count wins over what came in.
  frame.dataBytes = static_cast<std::uint32_t>(goes_out ? data.size() - answer.rest : came);
  if (answer.sense.empty()) return;
  frame.dataPresent = Csmi_SspFrame::sense_present;
  frame.responseLength = static_cast<std::uint16_t>(answer.sense.size());
  std::ranges::copy(answer.sense, frame.response);
}

void put_answer(const Answer& answer, Csmi_SmpFrame& frame) {
  if (answer.status != good || answer.command_status == out_of_time) {  // only expanders take such requests
    frame.connectionStatus = no_destination;
    return;
  }
  // The room runs from responseType to the end of the frame, so a long answer can fill later
  // fields but not what lies behind the frame.
  const std::size_t room = sizeof frame - offsetof(Csmi_SmpFrame, responseType);
  frame.responseLength = static_cast<std::uint32_t>(answer.data.size());
  std::copy_n(answer.data.begin(), std::min(answer.data.size(), room),
              reinterpret_cast<std::uint8_t*>(&frame) + offsetof(Csmi_SmpFrame, responseType));
}

}  // namespace simulator
