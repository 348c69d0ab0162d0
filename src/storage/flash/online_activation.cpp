#include "storage/flash/online_activation.hpp"

#include <algorithm>

#include "storage/flash/flash_arguments.hpp"
#include "storage/operations/operation.hpp"

namespace Operations {

using namespace names;
using Schema::ArrayController;

namespace {

/// A command whose payload comes back as the controller's answer.
template <class Trait, class Answer>
class Dialogue : public ControllerCommand<Trait> {
 public:
  explicit Dialogue(const typename Trait::Payload& payload = {})
      : ControllerCommand<Trait>(EnTransferType::InOut, {}), payload_(bytes_of(payload)) {}

  Answer answer() const { return record_at<Answer>(buffer_); }

 protected:
  bool sendCommand(BMICDevice& device) override {
    buffer_ = payload_;  // an earlier run may have left an answer
    this->Request().data = buffer_;
    return BmicCommand::sendCommand(device);
  }

 private:
  const std::vector<std::uint8_t> payload_;
  std::vector<std::uint8_t> buffer_;
};

/// By the bits of the controller's answer.
constexpr std::string_view reasons[] = {ATTR_VALUE_VALIDATE_FAILURE_REASON_OFA_NOT_ENABLED,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_UNSUPPORTED_PHYSICAL_CONFIG,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_UNSUPPORTED_LOGICAL_CONFIG,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_UNSUPPORTED_FEATURE,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_PROHIBITED_CONTROLLER_STATE,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_UNINTERRUPTIBLE_PROCESS,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_INCOMPATIBLE_HEADER_VERSION,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_COMPONENT_REQUIRES_REBOOT,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_OFA_INCOMPATIBLE,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_OFA_UNDEFINED,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_OFA_RUNNING,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_OFA_FAILED_INIT,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_NOT_CAPABLE,
                                        ATTR_VALUE_VALIDATE_FAILURE_REASON_INVALID_HEADER};

using Objections = std::vector<std::string_view>;

/// The result tells why not.
bool can_activate(const ArrayController& controller, OperationReturn& result) {
  std::string_view missing;
  if (!controller.hasAttributeAndIsTrue(ATTR_NAME_CONTROLLER_OFA_SUPPORTED))
    missing = ATTR_VALUE_VALIDATE_FAILURE_REASON_OFA_NOT_SUPPORTED;
  else if (!controller.hasAttributeAndIsTrue(ATTR_NAME_CONTROLLER_OFA_ENABLED))
    missing = ATTR_VALUE_VALIDATE_FAILURE_REASON_DRIVER_NOT_LOADED;
  if (!missing.empty()) result.Receive(ATTR_NAME_VALIDATE_FAILURE_REASON, Objections{missing});
  return missing.empty();
}

/// The result tells why not, as far as the controller does.
bool agrees(const payload::OFA_RESPONSE_DATA& answer, OperationReturn& result) {
  if (answer.bResponseCode == 0) return true;
  const std::uint16_t bits = record_at<le16>(answer.bFailureReason);
  Objections objections;
  for (std::size_t bit = 0; bit < std::size(reasons); ++bit)
    if (bits >> bit & 1) objections.push_back(reasons[bit]);
  result.Receive(ATTR_NAME_VALIDATE_FAILURE_REASON, std::move(objections));
  return false;
}

template <class Trait>
void have_done(ArrayController& controller, const typename Trait::Payload& payload, OperationReturn& result) {
  if (can_activate(controller, result)) {
    Dialogue<Trait, payload::OFA_RESPONSE_DATA> step(payload);
    if (!executeCommand(step, controller, result) || agrees(step.answer(), result)) return;
  }
  result.Fail(ATTR_VALUE_STATUS_FAILED);
}

}  // namespace

void DoOFAValidate(ArrayController& controller, const DeviceOperation&, OperationReturn& result) {
  if (!can_activate(controller, result)) return;
  if (const auto answer = ask_now<SenseOFAValidateTrait>(controller, {}, result)) agrees(*answer, result);
}

void DoOFAInitiate(ArrayController& controller, const DeviceOperation& operation, OperationReturn& result) {
  const auto minutes = number_argument<std::uint32_t>(operation, ATTR_NAME_OFA_INITIATE_DELAY, 0, result);
  const auto delay = static_cast<std::uint16_t>(std::min<std::uint32_t>(minutes, 0xFFFF));
  if (result) have_done<SetOFAInitiateTrait>(controller, {.wDelayTimeMinutes = delay}, result);
}

void DoOFAAbort(ArrayController& controller, const DeviceOperation&, OperationReturn& result) {
  constexpr std::string_view causes[] = {"", ATTR_VALUE_ABORT_FAILURE_REASON_OFA_NOT_ENABLED,
                                         ATTR_VALUE_ABORT_FAILURE_REASON_OFA_NOT_RUNNING,
                                         ATTR_VALUE_ABORT_FAILURE_REASON_CANNOT_ABORT};
  Dialogue<SetOFAAbortTrait, payload::OFA_ABORT_DATA> step;
  if (!executeCommand(step, controller, result) || step.answer().bResponseCode == 0) return;
  const std::size_t cause = step.answer().bFailureReason;
  result.Fail(ATTR_VALUE_STATUS_FAILURE,
              {{ATTR_NAME_ABORT_FAILURE_REASON, cause < std::size(causes) ? causes[cause] : ""}});
}

void DoOFASoftReset(ArrayController& controller, const DeviceOperation&, OperationReturn& result) {
  if (can_activate(controller, result) &&
      !controller.hasAttributeAndIsTrue(ATTR_NAME_CONTROLLER_OFA_SOFT_RESET_SUPPORTED))
    result.Fail(ATTR_VALUE_STATUS_FAILED,
                {{ATTR_NAME_OPERATION_FAILURE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED}});
  else
    have_done<SetOFASoftResetTrait>(controller, {}, result);
}

}  // namespace Operations
