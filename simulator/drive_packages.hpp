// The packages with drive firmware that a KestroArray controller takes, checks and installs on its drives: at once, or
// at the next boot.
#pragma once

#include <map>
#include <memory>

#include "simulator/scsi_device.hpp"

namespace simulator {

class DrivePackages {
 public:
  /// Its controller's declaration says how long it takes for them.
  explicit DrivePackages(const Declaration& controller);

  /// The controller commands 36h, which brings a piece of a package for the drive, 37h, which says what to do with it,
  /// and 27h, which asks how it is. What the controller can do stands in its identity.
  Answer execute(ScsiDevice& drive, const Command& command, const payload::IDENTIFY_CONTROLLER& controller);

 private:
  struct Held {
    unsigned pieces = 0;
    Bytes package;
    payload::SENSE_DEFERRED_UPDATE_STATUS told{};
    bool is_immediate = false;
  };

  Answer receive(ScsiDevice& drive, const Command& command);
  Answer release(ScsiDevice& drive, const payload::IDENTIFY_CONTROLLER& controller);
  void forget(ScsiDevice& drive);
  Bytes status(const ScsiDevice& drive) const;

  const Clock::Time delay_, time_;  ///< before it begins to install one, and for that
  const bool tells_whole_package_;  ///< with its status, when it is asked for that
  std::map<const Device*, std::shared_ptr<Held>> held_;
};

}  // namespace simulator
