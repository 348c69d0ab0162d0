// Brings new firmware to a tape drive, or to one enclosure processor without regard to its product: as whoever performs
// the operation wants it sent. What is known of the products is used by sep_firmware.cpp.
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/image_transfer.hpp"
#include "storage/flash/sep_controllers.hpp"
#include "storage/flash/sep_search.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

using namespace names;
using Common::DebugLogger;

namespace {

constexpr ImageMode tape_modes[] = {{4, true}, {5, true}, {6}, {7}, {defer}, {defer_and_activate}},
                    processor_modes[] = {{1}, {5, true}, {7}, {defer}, {defer_and_activate}, {activate, true}};
constexpr ImageCommands to_tape = by_write_buffer(tape_modes), to_processor = by_write_buffer(processor_modes);

std::uint8_t buffer_in(const DeviceOperation& operation, OperationReturn& result) {
  return number_argument<std::uint8_t>(operation, ATTR_NAME_SCSI_WRITE_BUFFER_ID, 0, result);
}

OperationReturn flash_tape(Schema::TapeDrive& tape, const DeviceOperation& operation) {
  OperationReturn result;
  const ImageTransfer transfer(operation, to_tape, 7, 32768, result);
  const std::uint8_t buffer = buffer_in(operation, result);
  if (!result) return result;
  DebugLogger::Log(2, "Flash started SCSI WRITE BUFFER - mode:0x%02X id:0x%02X", transfer.mode(), buffer);
  transfer.run<FlashPhysicalDriveFirmware>(tape, result, buffer);
  return result;
}

/// It may restart then, and is waited for where somebody can tell that it is back.
OperationReturn flash_processor(Schema::SEP& processor, const DeviceOperation& operation) {
  OperationReturn result;
  const ImageTransfer transfer(operation, to_processor, std::nullopt, 4096, result);
  const std::uint8_t buffer = buffer_in(operation, result);
  if (!result) return result;
  const SESPinger search(processor);
  DebugLogger::Log(2, "Flash started SCSI WRITE BUFFER - mode:0x%02X,ts:%d", transfer.mode(), transfer.piece_size());
  transfer.run<FlashSESFirmware>(processor, result, buffer);
  if (result && search.canAsk()) search.Wait();
  return result;
}

Core::Capability choices(const ImageCommands& commands) {
  constexpr std::uint32_t usual_piece = 4096, longest_piece = 0xFC00, any_length = 0xFFFFFFFF;
  Core::Capability root;
  Core::Capability& buffer = root.Subscribe(openArgument(ATTR_NAME_SCSI_WRITE_BUFFER_ID));
  buffer.Receive(ATTR_NAME_MAXIMUM_VALUE, 255);
  buffer.Subscribe(Core::CapabilityInstance(0, true, true));
  Core::Capability& modes = root.Subscribe(Core::CapabilityClass(commands.mode));
  for (const ImageMode& mode : commands.modes)
    offer_mode(modes, commands, mode, false, usual_piece, longest_piece, mode.at_once ? longest_piece : any_length);
  return root;
}

const Core::OperationRows rows = {
    {OPERATION_WRITE_FLASH_TAPE_DRIVE, Kind::write, on<flash_tape>, Schema::onlyWithStatusOk,
     [](Core::Device&) { return choices(to_tape); }},
    {OPERATION_WRITE_FLASH_SES_FIRMWARE, Kind::write, on<flash_processor>, processorsInReach + notWithOldController,
     [](Core::Device&) { return choices(to_processor); }}};

}  // namespace

}  // namespace Operations
