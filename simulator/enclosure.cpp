/*
 * Builds a controller's report on one drive box from what the declaration says. The constructor
 * settles names, numbers and alarms once, and status() makes a new report from them at each call.
 * It does not apply `tells`, and it reads `index` anew, so a changed index shows in the next
 * report.
 */
#include "simulator/enclosure.hpp"

#include "simulator/devices.hpp"

namespace simulator {

// Fan and power share one alarm byte, so their values use different bits and are joined: both
// degraded gives 0x10 | 0x08 = 0x18. The temperature has a byte of its own.
Enclosure::Enclosure(Declaration& declaration)
    : Device(declaration),
      port_(declaration.get("port", "1I")),
      model_(declaration.get("model", "BOX12")),
      firmware_(declaration.get("firmware", "2.00")),
      serial_(declaration.serial()),
      box_(declaration.number("box", 0)),
      bays_(declaration.number("bays", 12)),
      alarms_(declaration.choose<std::uint8_t>("fan", {{"ok", 0}, {"degraded", 0x10}, {"failed", 0x01}}) |
              declaration.choose<std::uint8_t>("power", {{"ok", 0}, {"degraded", 0x08}})),
      heat_(declaration.choose<std::uint8_t>("temperature", {{"ok", 0}, {"warning", 0x01}, {"critical", 0x02}})) {}

Enclosure::Status Enclosure::status() const {
  constexpr std::uint8_t fan_temperature_and_power = 0b1011, enclosure_services = 0x0D, first_path = 0b1;
  // A box number of 0, which is also the default, counts as not declared. The number then follows
  // from the index: index 2 becomes box 3.
  Status status{
      .boxInquiryData = {.bPeripheralType = enclosure_services},
      .bInquiryValid = 1,
      .bPhysicalBox = box_ ? box_ : static_cast<std::uint8_t>(index + 1),
      .alarmData = {.bAlarmStatus = alarms_, .bTempStatus = heat_, .bValidAlarmBits = fan_temperature_and_power},
      .bBayCount = bays_,
      .dwTotalStructureLength = sizeof(Status),
      .dwFixedStructureLength = offsetof(Status, reserved1),
      .bActiveConnectorMap = first_path,
      .bConnectorMap = first_path};
  // Copied only now, when the choice between declared and derived number is made, so that both
  // fields name the same box.
  status.bMultiPathBox1 = status.bPhysicalBox;
  put(status.boxInquiryData.sVendorID, "SIMULATE");
  put(status.boxInquiryData.sProductID, model_);
  put(status.boxInquiryData.sProductRevision, firmware_);
  put(status.sChassisSerialNumber, serial_);
  put(status.sPhysicalPort, port_);
  put(status.bMultiPathPort[0].text, port_);
  put(status.bLongConnectorName[0].text, port_);
  return status;
}

std::unique_ptr<Device> make_enclosure(Declaration& declaration) { return std::make_unique<Enclosure>(declaration); }

}  // namespace simulator
