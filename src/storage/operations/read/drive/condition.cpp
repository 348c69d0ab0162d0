// What else the controller says of a drive that it could identify: how fast and how warm it is, and why it failed last.
#include "storage/operations/read/drive/publishers.hpp"
#include "storage/schema/controller_quirks.hpp"

namespace Operations {

using Core::as_flag;
using Core::as_number;
using Core::bit;

namespace {

constexpr Core::Code failure_reasons[] = {
#define REASON(code, name) {code, #name},
#include "storage/operations/read/drive/failure_reasons.def"
#undef REASON
};
constexpr std::string_view unknown = "UNKNOWN";

/// Solid-state drives say 1. Codes 0 and 10 stand for disks that are neither SAS nor SATA.
bool tells_speed(const DriveStatus& s) { return s.dwRPM > 1 && (s.bDeviceType <= sas || s.bDeviceType == 10); }
bool is_sata(const DriveStatus& s) { return s.bDeviceType == sata; }

constexpr Core::Rule<DriveStatus> rules[] = {
    {names::ATTR_NAME_STAMPED, [](const DriveStatus& s) { return Core::Choice{s.bDriveStamped != 0 ? "YES" : "NO"}; }},
    {names::ATTR_NAME_LAST_FAILURE_REASON, Core::as_choice<&DriveStatus::bLastFailureReason, failure_reasons, unknown>},
    {names::ATTR_NAME_PHY_COUNT, as_number<&DriveStatus::wPHYCount>},
    {names::ATTR_NAME_ROTATIONAL_SPEED, [](const DriveStatus& s) { return (s.dwRPM + 50) / 100 * 100; }, tells_speed},
    {names::ATTR_NAME_NCQ_CAPABLE, as_flag<&DriveStatus::bEvenMoreDeviceFlags, 6>, is_sata},
    {names::ATTR_NAME_NCQ_ENABLED, as_flag<&DriveStatus::bEvenMoreDeviceFlags, 7>,
     [](const DriveStatus& s) { return is_sata(s) && bit<&DriveStatus::bEvenMoreDeviceFlags, 6>(s); }},
    {names::ATTR_NAME_UNSUPPORTED_CONFIG_MEMBER, as_flag<&DriveStatus::wExtraDeviceFlags, 6>},
    {names::ATTR_NAME_CURRENT_TEMPERATURE, as_number<&DriveStatus::bCurrentTemperature>,
     [](const DriveStatus& s) { return s.bCurrentTemperature != 0 && s.bCurrentTemperature != 0xFF; }},
    {names::ATTR_NAME_TEMPERATURE_THRESHOLD, as_number<&DriveStatus::bTemperatureThreshold>,
     [](const DriveStatus& s) { return s.bTemperatureThreshold != 0; }},
};

}  // namespace

void publishCondition(const DriveReply& reply) {
  const auto& [drive, controller, s] = reply;
  Core::publish(drive, s, rules);
  if (s.bMaximumTemperature != 0 && !hasQuirk(controller, Schema::ControllerQuirk::no_maximum_temperature))
    drive.Publish(names::ATTR_NAME_MAXIMUM_TEMPERATURE, s.bMaximumTemperature);
  if (reply.controllerHas(names::ATTR_NAME_RAPID_PARITY_INITIALIZATION_SUPPORTED))
    drive.PublishFlag(names::ATTR_NAME_RPI_CAPABLE, bit<&DriveStatus::wExtraDeviceFlags, 14>(s));
}

}  // namespace Operations
