// The engine's storage hardware: its requests become operations on the devices of the storage library.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/hal/command/cdb.hpp"
#include "engine/hal/storage_api_interface.hpp"
#include "engine/runtime/output.hpp"
#include "storage/command/command.hpp"
#include "storage/core/device.hpp"

namespace hal {

/// A device's identity is its unique id in the library; the empty one names the root. Every request leaves lines in the
/// log, and a failed one says there which device, which step and which status.
class StorageApiVantle : public StorageApiInterface, public DeviceCommands {
 public:
  FW_EXCEPTION(FailedInitializeLibraryException, RuntimeExceptionBase, "Failed to initialize the VantleAPI library");

  /// The log can be null. The tree is empty until reenumerate().
  explicit StorageApiVantle(PrintInterface* log);
  ~StorageApiVantle() override;

  void refresh(const std::string& id) override;
  void refresh() override { refresh(""); }
  void reenumerate(const std::string& id) override;
  void reenumerate() override { reenumerate(""); }
  bool exists(const std::string& id) override;
  std::string getAttribute(const std::string& id, std::string_view name) override;
  Identities getAttachedDevices(const std::string& id) override;
  Identities getAssociatedDevices(const std::string& id) override;
  DeviceCommands& commands() override { return *this; }

  bool leaves_questions_open(const std::string& id) override;
  Readiness SCSI_TestUnitReady(const std::string& id) override;
  std::optional<Bytes> SCSI_Inquiry(const std::string& id) override;
  std::optional<Bytes> SCSI_ModeSense(const std::string& id, int page, int subpage, std::size_t size) override;
  std::optional<Bytes> SCSI_GetVPDPage(const std::string& id, int page, std::size_t size) override;
  std::optional<_WriteBufferModes> SCSI_GetSupportedWriteBufferModes(const std::string& id) override;
  std::optional<Bytes> SCSI_ReadBuffer(const std::string& id, int mode, std::size_t size) override;
  ImageSent SCSI_WriteBuffer(const std::string& id, ConstBytes image, int mode, int modeSpecific,
                             bool activate) override;

  std::optional<Bytes> ATA_IdentifyDevice(const std::string& id) override;
  std::optional<Bytes> ATA_ReadLogExt(const std::string& id, int log, int page, std::size_t size) override;
  std::optional<Bytes> ATA_SMARTReadLog(const std::string& id, int log, int page, std::size_t size) override;
  ImageSent ATA_DownloadMicrocode(const std::string& id, ConstBytes image, int mode, bool activate) override;
  bool ATA_DeviceReset(const std::string& id) override;

  std::optional<NvmeImageSent> NVME_WriteBuffer(const std::string& id, ConstBytes image) override;
  std::optional<bool> NVME_ActivateWithoutReset(const std::string& id) override;
  bool NVME_NDU_Check(const std::string& id) override;

  bool BMIC_Answers(const std::string& id) override;
  std::optional<Bytes> BMIC_IdentifyController(const std::string& id) override;
  std::optional<Bytes> BMIC_IdentifyPhysicalDrive(const std::string& id) override;
  bool BMIC_WriteDeferredUpdate(const std::string& id, ConstBytes package) override;
  std::optional<Bytes> BMIC_ReadDeferredUpdate(const std::string& id) override;
  bool BMIC_SetDeferredUpdateStatus(const std::string& id, std::uint32_t status) override;
  std::optional<Bytes> BMIC_SenseDeferredUpdateStatus(const std::string& id) override;
  bool BMIC_PauseBackgroundActivity(const std::string& id) override;
  bool BMIC_ResumeBackgroundActivity(const std::string& id) override;
  Flashed BMIC_PauseHotplugEvents(const std::string& id) override;
  bool BMIC_ResumeHotplugEvents(const std::string& id) override;
  bool PerformRequeryOperation(const std::string& id) override;

  Flashed KA_Flash(const std::string& id, ConstBytes image) override;
  std::optional<Bytes> KA_ReadBootStrap(const std::string& id, std::size_t size) override;
  bool KA_WriteBootStrap(const std::string& id, ConstBytes data, std::size_t offset) override;
  Flashed SEP_Flash(const std::string& id, ConstBytes image, bool reset) override;
  bool SEP_CanBeFlashed(const std::string& id) override;

