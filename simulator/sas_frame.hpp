// Frames for SAS devices, as host bus adapters and array controllers pass them on.
#pragma once

#include "base/csmi_driver.hpp"
#include "host/host.hpp"
#include "simulator/device.hpp"

namespace simulator {

constexpr std::uint8_t no_destination = 3;  ///< a connection status

/// The command in the frame.
Command command_in(const Csmi_SspFrame& frame, host::Bytes data);
Command command_in(const Csmi_SmpFrame& frame);

/// Writes the device's answer into the frame, and into the data behind it.
void put_answer(const Answer& answer, Csmi_SspFrame& frame, host::Bytes data);
void put_answer(const Answer& answer, Csmi_SmpFrame& frame);

}  // namespace simulator
