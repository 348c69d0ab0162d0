// Flashes KestroArray controllers, and the enclosure processors behind controllers and host bus adapters.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "engine/flash/flash_task.hpp"
#include "engine/hal/flash_device.hpp"

namespace KestroComponent {

class HostFlashTask : public FlashTask {
 public:
  /// A controller is flashed before the processors behind it. One model of controllers takes an image of its own when
  /// there is an enclosure of this model behind it; without a name there is none.
  HostFlashTask(std::shared_ptr<RunContext> run, Devices devices, std::string special_enclosure = known_enclosure());

 private:
  using Ctrl = hal::FlashDevice::Ctrl;
  using SEP = hal::FlashDevice::SEP;

  /// The name that the build was given.
  static std::string known_enclosure();
  static Devices logicallySortDevices(Devices devices);

  std::function<MissingDevices::Readiness()> how_to_ask(const hal::FlashDeviceBase& device) const override;
  Outcome tryFlashDevice(hal::FlashDeviceBase& device) override;
  std::string getFirmwareFileFor(const hal::FlashDeviceBase& device) const override;
  std::string getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const override;

  Outcome tryKestroCtrlFlash(Ctrl& controller);
  /// What the controller tells now that it will run after a reboot. Empty when it doesn't tell.
  static std::string ask_pending_firmware(const Ctrl& controller);
  /// What becomes of a flash without a failure. `before` is what the controller ran then.
  Outcome confirm(const Ctrl& controller, const std::string& before, const std::string& pending) const;
  Outcome tryFlash(SEP& processor);
  hal::Flashed send_image(const SEP& processor);
  static Outcome failure(const std::string& name, const hal::Flashed& flashed);
  /// Whether the processor is reset after its flash, to run the new firmware at once.
  static bool resets_after_flash(const SEP& processor);

  /// Some controllers keep in their boot-strap whether they slow down their links for the drives behind them.
  void setNVRAM(Ctrl& controller) const;
  /// What is to stand there, unless it may stay as it is.
  std::optional<std::uint8_t> getDownshiftBit(Ctrl& controller, std::uint8_t current) const;

  const std::string special_enclosure_;
};

}  // namespace KestroComponent
