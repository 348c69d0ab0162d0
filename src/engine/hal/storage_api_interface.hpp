// The one way from the engine to storage hardware. The bridge implements it over the storage library; a test can put
// anything else in its place. Any thread may call it: requests run one after another.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/runtime/exception.hpp"
#include "engine/runtime/heartbeat.hpp"
#include "engine/runtime/synchronization.hpp"

namespace hal {

/// The texts by which the engine names attributes, and compares their values with. An implementation puts its own in
/// their place while it is constructed; afterwards they don't change.
struct AttributeSymbols {
#define SYMBOL(name) std::string name = "::hal::STORAGE_API::" #name;
#include "engine/hal/attribute_symbols.def"
#undef SYMBOL

  /// The same by symbol, for the expressions in a package's files. Here an implementation enters all the names that it
  /// knows, also those that it leaves as they are above and translates when asked for them.
  std::map<std::string, std::string> by_symbol = {
#define SYMBOL(name) {#name, "::hal::STORAGE_API::" #name},
#include "engine/hal/attribute_symbols.def"
#undef SYMBOL
  };
};

/// Names one of those texts: &AttributeSymbols::CtrlAttrSlot.
using Symbol = std::string AttributeSymbols::*;

/// The heartbeat of transfers that nobody watches.
inline HeartbeatStub unwatched;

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

/// Whether a device took an image.
struct ImageSent {
  bool all = false;
  /// It took everything but the last command, by which the new firmware is to run at once. A drive that changes over
  /// may not answer that one: only the version that it runs afterwards tells.
  bool all_but_last = false;

  operator bool() const { return all; }
};

/// Devices are named by their identities. A command that failed returns false or no data, and the implementation logs
/// why. Attributes that a device lacks read as the empty text.
class StorageApiInterface : public AttributeSymbols {
 public:
  using Bytes = std::vector<std::uint8_t>;
  using ConstBytes = std::span<const std::uint8_t>;
  using Identities = std::set<std::string>;

  FW_EXCEPTION(BusyException, RuntimeExceptionBase, "The storage hardware is still busy with an earlier request");

  StorageApiInterface() = default;
  StorageApiInterface(const StorageApiInterface&) = delete;
  StorageApiInterface& operator=(const StorageApiInterface&) = delete;
  virtual ~StorageApiInterface() = default;

  /// Every request holds this lock; a caller holds it over several to make them one. It can be taken again by the same
  /// thread. Throws when it can't be had within lock_limit: then a driver hangs, and until it returns everybody else
  /// is refused at once.
  virtual void lock();
  virtual void unlock();
  /// Shorter than a flash may be silent, so that it ends as failed before it is given up.
  std::chrono::milliseconds lock_limit = std::chrono::seconds(20);

  const std::map<std::string, std::string>& getAttributeSymbols() const { return by_symbol; }

  /// Forgets what is known of a device, or of all.
  virtual void refresh(const std::string& id) = 0;
  virtual void refresh() = 0;
  /// Looks for a device and what is below it again, or for everything.
  virtual void reenumerate(const std::string& id) = 0;
  virtual void reenumerate() = 0;

  virtual bool exists(const std::string& id) = 0;
  virtual std::string getAttribute(const std::string& id, const std::string& name) = 0;
  /// The devices directly below one.
  virtual Identities getAttachedDevices(const std::string& id) = 0;
  virtual Identities getAssociatedDevices(const std::string& id) = 0;

