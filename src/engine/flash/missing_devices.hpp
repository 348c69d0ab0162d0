// Devices that took new firmware in this run, or a part of it, and aren't back since. Others get none before they are:
// these may have died of it, or their array can't do without two drives.
#pragma once

#include <chrono>
#include <functional>
#include <list>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/hal/device_commands.hpp"

namespace KestroComponent {

class MissingDevices {
 public:
  using Readiness = hal::DeviceCommands::Readiness;
  using Arrays = std::set<std::string>;

  enum State {
    back,
    starting,  ///< it isn't ready, as it was right before its flash
    silent,    ///< it may have died
  };

  struct Device {
    std::string title;
    Arrays arrays = {};  ///< whose other drives wait while it starts
    /// Puts it a question, also when its flash has ended: so it shares ownership of all that it uses, but for the run.
    /// One that isn't asked by TEST UNIT READY is ready when it answers.
    std::function<Readiness()> ask = {};
    bool was_ready = false;  ///< right before its flash. Otherwise nobody can tell whether it starts
  };

 private:
  struct Entry : Device {
    /// By its flash, or by a question that hasn't returned: whoever comes then knows that its driver hangs. Or nobody
    /// asks it any more.
    bool is_held = true;
    State last = silent;
    std::chrono::steady_clock::time_point flashed = {};
  };

 public:
  using Place = std::list<Entry>::iterator;

  /// The one rule: whether a device holds up another one, which may share an array with it.
  static bool holds_up(State state, bool shares_array) {
    return state == silent || (state == starting && shares_array);
  }

  /// A device is about to get firmware. If its driver never returns, it is silent for good.
  Place add(Device device) { return missing_.insert(missing_.end(), {std::move(device)}); }
  /// It got none, or holds up nobody.
  void forget(Place device) { missing_.erase(device); }
  /// What it is when its flash has ended, and it is asked once.
  State ask(Place device);
  /// The same when it has had `to_be_back`, or holds up nobody.
  State wait_for(Place device);

  struct Found {
    std::string title;
    State state;
    bool is_asked;  ///< otherwise it can't come back
  };
  /// Asks them. Returns the first one that holds up a device of these arrays, and forgets those that are back.
  std::optional<Found> find(const Arrays& arrays = {});
  /// One that was silent when last heard of. Nobody is asked.
  std::optional<std::string> first_silent() const;
  /// Those that are silent aren't asked any more.
  void give_up();

 private:
  State put_question(Entry& device);
  State judge(const Entry& device, const Readiness& told);

  std::list<Entry> missing_;  ///< nobody locks it: devices are flashed one after another
  /// That weren't "ready" to the end of a wait. Nobody waits for the same again.
  std::vector<Readiness> last_words_;
};

}  // namespace KestroComponent
