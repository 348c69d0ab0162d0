// The way to the Marvell boot controller and its drives: the command-line tool of their maker, mnv_cli. What it prints
// is for people, so nothing in it is taken for granted.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/direct/direct_drive.hpp"
#include "engine/hal/device_commands.hpp"
#include "engine/runtime/component_logger.hpp"
#include "host/host.hpp"

class PelloxDriveInterface {
 public:
  /// The tool lies in the package's folder, or in the current one if only root can have put it there.
  PelloxDriveInterface(ComponentLogger& logger, const std::string& folder);

  /// Finds the drives, and logs them or why there are none.
  std::vector<PelloxDrive> CreatePelloxDeviceTree();

  /// Has the drive store the image, which it runs from the next reboot on, if `may_be_flashed` agrees to it as it is
  /// now. Throws std::runtime_error where there is more to say than that it failed.
  hal::Flashed runPelloxFlash(const PelloxDrive& drive, const std::string& image,
                              const std::function<bool(const PelloxDrive&)>& may_be_flashed);

  /// Whether the tool tells of the drive, under whatever number. Throws std::runtime_error when it can't be asked.
  bool finds(const PelloxDrive& drive);

 private:
  using Words = std::vector<std::string>;

  /// Looks for the tool too.
  bool isPelloxFound();
  host::ChildResult call(Words words, std::chrono::milliseconds time_limit, host::AtLimit at_limit);
  /// The drive that the controller's tool gives that number. Nothing, and a line in the log, when it doesn't tell.
  std::optional<PelloxDrive> read(const std::string& number);
  /// What the tool prints, or in words why it failed. It is called once more when it doesn't print the key.
  std::string ask(const Words& words, std::string_view key);
  /// The number behind the key. 0, and a line in the log, when there is none: then drives may be missed.
  unsigned number(const std::string& answer, const char* key);

  ComponentLogger& logger_;
  Words places_;  ///< where the tool may be
  std::string tool_;
  bool was_out_of_time_ = false;  ///< the last call
  bool hangs_ = false;            ///< then it isn't called again
};
