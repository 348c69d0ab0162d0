// Finds the RAID controllers in boxes of their own that a controller of the machine reaches, and the volumes that it
// passes on for them.
#include "storage/schema/external_storage.hpp"

#include "storage/command/scsi_commands.hpp"
#include "storage/common/conversion.hpp"
#include "storage/operations/connectors.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::SysMod::DeviceField;
using Schema::ExternalArrayController;
using Status = payload::PHYSICAL_DRIVE_STATUS;

// Vendor and product share the model field, the product starting at byte 8. The port is told only
// if the active path has its bit in the map of present paths; otherwise the path number doesn't
// lead to a port worth naming.
constexpr Core::Rule<Status> rules[] = {
    {ATTR_NAME_VENDOR_ID, [](const Status& s) { return text_in<0, 8>(s.sDriveModel); }},
    {ATTR_NAME_PRODUCT_ID, [](const Status& s) { return text_in<8, 16>(s.sDriveModel); }},
    {ATTR_NAME_FIRMWARE_REVISION, Core::as_text<&Status::sDriveFirmwareRevision>},
    {ATTR_NAME_WWID, [](const Status& s) { return Conversion::arrayToString(std::span(s.bWWID).first<8>()); }},
    {ATTR_NAME_ACTIVE_PORT, [](const Status& s) { return field_text(s.bMultiPathPort[s.bActivePathNumber].text); },
     [](const Status& s) { return (s.bRedundantPathPresentMap & path_bit(s.bActivePathNumber)) != 0; }},
};

/// It tells them itself, among its identifiers.
void publish_addresses(ExternalArrayController& external) {
  // This question goes to the external controller itself, not to the one that reaches it. Without
  // an answer both addresses stay unpublished and the controller is still received.
  VPDPage83 page;
  page.SetTimeout(DriveQuestions::patience);
  if (!page(external)) return;
  bool is_first = true;
  for (const auto& [code_set, type, identifier] : page.identifiers()) {
    // The address is in bytes 16 to 19, so an identifier shorter than 20 bytes can't hold it.
    if (type == VPDPage83::vendorSpecific && identifier.size() >= 20)
      external.Publish(ATTR_NAME_TBM_ADDRESS, Conversion::toIpV4String(identifier.subspan<16, 4>()));
    if (type != VPDPage83::naa || identifier.size() != 8) continue;
    // The flag falls only at an NAA identifier of 8 bytes, as others have left the round before.
    // With two of them the first is skipped and the second is published, wherever other
    // identifiers stand between.
    if (!std::exchange(is_first, false))  // that one is its own
      external.Publish(ATTR_NAME_ENCLOSURE_ADDRESS, Conversion::arrayToString(identifier));
  }
}

// The controller of the machine describes each external one by its drive number, and the external
// one adds its addresses.
OperationReturn discover_controllers(Schema::ArrayController& controller) {
  OperationReturn result;
  for (const std::string& handle : controller.physicalDevices().ofType(EXTERNAL_ARRAY_CONTROLLER)) {
    const auto external = std::make_shared<ExternalArrayController>(handle);
    const auto status = ask<IdentifyPhysicalDriveTrait>(controller, external->bmicIndex(), result);
    // The first one without a status ends the search. Those received before it stay, and the
    // failure is returned.
    if (!result) break;
    Core::publish(*external, *status, rules);
    publish_port(*external, trimmed(field_text(status->sPhysicalPort)), ATTR_NAME_CONTROLLER_PORT);
    publish_addresses(*external);
    // Volumes publish the bus index of their handle under the same name, which lets a volume be
    // matched with its external controller.
    external->Publish(ATTR_NAME_REMOTE_ENCLOSURE_BOX_INDEX, Core::SysMod::getDeviceBusIndex(handle));
    controller.receive(external);
  }
  return result;
}

// Everything about a volume is read from the text of its handle. No command is sent, so there is
// no outcome to return.
void discover_volumes(Schema::ArrayController& controller) {
  for (const std::string& handle : controller.logicalDevices().external()) {
    const auto volume = std::make_shared<Schema::RemoteVolume>(
        std::string(Core::SysMod::device_field(handle, DeviceField::volume_id)), Core::SysMod::getDeviceIndex(handle));
    volume->Publish(ATTR_NAME_REMOTE_ENCLOSURE_BOX_INDEX, Core::SysMod::getDeviceBusIndex(handle));
    controller.receive(volume);
  }
}

const Core::OperationRows rows = {
    {OPERATION_DISCOVER_EXTERNAL_ARRAY_CONTROLLERS, Kind::discover, on<discover_controllers>,
     Schema::notDuringActivation},
    {OPERATION_DISCOVER_REMOTE_VOLUMES, Kind::discover, on<discover_volumes>, Schema::notDuringActivation},
};

}  // namespace

}  // namespace Operations
