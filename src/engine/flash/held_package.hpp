// The DDFF package that a KestroArray controller holds for one of its drives, and installs at once or at the next boot.
#pragma once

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

  /// What the controller tells of it.
  struct Answer {
    /// Nothing from a controller that doesn't know the question. It holds only what this run gave it.
    std::optional<std::uint32_t> status = {};
    std::optional<std::string> version = {};

    bool is(std::uint32_t states) const { return status && *status & states; }
    /// Whether nothing is left for the controller to do.
    bool is_over() const {
      using namespace DDFF::STATUS;
      return status && (*status == DDFF_UNKNOWN || is(DDFF_SUCCESS | DDFF_ERROR | DDFF_CANCELLED));
    }
  };

  /// One question. Nothing when nobody answers.
  std::optional<Answer> ask() const;
  bool set_status(std::uint32_t status) const;

  /// Has the controller drop it, and tells whether nothing will be installed. A controller that is installing it isn't
  /// disturbed: the drive would be left with half an image. What this run gave it is taken back also when the
  /// controller doesn't tell of it.
  bool take_back(bool is_ours) const;
  /// Has a controller in RAID mode look at its packages again.
  void refresh() const;

 private:
  const hal::FlashDevice::Disk& drive_;
};

}  // namespace KestroComponent
