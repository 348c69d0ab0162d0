#include "storage/command/scsi_status.hpp"

#include <tuple>
#include <vector>

#include "base/attribute_names.hpp"

namespace {

struct Description {
  std::tuple<std::uint16_t, std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t> status;
  std::string_view text;
};

std::vector<Description>& descriptions() {
  static auto& list = *new std::vector<Description>;  // never destroyed: an abandoned thread may still wake up
  return list;
}

template <class T>
bool fits(T wanted, T value) {
  constexpr T any = static_cast<T>(~T{0});
  return wanted == any || wanted == value;
}

}  // namespace

std::string_view SCSIStatus::statusDescription() const {
  if (succeeded_) return names::ATTR_VALUE_STATUS_SUCCESS;
  if (lowLevelStatus_ != 0) return names::ATTR_VALUE_STATUS_COMMUNICATION_ERROR;
  for (const auto& [status, text] : descriptions()) {
    const auto& [command_status, scsi_status, key, asc, ascq] = status;
    if (fits(command_status, commandStatus_) && fits(scsi_status, scsiStatus_) && fits(key, sense_.key) &&
        fits(asc, sense_.asc) && fits(ascq, sense_.ascq))
      return text;
  }
  return names::ATTR_VALUE_STATUS_FAILURE;
}

void SCSIStatus::AddStatusDescription(std::uint16_t commandStatus, std::uint8_t scsiStatus, std::uint8_t senseKey,
                                      std::uint8_t asc, std::uint8_t ascq, std::string_view text) {
  const Description added{{commandStatus, scsiStatus, senseKey, asc, ascq}, text};
  std::erase_if(descriptions(), [&](const Description& known) { return known.status == added.status; });
  descriptions().push_back(added);
}

bool SCSIStatus::conclude(bool sent, const Interface::SysMod::Command::Outcome& outcome) {
  succeeded_ = sent && outcome.good();
  lowLevelStatus_ = outcome.lowLevelStatus;
  commandStatus_ = outcome.commandStatus;
  scsiStatus_ = outcome.scsiStatus;
  sense_ = SenseData::parse(outcome.sense.first(outcome.senseLength));
  return succeeded_;
}
