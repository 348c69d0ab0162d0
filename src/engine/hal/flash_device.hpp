// The devices that can take new firmware, and the ways in which each can.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/hal/device_base.hpp"
#include "engine/runtime/output.hpp"

namespace hal {

/// Any device of the tree. What is written to it is its own log.
class FlashDeviceBase : public DeviceBase, public OutputStreamableInterface {
 public:
  enum class FlashType {
    ndu,       ///< the new firmware runs at once
    deferred,  ///< it runs after the next reboot or power cycle
    unknown,   ///< not chosen yet
  };

  using DeviceBase::DeviceBase;

  virtual bool supportFlashType(FlashType) const { return false; }
  FlashType getFlashType() const { return flash_type_; }
  /// Chooses a type that the device supports, or any with `force`. Returns whether it is supported.
  bool setFlashType(FlashType type, bool force);

  using OutputStreamableInterface::write;
  std::int64_t write(const void* data, std::size_t size) override;

  /// The inventory, and the log below it.
  std::string toStr() const override;
  static std::string toStr(FlashType type);

 private:
  std::string log_;
  FlashType flash_type_ = FlashType::unknown;
};

/// Ordered by identity.
using FlashDevices = std::set<FlashDeviceBase*, UniqueInterface::compare_ptr>;

namespace FlashDevice {

/// A KestroArray controller or a host bus adapter.
class Ctrl : public FlashDeviceBase {
 public:
  using FlashDeviceBase::FlashDeviceBase;

  bool supportFlashType(FlashType type) const override;
  /// Whether it left a question open, or can't be asked at all.
  bool is_silent() const;
  /// Whether it flashes the drives behind it itself, from a DDFF package.
  bool useDDFF(FlashType type) const;
};

/// A storage enclosure processor.
class SEP : public FlashDeviceBase {
 public:
  using FlashDeviceBase::FlashDeviceBase;

  bool supportFlashType(FlashType type) const override;
};

class Disk : public FlashDeviceBase {
 public:
  /// The values of both enumerations are bits of one mask.
  enum ProtocolType { ProtocolUnknown = 1, ProtocolSAS = 2, ProtocolSATA = 4, ProtocolNVMe = 8 };
  enum DiskType { DiskUnknown = 16, DiskSSD = 32, DiskNonSSD = 64 };

  /// A way to send firmware by WRITE BUFFER.
  struct _WriteBufferModeDesc {
    FlashType flash_type;
    std::uint8_t mode;
    std::uint8_t mode_specific;  ///< the field of that name in the command

    bool operator==(const _WriteBufferModeDesc&) const = default;
  };

  static constexpr int MAX_ONLINE_NDU_CONF_INQUIRIES = 5;
  static constexpr int MAX_OFFLINE_NDU_CONF_INQUIRIES = 15;

  using FlashDeviceBase::FlashDeviceBase;

  ProtocolType protocol() const { return interface().first; }
  DiskType diskType() const { return interface().second; }
  /// Whether the drive is all that the mask names.
  bool isDiskType(int mask) const;

  bool supportFlashType(FlashType type) const override;
  /// Whether its controller flashes it, from a DDFF package.
  bool useDDFF(FlashType type) const;
  /// Whether it takes firmware by the ATA command DOWNLOAD MICROCODE in place of WRITE BUFFER.
  bool useDownloadMicrocode() const;
  /// The ways to flash it, in the order in which to try them. The same one can stand there twice: then it is worth a
  /// second try.
  std::vector<_WriteBufferModeDesc> getWriteBufferModeDescs(FlashType type) const;
  std::vector<_WriteBufferModeDesc> getWriteBufferModeDescs() const { return getWriteBufferModeDescs(getFlashType()); }

  /// Whether the drive runs this version, or comes to.
  std::optional<bool> isNDUStatusOk(const std::string& version) const;
  /// The question for that, put once. Nothing when the drive doesn't answer.
  std::optional<bool> runs(const std::string& version, ProtocolType drive) const;

  DeviceCommands::Readiness readiness(int most_silences = 2) const;

  using FlashDeviceBase::toStr;
  /// The type with the way that firmware takes: "NDU Direct". Empty when the drive doesn't support it.
  std::string toStr(FlashType type) const;
  static std::string toStr(ProtocolType protocol);
  static std::string toStr(DiskType type);

 private:
  std::pair<ProtocolType, DiskType> interface() const;
  std::vector<std::uint8_t> write_buffer_modes(FlashType type, ProtocolType drive) const;
  std::vector<_WriteBufferModeDesc> immediate_descs(const std::vector<std::uint8_t>& modes, ProtocolType drive,
                                                    bool by_controller) const;
  std::vector<_WriteBufferModeDesc> deferred_descs(const std::vector<std::uint8_t>& modes, ProtocolType drive) const;
};

/// Whether a drive changes over to new firmware. The question, which has no answer while the drive is silent, is put
/// each second for a while, and longer as long as nothing comes. Nothing when it never does.
std::optional<bool> changes_over(const std::function<std::optional<bool>()>& runs_it);

/// What a device says to TEST UNIT READY, which `ask` puts it once, when it has told its news. It counts as silent when
/// so many answers don't come.
DeviceCommands::Readiness readiness_after_news(const std::function<DeviceCommands::Readiness()>& ask,
                                               int most_silences);

}  // namespace FlashDevice
}  // namespace hal
