// A SAS expander. It takes SMP requests, and says what hangs on its phys.
#include <algorithm>

#include "simulator/adapter.hpp"
#include "simulator/devices.hpp"

namespace simulator {
namespace {

// Answers SMP requests from the list of attached devices, whose position in the list is their phy
// number. A request that is well framed gets a response frame even when it fails, with the reason
// in byte 2. Only a block that is no SMP request is refused as a command.
enum Function : std::uint8_t { report_general = 0x00, discover = 0x10 };
enum Failure : std::uint8_t { unknown_function = 0x01, no_such_phy = 0x10 };

class Expander : public Adapter {
 public:
  using Adapter::Adapter;

  Answer execute(const Command& command) override {
    constexpr std::uint8_t smp_request = 0x40;
    if (command.block.size() < 4 || command.block[0] != smp_request) return Answer::refusal(invalid_opcode);
    const std::uint8_t function = command.block[1];
    // All bytes start as zero, so byte 2 stays 0 unless one of the branches below puts a failure
    // there.
    Bytes response(56);
    response[0] = 0x41;
    response[1] = function;
    // The count limits what discover accepts: with three devices, phys 0 to 2 are described and
    // phy 3 gives no_such_phy. A request too short to hold a phy number gets the same failure, and
    // the length is tested first because byte 9 is read next.
    if (function == report_general)
      response[9] = static_cast<std::uint8_t>(attached_.size());
    else if (function != discover)
      response[2] = unknown_function;
    else if (command.block.size() < 10 || command.block[9] >= attached_.size())
      response[2] = no_such_phy;
    else
      describe_phy(command.block[9], response);
    return {std::move(response)};
  }

  // Lets a controller list the expander among its drives. Fields that are not set here keep what
  // the caller put in them.
  void describe(payload::PHYSICAL_DRIVE_STATUS& status) const override {
    status.bDeviceType = 5;
    put(status.sDriveModel, "SIMULATE");
    put(status.sDriveSerialNumber, "EXPANDER36");  // its model stands there
    put(status.sDriveFirmwareRevision, "1.00");
  }

 private:
  void describe_phy(std::uint8_t phy, Bytes& response) const {
    // The index is not checked here; execute() has compared it with the size of the list.
    const Device& device = *attached_[phy];
    const SasAttachment attachment = attachment_of(device);
    response[9] = phy;
    response[12] = attachment.type;  // its high digit in bits 6..4
    response[15] = attachment.protocols;
    // The expander's own address comes first and the attached device's 8 bytes later. Exchanged,
    // they would make the device look like the expander.
    std::ranges::copy(sas_address(), &response[16]);
    std::ranges::copy(device.sas_address(), &response[24]);
  }
};

}  // namespace

std::unique_ptr<Device> make_expander(Declaration& declaration) { return std::make_unique<Expander>(declaration); }

}  // namespace simulator
