// Commands, and the devices that take them. A command is an object that carries its request; a caller builds it, runs
// it on a device and reads how it ended:
//
//   VPDPage80 serial;
//   if (serial(drive)) publish(serial.serialNumber());
//
// Running one returns true only when the device took it and carried it out. It can be run again, and then tells about
// its last run. scsi_commands.hpp, controller_command.hpp, ata_commands.hpp and firmware_commands.hpp hold the
// commands, and other headers beside them those of one subject. `DeviceCommandReturn::executeCommand` runs one for an
// operation. Threads don't share a command.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/reply.hpp"
#include "host/host.hpp"
#include "storage/command/scsi_status.hpp"

using Interface::SysMod::Command::ATARequest;
using Interface::SysMod::Command::BMICRequest;
using Interface::SysMod::Command::CSMIRequest;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::LogicalIORequest;
using Interface::SysMod::Command::NVMERequest;
using Interface::SysMod::Command::SCSIRequest;
using Interface::SysMod::Command::SMPRequest;

class ScsiCommand;
class BmicCommand;
class ATACommand;
class NVMECommand;
class SMPCommand;
class LogicalIOCommand;

// What a device offers. A send function returns whether the command reached the device, which may have refused it all
// the same: the request tells.

class SCSIDevice {
 public:
  virtual ~SCSIDevice() = default;
  virtual bool sendSCSICommand(ScsiCommand& command) = 0;
  /// Makes the operating system look for new disks.
  virtual bool rescanScsiBus() = 0;
  // Only expanders take these, and not on every road.
  virtual bool CanSendSMPCommand() const { return false; }
  virtual bool sendSMPCommand(SMPCommand& /*command*/) { return false; }
  /// Only the legacy driver resets a controller; the type of the reset is its own affair.
  virtual bool sendControllerResetCommand(std::uint8_t /*type*/) { return false; }
};

class BMICDevice {
 public:
  virtual ~BMICDevice() = default;
  virtual bool sendBMICCommand(BmicCommand& command) = 0;
  /// How many logical and physical drives the controller can number.
  virtual std::uint16_t maxLogicalUnits() const = 0;
  virtual std::uint16_t maxPhysicalUnits() const = 0;
  /// The length of the controller's replies to an opcode, once it is known; 0 until then.
  virtual std::uint32_t readSizeFromCacheFor(std::uint8_t opcode) const = 0;
  virtual void WriteSizeToCacheFor(std::uint8_t opcode, std::uint32_t size) = 0;
  /// How often it has been waited for in vain since it last did what it was told.
  virtual unsigned vainWaits() const = 0;
  virtual void setVainWaits(unsigned count) = 0;
};

class ATADevice {
 public:
  virtual ~ATADevice() = default;
  virtual bool sendATACommand(ATACommand& command) = 0;
};

class NVMEDevice {
 public:
  virtual ~NVMEDevice() = default;
  virtual bool sendNVMECommand(NVMECommand& command) = 0;
};

class CSMIDevice {
 public:
  virtual ~CSMIDevice() = default;
  virtual bool sendCSMICommand(CSMIRequest& request) = 0;
};

/// A logical drive, whose blocks are reached in the same way on every road.
class LogicalIODevice {
 public:
  virtual ~LogicalIODevice() = default;
  virtual bool sendLogicalIOCommand(LogicalIOCommand& command) = 0;
};

template <class T>
class RequestHolder {
 public:
  T& Request() { return request_; }
  const T& Request() const { return request_; }

  /// 0 leaves it to the transport.
  void SetTimeout(std::uint32_t seconds) { request_.timeout = seconds; }

 private:
  T request_;
};

/// The reply may come from the memory of system/command_gate.hpp and be kept there, unless the caller says otherwise.
class CacheSettings {
 public:
  /// Keeps the reply out of the cache.
  void NoCache(bool on) { noCache_ = on; }
  bool NoCache() const { return noCache_; }
  /// Goes past the cache altogether.
  void PassThrough(bool on) { passThrough_ = on; }
  bool PassThrough() const { return passThrough_; }

 private:
  bool noCache_ = false;
  bool passThrough_ = false;
};

/// A command block with the caller's data. Kinds of commands that send more than that override `sendCommand`.
class ScsiCommand : public SCSIStatus, public RequestHolder<SCSIRequest>, public CacheSettings {
 public:
  using Device = SCSIDevice;

  explicit ScsiCommand(std::vector<std::uint8_t> block = {}, EnTransferType type = EnTransferType::None,
                       host::Bytes data = {});
  virtual ~ScsiCommand() = default;

  bool operator()(SCSIDevice& device);

 protected:
  /// Sends the request as it stands, once.
  virtual bool sendCommand(SCSIDevice& device);

