// The firmware of a simulated device: the version that runs, those that wait for a reboot, and the image that is being
// sent. An image says in its first line what it is for, its version, its size and its checksum, so that a device
// can tell a whole image from one that lost a piece on the way.
#pragma once

#include <string>
#include <utility>

#include "simulator/device.hpp"

namespace simulator {

/// An image that a device of the kind takes. The size counts the first line and is at least 128.
Bytes firmware_image(std::string_view kind, std::string_view version, std::size_t size);

/// Runs the version that waits for a reboot. False when none does.
bool activate_pending(Declaration& declaration);
/// The same, and then the one that the device's controller installs.
void boot(Declaration& declaration);

class Firmware {
 public:
  /// The version that runs when the declaration gives none, and how many characters the device has for a version.
  /// Throws std::invalid_argument when a declared one is longer.
  Firmware(Declaration& declaration, std::string_view version, std::size_t width);

  std::string running() const { return declaration_.get("firmware", version_); }
  std::string pending() const { return declaration_.get("pending", ""); }
  /// What runs when the device's controller has installed it at the next boot.
  std::string queued() const { return declaration_.get("queued", ""); }

  /// Takes the next piece of an image; offset 0 starts a new one. False when bytes before it are missing.
  bool receive(std::size_t offset, std::span<const std::uint8_t> piece);

  enum class Install { now, at_reboot, when_told };
  /// The same, and installs the image with its last piece. False, too, when the image then turns out to be damaged.
  bool receive(std::size_t offset, std::span<const std::uint8_t> piece, Install install);

  void discard() { image_.clear(); }
  const Bytes& image() const { return image_; }

  /// Whether all of an image for this kind of device has come, and what version it is.
  bool whole() const;
  std::string version() const;

  /// False, and nothing changes, unless the image is whole.
  bool install(Install when);

  bool activate();

  /// What became of it since this was asked last. A real device restarts also with firmware that then needs a reset.
  enum class Event { none, stored, restart };
  Event last_event() { return std::exchange(event_, Event::none); }
  /// What the device takes for the command by which something becomes of it.
  const Clock::Time image_time;

 private:
  Declaration& declaration_;
  std::string version_;
  std::size_t width_;
  Bytes image_;
  Event event_ = Event::none;
};

}  // namespace simulator
