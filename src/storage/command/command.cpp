#include "storage/command/command.hpp"

#include <algorithm>
#include <array>

#include "storage/command/controller_traits.hpp"
#include "storage/common/conversion.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/common/synchronization.hpp"

namespace {

/// A controller that isn't ready is asked so often again, with a pause of so many milliseconds before each time.
constexpr unsigned most_retries = 60, retry_pause = 2000;

constexpr std::uint8_t check_condition = 0x02;

/// Lends a request the buffer for sense data while its command runs.
class SenseBuffer {
 public:
  explicit SenseBuffer(Interface::SysMod::Command::Outcome& outcome) : outcome_(outcome) { outcome.sense = bytes_; }
  SenseBuffer(const SenseBuffer&) = delete;
  ~SenseBuffer() { outcome_.sense = {}; }

 private:
  Interface::SysMod::Command::Outcome& outcome_;
  std::array<std::uint8_t, 32> bytes_{};
};

}  // namespace

ScsiCommand::ScsiCommand(std::vector<std::uint8_t> block, EnTransferType type, host::Bytes data)
    : block_(std::move(block)) {
  Request().transferType = type;
  Request().data = data;
}

bool ScsiCommand::operator()(SCSIDevice& device) {
  const SenseBuffer buffer(Request());
  Request().clear();
  const bool sent = sendCommand(device);
  return conclude(sent, Request());
}

bool ScsiCommand::sendCommand(SCSIDevice& device) {
  Request().clear();
  if (!block_.empty()) Request().cdb = block_;
  return !Request().cdb.empty() && device.sendSCSICommand(*this) && Request().good();
}

bool ScsiCommand::transfer(SCSIDevice& device, std::vector<std::uint8_t> block, EnTransferType type, host::Bytes data) {
  setBlock(std::move(block));
  Request().transferType = type;
  Request().data = data;
  const bool done = ScsiCommand::sendCommand(device);
  Request().data = {};
  return done;
}

bool ScsiCommand::send(SCSIDevice& device, std::vector<std::uint8_t> block, host::ConstBytes data) {
  return transfer(device, std::move(block), data.empty() ? EnTransferType::None : EnTransferType::Out,
                  host::outgoing(data));
}

bool ScsiCommand::receive(SCSIDevice& device, std::vector<std::uint8_t> block, host::Bytes data) {
  return transfer(device, std::move(block), EnTransferType::In, data);
}

bool BmicCommand::operator()(BMICDevice& device) {
  const SenseBuffer buffer(Request());
  for (unsigned retries = 0;; ++retries) {
    Request().clear();
    const bool sent = sendCommand(device);
    if (conclude(sent, Request())) {
      device.setVainWaits(0);
      return true;
    }
    if (!worthRepeating()) return false;
    if (retries >= retriesFor(device)) {
      if (retries > 1) device.setVainWaits(device.vainWaits() + 1);
      return false;
    }
    Common::DebugLogger::LogCommand("BMIC COMMAND RETRY");
    Common::Synchronization::Sleep(retry_pause);
  }
}

unsigned BmicCommand::retriesFor(const BMICDevice& device) const {
  // One that stays paused rebuilds no array, so it is waited for once more.
  const unsigned most_waits = Request().opcode == ResumeBackgroundActivityTrait::opcode ? 2 : 1;
  const unsigned retries = maxRetries_.value_or(most_retries);
  if (device.vainWaits() < most_waits) return retries;
  const bool is_back = bSenseKey() == SenseData::unit_attention;  // which it says in place of its first answer
  return std::min(retries, is_back ? 1u : 0u);
}

bool BmicCommand::sendCommand(BMICDevice& device) {
  Request().clear();
  return device.sendBMICCommand(*this) && Request().good();
}

std::vector<std::uint8_t> BmicCommand::receive(BMICDevice& device, const ReplyForm& form) {
  constexpr std::size_t most = 0xFFFF;  // what the command block can ask for
  std::vector<std::uint8_t> reply;
  const auto told = [&] { return form.length ? std::min(form.length(reply), most) : 0; };
  const auto is_whole = [&](std::size_t wanted) {
    const bool is_short = Request().commandStatus == Request().fewer_bytes, is_counted = Request().rest != 0;
    if (!is_short) return true;
    reply.resize(wanted - Request().rest);
    if (is_counted) return reply.size() >= std::max(form.least, std::min(told(), wanted));
    // A driver that doesn't count what is missing leaves zeros in its place.
    const auto zeros = std::ranges::find_if(reply.rbegin(), reply.rend(), [](std::uint8_t byte) { return byte != 0; });
    return reply.size() >= form.least + static_cast<std::size_t>(zeros - reply.rbegin());
  };
  const auto ask = [&](std::size_t length) {
    for (int attempt = 0; attempt < 2; ++attempt) {
      reply.assign(length, 0);
      Request().data = reply;
      const bool done = BmicCommand::sendCommand(device);
      Request().data = {};
      if (done && is_whole(length)) return true;
      if (!done) break;
    }
    reply.clear();
    return false;
  };

  const std::size_t known = form.goesOn ? device.readSizeFromCacheFor(Request().opcode) : 0,
                    first = std::max(form.size, known);
  if (!ask(first) || !form.goesOn) return reply;
  const std::size_t length = std::max(first, told());
  if (length == first || ask(length)) device.WriteSizeToCacheFor(Request().opcode, static_cast<std::uint32_t>(length));
  return reply;
}

bool BmicCommand::worthRepeating() const {
  const bool busy =
      (bSenseKey() == SenseData::not_ready || bSenseKey() == SenseData::illegal_request) && bASC() == 0x04;
  return bScsiStatus() == check_condition && (bSenseKey() == SenseData::unit_attention || busy);
}

bool ATACommand::operator()(ATADevice& device) {
  Request().returned = {};
  return sendCommand(device);
}

bool ATACommand::sendCommand(ATADevice& device) {
  Request().clear();
  return device.sendATACommand(*this);
}

std::string ATACommand::ResultRegisters() const {
  return Conversion::arrayToString(std::span(Request().returned).first<11>(), " ");
}

bool NVMECommand::operator()(NVMEDevice& device) {
  Request().lowLevelStatus = 0;
  Request().commandStatus = 0;
  return sendCommand(device);
}

bool NVMECommand::sendCommand(NVMEDevice& device) {
  return device.sendNVMECommand(*this) && Request().lowLevelStatus == 0 && Request().commandStatus == 0;
}

bool SMPCommand::operator()(SCSIDevice& device) {
  Request().status = 0;
  return device.sendSMPCommand(*this) && Request().status == 0;
}
