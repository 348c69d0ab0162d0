// A MegaRAID controller, and how its firmware brings commands to the drives.
#pragma once

#include "base/megaraid_data.hpp"
#include "base/megaraid_driver.hpp"
#include "host/host.hpp"
#include "simulator/adapter.hpp"
#include "simulator/traffic.hpp"

namespace simulator {

class MegaraidController : public Adapter {
 public:
  MegaraidController(Declaration& declaration, std::uint8_t slot);

  void attach(Device& device) override;

  /// Takes the commands for the controller itself. The status of the answer is the firmware's word.
  Answer execute(const Command& command) override;

  /// Carries out a frame and fills it in. No answer: it came nowhere; its driver says why.
  std::optional<Answer> carry_out(Megaraid_Frame& frame, const std::vector<host::Bytes>& buffers, host::Bytes sense,
                                  Traffic& traffic);

  std::uint8_t slot() const { return slot_; }
  /// Whether a drive has been left so.
  bool is_drive_offline = false;

  /// A test can change what the controller tells of its drives.
  std::function<void(Megaraid_DriveInfo&)> tells = [](Megaraid_DriveInfo&) {};

 private:
  Device* drive(std::uint16_t number) const;
  std::optional<Answer> pass(std::uint16_t number, const Command& command, Traffic& traffic);
  std::optional<Answer> pass_to_nvme(Device& drive, const Command& command, Traffic& traffic) const;
  Megaraid_ControllerInfo info() const;
  Megaraid_DriveList list() const;
  Megaraid_DriveInfo info_of(Device& drive, std::uint16_t number) const;

  std::string model_;
  std::string serial_;
  std::uint8_t slot_;
  /// A drive's firmware that the controller waits for.
  struct Download {
    std::uint16_t drive;
    std::size_t bytes_left;
  };
  std::optional<Download> download_;
};

}  // namespace simulator
