// Flashes a group of devices, one after another. The kinds of task say how a device is flashed; what all of them have
// in common stands here: the checks before and after, the reports, the image, and what becomes of the outcomes.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/flash/device_filters.hpp"
#include "engine/flash/run_context.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/runtime/outcome.hpp"
#include "engine/runtime/task_pool.hpp"

namespace KestroComponent {

/// Something without which there is no flash isn't as it must be. The device's outcome is InternalError.
FW_EXCEPTION(InternalErrorException, RuntimeExceptionBase, outcomes::InternalError.sentence);

class FlashTask : public SafeTask, public PrintableInterface {
 public:
  using Devices = std::vector<hal::FlashDeviceBase*>;

  FlashTask(std::shared_ptr<RunContext> run, Devices devices);

  /// Every device ends with an outcome, also when something unforeseen happens.
  void run() override;

  /// The devices that have no outcome yet; all of them stay so when the task is given up.
  std::span<hal::FlashDeviceBase* const> unfinished() const { return std::span(devices_).subspan(finished_); }

  // Not before the task has ended:
  /// The worst of all devices.
  const Outcome& outcome() const { return worst_; }
  std::string toStr() const override;

 protected:
  static constexpr Period MAX_HEARTBEAT_PERIOD = std::chrono::seconds(30);
  static constexpr Period MAX_HEARTBEAT_PERIOD_FOR_REENUMERATE = std::chrono::seconds(120);
  /// For devices that are busy with their new firmware. Not every driver is told how long a command may take.
  static constexpr Period MAX_HEARTBEAT_PERIOD_FOR_FLASH = std::chrono::seconds(300);

  /// Whether its controller has ended what it does with the device.
  virtual OutcomeOr<MayBeFlashed> wait_for_controller(const hal::FlashDeviceBase&) { return MayBeFlashed(); }
  /// Whether the new firmware has the device restart at once, and its array has to do without it meanwhile.
  virtual bool leaves_array(const hal::FlashDeviceBase&) const { return false; }
  /// How the device is asked whether it is back from its flash (MissingDevices::Device::ask), and the same right
  /// before. The question keeps the tree of devices.
  virtual std::function<MissingDevices::Readiness()> how_to_ask(const hal::FlashDeviceBase&) const { return {}; }
  /// Sets `took_firmware_`.
  virtual Outcome tryFlashDevice(hal::FlashDeviceBase& device) = 0;
  /// Takes back what waits for a device that may not be flashed, and returns how its flash ends.
  virtual Outcome withdraw(hal::FlashDeviceBase&, Outcome refusal) { return refusal; }
  /// Whether its controller holds the new firmware for it until the next boot.
  virtual bool waits_for_boot(const hal::FlashDeviceBase&) const { return false; }
  virtual std::string getFirmwareFileFor(const hal::FlashDeviceBase& device) const;
  virtual std::string getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const;

  /// The package's image for the device. It lives until the next call.
  hal::DeviceCommands::ConstBytes getFirmwareImageFor(const hal::FlashDeviceBase& device);

  /// Throws when there is no way to the device or its controller.
  static void require_node(const hal::FlashDeviceBase& device);
  /// The version. Throws when the package's description names another.
  std::string confirmed_by_component(const std::string& version) const;
  // For an outcome: "Device TITLE of type N", and the same with the identity. They work while a driver hangs, too.
  static std::string name_of(const hal::FlashDeviceBase& device);
  static std::string identity_of(const hal::FlashDeviceBase& device);

  using enum ComponentLogger::Output;
  /// How a step is said to have ended.
  static const char* result(bool success) { return success ? "success" : "failure"; }

  RunContext& context() const { return *run_; }
  ComponentLogger& logger() const { return run_->logger; }
  bool is_controller_lost(const hal::FlashDeviceBase& device) const {
    return device.getCtrl() && run_->lost_controllers.contains(device.getCtrl()->getID());
  }

  // Of the device at work:
  bool took_firmware_ = false;  ///< a piece at least, or it may have taken the only one
  bool hides_version_ = false;  ///< since its flash, if it answers at all

 private:
  Outcome flash(hal::FlashDeviceBase& device);
  /// All that has to be well before the device gets anything.
  OutcomeOr<MayBeFlashed> prepare(hal::FlashDeviceBase& device, MissingDevices::Device& known);
  /// What follows for the outcome from what the device at work is after its flash. One that isn't back has failed,
  /// unless it is a controller.
  void judge(const hal::FlashDeviceBase& device, MissingDevices::State state, Outcome& outcome);
  /// Puts the device's controller one question. A look at the device would ask a silent one many more.
  bool finds_controller(const hal::FlashDeviceBase& device);
  enum class When {
    before_flash,  ///< being told to end the run ends the look
    after_flash,
    after_restart,  ///< the device, or its array, is waited for
  };
  /// What is wrong with the device. No answer that got lost decides that, and a silent controller is waited for.
  OutcomeOr<MayBeFlashed> look(const hal::FlashDeviceBase& device, std::chrono::steady_clock::duration patience,
                               When when, const std::function<OutcomeOr<MayBeFlashed>()>& find_problem);
  /// Reads the device afresh, and tells whether it and all that it works with are there and well.
  OutcomeOr<MayBeFlashed> checkDevice(hal::FlashDeviceBase& device);
  OutcomeOr<MayBeFlashed> check_status(const hal::FlashDeviceBase& device, const std::string& title) const;
  /// Such as a drive's array.
  OutcomeOr<MayBeFlashed> check_relatives(const hal::FlashDeviceBase& device) const;
  OutcomeOr<MayBeFlashed> check_serial_number(const hal::FlashDeviceBase& device) const;
  void report_begin(const hal::FlashDeviceBase& device) const;
  void report_end(hal::FlashDeviceBase& device, const Outcome& outcome);
  /// Says what is wrong with the device after its flash. Nothing when all is well.
  std::string look_afterwards(hal::FlashDeviceBase& device, bool has_failed);
  void keep(hal::FlashDeviceBase& device, const Outcome& outcome);
  void load_image(const hal::FlashDeviceBase& device);

  const std::shared_ptr<RunContext> run_;
  const std::shared_ptr<hal::FlashDeviceBase> tree_;  ///< keeps the devices
  const Devices devices_;
  /// As whom a device was chosen.
  struct Chosen {
    Identity identity;
    std::string title;
    bool is_behind_array;  ///< a controller that answers questions of its own
  };
  std::map<const hal::FlashDeviceBase*, Chosen> chosen_;
  bool is_silent_ = false;  ///< the device at work, since its flash. Whatever it is asked takes minutes
  std::atomic<std::size_t> finished_ = 0;
  std::string image_file_;
  std::string image_;
  Outcome worst_ = outcomes::NothingToFlash;
};

}  // namespace KestroComponent
