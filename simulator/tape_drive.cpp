// A SAS tape drive. Some can pass for a CD, from which the machine recovers after a disaster: the mark in their inquiry
// says so, and a line with `recovery=on` switches it on.
#include "simulator/devices.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

constexpr ScsiIdentity healthy{
    .peripheral_type = 0x01, .device_type = 2, .vendor = "ZORNAK", .model = "TAPE6", .firmware = "ST01"};

class TapeDrive : public ScsiDevice {
 public:
  explicit TapeDrive(Declaration& declaration)
      : ScsiDevice(declaration, healthy),
        passes_for_cd_(declaration.choose<bool>("recovery", {{"off", false}, {"on", true}})) {}

  Answer execute(const Command& command) override {
    constexpr std::uint8_t inquiry = 0x12, cd = 0x05;
    Answer answer = ScsiDevice::execute(command);
    if (command.block[0] != inquiry || command.block[1] & 1) return answer;
    std::ranges::copy(std::string_view("DR-"), &answer.data.at(44));
    if (passes_for_cd_) answer.data[0] = cd;
    return answer;
  }

 private:
  const bool passes_for_cd_;
};

}  // namespace

std::unique_ptr<Device> make_tape_drive(Declaration& declaration) { return std::make_unique<TapeDrive>(declaration); }

}  // namespace simulator
