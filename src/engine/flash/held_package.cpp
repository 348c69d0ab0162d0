#include "engine/flash/held_package.hpp"

#include <cstddef>

#include "base/text.hpp"
#include "engine/runtime/ask_until.hpp"

namespace KestroComponent {

using namespace DDFF::STATUS;

std::optional<HeldPackage::Answer> HeldPackage::ask() const {
  const auto reply = drive_.commands().BMIC_SenseDeferredUpdateStatus(drive_.getID());
  if (!reply) return std::nullopt;
  const auto told = DDFF::without_header(*reply);  // some controllers answer with the package itself
  const auto record = record_at<payload::SENSE_DEFERRED_UPDATE_STATUS>(told);
  constexpr std::size_t status_end = offsetof(payload::DDFF_STATUS, dwStatus) + sizeof payload::DDFF_STATUS::dwStatus,
                        version_end = offsetof(payload::SENSE_DEFERRED_UPDATE_STATUS, DDFFREquest) +
                                      offsetof(payload::DDFF_REQUEST, sMinimumEngineVersion);
  if (!reply->empty() && told.size() < status_end) return std::nullopt;  // it ended too early
  Answer answer;
  if (!told.empty()) answer.status = record.DDFFStatus.dwStatus;
  if (told.size() >= version_end)
    answer.version = std::string(trimmed(field_text(record.DDFFREquest.sComponentROMVersion)));
  return answer;
}

bool HeldPackage::set_status(std::uint32_t status) const {
  return hal::succeeds([&] { return drive_.commands().BMIC_SetDeferredUpdateStatus(drive_.getID(), status); });
}

bool HeldPackage::take_back(bool is_ours) const {
  const auto drop = [&] {
    const auto answer = ask();
    if (answer && answer->is(DDFF_RUNNING)) return false;
    if (!is_ours && !answer) return false;
    if (!is_ours && (answer->is_over() || !answer->status)) return true;
    const bool done = set_status(DDFF_CANCELLED);
    const auto now = ask();
    return now && now->status ? now->is_over() : done;
  };
  return ask_until(std::chrono::seconds(4), drop);
}

void HeldPackage::refresh() const {
  const bool in_raid_mode = hal::succeeds([&] {
    return drive_.getCtrl()->getAttr(names::ATTR_NAME_CONTROLLER_MODE) == names::ATTR_VALUE_CONTROLLER_MODE_KESTROARRAY;
  });
  if (in_raid_mode) set_status(DDFF_REFRESH);
}

}  // namespace KestroComponent
