#include "storage/flash/sep_search.hpp"

#include <cstdlib>

#include "storage/common/debug_logger.hpp"
#include "storage/common/fresh_answers.hpp"
#include "storage/core/relatives.hpp"
#include "storage/operations/connectors.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

std::string known_port(std::string_view name) { return name == "??" ? "" : std::string(trimmed(name)); }
std::uint8_t known_box(std::uint8_t number) { return number == 0xFF ? 0 : number; }

/// Some processors have another address with other firmware: the last byte is 8 more, without a carry.
std::uint64_t moved(std::uint64_t address) { return (address & ~0xFFull) | ((address + 8) & 0xFF); }

}  // namespace

SESPinger::Place::Place(const payload::PHYSICAL_DRIVE_STATUS& status, bool has_paths)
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

SESPinger::SESPinger(Schema::SEP& processor, const FlashProductInfo& product)
    : product_(product),
      number_(processor.bmicIndex()),
      controller_(Core::findUp<Schema::ArrayController>(processor)),
      place_(ask(number_)) {}

std::optional<SESPinger::Place> SESPinger::ask(std::uint16_t number) const {
  if (!controller_) return std::nullopt;
  const Common::FreshAnswers now;
  SensePhysicalDriveCommand<IdentifyPhysicalDriveTrait> identify(number);
  if (!identify(*controller_)) return std::nullopt;
  return Place(*identify.result(), controller_->hasAttributeAndIsTrue(names::ATTR_NAME_MULTI_PATH_SUPPORTED));
}

bool SESPinger::isSame(const Place& found) const {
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

bool SESPinger::Ping() const {
  if (!place_) return false;
  Common::DebugLogger::Log(2, "Discovering SEP after reset (%u)", number_);
  const Common::FreshAnswers now;
  Core::SysMod::Patience patience;
  const PhysicalDeviceIterator devices(controller_->handle(), patience);
  for (const std::string& handle : devices.ofType(ENCLOSURE_PROCESSOR)) {
    const auto found = ask(Core::SysMod::getDeviceIndex(handle));
    if (!found) return false;
    if (isSame(*found)) return true;
  }
  return false;
}

void SESPinger::Wait() const {
  constexpr unsigned pause = 15'000, most = 25;
  Common::DebugLogger::Log(2, "Waiting for device (max %u seconds)", most * pause / 1000);
  Common::Synchronization::Sleep(pause);
  for (unsigned attempt = 0; attempt < most; ++attempt) {
    Common::Synchronization::Sleep(pause);
    if (Ping()) return;
  }
  Common::DebugLogger::Log(2, "WARNING: Device did not answer ping after %u seconds!", most * pause / 1000);
}

}  // namespace Operations
