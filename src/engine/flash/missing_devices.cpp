#include "engine/flash/missing_devices.hpp"

#include <algorithm>
#include <exception>
#include <utility>

#include "engine/runtime/ask_until.hpp"

namespace KestroComponent {

using std::chrono::seconds;

namespace {

constexpr seconds watched_for = std::chrono::minutes(5);  ///< since its flash, also when the device is back
constexpr seconds to_repeat_itself(30);                   ///< for what others have said to the end of a wait

/// Whether a drive needs help, or still more time. Other words come from those that are well: they may sleep or test
/// themselves, or their controller keeps the question back.
bool is_trouble(const SenseData& told) {
  constexpr std::uint8_t medium_error = 3, hardware_error = 4, needs_help = 0x03, needs_power_cycle = 0x22;
  const bool needs_somebody = told.key == SenseData::not_ready && told.asc == 0x04 &&
                              (told.ascq == needs_help || told.ascq == needs_power_cycle);
  return told.is_becoming_ready() || told.key == medium_error || told.key == hardware_error || needs_somebody;
}

/// Whether both say the same, however far they are with it.
bool is_same(MissingDevices::Readiness one, const MissingDevices::Readiness& other) {
  one.sense.key_specific = other.sense.key_specific;
  return one == other;
}

}  // namespace

MissingDevices::State MissingDevices::ask(Place device) {
  if (!device->flashed) device->flashed = host::machine().steady_now();
  if (!device->ask) return device->last;
  try {
    const Readiness told = device->ask();
    device->last = judge(*device, told);
    device->told = told;
  } catch (const std::exception&) {  // there is no way to it any more
    device->ask = nullptr;
  }
  return device->last;
}

MissingDevices::State MissingDevices::wait_for(Place device) {
  return ask_until(
      to_be_back, [&] { return ask(device); },
      [&](State state) { return !device->ask || !holds_up(state, !device->arrays.empty()); });
}

void MissingDevices::forgive(Place device) {
  if (ask(device) == silent && std::exchange(has_forgiven_, true))
    release(device);
  else
    forget(device);
}

std::optional<MissingDevices::Found> MissingDevices::find(const Arrays& arrays) {
  for (auto device = missing_.begin(); device != missing_.end();) {
    const auto now = host::machine().steady_now();
    State state = device->is_held ? silent : device->last;
    if (device->can_be_asked()) {
      device->is_held = true;
      state = ask(device);
      device->is_held = false;
    }
    const bool shares_array = std::ranges::any_of(device->arrays, [&](const auto& id) { return arrays.contains(id); });
    if (holds_up(state, shares_array)) return Found{device, state};
    const bool is_over = state == back && now - *device->flashed >= watched_for;
    is_over ? device = missing_.erase(device) : ++device;
  }
  return std::nullopt;
}

bool MissingDevices::were_all_back() const {
  return std::ranges::all_of(missing_, [](const Entry& device) { return !device.is_held && device.last == back; });
}

std::optional<MissingDevices::Found> MissingDevices::find_silent() {
  for (Entry& device : missing_) device.is_given_up = false;
  return find({});
}

MissingDevices::State MissingDevices::judge(const Entry& device, const Readiness& told) {
  if (!told.answers) return silent;
  const bool repeats = is_same(told, device.before);
  if (told.is_ready || device.arrays.empty() || (repeats && !told.will_pass())) return back;
  const auto says_the_same = [&](const Readiness& other) { return is_same(told, other); };
  const bool is_known = std::ranges::any_of(vain_answers_, says_the_same);
  if (host::machine().steady_now() - *device.flashed < (is_known ? to_repeat_itself : to_be_back)) return starting;
  if (is_trouble(told.sense) && !repeats) return starting;
  if (!told.sense.is_becoming_ready() && !is_known && says_the_same(device.told))  // and not only for a moment
    vain_answers_.push_back(told);
  return back;
}

}  // namespace KestroComponent
