#include "simulator/drive_state.hpp"

namespace simulator {

namespace {

constexpr std::uint16_t predicts_failure = 0x0600, is_erased = 0x0010;

}  // namespace

DriveState::DriveState(const Declaration& declaration)
    : state_(declaration.choose<State>("state", {{"ok", {}},
                                                 {"failed", {.flags = 0}},
                                                 {"failed-due-to-psa", {.flags = 0, .failure = 0x37}},
                                                 {"predicts-failure", {.more_flags = predicts_failure}},
                                                 {"not-supported", {.support = 4}},
                                                 {"size-not-valid", {.has_size = false}},
                                                 {"erase-queued", {.more_flags = is_erased, .erase = queued}},
                                                 {"erasing", {.more_flags = is_erased, .erase = running}},
                                                 {"erased", {.more_flags = is_erased, .erase = completed}},
                                                 {"erase-failed", {.more_flags = is_erased, .erase = failed}},
                                                 {"erase-aborted", {.more_flags = is_erased, .erase = aborted}}})),
      percent_(declaration.number("percent", 0)) {}

void DriveState::describe(payload::PHYSICAL_DRIVE_STATUS& status) const {
  status.bDeviceFlags = state_.flags;
  status.bLastFailureReason = state_.failure;
  status.bMKASupport = state_.support;
  status.wExtraDeviceFlags = state_.more_flags;
  status.dwTotalBlocks = state_.has_size ? 1'758'174'768 : 0;
}

std::uint16_t DriveState::erase_word() const {
  constexpr unsigned overwrite = 2 << 3, sanitize = 4 << 5;
  return static_cast<std::uint16_t>(state_.erase | overwrite | sanitize | percent_ << 8);
}

SenseData DriveState::sense() const {
  const unsigned progress = percent_ * 65536u / 100;
  if (state_.erase == running)
    return {0x02, 0x04, 0x1B, {0x80, static_cast<std::uint8_t>(progress >> 8), static_cast<std::uint8_t>(progress)}};
  if (state_.erase == failed) return {0x03, 0x31, 0x03, {}};
  return {};
}

}  // namespace simulator
