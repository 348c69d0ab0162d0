// What one run of a package consists of.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "engine/flash/background_activity_control.hpp"
#include "engine/flash/missing_devices.hpp"
#include "engine/hal/storage_api_interface.hpp"
#include "engine/hal/system_interface.hpp"
#include "engine/runtime/common_time.hpp"
#include "engine/runtime/component_logger.hpp"
#include "engine/runtime/option_parser.hpp"
#include "engine/runtime/signals.hpp"
#include "engine/xml/component_xml_handler.hpp"
#include "engine/xml/task_xml_handler.hpp"

namespace KestroComponent {

/// Some controllers, by their identities.
class ControllerSet {
 public:
  bool contains(const std::string& id) {
    const CommonLock lock(mutex_);
    return ids_.contains(id);
  }
  void set(const std::string& id, bool is_in) {
    const CommonLock lock(mutex_);
    is_in ? void(ids_.insert(id)) : void(ids_.erase(id));
  }

 private:
  CommonMutex mutex_;
  std::set<std::string> ids_;
};

/// All who work for a run share it: a flash that hangs in a driver and was given up may outlast the run.
struct RunContext {
  ComponentLogger logger;
  OptionParser options;
  ComponentXmlHandler component;
  TaskXmlHandler task;
  std::string directory = ".";  ///< the package's
  std::shared_ptr<hal::StorageApiInterface> hardware;
  SystemInterface system;
  CommonTime start = CommonTime();
  PausedControllers paused_controllers = {};
  ControllerSet lost_controllers = {};       ///< that let their two minutes pass without an answer
  ControllerSet unwilling_controllers = {};  ///< that put off a drive's image until nobody waited any more
  MissingDevices missing = {};
  // What a run waited for in vain (waits.hpp). It does so only once:
  std::atomic<bool> has_waited_in_vain = false;     ///< somebody who held up the next device
  std::atomic<bool> has_waited_for_start = false;   ///< a drive that still started before its own flash
  std::atomic<bool> has_waited_for_answer = false;  ///< one that was silent then
  std::string advice = {};                          ///< what a person has to heed after the run
  std::optional<LastWords> last_words;              ///< until the first flash
  std::optional<StopSignals> stop_signals;          ///< from then on to the end of the run

  /// Whether the run is told to ignore what is wrong with a device. The log gets the problem in any case.
  bool ignores(const std::string& problem, int log, const char* note = ", ignoring...") {
    const bool ignored = options.hasOpt("force-ignore-bad-dev-status");
    logger.printf(log, "%s%s\n", problem.c_str(), ignored ? note : "");
    return ignored;
  }
};

}  // namespace KestroComponent