 private:
  using Device = std::shared_ptr<Core::Device>;
  using Lock = CommonLock<StorageApiInterface>;

  struct Argument {
    std::string_view name;
    Core::AttributeValue value;
  };
  using Arguments = std::vector<Argument>;

  /// How a command block goes out: as a command of the library, by its operation for reading or for writing, as a plain
  /// request, or as a request with the ATA command that is in it.
  enum class Road { read, write, request, ata };

  // Both are null when there is none.
  Device findDevice(const std::string& id) const { return id.empty() ? root_ : root_->find(id); }
  Device findControllerParent(const Device& device) const;
  // As they are handed out: without the blanks around them.
  static std::string id_of(const Core::Device& device);
  static std::string attribute(const Core::Device& device, std::string_view name);

  void read_what_others_ask(Core::Device& device) const;

  void log(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void log_table(ConstBytes data) const;
  void log_bytes(const char* label, ConstBytes data) const;
  void log_result(const Core::OperationReturn& result, const std::string& request) const;
  void log_failure(const Core::OperationReturn& result) const;
  void log_failures(const std::vector<Core::OperationReturn>& results) const;

  /// Performs an operation that `owner` offers on the device. Nothing when it doesn't offer it.
  std::optional<Core::OperationReturn> perform(Core::Device& owner, Core::Device& device, std::string_view operation,
                                               const Arguments& arguments) const;
  /// What `perform` came to.
  static Flashed flashed(Core::Device& owner, std::string_view operation,
                         const std::optional<Core::OperationReturn>& result);
  /// A request that is one operation on the device. `sending` and `label` are for the log.
  bool request(const Device& device, std::string_view operation, const Arguments& arguments, const std::string& sending,
               const std::string& label) const;
  /// Has an NVMe drive do something with the image in the arguments, or with the one that it has.
  std::optional<Core::OperationReturn> commit_nvme_firmware(const std::string& id, std::string_view action,
                                                            Arguments arguments) const;
  bool switch_hotplug_events(const std::string& id, bool on);
  /// Announces a request for the boot-strap data. Returns what it is called in the log.
  std::string boot_strap_label(const Core::Device& controller, const char* request) const;

  /// `otherwise` for a device that isn't behind an adapter.
  Road road_to(const Device& device, Road otherwise) const;
  /// Only a drive on the ATA road can tell that it still asks for data.
  bool send(Core::Device& device, Road road, const CDB& block, std::span<std::uint8_t> data,
            const std::string& description, bool* asksForData = nullptr) const;
  bool send_ata(Core::Device& drive, const CDB& block, std::span<std::uint8_t> data, const std::string& description,
                bool* asksForData) const;
  std::optional<Bytes> receive(const std::string& id, const CDB& block, std::size_t size,
                               const std::string& description);
  /// Sends the commands of an image. One without data activates it.
  ImageSent send_image(const Device& drive, const std::vector<CDB>& blocks, ConstBytes image,
                       const std::string& description, int mode, bool* asksForData = nullptr) const;
  bool are_whole_blocks(std::size_t size) const;

  bool send(Core::Device& controller, BmicCommand& command, const std::string& description) const;
  /// Whether a command succeeded. The operation that ran it must say so as well as the command.
  bool judge(const Core::OperationReturn& result, const SCSIStatus& command, const std::string& description) const;

  /// A drive as its controller knows it.
  struct Drive {
    Device controller;
    std::uint16_t number;
    std::string name;  ///< for the log
  };
  std::optional<Drive> drive(const std::string& id) const;

  PrintInterface* const log_;
  const Device root_;
  mutable Readiness told_;           ///< what the device said of the last command
  mutable bool is_answered_ = true;  ///< the last command, if only by a word that the device doesn't know it
  mutable bool is_whole_ = true;     ///< what it brought
  std::set<std::string> left_open_;  ///< devices that didn't answer
};

}  // namespace hal
