// Storage hardware made of texts, for the engine's half that sees hardware only through hal::StorageApiInterface.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "engine/hal/storage_api_interface.hpp"

/// A test fills `devices`, tells what commands bring back, and reads what was sent.
///
///   Hardware hardware;
///   hardware.add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, {{names::ATTR_NAME_FIRMWARE_VERSION, "5.20"}});
///   hardware.add("drive", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, {}, "ctrl");
///   hardware.answers["SCSI_GetVPDPage drive 134"] = page;
class Hardware : public hal::StorageApiInterface, public hal::DeviceCommands {
 public:
  /// Takes the names and values of base/attribute_names.hpp as they are.
  struct Text : std::string {
    using std::string::string;
    Text(std::string text) : std::string(std::move(text)) {}
    Text(std::string_view text) : std::string(text) {}
  };
  using Attributes = std::map<Text, Text>;

  struct Device {
    std::string parent;
    Attributes attributes;
    Identities associates;
  };

  /// What went out with a command.
  struct Sent {
    std::string call;
    Bytes data;
  };

  std::map<std::string, Device> devices;
  /// What a command brings back, by its name, the device and its numbers. One that isn't here fails.
  std::map<std::string, Bytes> answers;
  /// Commands without an answer succeed, but for these: "KA_Flash" for any device, "KA_Flash ctrl" for one, and "last
  /// SCSI_WriteBuffer" for the last command of an image.
  std::set<std::string> failing;
  /// What an NVMe drive adds to its answer to an image.
  bool wants_reset = false;
  /// As long as a driver hangs, everybody is refused.
  bool hangs = false;
  std::vector<std::string> calls;
  std::vector<Sent> sent;
  /// Called with each call before it is answered.
  std::function<void(const std::string& call)> on_call = [](const std::string&) {};

  void add(const std::string& id, const Text& type, Attributes attributes = {}, const std::string& parent = "");

  void refresh(const std::string& id) override { look_again("refresh", id); }
  void refresh() override { call("refresh", ""); }
  void reenumerate(const std::string& id) override { look_again("reenumerate", id); }
  void reenumerate() override { call("reenumerate", ""); }
  bool exists(const std::string& id) override { return devices.contains(id); }
  std::string getAttribute(const std::string& id, std::string_view name) override;
  Identities getAttachedDevices(const std::string& id) override;
  Identities getAssociatedDevices(const std::string& id) override {
    return exists(id) ? devices.at(id).associates : Identities();
  }
  DeviceCommands& commands() override { return *this; }

