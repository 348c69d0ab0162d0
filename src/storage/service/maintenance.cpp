#include "storage/service/maintenance.hpp"

#include <algorithm>

#include "base/text.hpp"
#include "storage/schema/drive_table.hpp"

namespace Operations {

namespace {

using Maintenance = payload::MAINTENANCE_OPERATION;

/// A byte for each drive.
constexpr Schema::DriveTable<&Maintenance::pbMaintenanceFlags, &Maintenance::wOffsetToExtendedMaintenanceFlags,
                             std::uint8_t>
    flags;

OperationReturn read_leds(Schema::ArrayController& controller) {
  OperationReturn result;
  const auto told = ask_whole<SenseMaintenanceTrait>(controller, {}, result);
  if (!told) return result;
  unsigned count = 0;
  std::string numbers;
  for (std::uint16_t drive = 0; drive < controller.maxPhysicalUnits(); ++drive)
    if (flags.of(drive, told, controller.maxPhysicalUnits()).value_or(0) != 0)
      numbers += (count++ ? "," : "") + std::to_string(drive);
  result.Publish(names::ATTR_NAME_IDENTIFY_ORIGINAL_DURATION, told->dwDuration);
  if (told->dwDuration != 0) result.Publish(names::ATTR_NAME_IDENTIFY_ELAPSED_DURATION, told->dwElapsed);
  result.Publish(names::ATTR_NAME_NUM_DEVICES_IDENTIFYING, count);
  result.Publish(names::ATTR_NAME_IDENTIFYING_DEVICE_NUMBERS, numbers);
  return result;
}

const Core::OperationRows rows = {
    {names::OPERATION_READ_DEVICE_LED_INFO, Kind::write, on<read_leds>, Schema::notDuringActivation}};

}  // namespace

OperationReturn blinkDevices(BMICDevice& device, const Schema::DriveMap& drives, const DeviceOperation& operation) {
  constexpr std::uint32_t stop = 1, longest = 864'000;  // ten times the seconds, and one
  OperationReturn result;
  const auto told = ask_whole<SenseMaintenanceTrait>(device, {}, result);
  if (!told) return result;

  // A controller with many drives has all flags behind the fixed part. One with few can have them there as well.
  const std::size_t units = device.maxPhysicalUnits(), extended = told->wOffsetToExtendedMaintenanceFlags;
  const bool has_many = units > 128;
  if ((has_many || extended != 0) && !Schema::holdsTable(told, extended, units))
    return OperationReturn(names::ATTR_VALUE_STATUS_FAILURE);

  const std::uint32_t duration = 10 * static_cast<std::uint32_t>(leading_number<std::uint64_t>(
                                          operation.getArgValue(names::ATTR_NAME_BLINK_INTERVAL))) +
                                 1;
  const bool concatenates = operation.getArgValue(names::ATTR_NAME_CONCATENATE) == names::ATTR_VALUE_CONCATENATE_TRUE;
  const bool only_stops = duration == stop && (concatenates || told->dwDuration > longest);

  constexpr unsigned blinks = 1;
  std::vector<std::uint8_t> table(units);
  for (std::uint16_t drive = 0; drive < units; ++drive) {
    const bool keeps = concatenates || only_stops;
    unsigned flag = keeps ? flags.of(drive, told, device.maxPhysicalUnits()).value_or(0) : 0;
    if (drives.contains(drive)) flag = only_stops ? flag & ~blinks : flag | blinks;
    table[drive] = static_cast<std::uint8_t>(flag);
  }

  Maintenance header = *told;
  if (!only_stops) {
    header.dwDuration = duration;
    header.dwElapsed = 0;
  }
  if (has_many)
    std::ranges::fill(header.pbMaintenanceFlags, std::uint8_t{0});
  else
    std::ranges::copy(table, header.pbMaintenanceFlags);
  std::vector<std::uint8_t> data = told.bytes_with(header);
  if (extended != 0) std::ranges::copy(table, &data[extended]);
  executeCommand(SetControllerCommand<SetMaintenanceTrait>(data), device, result);
  return result;
}

}  // namespace Operations
