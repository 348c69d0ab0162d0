// The storage enclosure processor of a drive cage. It says what its enclosure is made of: of itself only.
#include "simulator/devices.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

// Answers three questions about a drive cage itself and leaves other commands to ScsiDevice. Two
// of the answers end with the firmware version, which is read from the declaration each time, so a
// newly activated version shows at once.
constexpr ScsiIdentity healthy{
    .peripheral_type = 0x0D, .device_type = 6, .vendor = "SIM BOX", .model = "CAGE8", .firmware = "1.00"};

class EnclosureProcessor : public ScsiDevice {
 public:
  explicit EnclosureProcessor(Declaration& declaration) : ScsiDevice(declaration, healthy) {}

  Answer execute(const Command& command) override {
    constexpr std::uint8_t receive_diagnostic = 0x1C, read_buffer = 0x3C;
    constexpr std::uint8_t configuration = 0x01, descriptions = 0x07, list_of_parts = 0xD0;
    // Both bytes must match: the operation alone would also catch requests for other pages or
    // buffers, which belong to the base class.
    const auto is = [&](std::uint8_t operation, std::uint8_t what) {
      return command.block[0] == operation && command.block[2] == what;
    };
    if (is(read_buffer, list_of_parts)) return with_version({0, 0, 0, 8, 0x10, 0, 0, 0});
    // The parentheses matter: they make 44 zero bytes, where braces would make a single byte of
    // value 44. The version therefore starts at byte 44.
    if (is(receive_diagnostic, configuration)) return with_version(Bytes(44));
    if (is(receive_diagnostic, descriptions)) return {Bytes(command.wanted)};
    return ScsiDevice::execute(command);
  }

 private:
  // The version is appended without padding or an end mark, so its length decides that of the
  // answer: the 8 bytes of the list of parts and "1.00" make 12.
  Answer with_version(Bytes data) const {
    for (const char c : firmware_.running()) data.push_back(static_cast<std::uint8_t>(c));
    return {std::move(data)};
  }
};

}  // namespace

std::unique_ptr<Device> make_enclosure_processor(Declaration& declaration) {
  return std::make_unique<EnclosureProcessor>(declaration);
}

}  // namespace simulator