  virtual std::optional<Bytes> SCSI_Inquiry(const std::string& id) = 0;  ///< 95 bytes
  virtual std::optional<Bytes> SCSI_ModeSense(const std::string& id, int page, int subpage, std::size_t size) = 0;
  virtual std::optional<Bytes> SCSI_GetVPDPage(const std::string& id, int page, std::size_t size) = 0;
  virtual std::optional<_WriteBufferModes> SCSI_GetSupportedWriteBufferModes(const std::string& id) = 0;
  virtual std::optional<Bytes> SCSI_ReadBuffer(const std::string& id, int mode, std::size_t size) = 0;
  /// Sends an image in segments. `activate` makes a deferred mode (0Dh, 0Eh) take effect at once.
  virtual ImageSent SCSI_WriteBuffer(const std::string& id, ConstBytes image, int mode, int modeSpecific, bool activate,
                                     HeartbeatInterface& heartbeat = unwatched) = 0;
  /// Sends up to 4096 bytes to the drive's echo buffer and back. `size` becomes what was used: whole blocks of 512.
  bool SCSI_EchoTest(const std::string& id, std::size_t& size);

  virtual std::optional<Bytes> ATA_IdentifyDevice(const std::string& id) = 0;  ///< 512 bytes
  /// Pages of 512 bytes, from `page` on.
  virtual std::optional<Bytes> ATA_ReadLogExt(const std::string& id, int log, int page, std::size_t size) = 0;
  virtual std::optional<Bytes> ATA_SMARTReadLog(const std::string& id, int log, int page, std::size_t size) = 0;
  virtual bool ATA_DownloadMicrocode(const std::string& id, ConstBytes image, int mode, bool activate,
                                     HeartbeatInterface& heartbeat = unwatched) = 0;
  virtual bool ATA_DeviceReset(const std::string& id) = 0;

  virtual bool NVME_WriteBuffer(const std::string& id, ConstBytes image, HeartbeatInterface& heartbeat = unwatched) = 0;
  /// Whether the drive can take new firmware without a reset.
  virtual bool NVME_NDU_Check(const std::string& id) = 0;

  virtual std::optional<Bytes> BMIC_IdentifyController(const std::string& id) = 0;
  virtual std::optional<Bytes> BMIC_IdentifyPhysicalDrive(const std::string& id) = 0;
  /// Hands a package of drive firmware to the drive's controller, which installs it later.
  virtual bool BMIC_WriteDeferredUpdate(const std::string& id, ConstBytes package,
                                        HeartbeatInterface& heartbeat = unwatched) = 0;
  virtual std::optional<Bytes> BMIC_ReadDeferredUpdate(const std::string& id) = 0;
  virtual bool BMIC_SetDeferredUpdateStatus(const std::string& id, std::uint32_t status) = 0;
  virtual std::optional<Bytes> BMIC_SenseDeferredUpdateStatus(const std::string& id) = 0;
  virtual bool BMIC_PauseBackgroundActivity(const std::string& id) = 0;
  virtual bool BMIC_ResumeBackgroundActivity(const std::string& id) = 0;
  virtual bool BMIC_PauseHotplugEvents(const std::string& id) = 0;
  virtual bool BMIC_ResumeHotplugEvents(const std::string& id) = 0;
  /// Makes a controller look at a device again.
  virtual bool PerformRequeryOperation(const std::string& id) = 0;

  virtual bool KA_Flash(const std::string& id, ConstBytes image) = 0;  ///< a KestroArray controller's firmware
  /// A controller's boot-strap area has 2048 bytes.
  virtual std::optional<Bytes> KA_ReadBootStrap(const std::string& id, std::size_t size) = 0;
  virtual bool KA_WriteBootStrap(const std::string& id, ConstBytes data, std::size_t offset) = 0;
  virtual bool SEP_Flash(const std::string& id, ConstBytes image) = 0;  ///< an enclosure processor's firmware

  /// Whether the value of a drive's interface attribute is one of the four that stand for NVMe.
  static bool isNvmeDevice(std::string_view interface_value);

 private:
  CommonRecursiveMutex lock_;
};

/// Sends a command without which the work goes on. False too when the hardware hangs: nothing gets through to it then,
/// and what follows will tell.
template <class Command>
bool succeeds(Command&& command) {
  try {
    return command();
  } catch (const StorageApiInterface::BusyException&) {
    return false;
  }
}

}  // namespace hal
