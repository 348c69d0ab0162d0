#include "storage/operations/logical_drives.hpp"

namespace Operations {

using Refusal = Schema::ArrayController::Refusal;

/// The numbers have gaps, so none ends the search. But a controller that miscounted once must not keep it going.
LogicalDrives find_logical_drives(Schema::ArrayController& controller) {
  constexpr unsigned wide_gap = 64;
  const std::uint16_t most = controller.maxLogicalUnits();
  LogicalDrives found;
  OperationReturn refusal;
  const auto identify = ask<IdentifyControllerTrait>(controller, found.answer);
  unsigned count = Schema::logicalDriveCount(*identify), gap = 0;
  for (std::uint16_t drive = 0; found.answer && found.drives.size() < count && drive < most; ++drive) {
    const auto& question = controller.asked<SenseLogicalDriveConfigurationTrait>(drive, Refusal::is_an_answer);
    const bool exists = question.result() && question.result()->wAssignedDrives != 0;
    gap = exists ? 0 : gap + 1;
    if (exists) found.drives.push_back({drive, question.result()});
    if (!question.isAnswered())
      DeviceCommandReturn::recordFailure(question, question.isRefused() ? refusal : found.answer);
    if (exists || gap % wide_gap != 0) continue;
    OperationReturn ignored;  // without an answer the first one counts
    if (const auto now = ask_now<IdentifyControllerTrait>(controller, {}, ignored))
      count = Schema::logicalDriveCount(*now);
  }
  if (found.answer && !refusal && found.drives.size() < count) {
    controller.miss<SenseLogicalDriveConfigurationTrait>(0);
    found.answer = refusal;
  }
  found.areAll = found.drives.size() == count;
  return found;
}

namespace {

DriveRoles roles_for(Schema::ArrayController& controller, const LogicalDrives::Drive& drive, OperationReturn& result) {
  using Configuration = payload::LOGICAL_DRIVE_CONFIG;
  using Status = payload::LOGICAL_DRIVE_STATUS;
  const std::uint16_t units = controller.maxPhysicalUnits();
  const auto data_drives = [&](const Reply<Configuration>& configuration) {
    return Schema::driveMap<&Configuration::pbBigDriveAssignmentMap,
                            &Configuration::wOffsetToExtendedDriveAssignmentMap>(configuration, units);
  };
  DriveRoles roles{.data = data_drives(drive.configuration)};
  if (roles.data.size() != drive.configuration->wAssignedDrives) result.Fail(names::ATTR_VALUE_STATUS_FAILURE);
  roles.spare =
      Schema::driveMap<&Configuration::pbBigSpareAssignmentMap, &Configuration::wOffsetToExtendedSpareAssignmentMap>(
          drive.configuration, units);
  roles.activeSpare = Schema::driveMap<&Status::pbBigActiveSpareMap, &Status::wOffsetToExtendedActiveSpareMap>(
      ask<SenseLogicalDriveStatusTrait>(controller, drive.number, result), units);
  roles.spare |= roles.activeSpare;  // it holds data, whether it is listed as a spare or not
  if (Core::bit<&Configuration::bConfigurationFlags, 1>(*drive.configuration)) {
    const auto original = ask<SenseOriginalLogicalDriveConfigurationTrait>(controller, drive.number, result);
    if (original->wAssignedDrives != 0) roles.original = data_drives(original);
  }
  return roles;
}

}  // namespace

std::map<std::uint16_t, DriveRoles> find_drive_roles(Schema::ArrayController& controller, OperationReturn& result) {
  const LogicalDrives logical = find_logical_drives(controller);
  result = logical.answer;
  if (!logical.areAll) result.Fail(names::ATTR_VALUE_STATUS_FAILURE);
  std::map<std::uint16_t, DriveRoles> roles;
  for (const LogicalDrives::Drive& drive : logical.drives)
    roles.emplace(drive.number, roles_for(controller, drive, result));
  return roles;
}

}  // namespace Operations
