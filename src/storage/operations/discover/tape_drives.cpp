// Finds the tapes behind a RAID controller, and its other devices that are no disks.
#include "storage/common/conversion.hpp"
#include "storage/operations/boxes.hpp"
#include "storage/operations/connectors.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::Choice;
using Schema::DriveMap;
using Inquiry = payload::PASS_THROUGH_SPECIAL_INQUIRY;
using Status = payload::PHYSICAL_DRIVE_STATUS;

/// Controllers with parallel buses number tapes by the bus: 16 on each.
DriveMap tapes_in(const Schema::DriveCageLocation& cage, std::uint8_t drivesPerBus) {
  if (drivesPerBus == 0) return cage.installedDrives;
  DriveMap tapes;
  const auto first = static_cast<std::uint8_t>((drivesPerBus >> 4) * cage.boxIndex * 16);
  for (std::size_t tape = 0; tape < 16; ++tape) tapes.insert(first + tape);
  return tapes;
}

/// Tapes, write-once and optical devices.
bool is_tape(const Inquiry& inquiry) {
  const std::uint8_t type = inquiry.deviceInformationResponse.bDeviceType & 0x7F;
  return type == 1 || type == 4 || type == 7;
}

/// A drive that can pass for a CD, from which the machine recovers after a disaster.
std::string_view recovery_mode(const Inquiry& inquiry) {
  const auto& standard = inquiry.standardInquiryResponse;
  constexpr std::uint8_t cd = 5;
  const std::string_view vendor = field_text(standard.sVendorID);
  const bool can =
      (vendor == "ZORNAK  " || vendor == "QN      ") && field_text(standard.bVendorSpecific2).starts_with("DR-");
  return !can                                          ? "NOT_SUPPORTED"
         : (standard.deviceInfo.bytes[0] & 0x1F) == cd ? "SUPPORTED_ENABLED"
                                                       : "SUPPORTED_DISABLED";
}

constexpr Core::Rule<Inquiry> identity_rules[] = {
    {ATTR_NAME_PRODUCT_ID, [](const Inquiry& i) { return field_text(i.standardInquiryResponse.sProductID); }},
    {ATTR_NAME_VENDOR_ID, [](const Inquiry& i) { return field_text(i.standardInquiryResponse.sVendorID); }},
    {ATTR_NAME_REVISION_LEVEL,
     [](const Inquiry& i) { return field_text(i.standardInquiryResponse.sProductRevisionLevel); }},
    {ATTR_NAME_ZORNAK_PRODUCT_ID, [](const Inquiry& i) { return field_text(i.vendorInquiryResponse.sProductID); }},
    {ATTR_NAME_ZORNAK_VENDOR_ID, [](const Inquiry& i) { return field_text(i.vendorInquiryResponse.sVendorID); }},
    {ATTR_NAME_ZORNAK_REVISION_LEVEL,
     [](const Inquiry& i) { return field_text(i.vendorInquiryResponse.sProductRevisionLevel); }},
    {ATTR_NAME_SERIAL_NUMBER, [](const Inquiry& i) { return field_text(i.deviceInformationResponse.sSerialNumber); }},
    {ATTR_NAME_OBDR_MODE, [](const Inquiry& i) { return Choice{recovery_mode(i)}; }},
    {ATTR_NAME_STATUS,
     [](const Inquiry& i) { return Choice{recovery_mode(i) == "SUPPORTED_ENABLED" ? "OK_OBDR_MODE" : "OK"}; }},
};

void publish_location(Core::Device& tape, const Core::Device& controller, const Status& status) {
  const std::uint8_t paths = status.bRedundantPathPresentMap | status.bRedundantPathFailureMap;
  publish_port(tape, connector_name(controller, status));
  publish_place(tape, ATTR_NAME_BOX, status.bPhysicalBox);
  publish_place(tape, ATTR_NAME_BAY, status.bPhysicalBay);
  tape.Publish(ATTR_NAME_WWID, Conversion::arrayToString(std::span(status.bWWID).first<8>()));
  if (paths != 0)
    tape.PublishChoice(ATTR_NAME_MULTI_DOMAIN_STATUS, status.bRedundantPathFailureMap ? "PATH_FAILURE" : "OK");
  if (!controller.hasAttributeAndIsTrue(ATTR_NAME_MULTI_PATH_SUPPORTED)) return;
  std::vector<Core::AttributeSource> ways;  // by their numbers, whichever is in use
  for (std::uint8_t path = 0; path < most_paths; ++path)
    for (auto& way : paths_to(controller, status, paths & path_bit(path), path_bit(status.bActivePathNumber)))
      ways.emplace_back(std::move(way)).Receive(ATTR_NAME_BAY, status.bPhysicalBay);
  tape.Publish(ATTR_NAME_MULTI_DOMAIN_PATHS, std::move(ways));  // when there are several
}

OperationReturn discover(Core::Device& parent) {
  OperationReturn result;
  const auto identify = ask<IdentifyControllerTrait>(parent, result);
  if (!result) return result;
  Schema::ArrayController& controller = *Core::findUp<Schema::ArrayController>(parent);
  const bool in_cage = parent.type() == ATTR_VALUE_TYPE_DRIVE_CAGE;
  const DriveMap caged = in_cages(parent, [&](const auto& cage) { return tapes_in(cage, identify->bDrivesPerBus); });
  for (const std::string& handle : controller.physicalDevices().ofType(TAPE_DRIVE)) {
    const std::uint16_t number = Core::SysMod::getDeviceIndex(handle);
    if (caged.contains(number) != in_cage) continue;
    const auto& inquiry = controller.inquired(number).result();
    if (!is_tape(*inquiry)) continue;
    const auto tape = std::make_shared<Schema::TapeDrive>(handle);
    Core::publish(*tape, *inquiry, identity_rules);
    if (const auto status = ask<IdentifyPhysicalDriveTrait>(controller, number))
      publish_location(*tape, controller, *status);
    parent.receive(tape);
  }
  return result;
}

const Core::OperationRows rows = {
    {OPERATION_DISCOVER_TAPE_DRIVES, Kind::discover, on<discover>, Schema::notDuringActivation}};

}  // namespace

}  // namespace Operations
