#include "storage/flash/sep_flash.hpp"

#include <algorithm>

#include "storage/command/firmware_commands.hpp"
#include "storage/common/conversion.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/core/relatives.hpp"
#include "storage/operations/connectors.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

constexpr std::uint16_t activate = 0x0F;

bool refused_a_part(const Core::OperationReturn& result) {
  return result.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_DEVICE_FLASH_ERROR);
}

std::string known_port(std::string_view name) { return name == "??" ? "" : std::string(trimmed(name)); }
std::uint8_t known_box(std::uint8_t number) { return number == 0xFF ? 0 : number; }

/// Some processors have another address with other firmware: the last byte is 8 more, without a carry.
std::uint64_t moved(std::uint64_t address) { return (address & ~0xFFull) | ((address + 8) & 0xFF); }

}  // namespace

SEPFlash::Place::Place(const payload::PHYSICAL_DRIVE_STATUS& status, bool has_paths)
    : product(text_in<8, 16>(status.sDriveModel)),
      sasAddress(record_at<be64>(status.bWWID)),
      port(known_port(field_text(status.sPhysicalPort))),
      box(known_box(status.bPhysicalBox)),
      activeBox(0),
      firmware(std::strtof(std::string(field_text(status.sDriveFirmwareRevision)).c_str(), nullptr)) {
  const std::uint8_t path = status.bActivePathNumber;
  if (!has_paths || !(status.bRedundantPathPresentMap & path_bit(path))) return;
  activePort = known_port(field_text(status.bMultiPathPort[path].text));
  activeBox = known_box(status.bMultiPathBox[path]);
}

SEPFlash::SEPFlash(Schema::SEP& processor, const FlashProductInfo& product, host::ConstBytes image)
    : processor_(processor),
      product_(product),
      image_(image),
      controller_(Core::findUp<Schema::ArrayController>(processor)),
      place_(ask(processor.bmicIndex())) {}

std::optional<SEPFlash::Place> SEPFlash::ask(std::uint16_t number) const {
  if (!controller_) return std::nullopt;
  SensePhysicalDriveCommand<IdentifyPhysicalDriveTrait> identify(number);
  identify.PassThrough(true);  // as it is now
  if (!identify(*controller_)) return std::nullopt;
  return Place(*identify.result(), controller_->hasAttributeAndIsTrue(names::ATTR_NAME_MULTI_PATH_SUPPORTED));
}

void SEPFlash::log(const char* step, char mode) const {
  const auto either = [](const auto& first, const auto& second) { return first == decltype(first){} ? second : first; };
  const std::string port =
      place_ ? either(place_->port, place_->activePort) : processor_.getValueFor(names::ATTR_NAME_PORT);
  const auto box = place_ ? either(place_->box, place_->activeBox)
                          : Conversion::toNumber<std::uint8_t>(processor_.getValueFor(names::ATTR_NAME_BOX));
  Common::DebugLogger::Log(2, "%s (Mode %c) : SEP at %s:%u (%u)", step, mode, port.c_str(), box,
                           processor_.bmicIndex());
}

void SEPFlash::Flash() {
  const bool at_once = product_.flashMode == FlashProductInfo::at_once;
  const bool as_records = product_.flashMode == FlashProductInfo::deferred_and_activated && !product_.rawImage;
  const std::uint16_t mode = at_once ? 0x07 : 0x0E;
  const char letter = at_once ? '7' : 'E';
  FlashSESFirmware download(as_records ? FlashSESFirmware::records | mode : mode, image_, product_.chunkSize);
  if (!controller_) pause_.emplace(ConcreteCSMIDevice(processor_.handle()));
  log("Flash started", letter);
  DeviceCommandReturn::executeCommand(download, processor_, result);
  if (refused_a_part(result)) result.Publish(names::ATTR_NAME_ADDITIONAL_STATUS, download.addtionalStatus());
  result.Publish(names::ATTR_NAME_UNIQUE_ID, processor_.toString());
  log(result ? "Flash succeeded" : "Flash failed", letter);
}

bool SEPFlash::canPerformReset() const {
  return product_.flashMode == FlashProductInfo::deferred_and_activated &&
         (result || (product_.resetAfterFlashError && refused_a_part(result)));
}

bool SEPFlash::Reset() {
  log("Resetting SEP", 'F');
  Core::OperationReturn activation;
  FlashSESFirmware command(activate);
  DeviceCommandReturn::executeCommand(command, processor_, activation);
  log(activation ? "Reset succeeded" : "Reset failed", 'F');
  pause_.reset();
  if (result) {
    result = activation;
    result.Publish(names::ATTR_NAME_UNIQUE_ID, processor_.toString());
  }
  return activation && controller_;
}

bool SEPFlash::isSame(const Place& found) const {
  const Place& before = *place_;
  if (found.sasAddress != 0 && before.sasAddress != 0) {
    if (found.sasAddress == before.sasAddress) return true;
    const bool grows = before.firmware <= 1.42f;
    if (product_.movesItsAddress && before.firmware > 0 &&
        (grows ? found.sasAddress == moved(before.sasAddress) : before.sasAddress == moved(found.sasAddress)))
      return true;
  }
  if (found.product.empty() || found.product != before.product) return false;
  if (product_.anyOfItsKind) return true;
  if (before.port.empty() || before.box == 0 || found.port.empty() || found.box == 0) return false;
  return before.activePort.empty() || before.activeBox == 0
             ? found.port == before.port && found.box == before.box
             : found.activePort == before.activePort && found.activeBox == before.activeBox;
}

bool SEPFlash::Ping() const {
  if (!place_) return false;
  Common::DebugLogger::Log(2, "Discovering SEP after reset (%u)", processor_.bmicIndex());
  const PhysicalDeviceIterator devices(controller_->handle());
  for (const std::string& handle : devices.ofType(ENCLOSURE_PROCESSOR)) {
    const auto found = ask(Core::SysMod::getDeviceIndex(handle));
    if (!found) return false;
    if (isSame(*found)) return true;
  }
  return false;
}

}  // namespace Operations
