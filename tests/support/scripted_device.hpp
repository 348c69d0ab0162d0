// A device that answers commands as a test says, and keeps what it was sent.
#pragma once

#include <algorithm>
#include <deque>

#include "storage/command/command.hpp"
#include "storage/core/device.hpp"

using Bytes = std::vector<std::uint8_t>;

struct Answer {
  Bytes data;
  std::uint8_t scsiStatus = 0;
  SenseData sense;
  be32 information;  ///< that came with the sense data
  std::uint16_t commandStatus = 0;
  std::int32_t lowLevelStatus = 0;
  bool sent = true;

  static Answer check(std::uint8_t key, std::uint8_t asc, std::uint8_t ascq = 0) {
    return {.scsiStatus = 2, .sense = {key, asc, ascq, {}}};
  }
};

class ScriptedDevice : public SCSIDevice, public BMICDevice, public ATADevice, public NVMEDevice {
 public:
  struct Sent {
    Bytes block;
    Bytes data;          ///< that went out
    std::size_t length;  ///< of the buffer
  };

  std::deque<Answer> answers;  ///< when they are used up, commands succeed
  std::vector<Sent> sent;
  std::uint16_t logicalUnits = 16, physicalUnits = 128;

  /// The blocks that were sent, as texts.
  std::vector<std::string> blocks() const {
    std::vector<std::string> texts;
    for (const Sent& command : sent) {
      texts.emplace_back();
      for (const std::uint8_t byte : command.block) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02X", byte);
        texts.back() += digits;
      }
    }
    return texts;
  }

  bool sendSCSICommand(ScsiCommand& command) override { return answer(command.Request(), command.Request().cdb); }
  bool rescanScsiBus() override { return false; }
  bool sendBMICCommand(BmicCommand& command) override { return answer(command.Request(), command.Request().cdb()); }
  bool sendATACommand(ATACommand& command) override { return answer(command.Request(), command.Request().current); }
  bool sendNVMECommand(NVMECommand& command) override {
    auto& request = command.Request();
    const Answer answer = next();
    sent.push_back({bytes_of(request.command), {request.data.begin(), request.data.end()}, request.data.size()});
    request.commandStatus = answer.commandStatus;
    return answer.sent;
  }
  std::uint16_t maxLogicalUnits() const override { return logicalUnits; }
  std::uint16_t maxPhysicalUnits() const override { return physicalUnits; }
  std::uint32_t readSizeFromCacheFor(std::uint8_t opcode) const override { return sizes_[opcode]; }
  void WriteSizeToCacheFor(std::uint8_t opcode, std::uint32_t size) override { sizes_[opcode] = size; }
  unsigned vainWaits() const override { return vain_waits_; }
  void setVainWaits(unsigned count) override { vain_waits_ = count; }

 private:
  Answer next() {
    if (answers.empty()) return {};
    const Answer answer = std::move(answers.front());
    answers.pop_front();
    return answer;
  }

  template <class Request>
  bool answer(Request& request, std::span<const std::uint8_t> block) {
    const bool in = request.transferType == EnTransferType::In;
    sent.push_back({{block.begin(), block.end()}, {}, request.data.size()});
    if (!in) sent.back().data.assign(request.data.begin(), request.data.end());
    const Answer answer = next();
    if (in) std::copy_n(answer.data.begin(), std::min(answer.data.size(), request.data.size()), request.data.begin());
    request.lowLevelStatus = answer.lowLevelStatus;
    request.commandStatus = answer.commandStatus;
    request.scsiStatus = answer.scsiStatus;
    if (answer.scsiStatus) {
      auto sense = answer.sense.fixed();
      std::ranges::copy(bytes_of(answer.information), &sense[3]);
      request.senseLength = static_cast<std::uint32_t>(std::min(sense.size(), request.sense.size()));
      std::copy_n(sense.begin(), request.senseLength, request.sense.begin());
    }
    return answer.sent;
  }

  std::array<std::uint32_t, 256> sizes_{};
  unsigned vain_waits_ = 0;
};

/// The same within the tree of devices.
class ScriptedTreeDevice : public Core::Device, public ScriptedDevice {
 public:
  ScriptedTreeDevice(std::string_view type, std::string id) : Device(type), id_(std::move(id)) {}

 private:
  std::string key() const override { return id_; }
  std::string toStringImpl() const override { return id_; }

  std::string id_;
};
