// The logical drives that a RAID controller is set up with.
#pragma once

#include "storage/operations/operation.hpp"

namespace Operations {

struct LogicalDrives {
  struct Drive {
    std::uint16_t number;
    Reply<payload::LOGICAL_DRIVE_CONFIG> configuration;
  };
  std::vector<Drive> drives = {};
  bool areAll = false;  ///< as many as the controller counts
  /// Fails when the controller left open whether there are more.
  OperationReturn answer{};
};

LogicalDrives find_logical_drives(Schema::ArrayController& controller);

/// Whether a question that failed was answered all the same: there is nothing of the kind.
inline bool is_refused(const BmicCommand& question) {
  return question.bScsiStatus() != 0 && !question.worthRepeating();
}

}  // namespace Operations
