/*
 * Walks the devices of a SAS adapter as a tree, from the adapter outward, by comparing each
 * device's parent address with the address of the expander above. An expander with an enclosure
 * processor that answers becomes an enclosure, which takes along the drives on the same expander.
 * The adapter receives it unless another adapter has it already. The list of devices is flat, so
 * each level of the walk goes through the whole list again.
 */
#include "storage/operations/discover/adapter_enclosures.hpp"

#include <algorithm>

#include "base/text.hpp"
#include "storage/command/questions.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/operations/read/adapter_drive.hpp"
#include "storage/operations/read/enclosure.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/physical_devices.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::SysMod::device_field;
using Core::SysMod::DeviceField;
using Core::SysMod::getDeviceType;
using Schema::StorageEnclosure;

/// Whether the device hangs on the one with that address.
bool hangs_on(const std::string& handle, std::string_view address) {
  return device_field(handle, DeviceField::parent_address) == address;
}

/// Null when no processor is on the expander, or none that answers.
std::shared_ptr<StorageEnclosure> enclosure_on(const std::string& expander, const std::vector<std::string>& devices,
                                               std::uint8_t box) {
  // Drives are gathered apart from the enclosure, since they can stand before or after the
  // processor in the list, and are handed over only behind the loop. When several processors on
  // one expander answer, the last one gives both the enclosure and its processor handle.
  std::shared_ptr<StorageEnclosure> enclosure;
  Schema::ExpanderContent content;
  for (const std::string& handle : devices) {
    if (!hangs_on(handle, device_field(expander, DeviceField::address))) continue;
    if (getDeviceType(handle) == PHYSICAL_DRIVE) content.drives.push_back(handle);
    if (getDeviceType(handle) != ENCLOSURE_PROCESSOR) continue;
    const auto processor = read_processor(handle);
    if (!processor) continue;
    content.processor = handle;
    VPDPage80 page;
    page.PassThrough(true);
    page.SetTimeout(DriveQuestions::patience);
    // A processor that doesn't tell its serial number still makes an enclosure, with an empty one.
    const std::string serial(trimmed(page(*processor) ? page.serialNumber() : ""));
    Common::DebugLogger::Log(Common::DebugLogger::sas_topology, "CSMI Enclosure Found. Index: %d, SN: %s", box,
                             serial.c_str());
    enclosure = std::make_shared<StorageEnclosure>(box, serial, Core::SysMod::getSasAddress(handle));
    for (const std::string_view same : {ATTR_NAME_FIRMWARE_REVISION, ATTR_NAME_PRODUCT_ID})
      enclosure->Publish(same, processor->getValueFor(same));
  }
  if (enclosure) enclosure->onExpander = std::move(content);
  return enclosure;
}

// Compares the addresses of processors, so the enclosure must have its content by now. The
// adapter's own enclosures don't count: one from an earlier look would otherwise keep itself from
// being received again.
bool is_known(const StorageEnclosure& enclosure, Schema::HostBusAdapter& adapter) {
  const auto address = Core::SysMod::getSasAddress(enclosure.onExpander.processor);
  return std::ranges::any_of(Core::findDown<StorageEnclosure>(*adapter.pParent()), [&](const auto& other) {
    return !other->isAwaited() && Core::findUp<Schema::HostBusAdapter>(*other).get() != &adapter &&
           Core::SysMod::getSasAddress(other->onExpander.processor) == address;
  });
}

/// Boxes are counted from the adapter on, along the expanders that hang on one another.
void find_enclosures(Schema::HostBusAdapter& adapter, const std::vector<std::string>& devices, std::string_view above,
                     std::uint8_t box) {
  for (const std::string& handle : devices) {
    if (getDeviceType(handle) != EXPANDER || !hangs_on(handle, above)) continue;
    const auto enclosure = enclosure_on(handle, devices, box);
    if (enclosure && !is_known(*enclosure, adapter)) {
      publishMarketingName(*enclosure);
      adapter.receive(enclosure);
    }
    // Goes on even when this expander gave no enclosure, so the box tells the level of the
    // expander: behind a first expander without a processor, the next one still gets box 2.
    // Expanders side by side share a number.
    find_enclosures(adapter, devices, device_field(handle, DeviceField::address), static_cast<std::uint8_t>(box + 1));
  }
}

}  // namespace

std::shared_ptr<Schema::SEP> read_processor(const std::string& handle) {
  const auto processor = std::make_shared<Schema::SEP>(handle, Core::SysMod::getSasAddress(handle));
  SCSIIdentify inquiry;
  inquiry.PassThrough(true);
  // Revision and product below are taken from the inquiry's result, so nothing is published before
  // it has succeeded.
  if (!identify(*processor, inquiry)) return nullptr;
  processor->Publish(ATTR_NAME_PORT, Core::SysMod::getPhyIdentifier(handle));
  processor->Publish(ATTR_NAME_WWID, Core::SysMod::getSasAddress(handle));
  processor->Publish(ATTR_NAME_FIRMWARE_REVISION, trimmed(field_text(inquiry.result()->revision)));
  processor->Publish(ATTR_NAME_PRODUCT_ID, field_text(inquiry.result()->product));
  return processor;
}

bool is_no_sas_adapter(Core::Device& device) {
  // A device that isn't an adapter at all gives false as well.
  return device.type() == ATTR_VALUE_TYPE_HBA &&
         !device.hasAttributeAndIs(ATTR_NAME_ADAPTER_TYPE, ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA);
}

void discover_adapter_enclosures(Schema::HostBusAdapter& adapter) {
  find_enclosures(adapter, adapter.physicalDevices(), "CSMI:0:0000000000000000", 1);
}

}  // namespace Operations
