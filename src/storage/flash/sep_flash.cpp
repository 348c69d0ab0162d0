#include "storage/flash/sep_flash.hpp"

#include "base/text.hpp"
#include "storage/command/device_command_return.hpp"
#include "storage/command/firmware_commands.hpp"
#include "storage/common/debug_logger.hpp"

namespace Operations {

namespace {

bool refused_a_part(const Core::OperationReturn& result) {
  return result.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_DEVICE_FLASH_ERROR);
}

}  // namespace

SEPFlash::SEPFlash(Schema::SEP& processor, const FlashProductInfo& product, host::ConstBytes image)
    : search(processor, product), processor_(processor), product_(product), image_(image) {}

void SEPFlash::log(const char* step, unsigned mode) const {
  const auto either = [](const auto& first, const auto& second) { return first == decltype(first){} ? second : first; };
  const auto& place = search.place();
  const std::string port =
      place ? either(place->port, place->activePort) : processor_.getValueFor(names::ATTR_NAME_PORT);
  const auto box = place ? either(place->box, place->activeBox)
                         : leading_number<std::uint8_t>(processor_.getValueFor(names::ATTR_NAME_BOX));
  Common::DebugLogger::Log(2, "%s (Mode %X) : SEP at %s:%u (%u)", step, mode, port.c_str(), box,
                           processor_.bmicIndex());
}

void SEPFlash::Flash() {
  const bool at_once = product_.flashMode == FlashProductInfo::at_once;
  const bool as_records = product_.flashMode == FlashProductInfo::deferred_and_activated && !product_.rawImage;
  const std::uint16_t mode = at_once ? 7 : FirmwareMode::defer;
  FlashSESFirmware download(as_records ? FlashSESFirmware::records | mode : mode, image_, product_.chunkSize);
  if (!search.canAsk()) pause_.emplace(ConcreteCSMIDevice(processor_.handle()));
  log("Flash started", mode);
  DeviceCommandReturn::executeCommand(download, processor_, result);
  result.Publish(names::ATTR_NAME_UNIQUE_ID, processor_.toString());
  log(result ? "Flash succeeded" : "Flash failed", mode);
}

bool SEPFlash::canPerformReset() const {
  return product_.flashMode == FlashProductInfo::deferred_and_activated &&
         (result || (product_.resetAfterFlashError && refused_a_part(result)));
}

bool SEPFlash::Reset() {
  log("Resetting SEP", FirmwareMode::activate);
  Core::OperationReturn activation;
  FlashSESFirmware command(FirmwareMode::activate);
  DeviceCommandReturn::executeCommand(command, processor_, activation);
  log(activation ? "Reset succeeded" : "Reset failed", FirmwareMode::activate);
  pause_.reset();
  if (result) {
    result = activation;
    result.Publish(names::ATTR_NAME_UNIQUE_ID, processor_.toString());
  }
  return activation && search.canAsk();
}

}  // namespace Operations
