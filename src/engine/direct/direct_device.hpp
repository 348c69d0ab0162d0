// A drive that the tree doesn't know, as one of its devices: so the rules for those judge it too.
#pragma once

#include <string>
#include <string_view>

#include "engine/direct/direct_drive.hpp"
#include "engine/hal/flash_device.hpp"

class DirectDevice {
 public:
  FW_EXCEPTION(UntoldException, RuntimeExceptionBase, "The controller of the drive doesn't tell");

  /// The record must outlive it.
  explicit DirectDevice(const DirectDrive& drive) : record_(drive), device(drive, record_) {}
  DirectDevice(const DirectDevice&) = delete;

 private:
  /// Storage hardware that can only be asked, and tells no more than the record does.
  class Record : public hal::StorageApiInterface {
   public:
    explicit Record(const DirectDrive& drive) : drive_(drive) {}

    std::string getAttribute(const std::string& id, std::string_view name) override;
    bool exists(const std::string&) override { return true; }
    Identities getAttachedDevices(const std::string&) override { return {}; }
    Identities getAssociatedDevices(const std::string&) override { return {}; }
    void refresh(const std::string&) override {}
    void refresh() override {}
    void reenumerate(const std::string&) override {}
    void reenumerate() override {}
    hal::DeviceCommands& commands() override { throw UntoldException(); }

   private:
    const DirectDrive& drive_;
  };
  Record record_;

  /// Its controller has one way to flash it.
  class Drive : public hal::FlashDevice::Disk {
   public:
    Drive(const DirectDrive& drive, Record& record) : Disk(drive.getXmlDeviceID(), &record), drive_(drive) {}
    bool supportFlashType(FlashType type) const override {
      return type == (drive_.runs_at_once() ? FlashType::ndu : FlashType::deferred);
    }

   private:
    const DirectDrive& drive_;
  };

 public:
  Drive device;
};
