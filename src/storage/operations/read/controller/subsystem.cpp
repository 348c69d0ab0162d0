// What a RAID controller is in its machine: serial numbers, ports, and how warm it is, with its cache module and the
// battery or capacitor that backs its cache.
#include <algorithm>

#include "storage/common/conversion.hpp"
#include "storage/operations/ports.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_number;
using Core::as_text;
using Subsystem = payload::SUBSYSTEM_PARAMETERS;

constexpr Core::Rule<Subsystem> rules[] = {
    {names::ATTR_NAME_WWN_PORT, [](const Subsystem& s) { return Conversion::arrayToString(s.bPortName); },
     [](const Subsystem& s) { return std::ranges::count(s.bPortName, 0) != sizeof s.bPortName; }},
    {names::ATTR_NAME_HOST_SERIAL_NUMBER, as_text<&Subsystem::sChassisSerialNumber>,
     [](const Subsystem& s) { return !trimmed(field_text(s.sChassisSerialNumber)).empty(); }},
    {names::ATTR_NAME_CONTROLLER_SERIAL_NUMBER, as_text<&Subsystem::sControllerSerialNumber>},
    {names::ATTR_NAME_PORTS_INTERNAL, as_number<&Subsystem::bInternalPortCount>},
    {names::ATTR_NAME_PORTS_EXTERNAL, as_number<&Subsystem::bExternalPortCount>},
    {names::ATTR_NAME_PORTS,
     [](const Subsystem& s) { return static_cast<std::uint8_t>(s.bInternalPortCount + s.bExternalPortCount); }},
};
constexpr Core::Rule<Subsystem> quortel_rules[] = {
    {names::ATTR_NAME_QUORTEL_HBA_FIRMWARE_REV, as_text<&Subsystem::sHBAFirmwareRev>},
    {names::ATTR_NAME_QUORTEL_HBA_MODE_OPTION_ROM_REV, as_text<&Subsystem::sHBAModeOptionROMRev>},
};

constexpr std::initializer_list<std::string_view> with_capacitor = {
    names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ARDENVIK, names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MIRVOSTAN};
constexpr std::initializer_list<std::string_view> without_module = {
    names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_QUORTEL, names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL};

void publish_temperature(Schema::ArrayController& controller, std::string_view name, std::uint8_t temperature) {
  if (temperature != 0) controller.Publish(name, temperature);
}

/// The modes that any of the ports can work in, a bit each.
std::uint8_t supported_modes(const Schema::ArrayController& controller, const Subsystem& subsystem) {
  constexpr std::uint8_t raid = 1, hba = 2;
  if (!controller.hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED))
    return controller.hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MODE_SUPPORTED) ? raid | hba : raid;
  std::uint8_t modes = 0;
  for (const ToldPort& port : ports_of(subsystem)) modes |= port.info.bConnModeSupport;
  return modes;
}

}  // namespace

void publishSubsystemSystemInfo(const ControllerReplies& replies, const Subsystem& subsystem) {
  Schema::ArrayController& controller = replies.controller;
  Core::publish(controller, subsystem, rules);
  controller.Receive(names::ATTR_NAME_CONTROLLER_CACHE_SERIAL_NUMBER,
                     trimmed(field_text(subsystem.sCacheSerialNumber)));
  if (replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_QUORTEL}))
    Core::publish(controller, subsystem, quortel_rules);
  const std::string driver = upper_case(controller.getValueFor(names::ATTR_NAME_DRIVER_NAME));
  if (driver.find("SMARTPQI") != driver.npos || driver.find("KESTROTEV") != driver.npos)
    controller.Publish(names::ATTR_NAME_DRIVER_VERSION, field_text(subsystem.sDriverVersion));

  const bool has_module = replies.isOfFamily(newFamilies) || replies.isOfFamily(with_capacitor);
  if (has_module || replies.isOfFamily(without_module))
    publish_temperature(controller, names::ATTR_NAME_CONTROLLER_TEMPERATURE, subsystem.bControllerTemperature);
  if (has_module)
    publish_temperature(controller, names::ATTR_NAME_CACHE_MODULE_TEMPERATURE, subsystem.bCacheModuleTemperature);
  if (replies.isOfFamily(with_capacitor))
    publish_temperature(controller, names::ATTR_NAME_SUPERCAP_TEMPERATURE, subsystem.bSupercapTemperature);
  if (replies.knows(offsetof(Identify, dwExtraControllerFlags)))
    controller.Publish(names::ATTR_NAME_CONTROLLER_CURRENT_POWER_MW, subsystem.dwCurrentControllerPowermW);

  const std::uint8_t modes = supported_modes(controller, subsystem);
  controller.PublishFlag(names::ATTR_NAME_CONTROLLER_PORT_SUPPORTS_RAID, modes & 1);
  controller.PublishFlag(names::ATTR_NAME_CONTROLLER_PORT_SUPPORTS_HBA, modes & 2);
  controller.PublishFlag(names::ATTR_NAME_CONTROLLER_PORT_SUPPORTS_MIXED, modes & 4);
}

void publishBackupPowerType(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache,
                            const Subsystem& subsystem) {
  constexpr std::uint8_t capacitor = 1;
  constexpr Core::Code sources[] = {{0, "NONE"}, {capacitor, "SUPERCAP"}, {2, "BATTERY"}, {3, "QNV_QUELMARO"}};
  if (!replies.isOfFamily(newFamilies) && !replies.isOfFamily(with_capacitor)) return;
  replies.controller.PublishChoice(names::ATTR_NAME_BACKUP_POWER_TYPE,
                                   Core::meaning_of(cache.bRequiredBackupPowerType, sources, "UNKNOWN"));
  if (cache.bRequiredBackupPowerType == capacitor)
    publish_temperature(replies.controller, names::ATTR_NAME_SUPERCAP_TEMPERATURE, subsystem.bSupercapTemperature);
}

}  // namespace Operations
