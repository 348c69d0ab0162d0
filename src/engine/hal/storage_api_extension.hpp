// The engine's memory of its devices. It stands in front of the storage hardware, asks it for an attribute once, and
// also knows attributes that the storage library lacks, which it reads from the devices' own replies.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "engine/hal/external_attributes.hpp"
#include "engine/hal/storage_api_interface.hpp"
#include "engine/runtime/exception.hpp"
#include "engine/runtime/output.hpp"

namespace hal {

/// Only attributes are remembered, until their device is refreshed or looked for again. One without a value is asked
/// for each time, so a command that failed gets another chance.
class StorageApiExtension : public StorageApiInterface {
 public:
  FW_EXCEPTION(InvalidAttributeIdentiferException, RuntimeExceptionBase, "Invalid/uninitialized attribute identifier");

  explicit StorageApiExtension(std::shared_ptr<StorageApiInterface> hardware, PrintInterface* log = nullptr);

  /// The lock, and the limit for it, are the hardware's.
  void lock() override { hardware_->lock(); }
  void unlock() override { hardware_->unlock(); }

  void refresh(const std::string& id) override;
  void refresh() override;
  void reenumerate(const std::string& id) override;
  void reenumerate() override;
  std::string getAttribute(const std::string& id, const std::string& name) override;

  // All else goes to the hardware as it is.
  bool exists(const std::string& id) override { return hardware_->exists(id); }
  Identities getAttachedDevices(const std::string& id) override { return hardware_->getAttachedDevices(id); }
  Identities getAssociatedDevices(const std::string& id) override { return hardware_->getAssociatedDevices(id); }
  std::optional<Bytes> SCSI_Inquiry(const std::string& id) override { return hardware_->SCSI_Inquiry(id); }
  std::optional<Bytes> SCSI_ModeSense(const std::string& id, int page, int subpage, std::size_t size) override {
    return hardware_->SCSI_ModeSense(id, page, subpage, size);
  }
  std::optional<Bytes> SCSI_GetVPDPage(const std::string& id, int page, std::size_t size) override {
    return hardware_->SCSI_GetVPDPage(id, page, size);
  }
  std::optional<_WriteBufferModes> SCSI_GetSupportedWriteBufferModes(const std::string& id) override {
    return hardware_->SCSI_GetSupportedWriteBufferModes(id);
  }
  std::optional<Bytes> SCSI_ReadBuffer(const std::string& id, int mode, std::size_t size) override {
    return hardware_->SCSI_ReadBuffer(id, mode, size);
  }
  ImageSent SCSI_WriteBuffer(const std::string& id, ConstBytes image, int mode, int modeSpecific, bool activate,
                             HeartbeatInterface& heartbeat) override {
    return hardware_->SCSI_WriteBuffer(id, image, mode, modeSpecific, activate, heartbeat);
  }
  std::optional<Bytes> ATA_IdentifyDevice(const std::string& id) override { return hardware_->ATA_IdentifyDevice(id); }
  std::optional<Bytes> ATA_ReadLogExt(const std::string& id, int log, int page, std::size_t size) override {
    return hardware_->ATA_ReadLogExt(id, log, page, size);
  }
  std::optional<Bytes> ATA_SMARTReadLog(const std::string& id, int log, int page, std::size_t size) override {
    return hardware_->ATA_SMARTReadLog(id, log, page, size);
  }
  bool ATA_DownloadMicrocode(const std::string& id, ConstBytes image, int mode, bool activate,
                             HeartbeatInterface& heartbeat) override {
    return hardware_->ATA_DownloadMicrocode(id, image, mode, activate, heartbeat);
  }
  bool ATA_DeviceReset(const std::string& id) override { return hardware_->ATA_DeviceReset(id); }
  bool NVME_WriteBuffer(const std::string& id, ConstBytes image, HeartbeatInterface& heartbeat) override {
    return hardware_->NVME_WriteBuffer(id, image, heartbeat);
  }
  bool NVME_NDU_Check(const std::string& id) override { return hardware_->NVME_NDU_Check(id); }
  std::optional<Bytes> BMIC_IdentifyController(const std::string& id) override {
    return hardware_->BMIC_IdentifyController(id);
  }
  std::optional<Bytes> BMIC_IdentifyPhysicalDrive(const std::string& id) override {
    return hardware_->BMIC_IdentifyPhysicalDrive(id);
  }
  bool BMIC_WriteDeferredUpdate(const std::string& id, ConstBytes package, HeartbeatInterface& heartbeat) override {
    return hardware_->BMIC_WriteDeferredUpdate(id, package, heartbeat);
  }
  std::optional<Bytes> BMIC_ReadDeferredUpdate(const std::string& id) override {
    return hardware_->BMIC_ReadDeferredUpdate(id);
  }
  bool BMIC_SetDeferredUpdateStatus(const std::string& id, std::uint32_t status) override {
    return hardware_->BMIC_SetDeferredUpdateStatus(id, status);
  }
  std::optional<Bytes> BMIC_SenseDeferredUpdateStatus(const std::string& id) override {
    return hardware_->BMIC_SenseDeferredUpdateStatus(id);
  }
  bool BMIC_PauseBackgroundActivity(const std::string& id) override {
    return hardware_->BMIC_PauseBackgroundActivity(id);
  }
  bool BMIC_ResumeBackgroundActivity(const std::string& id) override {
    return hardware_->BMIC_ResumeBackgroundActivity(id);
  }
  bool BMIC_PauseHotplugEvents(const std::string& id) override { return hardware_->BMIC_PauseHotplugEvents(id); }
  bool BMIC_ResumeHotplugEvents(const std::string& id) override { return hardware_->BMIC_ResumeHotplugEvents(id); }
  bool PerformRequeryOperation(const std::string& id) override { return hardware_->PerformRequeryOperation(id); }
  bool KA_Flash(const std::string& id, ConstBytes image) override { return hardware_->KA_Flash(id, image); }
  std::optional<Bytes> KA_ReadBootStrap(const std::string& id, std::size_t size) override {
    return hardware_->KA_ReadBootStrap(id, size);
  }
  bool KA_WriteBootStrap(const std::string& id, ConstBytes data, std::size_t offset) override {
    return hardware_->KA_WriteBootStrap(id, data, offset);
  }
  bool SEP_Flash(const std::string& id, ConstBytes image) override { return hardware_->SEP_Flash(id, image); }

 private:
  std::string device_type(const std::string& id);

  const std::shared_ptr<StorageApiInterface> hardware_;
  PrintInterface* const log_;
  std::map<std::string, AttributeValues> known_;  ///< by the device's identity
};

}  // namespace hal
