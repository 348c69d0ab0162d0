// Devices whose controller is gone: nothing is offered for them, and whoever performs it all the same is told so.
#include "tests/storage/flash/flashable.hpp"

namespace {

using namespace names;

// These devices are built on their own instead of being taken from found, so no controller of the
// simulated machine stands behind them. Refusing to offer an operation and failing to perform it
// are checked separately, as a caller may skip the first.
TEST(WithoutController, NothingIsFlashed) {
  const Flashable found;
  const auto drive = std::make_shared<Schema::PhysicalDrive>("", 0, Schema::PhysicalDrive::unassigned);
  const auto processor = std::make_shared<Schema::SEP>("");
  const auto tape = std::make_shared<Schema::TapeDrive>("");
  const auto enclosure = std::make_shared<Schema::StorageEnclosure>(1, "", "");
  const struct {
    // A reference, so the shared pointers above have to outlive the table.
    Core::Device& device;
    std::vector<std::string_view> operations;
  } cases[] = {
      {*drive,
       {OPERATION_WRITE_FLASH_PHYSICAL_DRIVE, OPERATION_WRITE_FLASH_DRIVE_KESTRO_CARRIER,
        OPERATION_PHYSICAL_DRIVE_WRITE_DEFERRED_UPDATE, OPERATION_SENSE_DEFERRED_UPDATE_STATUS,
        OPERATION_WRITE_DEVICE_BLINK}},
      {*processor, {OPERATION_WRITE_FLASH_SEP_FIRMWARE, OPERATION_WRITE_FLASH_SES_FIRMWARE, OPERATION_WRITE_RESET_SEP}},
      {*tape, {OPERATION_WRITE_FLASH_TAPE_DRIVE}},
      {*enclosure, {OPERATION_WRITE_FLASH_BACKPLANE_PIC, OPERATION_WRITE_DEVICE_BLINK}}};
  const simulator::Bytes image(1024);
  payload::SENSE_DEFERRED_UPDATE_STATUS status{};
  for (const auto& [device, operations] : cases)
    for (const std::string_view operation : operations) {
      EXPECT_NE(refusal(device, operation), "") << operation;
      Core::AttributeValue memory = host::ConstBytes(image);
      // Here the buffer takes an answer, so it has to be a pointer to the writable status and not
      // a view of the constant image.
      if (operation == OPERATION_SENSE_DEFERRED_UPDATE_STATUS) memory = &status;
      EXPECT_FALSE(
          found.perform(device, operation, {{ATTR_NAME_BUFFER_ADDRESS, memory}, {ATTR_NAME_SCSI_WRITE_BUFFER_MODE, 7}}))
          << operation;
    }
  // Compared once at the end: a command sent for whichever device or operation would still be in
  // this list.
  EXPECT_EQ(found.sent(), std::vector<std::string>());
}

}  // namespace
