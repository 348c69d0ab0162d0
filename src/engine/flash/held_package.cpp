#include "engine/flash/held_package.hpp"

#include <chrono>
#include <cstddef>

#include "base/text.hpp"
#include "host/host.hpp"

namespace KestroComponent {

using namespace DDFF::STATUS;
using PackageStatus = payload::SENSE_DEFERRED_UPDATE_STATUS;

bool HeldPackage::Answer::is_waiting() const { return status & (DDFF_PENDING | DDFF_RUNNING | DDFF_PAUSED); }
bool HeldPackage::Answer::is_accepted() const { return is_whole_package || is_waiting() || status & DDFF_SUCCESS; }
bool HeldPackage::Answer::is_none() const { return is_complete && !is_accepted() && !(status & DDFF_LOADING); }

std::optional<HeldPackage::Answer> HeldPackage::ask(std::uint32_t busy, std::chrono::seconds patience) const {
  constexpr std::size_t version_end =
      offsetof(PackageStatus, DDFFREquest) + offsetof(payload::DDFF_REQUEST, sMinimumEngineVersion);
  constexpr std::chrono::seconds pause(1);
  std::chrono::steady_clock::duration waited{};
  for (bool is_first = true;; is_first = false) {
    const auto start = host::machine().steady_now();
    const auto reply = drive_.commands().BMIC_SenseDeferredUpdateStatus(drive_.getID());
    std::optional<Answer> answer;
    if (reply && DDFF::is_whole_package(*reply)) {
      answer = {.is_whole_package = true, .is_complete = reply->size() >= version_end};
    } else if (reply) {
      const auto record = record_at<PackageStatus>(*reply);
      answer = {.is_complete = reply->size() >= version_end,
                .status = record.DDFFStatus.dwStatus,
                .version = std::string(trimmed(field_text(record.DDFFREquest.sComponentROMVersion)))};
    }
    waited += host::machine().steady_now() - start;
    const bool is_over = waited >= patience;
    if (answer ? !(answer->status & busy) || is_over : !is_first && is_over) return answer;
    host::machine().sleep(pause);
    waited += pause;
  }
}

bool HeldPackage::set_status(std::uint32_t status) const {
  return hal::succeeds([&] { return drive_.commands().BMIC_SetDeferredUpdateStatus(drive_.getID(), status); });
}

bool HeldPackage::cancel() const {
  for (int attempts = 5; attempts > 0; --attempts) {
    const auto answer = ask();
    if (answer && answer->is_running()) return false;
    if (set_status(DDFF_CANCELLED) || (answer && answer->is_none())) return true;
    host::machine().sleep(std::chrono::seconds(1));
  }
  return false;
}

bool HeldPackage::cancel_if_waiting() const {
  const auto answer = ask();
  return answer && !answer->is_running() && (!answer->is_waiting() || cancel());
}

void HeldPackage::refresh() const {
  const bool in_raid_mode = hal::succeeds([&] {
    return drive_.getCtrl()->getAttr(names::ATTR_NAME_CONTROLLER_MODE) == names::ATTR_VALUE_CONTROLLER_MODE_KESTROARRAY;
  });
  if (in_raid_mode) set_status(DDFF_REFRESH);
}

}  // namespace KestroComponent
