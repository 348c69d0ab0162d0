#include "engine/flash/host_flash_task.hpp"

#include <algorithm>
#include <array>
#include <chrono>
#include <initializer_list>
#include <utility>

#include "base/text.hpp"
#include "engine/hal/device_finder.hpp"
#include "engine/runtime/files.hpp"
#include "engine/runtime/version.hpp"
#include "host/host.hpp"

namespace KestroComponent {

using namespace outcomes;
using hal::DeviceBase;
using hal::FlashDevice::Ctrl;
using hal::FlashDevice::SEP;

namespace {

/// The controllers that keep a downshift byte, by their subsystem identifiers, and the one of them that may take an
/// image of its own.
constexpr std::array downshifting = {"103C3351", "103C3354"};
constexpr const char* with_special_image = "103C3354";

constexpr std::size_t boot_strap_size = 2048;
/// The checksum behind it makes the sum of both 0.
constexpr std::size_t downshift_offset = 0x7FD;
enum : std::uint8_t { no_downshift = 0, downshift_for_good = 1, downshift_for_these_drives = 2 };

/// How many devices behind the controller have all of the values, or with an OrDeviceFinder one of them.
template <class Finder = DeviceBase::AndDeviceFinder>
std::size_t count(DeviceBase& controller, std::initializer_list<std::pair<std::string_view, std::string_view>> values) {
  Finder finder;
  for (const auto& [name, value] : values) finder.add(name, value, true);
  return controller.find(finder).size();
}

/// Whether the controller has a processor in an enclosure of this model.
bool has_enclosure(DeviceBase& controller, const std::string& model) {
  DeviceBase::AndDeviceFinder finder;
  finder.add(names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_SEP, true);
  finder.add(names::ATTR_NAME_PRODUCT_ID, model, false);
  return !controller.find(finder).empty();
}

}  // namespace

HostFlashTask::HostFlashTask(std::shared_ptr<RunContext> run, Devices devices, std::string special_enclosure)
    : FlashTask(std::move(run), logicallySortDevices(std::move(devices))),
      special_enclosure_(std::move(special_enclosure)) {}

std::string HostFlashTask::known_enclosure() { return SPECIAL_ENCLOSURE; }

FlashTask::Devices HostFlashTask::logicallySortDevices(Devices devices) {
  std::ranges::stable_sort(devices, {}, [](const hal::FlashDeviceBase* device) {
    const DeviceBase* const controller = device->getCtrl();
    return std::pair(controller ? controller->getID() : "", device != controller);
  });
  return devices;
}

std::function<MissingDevices::Readiness()> HostFlashTask::how_to_ask(const hal::FlashDeviceBase& device) const {
  using Readiness = MissingDevices::Readiness;
  const auto tree = context().system.getDeviceTree();  // keeps the device
  if (device.isType(hal::TypeKestroArray))
    return [tree, &device]() -> Readiness { return {.answers = device.commands().BMIC_Answers(device.getID())}; };
  return [tree, &device]() -> Readiness {  // not every controller passes both questions on
    hal::DeviceCommands& hardware = device.commands();
    if (hardware.SCSI_Inquiry(device.getID())) return {.answers = true};
    return hal::FlashDevice::readiness_after_news([&] { return hardware.SCSI_TestUnitReady(device.getID()); }, 1);
  };
}

Outcome HostFlashTask::tryFlashDevice(hal::FlashDeviceBase& device) {
  require_node(device);
  if (auto* const processor = dynamic_cast<SEP*>(&device)) return tryFlash(*processor);
  auto* const controller = dynamic_cast<Ctrl*>(&device);
  if (!controller) return Outcome(InternalError) << name_of(device) << " is not a flashable Ctrl or SEP device";
  if (controller->isType(hal::TypeKestroArray)) return tryKestroCtrlFlash(*controller);
  return Outcome(InternalError) << "Flash did not report any status";
}

std::string HostFlashTask::getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const {
  const std::string version = FlashTask::getTargetFirmwareVersion(device);
  return dynamic_cast<const Ctrl*>(&device) ? confirmed_by_component(version) : version;
}

std::string HostFlashTask::getFirmwareFileFor(const hal::FlashDeviceBase& device) const {
  require_node(device);
  if (special_enclosure_.empty() || !device.isType(hal::TypeKestroArray) ||
      upper_case(device.getAttr(names::ATTR_NAME_SUBSYSTEM_ID_HEX)) != with_special_image ||
      !has_enclosure(*device.getCtrl(), special_enclosure_))
    return FlashTask::getFirmwareFileFor(device);
  logger().printf(engineering, "'%s' is associated with '%s'\n", special_enclosure_.c_str(), device.title().c_str());
  return FileManager::FileInterface::join(context().directory, lower_case(special_enclosure_) + ".bin.fw");
}

Outcome HostFlashTask::tryKestroCtrlFlash(Ctrl& controller) {
  hal::DeviceCommands& hardware = controller.commands();
  const hal::DeviceCommands::ConstBytes image = getFirmwareImageFor(controller);
  const std::string name = name_of(controller), id = controller.getID(), before = controller.firmware();
  hal::Flashed taken = false, flashed = false;  // each controller is flashed twice
  {
    const PeriodGuard patience(*this, MAX_HEARTBEAT_PERIOD_FOR_FLASH);
    took_firmware_ = true;  // as far as anybody knows
    taken = hardware.KA_Flash(id, image);
    if (taken) {
      host::machine().sleep(std::chrono::milliseconds(500));
      flashed = hardware.KA_Flash(id, image);
    }
  }
  logger().printf(logs, "%s\n", result(flashed));
  hal::succeeds([&] {
    setNVRAM(controller);
    return true;
  });
  const std::string pending = ask_pending_firmware(controller);
  if (flashed) return confirm(controller, before, pending);
  hal::Flashed& last = taken ? flashed : taken;
  if (last.may_wait && pending.empty()) last.remark = "It may still be writing the firmware. Don't reboot the host yet";
  last.may_wait = pending.empty() ? taken || last.may_wait : compare_versions(pending, before) != 0;
  return failure(name, last);
}

Outcome HostFlashTask::failure(const std::string& name, const hal::Flashed& flashed) {
  Outcome outcome = Outcome(FlashFailed) << name << " failed to flash ";
  if (!flashed.remark.empty()) outcome.remark(flashed.remark);
  if (flashed.may_wait) outcome.remark(new_firmware_may_wait);
  return outcome;
}

std::string HostFlashTask::ask_pending_firmware(const Ctrl& controller) {
  if (controller.getInterface()->exists(controller.getID())) controller.getInterface()->refresh(controller.getID());
  // Whether a controller that tells it by its ROM does so before the reboot isn't known.
  const bool may_be_old = controller.getAttr(names::ATTR_NAME_FIRMWARE_VERSION_PENDING_FROM_ROM) ==
                          names::ATTR_VALUE_FIRMWARE_VERSION_PENDING_FROM_ROM_TRUE;
  return may_be_old ? "" : controller.getAttr(names::ATTR_NAME_FIRMWARE_VERSION_PENDING);
}

Outcome HostFlashTask::confirm(const Ctrl& controller, const std::string& before, const std::string& pending) const {
  const std::string name = name_of(controller), target = getTargetFirmwareVersion(controller);
  const auto is_pending = [&](const std::string& version) { return compare_versions(pending, version) == 0; };
  if (pending.empty() && controller.is_silent()) {
    context().advice = "Reboot the host and run this package again";
    return Outcome(UnconfirmedFlash) << name << " took the firmware, and hasn't answered since";
  }
  if (pending.empty()) return DeferredFlashSuccess;  // not every controller tells
  if (is_pending(target)) {
    logger().printf(logs, "Kestro Array flash confirmed successfully\n");
    return DeferredFlashSuccess;
  }
  return Outcome(is_pending(before) ? FlashFailed : DeferredFlashSuccess)
         << name << " took the firmware, but tells that it will run " << pending << " after a reboot";
}

void HostFlashTask::setNVRAM(Ctrl& controller) const {
  hal::DeviceCommands& hardware = controller.commands();
  const std::string id = controller.getID(), model = controller.getAttr(names::ATTR_NAME_SUBSYSTEM_ID_HEX);
  if (controller.getAttr(names::ATTR_NAME_CACHE_STATUS) != names::ATTR_VALUE_CACHE_STATUS_OK ||
      std::ranges::find(downshifting, model) == downshifting.end())
    return;
  const auto area = hardware.KA_ReadBootStrap(id, boot_strap_size);
  if (!area || area->size() < boot_strap_size) return;
  const std::uint8_t current = area->at(downshift_offset);
  logger().printf(engineering, "BootStrap values: DOWNSHIFT_BIT [%zx]:%x CHECKSUM_DOWNSHIFT_BIT [%zx]:%x\n",
                  downshift_offset, current, downshift_offset + 1, area->at(downshift_offset + 1));
  const std::optional<std::uint8_t> wanted = getDownshiftBit(controller, current);
  const std::uint8_t value = wanted.value_or(0), check = static_cast<std::uint8_t>(-value);
  logger().printf(engineering, "%d: New BootStrap values: DOWNSHIFT_BIT_VALUE:%x CHECKSUM_DOWNSHIFT_BIT_VALUE:%x\n",
                  wanted.has_value(), value, check);
  if (!wanted) return;
  const auto write = [&](std::uint8_t byte, std::size_t offset) {
    return hal::succeeds([&] { return hardware.KA_WriteBootStrap(id, {&byte, 1}, offset); });
  };
  const host::MustFinish both;  // one byte without the other is a wrong checksum
  if (!write(value, downshift_offset) || write(check, downshift_offset + 1)) return;
  if (!write(current, downshift_offset))
    logger().printf(engineering, "The boot-strap of %s is left with a wrong checksum\n", id.c_str());
}

std::optional<std::uint8_t> HostFlashTask::getDownshiftBit(Ctrl& controller, std::uint8_t current) const {
  const std::size_t ssds = count<DeviceBase::OrDeviceFinder>(
      controller, {{names::ATTR_NAME_INTERFACE, names::ATTR_VALUE_INTERFACE_SAS_SSD},
                   {names::ATTR_NAME_INTERFACE, names::ATTR_VALUE_INTERFACE_SATA_SSD}});
  const std::size_t drives = count(controller, {{names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE}});
  const std::size_t processors = count(controller, {{names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_SEP}});
  logger().printf(engineering, "Number of SSDs: %zu Drives: %zu SEPs: %zu\n", ssds, drives, processors);
  if (current == downshift_for_good) return std::nullopt;
  const bool qualifies = ssds == 0 && processors <= 1 && drives >= 1 && drives <= 8;
  const std::uint8_t wanted = qualifies ? downshift_for_these_drives : no_downshift;
  return wanted == current ? std::nullopt : std::optional(wanted);
}

}  // namespace KestroComponent