  Readiness SCSI_TestUnitReady(const std::string&) override { return {.answers = true, .is_ready = true}; }
  std::optional<Bytes> SCSI_Inquiry(const std::string& id) override { return answer("SCSI_Inquiry", id); }
  std::optional<Bytes> SCSI_ModeSense(const std::string& id, int page, int subpage, std::size_t) override {
    return answer("SCSI_ModeSense", id, {page, subpage});
  }
  std::optional<Bytes> SCSI_GetVPDPage(const std::string& id, int page, std::size_t) override {
    return answer("SCSI_GetVPDPage", id, {page});
  }
  std::optional<hal::_WriteBufferModes> SCSI_GetSupportedWriteBufferModes(const std::string& id) override;
  std::optional<Bytes> SCSI_ReadBuffer(const std::string& id, int mode, std::size_t) override {
    return answer("SCSI_ReadBuffer", id, {mode});
  }
  hal::ImageSent SCSI_WriteBuffer(const std::string& id, ConstBytes image, int mode, int modeSpecific,
                                  bool activate) override {
    const bool taken = send("SCSI_WriteBuffer", id, image, {mode, modeSpecific, activate});
    const bool last_fails = failing.contains("last SCSI_WriteBuffer");
    const bool may_run = taken && last_fails && activate && (mode == 0x05 || mode == 0x07);
    return {.all = taken && !last_fails, .refused = !taken, .all_but_last = taken && last_fails, .may_run = may_run};
  }
  std::optional<Bytes> ATA_IdentifyDevice(const std::string& id) override { return answer("ATA_IdentifyDevice", id); }
  std::optional<Bytes> ATA_ReadLogExt(const std::string& id, int log, int page, std::size_t) override {
    return answer("ATA_ReadLogExt", id, {log, page});
  }
  std::optional<Bytes> ATA_SMARTReadLog(const std::string& id, int log, int page, std::size_t) override {
    return answer("ATA_SMARTReadLog", id, {log, page});
  }
  hal::ImageSent ATA_DownloadMicrocode(const std::string& id, ConstBytes image, int mode, bool activate) override {
    const bool taken = send("ATA_DownloadMicrocode", id, image, {mode, activate});
    return {.all = taken, .refused = !taken};
  }
  bool ATA_DeviceReset(const std::string& id) override { return send("ATA_DeviceReset", id); }
  std::optional<hal::NvmeImageSent> NVME_WriteBuffer(const std::string& id, ConstBytes image) override {
    const bool taken = send("NVME_WriteBuffer", id, image);
    return hal::NvmeImageSent{.succeeded = taken, .wants_reset = wants_reset, .refused = !taken};
  }
  std::optional<bool> NVME_ActivateWithoutReset(const std::string& id) override {
    return send("NVME_ActivateWithoutReset", id);
  }
  bool NVME_NDU_Check(const std::string& id) override { return send("NVME_NDU_Check", id); }
  bool BMIC_Answers(const std::string& id) override { return exists(id); }
  std::optional<Bytes> BMIC_IdentifyController(const std::string& id) override {
    return answer("BMIC_IdentifyController", id);
  }
  std::optional<Bytes> BMIC_IdentifyPhysicalDrive(const std::string& id) override {
    return answer("BMIC_IdentifyPhysicalDrive", id);
  }
  bool BMIC_WriteDeferredUpdate(const std::string& id, ConstBytes package) override {
    return send("BMIC_WriteDeferredUpdate", id, package);
  }
  std::optional<Bytes> BMIC_ReadDeferredUpdate(const std::string& id) override {
    return answer("BMIC_ReadDeferredUpdate", id);
  }
  bool BMIC_SetDeferredUpdateStatus(const std::string& id, std::uint32_t status) override {
    return send("BMIC_SetDeferredUpdateStatus", id, {}, {static_cast<int>(status)});
  }
  std::optional<Bytes> BMIC_SenseDeferredUpdateStatus(const std::string& id) override {
    return answer("BMIC_SenseDeferredUpdateStatus", id);
  }
  bool BMIC_PauseBackgroundActivity(const std::string& id) override { return send("BMIC_PauseBackgroundActivity", id); }
  bool BMIC_ResumeBackgroundActivity(const std::string& id) override {
    return send("BMIC_ResumeBackgroundActivity", id);
  }
  hal::Flashed BMIC_PauseHotplugEvents(const std::string& id) override { return send("BMIC_PauseHotplugEvents", id); }
  bool BMIC_ResumeHotplugEvents(const std::string& id) override { return send("BMIC_ResumeHotplugEvents", id); }
  bool PerformRequeryOperation(const std::string& id) override { return send("PerformRequeryOperation", id); }
  hal::Flashed KA_Flash(const std::string& id, ConstBytes image) override { return send("KA_Flash", id, image); }
  std::optional<Bytes> KA_ReadBootStrap(const std::string& id, std::size_t) override {
    return answer("KA_ReadBootStrap", id);
  }
  bool KA_WriteBootStrap(const std::string& id, ConstBytes data, std::size_t offset) override {
    return send("KA_WriteBootStrap", id, data, {static_cast<int>(offset)});
  }
  hal::Flashed SEP_Flash(const std::string& id, ConstBytes image, bool reset) override {
    return send(reset ? "SEP_Flash with reset" : "SEP_Flash", id, image);
  }
  bool SEP_CanBeFlashed(const std::string&) override { return true; }

 private:
  /// Throws when the device is gone.
  void look_again(const char* name, const std::string& id);
  std::string call(const char* name, const std::string& id, std::initializer_list<int> numbers = {});
  std::optional<Bytes> answer(const char* name, const std::string& id, std::initializer_list<int> numbers = {});
  bool send(const char* name, const std::string& id, ConstBytes data = {}, std::initializer_list<int> numbers = {});

  std::mutex mutex_;  ///< a flash that was given up may still call while others do
};
