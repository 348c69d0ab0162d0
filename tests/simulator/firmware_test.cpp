#include <gtest/gtest.h>

#include "simulator/scsi_device.hpp"
#include "tests/support/controller.hpp"
#include "tests/support/machine.hpp"

namespace {

using controller::lun;
using simulator::firmware_image;

constexpr std::size_t segment = 16384;

/// Sends an image to the controller as its firmware is sent. Leaves out one segment, when told to.
controller::Result flash_controller(const simulator::Bytes& image, std::size_t left_out = 0) {
  const std::size_t count = (image.size() + segment - 1) / segment;
  for (std::size_t number = 1; number <= count; ++number) {
    if (number == left_out) continue;
    const std::size_t start = (number - 1) * segment;
    const auto piece = std::span(image).subspan(start, std::min(segment, image.size() - start));
    const auto index = static_cast<std::uint32_t>(count << 8 | number);
    controller::send(controller::set_block(0xD2, piece.size(), index), piece);
  }
  return controller::send(controller::set_block(0xF7), {});
}

TEST(SimulatedController, RunsNewFirmwareAfterAReboot) {
  const Machine machine{"controller firmware=5.00"};
  const auto& firmware = machine->device<simulator::KestroArray>("controller").firmware();
  const auto image = firmware_image("controller", "5.20", 2 * segment + 1000);

  EXPECT_TRUE(flash_controller(image).good);
  EXPECT_EQ(firmware.image(), image);
  EXPECT_EQ(firmware.running(), "5.00");
  EXPECT_EQ(firmware.pending(), "5.20");
  machine->reboot();
  EXPECT_EQ(firmware.running(), "5.20");
  EXPECT_EQ(firmware.pending(), "");
}

TEST(SimulatedController, RefusesAnImageThatIsNotWholeOrNotItsOwn) {
  const Machine machine{"controller firmware=5.00"};
  const auto image = firmware_image("controller", "5.20", 3 * segment);
  auto damaged = image;
  damaged[segment] ^= 1;

  EXPECT_FALSE(flash_controller(image, 2).good);
  EXPECT_FALSE(flash_controller(image, 3).good);
  EXPECT_FALSE(flash_controller(damaged).good);
  EXPECT_FALSE(flash_controller(firmware_image("sas-drive", "5.20", segment)).good);
  machine->reboot();
  EXPECT_EQ(machine->device<simulator::KestroArray>("controller").firmware().running(), "5.00");
}

std::vector<std::uint8_t> write_buffer(std::uint8_t mode, std::uint32_t offset, std::uint32_t length) {
  const struct {
    std::uint8_t operation, mode, buffer;
    be24 offset, length;
    std::uint8_t control;
  } block{0x3B, mode, 0, offset, length, 0};
  return bytes_of(block);
}

std::array<std::uint8_t, 16> download_microcode(std::uint8_t subcommand, std::size_t offset, std::size_t length) {
  const auto low = [](std::size_t bytes) { return static_cast<std::uint8_t>(bytes / 512); };
  const auto high = [](std::size_t bytes) { return static_cast<std::uint8_t>(bytes / 131072); };
  return {0x85,         0x0A, 0x06,        0, subcommand,   0, low(length), 0,
          high(length), 0,    low(offset), 0, high(offset), 0, 0x92,        0};
}

// Each way to bring firmware to a drive, sent in two pieces, and what the drive does with it.
TEST(SimulatedDrive, TakesFirmwareInEachOfItsWays) {
  const struct {
    std::string kind;
    bool ata;
    std::uint8_t mode, activation;
    std::string after_download;
  } ways[] = {
      {"sas-drive", false, 0x07, 0, "NEW1"},           {"sas-drive", false, 0x0E, 0x0F, "OLD1"},
      {"enclosure-processor", false, 0x07, 0, "NEW1"}, {"sata-drive", false, 0x07, 0, "NEW1"},
      {"sata-drive", true, 0x03, 0, "NEW1"},           {"sata-drive", true, 0x0E, 0x0F, "OLD1"},
  };
  for (const auto& way : ways) {
    SCOPED_TRACE(way.kind + " mode " + std::to_string(way.mode));
    const Machine machine{"controller", way.kind + " firmware=OLD1"};
    const auto& firmware = machine->device<simulator::ScsiDevice>(way.kind).firmware();
    auto image = firmware_image(way.kind, "NEW1", 6 * 512);
    const auto send = [&](std::uint8_t mode, std::uint32_t offset, std::uint32_t length) {
      const auto piece = std::span(image).subspan(offset, length);
      return way.ata ? controller::send(download_microcode(mode, offset, length), piece, lun(0))
                     : controller::send(write_buffer(mode, offset, length), piece, lun(0));
    };
    EXPECT_FALSE(send(way.mode, 2048, 1024).good) << "the first piece is missing";
    EXPECT_TRUE(send(way.mode, 0, 2048).good);
    EXPECT_EQ(firmware.running(), "OLD1");
    image.back() ^= 1;
    EXPECT_FALSE(send(way.mode, 2048, 1024).good) << "the image is damaged";
    EXPECT_EQ(firmware.running() + firmware.pending(), "OLD1");
    image.back() ^= 1;
    EXPECT_TRUE(send(way.mode, 0, 2048).good);
    EXPECT_TRUE(send(way.mode, 2048, 1024).good);
    EXPECT_EQ(firmware.running(), way.after_download);
    if (way.activation) {
      EXPECT_TRUE(send(way.activation, 0, 0).good);
    }
    EXPECT_EQ(firmware.running(), "NEW1");
    EXPECT_EQ(firmware.pending(), "");
  }
}

}  // namespace
