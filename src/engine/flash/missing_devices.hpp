// Devices that took new firmware in this run, or a part of it. Others get none as long as one of them is away: it may
// have died of it, or their array can't do without two drives.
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
    starting,  ///< it restarts, and its array has to do without it
    silent,    ///< it may have died
  };

  struct Device {
    std::string title;
    Arrays arrays = {};  ///< that lack it while it starts. Where there are none, any answer shows that it is back
    /// Puts it a question, also when its flash has ended: so it shares ownership of all that it uses, but for the run.
    /// Without one the device is taken to be back.
    std::function<Readiness()> ask = {};
    Readiness before = {};  ///< what it answered right before its flash
  };

 private:
  struct Entry : Device {
    /// By its flash, or by a question. Whoever comes then knows that its driver never returned.
    bool is_held = true;
    bool is_given_up = false;
    State last = ask ? silent : back;
    Readiness told = {};  ///< when it was last asked
    std::optional<std::chrono::steady_clock::time_point> flashed = {};

    bool can_be_asked() const { return ask && !is_held && !is_given_up; }
  };

 public:
  using Place = std::list<Entry>::iterator;

  /// The one rule: whether a device holds up another one, which may share an array with it.
  static bool holds_up(State state, bool shares_array) {
    return state == silent || (state == starting && shares_array);
  }

  // The flash of a device. If its driver never returns, it is silent for good:
  Place add(Device device) { return missing_.insert(missing_.end(), {std::move(device)}); }
  /// What the device is when it has taken firmware. It is asked once. When there is no way to it any more, it is what
  /// it was.
  State ask(Place device);
  /// The same when it has had `to_be_back`, or holds up nobody.
  State wait_for(Place device);
  /// The flash has ended. Whoever comes next asks the device, however it was.
  void release(Place device) { device->is_held = false; }
  /// It took no firmware.
  void forget(Place device) { missing_.erase(device); }
  /// The same, as far as anybody knows, but its flash failed. One that is silent since may have been pulled. The second
  /// one holds up others: the first bytes may be what kills them.
  void forgive(Place device);

  struct Found {
    Place device;
    State state;
  };
  /// Asks them. Returns the first one that holds up a device of these arrays. Firmware can kill late, so even those
  /// that are back are asked for a while.
  std::optional<Found> find(const Arrays& arrays);
  /// It is silent, and nobody asks it again: that can take minutes.
  static void give_up(Place device) { device->is_given_up = true; }
  /// When last heard of.
  bool were_all_back() const;
  /// One that is silent. Also those are asked that were given up.
  std::optional<Found> find_silent();

 private:
  State judge(const Entry& device, const Readiness& told);

  std::list<Entry> missing_;  ///< nobody locks it: devices are flashed one after another
  /// That devices gave to the end of a wait, and that weren't "ready". Nobody waits as long for the same again.
  std::vector<Readiness> vain_answers_;
  bool has_forgiven_ = false;
};

}  // namespace KestroComponent
