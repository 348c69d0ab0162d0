// Commands to a RAID controller. A row of controller_traits.hpp says what a command is; its direction is chosen here:
//
//   SenseControllerCommand<IdentifyControllerTrait> identify;
//   if (identify(controller)) publish(identify.result()->dwTotalStructureLength);
//
//   SensePhysicalDriveCommand<IdentifyPhysicalDriveTrait> drive(driveNumber);
//   SetControllerCommand<CollectBufferTrait> collect(segment, index);
//   NoTransferControllerCommand<PauseBackgroundActivityTrait>()(controller);
//
// What a row can't say, such as a block count, the caller writes into `Request()` before the command runs.
#pragma once

#include "host/host.hpp"
#include "storage/command/command.hpp"
#include "storage/command/controller_traits.hpp"

template <class Trait>
class ControllerCommand : public BmicCommand {
 protected:
  ControllerCommand(EnTransferType type, const BMICAddress& address) {
    Request().transferType = type;
    Request().opcode = Trait::opcode;
    Request().index = Trait::index | address.index;
    Request().driveNumber = address.driveNumber;
    Request().timeout = Trait::timeLimit.count;
  }
};

/// How long a reply says that it is; 0 when it doesn't.
template <class Payload>
std::size_t toldLength(const Payload& reply) {
  if constexpr (requires { reply.dwTotalStructureLength; })
    return reply.dwTotalStructureLength;
  else if constexpr (requires { reply.StartingHeader.wTotalLength; })
    return reply.StartingHeader.wTotalLength;
  else
    return 0;
}
/// Whether what follows the payload is asked for as well.
template <class Payload>
inline constexpr bool goesOn = requires {
  &Payload::dwTotalStructureLength;
};
/// What follows these parameters isn't ours to read and write back.
template <>
inline constexpr bool goesOn<payload::CONTROLLER_PARAMETERS> = false;

template <class Trait>
class SenseControllerCommand : public ControllerCommand<Trait> {
 public:
  using Payload = typename Trait::Payload;

  explicit SenseControllerCommand(const typename Trait::Address& address = {})
      : ControllerCommand<Trait>(EnTransferType::In, address) {}

  /// All zero until a run has succeeded, and after one that failed. Its bytes() can go on after the payload, or end
  /// within it.
  const Reply<Payload>& result() const { return reply_; }

 protected:
  bool sendCommand(BMICDevice& device) override {
    // Controllers that number few drives don't fill in how long the replies about logical drives are.
    const bool short_reply = std::is_same_v<typename Trait::Address, LogicalDriveAddress> &&
                             device.maxLogicalUnits() <= 32 && device.maxPhysicalUnits() <= 128;
    const auto length = [](host::ConstBytes reply) { return toldLength(record_at<Payload>(reply)); };
    reply_ = Reply<Payload>(this->receive(device, {.size = wantedAnswer<Trait>(),
                                                   .least = leastAnswer<Trait>(),
                                                   .length = short_reply ? nullptr : +length,
                                                   .goesOn = goesOn<Payload> && !short_reply}));
    return !reply_.bytes().empty();
  }

 private:
  Reply<Payload> reply_;
};

template <class Trait>
class SetControllerCommand : public ControllerCommand<Trait> {
 public:
  using Payload = typename Trait::Payload;

  explicit SetControllerCommand(const Payload& payload, const typename Trait::Address& address = {})
      : ControllerCommand<Trait>(EnTransferType::Out, address), payload_(bytes_of(payload)) {}
  /// For data of any other length, a piece of an image for example. It is lent to the command, not copied.
  explicit SetControllerCommand(host::ConstBytes data, const typename Trait::Address& address = {})
      : ControllerCommand<Trait>(EnTransferType::Out, address), data_(data) {}

 protected:
  bool sendCommand(BMICDevice& device) override {
    this->Request().data = payload_.empty() ? host::outgoing(data_) : host::Bytes(payload_);
    return BmicCommand::sendCommand(device);
  }

 private:
  std::vector<std::uint8_t> payload_;
  host::ConstBytes data_;
};

template <class Trait>
class NoTransferControllerCommand : public ControllerCommand<Trait> {
 public:
  explicit NoTransferControllerCommand(const typename Trait::Address& address = {})
      : ControllerCommand<Trait>(EnTransferType::None, address) {}
};

// What a command is about follows from its row: without the drive's number these don't compile.
template <class Trait>
using SensePhysicalDriveCommand = SenseControllerCommand<Trait>;
template <class Trait>
using SetPhysicalDriveCommand = SetControllerCommand<Trait>;
template <class Trait>
using SenseLogicalDriveCommand = SenseControllerCommand<Trait>;
template <class Trait>
using SetLogicalDriveCommand = SetControllerCommand<Trait>;
