// Firmware for tape drives and enclosure processors, sent as the caller wants it.
#include "tests/storage/flash/flashable.hpp"

namespace {

using namespace names;
using simulator::Fault;
using simulator::Passage;
using Texts = std::vector<std::string>;

constexpr auto mode = ATTR_NAME_SCSI_WRITE_BUFFER_MODE, piece = ATTR_NAME_SCSI_WRITE_TRANSFER_SIZE,
               buffer = ATTR_NAME_SCSI_WRITE_BUFFER_ID;
constexpr auto to_tape = OPERATION_WRITE_FLASH_TAPE_DRIVE, to_processor = OPERATION_WRITE_FLASH_SES_FIRMWARE;

// What to flash: the operation, the simulator's name for the device and the length of the image in
// bytes.
struct Target {
  std::string_view operation;
  const char* name;
  std::size_t image;
};

/// The device's firmware after an image came, and what reached it: "07/2 32768+4096" for mode 7, buffer 2, the place
/// and the length.
struct Flashed {
  // The constructor does the whole run on a fresh machine, so that runs share no state: it builds
  // the image, performs the operation and then gathers the results from the machine's traffic log
  // and the device.
  Flashed(const Target& target, Flashable::Arguments arguments, std::optional<Fault> fault = {}) {
    const Flashable found;
    const simulator::Bytes image = simulator::firmware_image(target.name, "2.00", target.image);
    arguments.emplace_back(ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(image));
    // The fault is tied to opcode 0x3B, WRITE BUFFER, so other commands, such as those that look
    // for the device, don't use it up.
    if (fault) found.machine->traffic.disturb(*fault, simulator::scsi(0x3B));
    const bool is_tape = target.operation == to_tape;
    Core::Device& device =
        is_tape ? static_cast<Core::Device&>(found.the<Schema::TapeDrive>()) : found.the<Schema::SEP>();
    // Time is read from the simulated machine, so a wait of 30 seconds can be measured there.
    const auto start = found.machine->now();
    result = found.perform(device, target.operation, arguments);
    seconds = std::chrono::duration_cast<std::chrono::seconds>(found.machine->now() - start).count();
    const auto log = found.machine->traffic.log();
    // Entries before found.read are skipped, and of the others just WRITE BUFFER counts.
    for (std::size_t i = found.read; i < log.size(); ++i) {
      if (log[i].block[0] != 0x3B) continue;
      EXPECT_EQ(log[i].device, target.name);
      char text[32];
      // Byte 1 of the block is the mode, byte 2 the buffer, and bytes 3 to 5 the offset, high byte
      // first. The length is what was really sent, not what the block announces.
      std::snprintf(text, sizeof text, "%02X/%u %u+%zu", log[i].block[1], log[i].block[2],
                    unsigned{record_at<be24>(log[i].block, 3)}, log[i].sent);
      commands.push_back(text);
    }
    const auto& firmware = found.machine->device<simulator::ScsiDevice>(target.name).firmware();
    // Running and pending version: "2.00/" means that the image is active and nothing waits,
    // "ST01/2.00" that it's stored but not yet in use.
    versions = firmware.running() + "/" + firmware.pending();
  }

