#include "engine/flash/missing_devices.hpp"

#include <algorithm>
#include <exception>
#include <utility>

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
  if (std::exchange(device->is_held, false)) device->flashed = host::machine().steady_now();
  return put_question(*device);
}

MissingDevices::State MissingDevices::wait_for(Place device) {
  return ask_until(
      to_be_back, [&] { return ask(device); }, [&](State state) { return !holds_up(state, !device->arrays.empty()); });
}

std::optional<MissingDevices::Found> MissingDevices::find(const Arrays& arrays) {
  for (auto device = missing_.begin(); device != missing_.end();) {
    const State state = put_question(*device);
    const bool shares_array = std::ranges::any_of(device->arrays, [&](const auto& id) { return arrays.contains(id); });
    if (holds_up(state, shares_array)) return Found{device->title, state, !device->is_held};
    state == back ? device = missing_.erase(device) : ++device;
  }
  return std::nullopt;
}

std::optional<std::string> MissingDevices::first_silent() const {
  const auto device = std::ranges::find_if(missing_, [](const Entry& e) { return e.is_held || e.last == silent; });
  return device == missing_.end() ? std::nullopt : std::optional(device->title);
}

void MissingDevices::give_up() {
  for (Entry& device : missing_) device.is_held = device.is_held || device.last == silent;
}

MissingDevices::State MissingDevices::put_question(Entry& device) {
  if (device.is_held) return silent;
  device.is_held = true;
  Readiness told;
  try {
    told = device.ask();
  } catch (const std::exception&) {  // its driver may hang
  }
  device.is_held = false;
  return device.last = judge(device, told);
}

MissingDevices::State MissingDevices::judge(const Entry& device, const Readiness& told) {
  if (!told.answers) return silent;
  if (told.is_ready || !device.was_ready || std::ranges::count(last_words_, told) != 0) return back;
  if (is_trouble(told.sense) || host::machine().steady_now() - device.flashed < to_be_back) return starting;
  last_words_.push_back(told);
  return back;
}

}  // namespace KestroComponent
