// The DDFF package that a KestroArray controller holds for one of its drives, and installs at once or at the next boot.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "base/ddff.hpp"
#include "base/payloads.hpp"
#include "engine/hal/flash_device.hpp"

namespace KestroComponent {

class HeldPackage {
 public:
  explicit HeldPackage(const hal::FlashDevice::Disk& drive) : drive_(drive) {}

  struct Answer {
    bool is_whole_package = false;  ///< some controllers answer so, and tell no status then
    bool is_complete = false;       ///< it names the version, too
    std::uint32_t status = DDFF::STATUS::DDFF_UNKNOWN;
    std::string version;

    /// Whether the controller will install the package, as far as it tells.
    bool is_waiting() const;
    /// The same, or has done it.
    bool is_accepted() const;
    /// Whether it tells that there is none, or that it won't install it.
    bool is_none() const;
    bool is_running() const { return status == DDFF::STATUS::DDFF_RUNNING; }
  };

  /// What the controller tells when it is done with what `busy` stands for, or the time is over. Nothing when it
  /// leaves the question open to the end: it may be at work still.
  std::optional<Answer> ask(std::uint32_t busy = DDFF::STATUS::DDFF_LOADING,
                            std::chrono::seconds patience = std::chrono::seconds(4)) const;
  bool set_status(std::uint32_t status) const;

  /// Has the controller drop the package, and tells whether it confirms that, or holds none. One that is installing it
  /// isn't disturbed: the drive would be left with half an image.
  bool cancel() const;
  /// The same where there may be none.
  bool cancel_if_waiting() const;
  /// Has a controller in RAID mode look at its packages again.
  void refresh() const;

 private:
  const hal::FlashDevice::Disk& drive_;
};

}  // namespace KestroComponent
