/*
 * Makes firmware images, and takes them in piece by piece until their heading proves them
 * complete. Versions live in the declaration under "firmware", "pending" and "queued": install()
 * writes a checked image's version to "pending", and activation moves it to "firmware". The image
 * buffer and the last event are kept in the Firmware object itself.
 */
#include "simulator/firmware.hpp"

#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "base/checksum.hpp"

namespace simulator {
namespace {

struct Heading {
  std::string kind;
  std::string version;
  std::size_t size = 0;
  unsigned long checksum = 0;
};

constexpr std::size_t heading_size = 128;

Heading heading_of(const Bytes& image) {
  if (image.size() < heading_size) return {};
  const std::string line(image.begin(), image.begin() + heading_size);
  char kind[32], version[32];
  Heading heading;
  // The widths of 31 leave room for the final zero in the buffers of 32. Unless all four fields
  // are read, `kind` and `version` stay empty.
  if (std::sscanf(line.c_str(), "simulated firmware for=%31s version=%31s size=%zu crc=%lx", kind, version,
                  &heading.size, &heading.checksum) == 4) {
    heading.kind = kind;
    heading.version = version;
  }
  return heading;
}

}  // namespace

Bytes firmware_image(std::string_view kind, std::string_view version, std::size_t size) {
  if (size < heading_size) throw std::invalid_argument("an image has at least 128 bytes");
  // The heading is read back with %s, which stops at a blank, so a version with one could not be
  // recovered.
  if (version.empty() || version.find(' ') != version.npos)
    throw std::invalid_argument("a version is a word without blanks");
  Bytes image(size);
  // Every stretch differs from the next, so that a piece that is lost, doubled or misplaced shows in the checksum.
  for (std::size_t i = heading_size; i < size; ++i) image[i] = static_cast<std::uint8_t>('A' + (i / 64 + i) % 26);
  char text[heading_size + 1];
  // The heading is left out because it carries the sum itself.
  const unsigned long sum = checksum(std::span(image).subspan(heading_size));
  std::snprintf(text, sizeof text, "simulated firmware for=%s version=%s size=%zu crc=%08lX", std::string(kind).c_str(),
                std::string(version).c_str(), size, sum);
  std::string line = text;
  // Blanks up to 127 characters and the line end make exactly 128, so the body stays where the
  // checksum expects it.
  line.resize(heading_size - 1, ' ');
  line += '\n';
  std::ranges::copy(line, image.begin());
  return image;
}

namespace {

bool activate(Declaration& declaration, std::string_view waiting) {
  const std::string version = declaration.get(waiting, "");
  if (version.empty()) return false;
  declaration.set("firmware", version);
  // Emptied so that a second call finds nothing waiting and returns false.
  declaration.set(waiting, "");
  return true;
}

}  // namespace

bool activate_pending(Declaration& declaration) { return activate(declaration, "pending"); }

void boot(Declaration& declaration) {
  // The order decides when both wait: with "pending" 1.10 and "queued" 1.20, the device ends up
  // with 1.20.
  activate_pending(declaration);
  activate(declaration, "queued");
}

Firmware::Firmware(Declaration& declaration, std::string_view version, std::size_t width)
    : image_time(declaration.seconds("image-time")), declaration_(declaration), version_(version), width_(width) {
  for (const std::string& declared : {running(), pending(), queued()})
    if (declared.size() > width)
      throw std::invalid_argument("the version '" + declared + "' is longer than the " + std::to_string(width) +
                                  " characters that the device has for it");
}

bool Firmware::receive(std::size_t offset, std::span<const std::uint8_t> piece) {
  if (offset == 0) image_.clear();
  // Pieces must follow without gap or overlap: after 4096 bytes only offset 4096 goes on, and 0
  // starts anew. A refused piece leaves the collected bytes as they are.
  if (offset != image_.size()) return false;
  image_.insert(image_.end(), piece.begin(), piece.end());
  return true;
}

bool Firmware::whole() const {
  // A heading that cannot be read has an empty kind, which ends the test before the body is cut
  // out; that step needs 128 bytes at least.
  const Heading heading = heading_of(image_);
  return heading.kind == declaration_.kind() && heading.version.size() <= width_ && heading.size == image_.size() &&
         heading.checksum == checksum(std::span(image_).subspan(heading_size));
}

std::string Firmware::version() const { return heading_of(image_).version; }

bool Firmware::receive(std::size_t offset, std::span<const std::uint8_t> piece, Install when) {
  // While the heading announces more than has come, the piece just counts as taken. Of 1024 bytes
  // in two halves, the first returns true and the second installs. The first piece must hold the
  // whole heading, as without it the announced size is 0 and install() fails.
  return receive(offset, piece) && (heading_of(image_).size > image_.size() || install(when));
}

bool Firmware::install(Install when) {
  if (!whole()) return false;
  declaration_.set("pending", version());
  event_ = when == Install::when_told ? Event::stored : Event::restart;
  // Only `now` goes on to activate(); otherwise the version stays in "pending" until activate() or
  // boot() takes it.
  return when != Install::now || activate();
}

bool Firmware::activate() {
  if (!activate_pending(declaration_)) return false;
  event_ = Event::restart;
  return true;
}

}  // namespace simulator
