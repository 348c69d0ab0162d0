// A box of drive bays behind a KestroArray controller. What the host file declares after it sits in it.
#pragma once

#include <functional>

#include "simulator/device.hpp"

namespace simulator {

class Enclosure : public Device {
 public:
  explicit Enclosure(Declaration& declaration);

  /// It has no address of its own: its controller speaks for it.
  Answer execute(const Command&) override { return Answer::refusal(invalid_opcode); }

  using Status = payload::SENSE_BUS_PARAMETERS;
  /// What its controller tells of it, but for what is in it.
  Status status() const;
  /// A test can change that.
  std::function<void(Status&)> tells;

  std::uint8_t index = 0;  ///< by which its controller is asked for it

 private:
  const std::string port_, model_, firmware_, serial_;
  const std::uint8_t box_, bays_, alarms_, heat_;
};

}  // namespace simulator
