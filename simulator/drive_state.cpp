/*
 * Turns the state word of a drive's declaration into one record of fields, from which come the
 * controller's report, the erase word and the sense data. The caller first fills a report for a
 * healthy drive, and describe() then changes what differs. An erase that starts later alters the
 * same record, so all three answers show it from then on.
 */
#include "simulator/drive_state.hpp"

namespace simulator {

namespace {

constexpr std::uint16_t predicts_failure = 0x0600, is_erased = 0x0010;

}  // namespace

DriveState::DriveState(const Declaration& declaration)
    : state_(declaration.choose<State>("state", {{"ok", {}},
                                                 {"failed", {.answers = false}},
                                                 {"failed-due-to-psa", {.answers = false, .failure = 0x37}},
                                                 {"predicts-failure", {.flags = predicts_failure}},
                                                 {"not-supported", {.support = 4}},
                                                 {"size-not-valid", {.has_size = false}},
                                                 {"erase-queued", {.flags = is_erased, .erase = queued}},
                                                 {"erasing", {.flags = is_erased, .erase = running}},
                                                 {"erased", {.flags = is_erased, .erase = completed}},
                                                 {"erase-failed", {.flags = is_erased, .erase = failed}},
                                                 {"erase-aborted", {.flags = is_erased, .erase = aborted}}})),
      percent_(declaration.number("percent", 0)) {}

void DriveState::describe(payload::PHYSICAL_DRIVE_STATUS& status) const {
  if (!state_.answers) status.bDeviceFlags = 0;
  if (!state_.has_size) status.dwTotalBlocks = 0;
  status.bLastFailureReason = state_.failure;
  status.bMKASupport = state_.support;
  // The flags are added to those that the caller has set, while the failure reason and the support
  // value above replace what was there.
  status.wExtraDeviceFlags = status.wExtraDeviceFlags | state_.flags;
}

// The state takes bits 0 to 2, the way of erasing bits 3 to 7 and the percentage the high byte.
// With the initial `how_` of 0x90, a running erase (2) at 50 percent (0x32) gives 0x3292.
std::uint16_t DriveState::erase_word() const { return static_cast<std::uint16_t>(state_.erase | how_ | percent_ << 8); }

void DriveState::erase(std::uint16_t word) {
  state_.flags |= is_erased;
  state_.erase = running;
  percent_ = 0;
  // Only bits 3 to 7 are taken over: the low three would mix with the state when erase_word()
  // joins them again.
  how_ = static_cast<std::uint8_t>(word & 0xF8);
}

SenseData DriveState::sense() const {
  // The progress is counted in 65536ths: 50 percent makes 32768, which goes out as the bytes 0x80
  // and 0x00.
  const unsigned progress = percent_ * 65536u / 100;
  if (state_.erase == running)
    return {0x02, 0x04, 0x1B, {0x80, static_cast<std::uint8_t>(progress >> 8), static_cast<std::uint8_t>(progress)}};
  if (state_.erase == failed) return {0x03, 0x31, 0x03, {}};
  return {};
}

}  // namespace simulator