  Core::OperationReturn result;
  long seconds = 0;
  Texts commands;
  std::string versions;
};

// Without a piece size, modes 7 and 239 show the default: 32768 bytes for the tape drive, so 50000
// becomes 32768+17232, and 4096 for the processor, so 10000 becomes 4096+4096+1808. Mode 5 sends
// the image whole. Mode 239 sends pieces with mode 0E and then an empty 0F that activates them;
// that last command keeps the chosen buffer on a tape drive but names buffer 0 on a processor.
// Mode 14 alone leaves the image pending.
TEST(TapeAndSesFirmware, ReachesTheDeviceInTheChosenWay) {
  const Target tape{to_tape, "tape-drive", 50000}, processor{to_processor, "enclosure-processor", 10000};
  const struct {
    // This has to stay a reference: the check of the time compares its address with that of
    // processor, and a copy would never match.
    const Target& target;
    Flashable::Arguments arguments;
    Texts commands;
    const char* versions;
  } cases[] = {
      {tape, {}, {"07/0 0+32768", "07/0 32768+17232"}, "2.00/"},
      {tape, {{mode, 5}}, {"05/0 0+50000"}, "2.00/"},
      {tape, {{mode, 239}, {piece, 40000}, {buffer, 2}}, {"0E/2 0+40000", "0E/2 40000+10000", "0F/2 0+0"}, "2.00/"},
      {tape, {{mode, 14}, {piece, 60000}}, {"0E/0 0+50000"}, "ST01/2.00"},
      {processor, {{mode, 7}}, {"07/0 0+4096", "07/0 4096+4096", "07/0 8192+1808"}, "2.00/"},
      {processor, {{mode, 239}, {piece, 5000}, {buffer, 3}}, {"0E/3 0+5000", "0E/3 5000+5000", "0F/0 0+0"}, "2.00/"},
  };
  for (const auto& [target, arguments, commands, versions] : cases) {
    const Flashed flashed(target, arguments);
    EXPECT_TRUE(flashed.result) << flashed.result.getValueFor(ATTR_NAME_STATUS);
    EXPECT_EQ(flashed.commands, commands);
    EXPECT_EQ(flashed.versions, versions);
    // A processor is waited for about 30 seconds after the flash; for a tape drive the operation
    // returns almost at once.
    EXPECT_NEAR(static_cast<double>(flashed.seconds), &target == &processor ? 30 : 0, 2) << "until it is back";

    const Flashed failed(target, arguments, Fault::failed);
    EXPECT_EQ(failed.result.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_FAILURE);
    EXPECT_EQ(failed.commands, Texts{commands.front()}) << "nothing follows a piece that was refused";
    EXPECT_LT(failed.seconds, 2) << "nobody to wait for";
  }
}

TEST(TapeAndSesFirmware, IsActivatedAloneOnAProcessor) {
  // The image is already pending in the device, so mode 15 needs neither a buffer address nor a
  // piece size.
  const Flashable found("controller\nenclosure\nenclosure-processor pending=2.00");
  EXPECT_TRUE(found.perform(found.the<Schema::SEP>(), to_processor, {{mode, 15}}));
  EXPECT_EQ(found.machine->device<simulator::ScsiDevice>("enclosure-processor").firmware().running(), "2.00");

  // A refusal with command status 0xFF is reported as a flash error of the device, and byte 6 of
  // its sense data, here 42, comes back in decimal as the additional status.
  simulator::Answer refusal = simulator::Answer::refusal(simulator::wrong_sequence);
  refusal.command_status = 0xFF;
  refusal.sense[6] = 42;
  found.machine->traffic.answer(simulator::scsi(0x3B), refusal);
  const Core::OperationReturn result = found.perform(found.the<Schema::SEP>(), to_processor, {{mode, 15}});
  EXPECT_EQ(result.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_DEVICE_FLASH_ERROR);
  EXPECT_EQ(result.getValueFor(ATTR_NAME_ADDITIONAL_STATUS), "42");
}

TEST(TapeAndSesFirmware, IsRefusedForAReason) {
  const Flashable found;
  Core::Device &controller = found.controller(), &tape = found.the<Schema::TapeDrive>(),
               &processor = found.the<Schema::SEP>();
  const auto bad_controller = ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK;
  // The last two columns are the expected reasons, empty where the operation is available.
  const struct {
    std::string_view attribute, value, tape, processor;
  } cases[] = {
      // each adds to those before it
      {ATTR_NAME_STATUS, ATTR_VALUE_STATUS_OK, "", ""},
      {ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TAVIREK, "",
       ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE},
      {ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_OK, bad_controller, bad_controller},
      {ATTR_NAME_OFA_STATUS, ATTR_VALUE_OFA_STATUS_FLUSHING, bad_controller, ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE}};
  // Values stay published from row to row, so the table also shows which reason wins. In the last
  // row the controller's status is still bad: the tape drive goes on reporting that, while the
  // processor reports the active OFA instead.
  for (const auto& [attribute, value, for_tape, for_processor] : cases) {
    controller.Publish(attribute, value);
    EXPECT_EQ(refusal(tape, to_tape), for_tape) << value;
    EXPECT_EQ(refusal(processor, to_processor), for_processor) << value;
  }
}

}  // namespace
