// The MegaRAID controllers of the host, and the commands that they and their drives take.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/megaraid_data.hpp"
#include "base/megaraid_driver.hpp"
#include "base/nvme_data.hpp"
#include "base/nvme_driver.hpp"
#include "engine/megaraid/road.hpp"

namespace megaraid {

/// The driver for software RAID, which is asked for its version in a way of its own.
constexpr std::string_view software_raid_driver = "megasr";

struct Controller {
  std::uint32_t id;                    ///< in the order in which they were found
  std::uint16_t host;                  ///< by which the driver knows it
  std::array<std::uint32_t, 4> place;  ///< PCI bus, device, function and domain
  std::string_view driver;
  std::shared_ptr<const Road> road;
  bool has_many_logical_drives = false;
};

/// As it is called while it doesn't answer.
std::string in_words(const Controller& controller);

struct Found {
  std::vector<Controller> controllers;  ///< those of a driver in the order of their places
  Status status = done;                 ///< why a driver's controllers are missing
};
Found find_controllers();

enum class Direction : std::uint8_t { none = 0, to_device = 1, from_device = 2 };

/// A command for the controller itself.
Status send(const Controller& controller, Megaraid_DirectPart command, Direction direction = {}, host::Bytes data = {});
/// The same where a word says what it is about, for example which drive.
Status send(const Controller& controller, MegaraidCommand command, std::uint32_t word, Direction direction = {},
            host::Bytes data = {});

/// The reply is all zero where nothing came.
template <MadeOfBytes Reply>
Status ask(const Controller& controller, MegaraidCommand question, Reply& reply, std::uint32_t word = 0) {
  reply = {};
  const Status status =
      send(controller, question, word, Direction::from_device, {reinterpret_cast<std::uint8_t*>(&reply), sizeof reply});
  if (status != done) reply = {};
  return status;
}

/// A command for a physical or logical drive, and the drive's word.
struct ScsiCommand {
  static constexpr std::uint16_t last_drive = 0xFF;  ///< that can be reached

  std::uint16_t drive;
  std::vector<std::uint8_t> cdb;  ///< at most 16 bytes
  Direction direction = Direction::none;
  host::Bytes data = {};
  std::uint16_t timeout = 0;      ///< seconds; 0: the longest
  bool to_logical_drive = false;  ///< whose number `drive` is then

  std::uint8_t status = 0;
  std::array<std::uint8_t, 32> sense{};
};
Status send(const Controller& controller, ScsiCommand& command);

/// An admin command for an NVMe drive.
struct NvmeCommand {
  std::uint16_t drive;
  Nvme_PassThrough record;  ///< the command, and then its completion; the rest means nothing here
  Direction direction = Direction::none;
  host::Bytes data = {};
  std::uint16_t timeout = 0;  ///< seconds; 0: the longest
};
Status send(const Controller& controller, NvmeCommand& command);

/// Has an NVMe drive tell of itself.
Status identify(const Controller& controller, std::uint16_t drive, NvmeControllerData& data);

}  // namespace megaraid