  /// Sends another block, with data for the device.
  bool send(SCSIDevice& device, std::vector<std::uint8_t> block, host::ConstBytes data);
  /// Sends another block, and has the device fill the buffer.
  bool receive(SCSIDevice& device, std::vector<std::uint8_t> block, host::Bytes data);

  void setBlock(std::vector<std::uint8_t> block) { block_ = std::move(block); }

 private:
  bool transfer(SCSIDevice& device, std::vector<std::uint8_t> block, EnTransferType type, host::Bytes data);

  std::vector<std::uint8_t> block_;
};

/// A command to a RAID controller. While the controller says that it isn't ready, or that something has changed, the
/// command is sent again for two minutes. A controller that has been waited for in vain isn't waited for again until
/// it is back: whoever has many commands for it would spend hours.
class BmicCommand : public SCSIStatus, public RequestHolder<BMICRequest>, public CacheSettings {
 public:
  virtual ~BmicCommand() = default;

  void SetNumMaxRetries(std::uint8_t retries) { maxRetries_ = retries; }

  bool operator()(BMICDevice& device);

  /// Whether the controller said that it isn't ready, or that something has changed. That is no answer.
  bool worthRepeating() const;

 protected:
  /// Sends the request as it stands, once.
  virtual bool sendCommand(BMICDevice& device);

  struct ReplyForm {
    std::size_t size;                         ///< that is asked for
    std::size_t least;                        ///< that each such reply has
    std::size_t (*length)(host::ConstBytes);  ///< that it tells itself, or 0; null when it doesn't
    bool goesOn;                              ///< whether all of that is wanted, and not only the size
  };
  /// Sends the request and returns what came; nothing when it failed. A reply that ends too early is no answer: it is
  /// asked for once more. One that goes on is fetched again as a whole. The length is kept, so that the next command
  /// with this opcode asks for all of it at once.
  std::vector<std::uint8_t> receive(BMICDevice& device, const ReplyForm& form);

 private:
  /// How often it is sent again to a controller that gives no answer.
  unsigned retriesFor(const BMICDevice& device) const;

  std::optional<std::uint8_t> maxRetries_;
};

class ATACommand : public RequestHolder<ATARequest> {
 public:
  using Device = ATADevice;

  virtual ~ATACommand() = default;

  bool operator()(ATADevice& device);

  /// Whether the drive refused it.
  bool isCommandAborted() const { return Request().returned[0] & 0x04; }
  /// The registers that the drive returned, as "04 00 ... 51".
  std::string ResultRegisters() const;

 protected:
  virtual bool sendCommand(ATADevice& device);
};

class NVMECommand : public RequestHolder<NVMERequest> {
 public:
  virtual ~NVMECommand() = default;

  bool operator()(NVMEDevice& device);

 protected:
  virtual bool sendCommand(NVMEDevice& device);
};

/// A frame of the protocol by which SAS devices are managed.
class SMPCommand : public RequestHolder<SMPRequest> {
 public:
  bool operator()(SCSIDevice& device);
};

/// Reads whole blocks of a logical drive into the caller's buffer, or writes them from there.
class LogicalIOCommand : public RequestHolder<LogicalIORequest> {
 public:
  LogicalIOCommand(bool write, host::Bytes data, std::uint16_t blockSize, std::uint64_t lba) {
    Request() = {.transferType = write ? EnTransferType::Out : EnTransferType::In,
                 .lba = lba,
                 .data = data,
                 .blockSize = blockSize};
  }
  bool operator()(LogicalIODevice& device) { return device.sendLogicalIOCommand(*this) && Request().status == 0; }
};

/// Keeps a drive behind a host bus adapter free of background activity while its firmware is replaced.
class CSMIPauseResumeActivity {
 public:
  explicit CSMIPauseResumeActivity(bool pause) { request_.pause = pause; }
  bool operator()(CSMIDevice& device) { return device.sendCSMICommand(request_); }

 private:
  CSMIRequest request_;
};

/// How many bytes of a reply every device sends: one that ends before them is no answer.
template <class Record>
inline constexpr std::size_t leastReply = 0;

/// A command that brings a reply of known length.
template <class Command, MadeOfBytes Record>
class Query : public Command {
 public:
  /// All zero until a run has succeeded, and after one that failed.
  const Reply<Record>& result() const { return reply_; }

 protected:
  template <class... Arguments>
  explicit Query(std::size_t length, Arguments&&... arguments)
      : Command(std::forward<Arguments>(arguments)...), length_(length) {}

  bool sendCommand(typename Command::Device& device) override {
    std::vector<std::uint8_t> bytes(length_);
    this->Request().transferType = EnTransferType::In;
    this->Request().data = bytes;
    const bool done = Command::sendCommand(device) && length_ - this->Request().rest >= leastReply<Record>;
    this->Request().data = {};
    reply_ = done ? Reply<Record>(std::move(bytes)) : Reply<Record>();
    return done;
  }

 private:
  std::size_t length_;
  Reply<Record> reply_;
};
