// What a device can be asked or told besides its attributes. Devices are named by their identities. A command that
// failed returns false or no data, and the implementation logs why.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "base/sense_data.hpp"

namespace hal {

/// The ways in which a drive takes new firmware by WRITE BUFFER or DOWNLOAD MICROCODE, as one byte of flags.
struct _WriteBufferModes {
  enum : std::uint8_t {
    deferred = 0x01,  ///< needed by both of the next two
    mode_0e = 0x02,
    mode_0d = 0x04,
    mode_07 = 0x08,
    mode_05 = 0x10,
  };

  std::uint8_t flags = 0;

  bool has(std::uint8_t wanted) const { return (flags & wanted) == wanted; }
};

/// Whether a device was flashed, with what a person should know besides: why not, as far as that is known.
struct Flashed {
  Flashed(bool done, std::string text = {}, bool may_have_it = false)
      : succeeded(done), remark(std::move(text)), may_wait(may_have_it) {}
  operator bool() const { return succeeded; }

  bool succeeded;
  std::string remark;
  bool may_wait;                ///< though it failed, the device may have got all of the new firmware
  bool is_unconfirmed = false;  ///< though it succeeded, nobody has seen the new firmware
};

/// Whether a device took an image.
struct ImageSent {
  bool all = false;
  /// It said plainly that it doesn't take it. Otherwise nobody knows what it did with the command that failed.
  bool refused = false;
  bool any = false;  ///< it took a piece at least, or may have taken the only one
  /// It took everything but the last command, and may have carried out that one, too.
  bool all_but_last = false;
  /// The same, and by that command the new firmware runs at once. A drive that changes over may not answer it: only the
  /// version that it runs afterwards tells.
  bool may_run = false;

  operator bool() const { return all; }
};

/// What an NVMe drive answered to an image.
struct NvmeImageSent {
  bool succeeded = false;
  bool wants_reset = false;  ///< it names the reset by which it takes over the image, maybe with a failure
  bool refused = false;      ///< otherwise one that failed left a command without an answer
  bool any = false;          ///< it took a piece at least
  bool all_but_last = false;
  std::string failure;  ///< for the log: whoever sent the image knows whether it matters
};

class DeviceCommands {
 public:
  using Bytes = std::vector<std::uint8_t>;
  using ConstBytes = std::span<const std::uint8_t>;

  virtual ~DeviceCommands() = default;

  /// Whether the device didn't answer one of the questions below, though it was asked again. That it doesn't know one
  /// is an answer.
  virtual bool leaves_questions_open(const std::string& /*id*/) { return false; }

  /// What a device says when it is asked once, by TEST UNIT READY.
  struct Readiness {
    bool answers = false;  ///< also that it doesn't know the question
    bool is_ready = false;
    std::uint8_t status = 0;  ///< why it isn't ...
    SenseData sense = {};     ///< ... and what it says besides

    bool has_news() const { return sense.key == SenseData::unit_attention; }
    /// It will say something else soon, and that by itself.
    bool will_pass() const { return sense.is_becoming_ready() || is_busy_status(status); }
    bool operator==(const Readiness&) const = default;
  };
  virtual Readiness SCSI_TestUnitReady(const std::string& id) = 0;

  virtual std::optional<Bytes> SCSI_Inquiry(const std::string& id) = 0;  ///< 95 bytes
  virtual std::optional<Bytes> SCSI_ModeSense(const std::string& id, int page, int subpage, std::size_t size) = 0;
  virtual std::optional<Bytes> SCSI_GetVPDPage(const std::string& id, int page, std::size_t size) = 0;
  virtual std::optional<_WriteBufferModes> SCSI_GetSupportedWriteBufferModes(const std::string& id) = 0;
  virtual std::optional<Bytes> SCSI_ReadBuffer(const std::string& id, int mode, std::size_t size) = 0;
  /// Sends an image in segments. `activate` makes a deferred mode (0Dh, 0Eh) take effect at once.
  virtual ImageSent SCSI_WriteBuffer(const std::string& id, ConstBytes image, int mode, int modeSpecific,
                                     bool activate) = 0;
  /// Sends up to 4096 bytes to the drive's echo buffer and back. `size` becomes what was used: whole blocks of 512.
  bool SCSI_EchoTest(const std::string& id, std::size_t& size);

  virtual std::optional<Bytes> ATA_IdentifyDevice(const std::string& id) = 0;  ///< 512 bytes
  /// Pages of 512 bytes, from `page` on.
  virtual std::optional<Bytes> ATA_ReadLogExt(const std::string& id, int log, int page, std::size_t size) = 0;
  virtual std::optional<Bytes> ATA_SMARTReadLog(const std::string& id, int log, int page, std::size_t size) = 0;
  virtual ImageSent ATA_DownloadMicrocode(const std::string& id, ConstBytes image, int mode, bool activate) = 0;
  virtual bool ATA_DeviceReset(const std::string& id) = 0;

  /// The drive is to run the image after a reset. Nothing when it can't be sent any.
  virtual std::optional<NvmeImageSent> NVME_WriteBuffer(const std::string& id, ConstBytes image) = 0;
  /// Has the drive run the image that it was sent before. Many can't, so a failure isn't logged. Nothing when the drive
  /// doesn't answer: it may be changing over.
  virtual std::optional<bool> NVME_ActivateWithoutReset(const std::string& id) = 0;
  /// Whether the drive can take new firmware without a reset.
  virtual bool NVME_NDU_Check(const std::string& id) = 0;

  /// Whether a RAID controller answers, which is asked once.
  virtual bool BMIC_Answers(const std::string& id) = 0;
  // What a controller told when the device was last read.
  virtual std::optional<Bytes> BMIC_IdentifyController(const std::string& id) = 0;
  virtual std::optional<Bytes> BMIC_IdentifyPhysicalDrive(const std::string& id) = 0;
  /// Hands a DDFF package to the drive's controller, which installs it later.
  virtual bool BMIC_WriteDeferredUpdate(const std::string& id, ConstBytes package) = 0;
  virtual std::optional<Bytes> BMIC_ReadDeferredUpdate(const std::string& id) = 0;
  virtual bool BMIC_SetDeferredUpdateStatus(const std::string& id, std::uint32_t status) = 0;
  /// Empty from a controller that knows nothing of the kind.
  virtual std::optional<Bytes> BMIC_SenseDeferredUpdateStatus(const std::string& id) = 0;
  virtual bool BMIC_PauseBackgroundActivity(const std::string& id) = 0;
  virtual bool BMIC_ResumeBackgroundActivity(const std::string& id) = 0;
  virtual Flashed BMIC_PauseHotplugEvents(const std::string& id) = 0;
  virtual bool BMIC_ResumeHotplugEvents(const std::string& id) = 0;
  /// Makes a controller look at a device again.
  virtual bool PerformRequeryOperation(const std::string& id) = 0;

  virtual Flashed KA_Flash(const std::string& id, ConstBytes image) = 0;  ///< a KestroArray controller's firmware
  /// A controller's boot-strap area has 2048 bytes.
  virtual std::optional<Bytes> KA_ReadBootStrap(const std::string& id, std::size_t size) = 0;
  virtual bool KA_WriteBootStrap(const std::string& id, ConstBytes data, std::size_t offset) = 0;
  /// An enclosure processor's firmware. With `reset` the processor restarts afterwards, and runs it.
  virtual Flashed SEP_Flash(const std::string& id, ConstBytes image, bool reset) = 0;
  /// Whether there is a way to an enclosure processor for firmware, whatever has to be done first.
  virtual bool SEP_CanBeFlashed(const std::string& id) = 0;
};

}  // namespace hal
