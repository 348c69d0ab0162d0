// The logical drives that a RAID controller is set up with, and the drives that they are made of.
#pragma once

#include <map>

#include "storage/operations/operation.hpp"
#include "storage/schema/drive_map.hpp"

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

/// What the drives do for a logical drive.
struct DriveRoles {
  Schema::DriveMap data, spare, activeSpare;
  Schema::DriveMap original;  ///< of one whose layout is being changed: its data drives before that
};

/// For each logical drive, by its number. Fails when the controller leaves any of it open: any drive may be in use
/// then.
std::map<std::uint16_t, DriveRoles> find_drive_roles(Schema::ArrayController& controller, OperationReturn& result);

}  // namespace Operations
