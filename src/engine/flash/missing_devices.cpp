#include "engine/flash/missing_devices.hpp"

#include <algorithm>
#include <exception>

#include "engine/runtime/ask_until.hpp"

namespace KestroComponent {

namespace {

/// Whether a drive needs help, or still more time. Other words come from those that are well: they may sleep or test
/// themselves, or their controller keeps the question back.
bool is_trouble(const SenseData& told) {
  constexpr std::uint8_t medium_error = 3, hardware_error = 4, needs_help = 0x03, needs_power_cycle = 0x22;
  const bool needs_somebody = told.key == SenseData::not_ready && told.asc == 0x04 &&
                              (told.ascq == needs_help || told.ascq == needs_power_cycle);
  return told.is_becoming_ready() || told.key == medium_error || told.key == hardware_error || needs_somebody;
}

}  // namespace

MissingDevices::State MissingDevices::ask(Place device) {
  if (!device->flashed) device->flashed = host::machine().steady_now();
  Readiness told;
  try {
    told = device->ask();
    told.sense.key_specific = {};    // how far it is
  } catch (const std::exception&) {  // there is no way to it any more
    device->ask = nullptr;
  }
  device->last = judge(*device, told);
  device->told = told;
  return device->last;
}

MissingDevices::State MissingDevices::wait_for(Place device) {
  return ask_until(
      to_be_back, [&] { return device->ask ? ask(device) : silent; },
      [&](State state) { return !device->ask || !holds_up(state, !device->arrays.empty()); });
}

std::optional<MissingDevices::Found> MissingDevices::find(const Arrays& arrays) {
  for (auto device = missing_.begin(); device != missing_.end();) {
    State state = silent;
    if (device->can_be_asked()) {
      device->is_held = true;
      state = ask(device);
      device->is_held = false;
    }
    const bool shares_array = std::ranges::any_of(device->arrays, [&](const auto& id) { return arrays.contains(id); });
    if (holds_up(state, shares_array)) return Found{device, state};
    state == back ? device = missing_.erase(device) : ++device;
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
  if (told.is_ready || !device.was_ready || std::ranges::count(vain_answers_, told) != 0) return back;
  if (is_trouble(told.sense) || host::machine().steady_now() - *device.flashed < to_be_back) return starting;
  if (told == device.told) vain_answers_.push_back(told);  // and not only for a moment
  return back;
}

}  // namespace KestroComponent
