// A SAS drive: all it does is what every SCSI device does, and it tells how it takes new firmware.
#include "simulator/devices.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

constexpr ScsiIdentity healthy{.peripheral_type = 0x00,
                               .device_type = 2,
                               .vendor = "QN",
                               .model = "SAS900",
                               .firmware = "SA01",
                               .rpm = 10000,
                               .capacity = 900'185'481'216,
                               .phys = 2};

// Handles two commands itself, the firmware mode page and sanitize, and leaves the others to
// ScsiDevice. The "activation" choice shows in both the vital page 0x86 and the mode page, which
// must agree.
class SasDrive : public ScsiDevice {
 public:
  explicit SasDrive(Declaration& declaration) : ScsiDevice(declaration, healthy) {
    constexpr std::uint8_t percent_used = 1, hours = 100;
    // Each log starts with a header of four bytes, then the parameter with its own. The hours are
    // told as minutes in two bytes, high one first: 100 hours are 6000 minutes, 23 and 112.
    logs = {{0x1100, {0x11, 0, 0, 8, 0, 1, 3, 4, 0, 0, 0, percent_used}},
            {0x1500, {0x15, 0, 0, 16, 0, 0, 3, 12, 0, 0, hours * 60 / 256, hours * 60 % 256}}};
    vendor_ = declaration.get("vendor", healthy.vendor);
    when_taken_ = declaration.choose<Firmware::Install>(
        "activation", {{"at-once", Firmware::Install::now}, {"by-reset", Firmware::Install::at_reboot}});
    // The top two bits of the first byte after the page's header tell when new firmware becomes
    // active.
    constexpr std::uint8_t at_once = 1 << 6, after_reset = 2 << 6;
    (vital_pages_[0x86] = Bytes(60))[0] = activates_at_once() ? at_once : after_reset;
  }

  Answer execute(const Command& command) override {
    constexpr std::uint8_t mode_sense = 0x5A, firmware_mode = 0x09;
    const auto& block = command.block;
    // The mask drops the two page control bits, so 0x49 asks for page 0x09 as well.
    if (block[0] == mode_sense && (block[2] & 0x3F) == firmware_mode) return {firmware_mode_page()};
    if (block[0] == 0x48) return sanitize(command);
    return ScsiDevice::execute(command);
  }

 private:
  bool activates_at_once() const { return when_taken_ == Firmware::Install::now; }

  /// It overwrites itself only once, with zeros.
  Answer sanitize(const Command& command) {
    enum : std::uint8_t { overwrite = 1, block_erase, crypto_erase };
    constexpr std::uint16_t restricted = 4 << 5, unrestricted = 5 << 5;
    const unsigned action = command.block[1] & 0x1F;
    // The overwrite list holds a count of 1, a pattern length of 4 and four zero bytes. The other
    // two methods must come without parameters.
    const Bytes parameters = action == overwrite ? Bytes{1, 0, 0, 4, 0, 0, 0, 0} : Bytes();
    // This has to precede the subtraction below, which would wrap for an action above 3.
    if (action < overwrite || action > crypto_erase) return Answer::refusal(invalid_field);
    if (!std::ranges::equal(command.sent, parameters)) return Answer::refusal(invalid_data);
    // Overwrite becomes 2, block erase 1 and crypto erase 0. An unrestricted overwrite thus passes
    // 5 << 5 | 2 << 3 = 0xB0 to erase().
    const unsigned method = crypto_erase - action;  // as controllers number them
    erase(static_cast<std::uint16_t>((command.block[1] & 0x20 ? unrestricted : restricted) | method << 3));
    return {};
  }

  /// With the header of the reply.
  Bytes firmware_mode_page() const {
    constexpr std::uint8_t works_meanwhile = 0x80;
    // Neither length counts the bytes up to its own end: 22 of the 24 bytes follow the first
    // field, and 14 follow the page's two. Byte 22 is therefore byte 14 of the page, which starts
    // at 8.
    Bytes page = {0, 22, 0, 0, 0, 0, 0, 0, 0x09, 14};
    page.resize(24);
    if (activates_at_once()) page[22] = works_meanwhile;
    return page;
  }
};

}  // namespace

std::unique_ptr<Device> make_sas_drive(Declaration& declaration) { return std::make_unique<SasDrive>(declaration); }

}  // namespace simulator
