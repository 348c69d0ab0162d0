#include "storage/command/scsi_status.hpp"

#include <tuple>
#include <vector>

#include "base/attribute_names.hpp"

namespace {

using DeviceStatus = std::tuple<std::uint16_t, std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t>;
using LowLevelStatus = std::int32_t;

template <class Status>
struct Description {
  Status status;
  std::string_view text;
};

template <class Status>
std::vector<Description<Status>>& descriptions() {
  static auto& list = *new std::vector<Description<Status>>;  // never destroyed: an abandoned thread may still wake up
  return list;
}

template <class Status>
void remove(const Status& status) {
  std::erase_if(descriptions<Status>(), [&](const auto& known) { return known.status == status; });
}

template <class Status>
void add(const Status& status, std::string_view text) {
  remove(status);
  descriptions<Status>().push_back({status, text});
}

template <class T>
bool fits(T wanted, T value) {
  constexpr T any = static_cast<T>(~T{0});
  return wanted == any || wanted == value;
}

}  // namespace

Core::SysMod::Ending SCSIStatus::ending() const {
  if (succeeded_) return Core::SysMod::Ending::answered;
  return Core::SysMod::ending_of(lowLevelStatus_, commandStatus_, scsiStatus_, sense_);
}

bool SCSIStatus::isRefused() const {
  constexpr std::uint16_t invalid_command = 4;
  constexpr std::uint8_t becoming_ready = 0x04;
  if (succeeded_ || lowLevelStatus_ != 0) return false;
  return commandStatus_ == invalid_command ||
         (sense_.key == SenseData::illegal_request && sense_.asc != becoming_ready);
}

std::string_view SCSIStatus::statusDescription() const {
  if (succeeded_) return names::ATTR_VALUE_STATUS_SUCCESS;
  if (lowLevelStatus_ != 0) {
    for (const auto& [status, text] : descriptions<LowLevelStatus>())
      if (status == lowLevelStatus_) return text;
    return names::ATTR_VALUE_STATUS_COMMUNICATION_ERROR;
  }
  for (const auto& [status, text] : descriptions<DeviceStatus>()) {
    const auto& [command_status, scsi_status, key, asc, ascq] = status;
    if (fits(command_status, commandStatus_) && fits(scsi_status, scsiStatus_) && fits(key, sense_.key) &&
        fits(asc, sense_.asc) && fits(ascq, sense_.ascq))
      return text;
  }
  return names::ATTR_VALUE_STATUS_FAILURE;
}

void SCSIStatus::AddStatusDescription(std::uint16_t commandStatus, std::uint8_t scsiStatus, std::uint8_t senseKey,
                                      std::uint8_t asc, std::uint8_t ascq, std::string_view text) {
  add(DeviceStatus(commandStatus, scsiStatus, senseKey, asc, ascq), text);
}

void SCSIStatus::RemoveStatusDescription(std::uint16_t commandStatus, std::uint8_t scsiStatus, std::uint8_t senseKey,
                                         std::uint8_t asc, std::uint8_t ascq) {
  remove(DeviceStatus(commandStatus, scsiStatus, senseKey, asc, ascq));
}

void SCSIStatus::AddStatusDescription(std::int32_t lowLevelStatus, std::string_view text) { add(lowLevelStatus, text); }

void SCSIStatus::RemoveStatusDescription(std::int32_t lowLevelStatus) { remove(lowLevelStatus); }

bool SCSIStatus::conclude(bool sent, const Interface::SysMod::Command::Outcome& outcome) {
  succeeded_ = sent && outcome.good();
  lowLevelStatus_ = outcome.lowLevelStatus;
  commandStatus_ = outcome.commandStatus;
  scsiStatus_ = outcome.scsiStatus;
  sense_ = SenseData::parse(outcome.sense.first(outcome.senseLength));
  return succeeded_;
}
