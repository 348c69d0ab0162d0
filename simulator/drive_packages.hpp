// The packages with drive firmware that a KestroArray controller takes, checks and installs on its drives: at once, or
// at the next boot.
#pragma once

#include <map>

#include "simulator/scsi_device.hpp"

namespace simulator {

class DrivePackages {
 public:
  /// The controller commands 36h, which brings a piece of a package for the drive, 37h, which says what to do with it,
  /// and 27h, which asks how it is. What the controller can do stands in its identity.
  Answer execute(ScsiDevice& drive, const Command& command, const payload::IDENTIFY_CONTROLLER& controller);

 private:
  struct Held {
    unsigned pieces = 0;
    Bytes package;
    payload::SENSE_DEFERRED_UPDATE_STATUS told{};
  };

  Answer receive(ScsiDevice& drive, const Command& command);
  Answer release(ScsiDevice& drive, const payload::IDENTIFY_CONTROLLER& controller);
  void forget(ScsiDevice& drive);
  payload::SENSE_DEFERRED_UPDATE_STATUS status(const ScsiDevice& drive) const;

  std::map<const Device*, Held> held_;
};

}  // namespace simulator
