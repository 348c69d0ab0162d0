#include "storage/operations/logical_drives.hpp"

namespace Operations {

/// The numbers have gaps, and a controller that talks nonsense must not keep the search going.
LogicalDrives find_logical_drives(Schema::ArrayController& controller) {
  const std::uint16_t most = controller.maxLogicalUnits();
  LogicalDrives found;
  const auto identify = ask<IdentifyControllerTrait>(controller, found.answer);
  const unsigned count = Schema::logicalDriveCount(*identify);
  for (std::uint16_t drive = 0; found.answer && found.drives.size() < count && drive < most; ++drive) {
    const auto& question = controller.asked<SenseLogicalDriveConfigurationTrait>(drive);
    if (question.result() && question.result()->wAssignedDrives != 0)
      found.drives.push_back({drive, question.result()});
    else if (!question.result() && !is_refused(question))
      DeviceCommandReturn::recordFailure(question, found.answer);
  }
  found.areAll = found.drives.size() == count;
  return found;
}

}  // namespace Operations
