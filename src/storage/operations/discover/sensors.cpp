// Finds the sensors by which a RAID controller measures its temperature.
#include "storage/operations/operation.hpp"
#include "storage/schema/parts.hpp"

namespace Operations {

namespace {

using payload::SENSOR;

constexpr Core::Code locations[] = {{0, "INLET_AMBIENT"}, {1, "ASIC"}, {2, "TOP"},   {3, "BOTTOM"},
                                    {4, "FRONT"},         {5, "BACK"}, {6, "CACHE"}, {7, "CAPACITOR"}};
constexpr std::string_view elsewhere = "UNKNOWN";
constexpr Core::Rule<SENSOR> rules[] = {
    {names::ATTR_NAME_SENSOR_LOCATION, Core::as_choice<&SENSOR::bLocation, locations, elsewhere>},
    {names::ATTR_NAME_SENSOR_CURRENT_VALUE, Core::as_number<&SENSOR::dwCurrentValue>},
    {names::ATTR_NAME_SENSOR_MAX_VALUE_SINCE_POWER_ON, Core::as_number<&SENSOR::dwMaximumValue>},
};

template <std::uint8_t Location>
bool speaks_for(const SENSOR& sensor) {
  return sensor.bLocation == Location && sensor.wSpeaksForController != 0;
}
constexpr Core::Rule<SENSOR> controller_rules[] = {
    {names::ATTR_NAME_CONTROLLER_TEMPERATURE, Core::as_number<&SENSOR::dwCurrentValue>, speaks_for<1>},
    {names::ATTR_NAME_CACHE_MODULE_TEMPERATURE, Core::as_number<&SENSOR::dwCurrentValue>, speaks_for<6>},
    {names::ATTR_NAME_SUPERCAP_TEMPERATURE, Core::as_number<&SENSOR::dwCurrentValue>, speaks_for<7>},
};

void discover(Schema::ArrayController& controller) {
  if (!controller.hasAttributeAndIsTrue(names::ATTR_NAME_BMIC_SENSOR_SUPPORTED)) return;
  const auto reply = ask<SenseSensorInfoTrait>(controller);
  if (reply->dwNumberOfSensors > sizeof reply->bData / sizeof(SENSOR)) return;
  for (std::uint16_t number = 0; number < reply->dwNumberOfSensors; ++number) {
    const auto told = record_at<SENSOR>(reply->bData, number * sizeof(SENSOR));
    const auto sensor = std::make_shared<Schema::Sensor>(number);
    sensor->Publish(names::ATTR_NAME_SENSOR_ID, number);
    Core::publish(*sensor, told, rules);
    Core::publish(controller, told, controller_rules);
    controller.receive(sensor);
  }
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_SENSORS, Kind::discover, on<discover>, Schema::notDuringActivation}};

}  // namespace

}  // namespace Operations
