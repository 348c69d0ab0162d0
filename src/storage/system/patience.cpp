#include "storage/system/patience.hpp"

#include <atomic>
#include <cerrno>

#include "storage/common/synchronization.hpp"

namespace Core::SysMod {

namespace {

constexpr unsigned pause = 2000, longest_wait = 120'000;  // milliseconds
std::atomic<unsigned> waited = 0;

}  // namespace

Ending ending_of(std::int32_t error, std::uint16_t commandStatus, std::uint8_t scsiStatus, const SenseData& sense) {
  constexpr std::uint16_t gave_up = 0x0B;
  switch (error) {
    case 0: break;
    case ENOENT:
    case ENODEV:
    case ENXIO:
    case ENOTTY:
    case EPROTONOSUPPORT: return Ending::answered;
    case EAGAIN:  // a busy node has been waited for
    case EBUSY:
    case ETIMEDOUT: return Ending::out_of_time;
    default: return Ending::failed;
  }
  if (commandStatus == gave_up) return Ending::out_of_time;
  if (is_busy_status(scsiStatus)) return Ending::not_ready;
  const auto says = [&](std::uint8_t key, std::uint8_t code) { return sense.key == key && sense.asc == code; };
  if (says(SenseData::illegal_request, 0x20) || says(SenseData::illegal_request, 0x24) ||
      says(SenseData::illegal_request, 0x25))
    return Ending::answered;
  if (sense.key == SenseData::unit_attention) return Ending::has_news;
  return sense.is_becoming_ready() ? Ending::not_ready : Ending::failed;
}

Ending ending_of(bool sent, const Interface::SysMod::Command::Outcome& outcome) {
  if (sent && outcome.good()) return Ending::answered;
  return ending_of(outcome.lowLevelStatus, outcome.commandStatus, outcome.scsiStatus,
                   SenseData::parse(outcome.sense.first(outcome.senseLength)));
}

void Patience::beginSearch() { waited = 0; }

bool Patience::wait() {
  if (hasWaited_ || (waited += pause) > longest_wait) {
    hasWaited_ = true;
    return false;
  }
  Common::Synchronization::Sleep(pause);
  return true;
}

}  // namespace Core::SysMod
