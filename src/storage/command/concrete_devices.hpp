// The roads to one device of the machine. A device of the tree inherits those that lead to it; each knows the device by
// its handle and sends through the gate that all commands pass.
#pragma once

#include "storage/command/command.hpp"
#include "storage/system/command_gate.hpp"
#include "storage/system/send_command.hpp"

class ConcreteSCSIDevice : public SCSIDevice {
 public:
  explicit ConcreteSCSIDevice(std::string handle) : handle_(std::move(handle)) {}

  const std::string& handle() const { return handle_; }

  bool sendSCSICommand(ScsiCommand& command) override {
    return Core::SysMod::ProcessSCSICommand(handle_, command.Request(), command.PassThrough(), command.NoCache());
  }
  bool rescanScsiBus() override { return Core::SysMod::ProcessRegNewDisk(handle_); }
  bool CanSendSMPCommand() const override { return Interface::SysMod::Command::CanSendSMPCommand(handle_); }
  bool sendSMPCommand(SMPCommand& command) override {
    return Core::SysMod::ProcessSMPCommand(handle_, command.Request());
  }
  bool sendControllerResetCommand(std::uint8_t type) override {
    Interface::SysMod::Command::ControllerResetRequest request{type};
    return Interface::SysMod::Command::SendControllerResetCommand(handle_, request);
  }

 private:
  std::string handle_;
};

/// A controller. It also keeps how long its replies are.
class ConcreteBMICDevice : public BMICDevice {
 public:
  ConcreteBMICDevice(std::string handle, std::uint16_t maxLogicalUnits, std::uint16_t maxPhysicalUnits)
      : handle_(std::move(handle)), maxLogicalUnits_(maxLogicalUnits), maxPhysicalUnits_(maxPhysicalUnits) {}

  bool sendBMICCommand(BmicCommand& command) override {
    return Core::SysMod::ProcessBMICCommand(handle_, command.Request(), command.PassThrough(), command.NoCache());
  }
  std::uint16_t maxLogicalUnits() const override { return maxLogicalUnits_; }
  std::uint16_t maxPhysicalUnits() const override { return maxPhysicalUnits_; }
  /// All but the lengths of its replies, which are still known.
  void UpdateWith(const ConcreteBMICDevice& found) {
    handle_ = found.handle_;
    maxLogicalUnits_ = found.maxLogicalUnits_;
    maxPhysicalUnits_ = found.maxPhysicalUnits_;
  }
  std::uint32_t readSizeFromCacheFor(std::uint8_t opcode) const override { return replySizes_[opcode]; }
  void WriteSizeToCacheFor(std::uint8_t opcode, std::uint32_t size) override { replySizes_[opcode] = size; }
  unsigned vainWaits() const override { return vainWaits_; }
  void setVainWaits(unsigned count) override { vainWaits_ = count; }

 private:
  std::string handle_;
  std::uint16_t maxLogicalUnits_;
  std::uint16_t maxPhysicalUnits_;
  std::array<std::uint32_t, 256> replySizes_{};
  unsigned vainWaits_ = 0;
};

class ConcreteATADevice : public ATADevice {
 public:
  explicit ConcreteATADevice(std::string handle) : handle_(std::move(handle)) {}
  bool sendATACommand(ATACommand& command) override {
    return Core::SysMod::ProcessATACommand(handle_, command.Request());
  }

 private:
  std::string handle_;
};

class ConcreteNVMEDevice : public NVMEDevice {
 public:
  explicit ConcreteNVMEDevice(std::string handle) : handle_(std::move(handle)) {}
  bool sendNVMECommand(NVMECommand& command) override {
    return Core::SysMod::ProcessNVMECommand(handle_, command.Request());
  }

 private:
  std::string handle_;
};

class ConcreteCSMIDevice : public CSMIDevice {
 public:
  explicit ConcreteCSMIDevice(std::string handle) : handle_(std::move(handle)) {}
  bool sendCSMICommand(CSMIRequest& request) override { return Core::SysMod::ProcessCSMICommand(handle_, request); }

 private:
  std::string handle_;
};

class ConcreteLogicalIODevice : public LogicalIODevice {
 public:
  explicit ConcreteLogicalIODevice(std::string handle) : handle_(std::move(handle)) {}
  bool sendLogicalIOCommand(LogicalIOCommand& command) override {
    return Core::SysMod::ProcessLogicalIOCommand(handle_, command.Request());
  }

 private:
  std::string handle_;
};
