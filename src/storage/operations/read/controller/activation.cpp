// New firmware that a controller takes over while it works, without a reboot of the host.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_number;
using Core::bit;
using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA;
using Status = payload::OFA_INITIATE_STATUS_DATA;

// The order of these values matters as well as their names: the rule for the percentage compares
// with `aborted`, so a new state must go on the right side of 0xFC.
enum : std::uint8_t { delaying = 0xFB, aborted = 0xFC, pending = 0xFD, failed = 0xFE, idle = 0xFF };
constexpr Core::Code states[] = {{0x01, "FLUSHING"},
                                 {0x02, "PAUSING_BKGND"},
                                 {0x03, "FINAL_CHECK"},
                                 {0x04, "HOST_CALMING"},
                                 {0x05, "METADATA_PREP"},
                                 {0x06, "RESETTING"},
                                 {delaying, "INITIATE_DELAYING"},
                                 {aborted, "NOT_RUNNING_LAST_ATTEMPT_ABORTED"},
                                 {pending, "INITIATE_PENDING"},
                                 {failed, "NOT_RUNNING_LAST_ATTEMPT_FAILED"},
                                 {idle, "NOT_RUNNING"}};
constexpr std::string_view unknown_state = "UNKNOWN";

// Both waiting states carry a delay. `delaying` lies below `aborted` and `pending` above it, so
// this can't be a comparison of ranges.
bool has_delay(const Status& s) { return s.bCurrentStatus == delaying || s.bCurrentStatus == pending; }
// Rules with a third member apply under that condition. The percentage goes with the stages and
// with `delaying`: 0x03 and 0xFB pass the test, 0xFC to 0xFF don't. The remaining delay is raised
// to at least 1, so a controller that still waits never shows 0.
constexpr Core::Rule<Status> status_rules[] = {
    {names::ATTR_NAME_OFA_STATUS, Core::as_choice<&Status::bCurrentStatus, states, unknown_state>},
    {names::ATTR_NAME_OFA_STATUS_PERCENT_COMPLETE, as_number<&Status::bPercentComplete>,
     [](const Status& s) { return s.bCurrentStatus < aborted; }},
    {names::ATTR_NAME_OFA_DELAY_TIME_SET, as_number<&Status::wDelayTimeSet>, has_delay},
    {names::ATTR_NAME_OFA_DELAY_TIME_REMAINING,
     [](const Status& s) { return std::max<std::uint16_t>(s.wDelayTimeRemaining, 1); }, has_delay},
};

constexpr Core::Rule<Page> ability_rules[] = {
    {names::ATTR_NAME_CONTROLLER_OFA_ENABLED, Core::as_flag<&Page::bOFASupport, 1>},
    {names::ATTR_NAME_CONTROLLER_OFA_SOFT_RESET_SUPPORTED, Core::as_flag<&Page::bOFASupport, 2>},
    {names::ATTR_NAME_CONTROLLER_OFA_VERSION, as_number<&Page::bOFAVersion>},
};

// The lambda copies the view, not the characters, so `ability` has to name a string that lives as
// long as the filter, as the constants in `names` do.
auto lacks(std::string_view ability) {
  return [=](Core::Device& controller) { return !controller.hasAttributeAndIsTrue(ability); };
}
const Core::Filter filter = {
    {lacks(names::ATTR_NAME_CONTROLLER_OFA_SUPPORTED), names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE,
     "OFA Not supported on this controller"},
    {lacks(names::ATTR_NAME_CONTROLLER_OFA_ENABLED), names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE,
     "OFA supported but not Enabled on this controller"}};

/// How far the controller is with it.
OperationReturn read_status(Schema::ArrayController& controller) {
  OperationReturn result;
  // Clearing comes before the early returns, so that a controller without the ability, or one that
  // doesn't answer, keeps no status from an earlier read.
  Core::clear(controller, status_rules);
  if (!controller.hasAttributeAndIsTrue(names::ATTR_NAME_CONTROLLER_OFA_SUPPORTED)) return result;
  if (!controller.hasAttributeAndIsTrue(names::ATTR_NAME_CONTROLLER_OFA_ENABLED)) {
    controller.PublishChoice(names::ATTR_NAME_OFA_STATUS, "NOT_ENABLED");
    return result;
  }
  auto status = ask_now<SenseOFAInitiateStatusTrait>(controller, {}, result);
  // The second and last try. The assignment empties `result` before it is handed over, so a
  // failure of the first try isn't reported when the second succeeds. If both fail, `result` holds
  // what the second left there and the status attributes stay cleared.
  if (!status) status = ask_now<SenseOFAInitiateStatusTrait>(controller, {}, result = OperationReturn());
  if (status) Core::publish(controller, *status, status_rules);
  return result;
}

const Core::OperationRows rows = {
    {names::OPERATION_READ_CONTROLLER_OFA_STATUS, Kind::discover, on<read_status>, filter}};

}  // namespace

void publishOFAStatusInfo(const ControllerReplies& replies) {
  const Page page = replies.page<Page>();
  // The page length doesn't count the header, so the header is taken off the size here too. A
  // shorter page, or one of length zero, counts as no support, whatever its bits say.
  constexpr std::size_t whole = sizeof page - sizeof page.PageHeader;
  const bool supported = page.PageHeader.wPageLength >= whole && bit<&Page::bOFASupport, 0>(page);
  replies.controller.PublishFlag(names::ATTR_NAME_CONTROLLER_OFA_SUPPORTED, supported);
  if (supported) Core::publish(replies.controller, page, ability_rules);
  // This has to come after the flags are published, because `read_status` takes support and
  // enablement from the controller's attributes and not from the page. It looks at support first,
  // so the enabled flag doesn't matter when `ability_rules` was skipped.
  replies.require("Online Firmware Activation Status", read_status(replies.controller));
}

}  // namespace Operations
