// What the controller has counted on a drive: how much was read and written, and what went wrong.
#include <limits>

#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

namespace {

using Statistics = payload::SENSE_MNP_STATISTICS;

/// With every bit set the controller doesn't count it.
template <auto Member>
constexpr Core::Rule<Statistics> counter(std::string_view attribute) {
  return {attribute, Core::as_number<Member>, [](const Statistics& s) {
            const auto count = (s.*Member).value();
            return count != std::numeric_limits<decltype(count)>::max();
          }};
}

constexpr Core::Rule<Statistics> rules[] = {
    {names::ATTR_NAME_MNP_SERVICE_HOURS, [](const Statistics& s) { return s.dwReferenceTime / 60; }},
    {names::ATTR_NAME_MNP_PREDICTIVE_FAILURES, Core::as_number<&Statistics::dwPredictiveFailureErrors>},
    counter<&Statistics::qwSectorsRead>(names::ATTR_NAME_MNP_SECTORS_READ),
    counter<&Statistics::qwSectorsWritten>(names::ATTR_NAME_MNP_SECTORS_WRITTEN),
    counter<&Statistics::dwReadErrorsHard>(names::ATTR_NAME_MNP_HARD_READ_ERRORS),
    counter<&Statistics::dwReadErrorsRetryRecovered>(names::ATTR_NAME_MNP_RETRY_RECOVERED_READ_ERRORS),
    counter<&Statistics::qwReadErrorsECCCorrected>(names::ATTR_NAME_MNP_ECC_RECOVERED_READ_ERRORS),
    counter<&Statistics::dwWriteErrorsHard>(names::ATTR_NAME_MNP_HARD_WRITE_ERRORS),
    counter<&Statistics::dwWriteErrorsRetryRecovered>(names::ATTR_NAME_MNP_RETRY_RECOVERED_WRITE_ERRORS),
    counter<&Statistics::qwSeekCount>(names::ATTR_NAME_MNP_SEEK_COUNT),
    counter<&Statistics::qwSeekErrors>(names::ATTR_NAME_MNP_SEEK_ERRORS),
    counter<&Statistics::dwHotPlugCount>(names::ATTR_NAME_MNP_HOT_PLUG_COUNT),
    counter<&Statistics::wRecoversFailedRead>(names::ATTR_NAME_MNP_FAILED_READ_RECOVERS),
    counter<&Statistics::dwBusFaults>(names::ATTR_NAME_MNP_SCSI_BUS_FAULTS),
    counter<&Statistics::wDRQTimeOuts>(names::ATTR_NAME_MNP_DRQ_TIME_OUTS),
    counter<&Statistics::wOtherTimeOuts>(names::ATTR_NAME_MNP_OTHER_TIME_OUTS),
    counter<&Statistics::wSpinRetries>(names::ATTR_NAME_MNP_SPIN_UP_ERRORS),
    counter<&Statistics::wFormatErrors>(names::ATTR_NAME_MNP_FORMAT_ERRORS),
    counter<&Statistics::dwNotReadyFailures>(names::ATTR_NAME_MNP_NOT_READY_ERRORS),
    counter<&Statistics::wRecoversFailedWrite>(names::ATTR_NAME_MNP_FAILED_WRITE_RECOVERS),
    counter<&Statistics::wAbortedCommandFailures>(names::ATTR_NAME_MNP_ABORTED_COMMANDS),
    counter<&Statistics::wHardwareErrors>(names::ATTR_NAME_MNP_HARDWARE_ERRORS),
    counter<&Statistics::wMediaFailures>(names::ATTR_NAME_MNP_MEDIA_FAILURES),
    counter<&Statistics::wBadTargetCount>(names::ATTR_NAME_MNP_BAD_TARGET_ERRORS),
};

}  // namespace

void publishStatistics(const DriveReply& reply) {
  if (reply.status.bDriveStamped == 0) return;
  if (const auto statistics = ask<SenseMNPStatisticsTrait>(reply.drive)) Core::publish(reply.drive, *statistics, rules);
}

}  // namespace Operations
