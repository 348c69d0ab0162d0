/*
 * Turns what a controller tells of an enclosure's boxes into the enclosure's attributes.
 * publishEnclosure drops the old attributes, asks for each box, merges their alarms into the first
 * box's status and runs the rule tables over that. The overall status is worked out from the fan,
 * supply and temperature attributes just published, so the health rules have to run before it. If
 * one box's answer isn't accepted, the tables are skipped and the status is UNKNOWN. The read
 * operation at the end goes the same way, with First::degraded.
 */
#include "storage/operations/read/enclosure.hpp"

#include "storage/operations/boxes.hpp"
#include "storage/operations/connectors.hpp"
#include "storage/schema/enclosure_model.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::Choice;

/// Whether one of the box's processors is of a kind.
template <std::uint8_t... Kinds>
bool has_processor(const BoxStatus& b) {
  // The count comes from the controller, so it is held to the length of the array to keep the
  // search inside it.
  const std::size_t count = std::min<std::size_t>(b.bSEPCount, std::size(b.bSEPDeviceTypes));
  return std::any_of(b.bSEPDeviceTypes, b.bSEPDeviceTypes + count,
                     [](std::uint8_t kind) { return ((kind == Kinds) || ...); });
}
// The kinds are the codes in managements: 5 for GRELD, 6 and 7 for the two UBM ones. They decide
// which of greldBackplaneInfo and ubmBackplaneInfo the backplane rules read.
constexpr auto has_greld = has_processor<5>;
constexpr auto has_ubm = has_processor<6, 7>;

// Alarm bits mean something just where the box says they are valid. As a rule's condition this
// keeps a box that is silent about its fans from being reported as OK.
template <std::uint8_t Alarms>
bool tells_alarms(const BoxStatus& b) {
  return b.alarmData.bValidAlarmBits & Alarms;
}
constexpr auto tells_fans = tells_alarms<0x01>;
constexpr auto tells_temperature = tells_alarms<0x02>;
constexpr auto tells_supplies = tells_alarms<0x08>;

// Without a processor the first entry of bSEPDeviceTypes says nothing, so the rules that name the
// backplane's type depend on this.
bool has_processors(const BoxStatus& b) { return b.bSEPCount; }
bool has_paths(const BoxStatus& b) { return b.bRedundantPathPresentMap || b.bRedundantPathFailureMap; }

constexpr std::uint8_t ssp = 3;
constexpr std::string_view unknown = "UNKNOWN";
constexpr Core::Code managements[] = {{0, "NO_MANAGEMENT"},
                                      {1, "SGPIO"},
                                      {2, "SGPIO_OVER_SMP"},
                                      {ssp, "SSP"},
                                      {4, "I2C_QNV_KESTROCARRIER"},
                                      {5, "I2C_QNV_GRELD"},
                                      {6, "I2C_UBM_BACKPLANE"},
                                      {7, "I2C_QNV_UBM_TYPE1"},
                                      {8, "NOT_CONNECTED"},
                                      {9, "MIXED"},
                                      {10, "VPP"},
                                      {11, "DIRECT_ATTACH"}};

// A one-digit minor number gets a leading zero: 2 and 5 give "2.05", while 2 and 12 give "2.12".
std::string ubm_version(const BoxStatus& b) {
  const std::string minor = std::to_string(b.ubmBackplaneInfo.bImageVersionMinor);
  return std::to_string(b.ubmBackplaneInfo.bImageVersionMajor) + (minor.size() == 1 ? ".0" : ".") + minor;
}

/// A supply that tells alarms is one of several.
constexpr Core::Rule<BoxStatus> health_rules[] = {
    {ATTR_NAME_FAN_STATUS,
     [](const BoxStatus& b) {
       // Bit 0x10 is tested first, so 0x11 gives "DEGRADED" and 0x01 alone gives "FAILURE".
       const std::uint8_t alarms = b.alarmData.bAlarmStatus;
       return Choice{alarms & 0x10 ? "DEGRADED" : alarms & 0x01 ? "FAILURE" : "OK"};
     },
     tells_fans},
    {ATTR_NAME_POWER_SUPPLY_STATUS,
     [](const BoxStatus& b) { return Choice{b.bSEPDeviceTypes[0] == ssp ? "NOT_REDUNDANT" : ""}; }},
    {ATTR_NAME_POWER_SUPPLY_STATUS,
     [](const BoxStatus& b) { return Choice{b.alarmData.bAlarmStatus & 0x08 ? "REDUNDANT_DEGRADED" : "REDUNDANT"}; },
     tells_supplies},
    {ATTR_NAME_TEMPERATURE_STATUS,
     [](const BoxStatus& b) {
       const std::uint8_t alarms = b.alarmData.bTempStatus;
       return Choice{alarms & 0x01 ? "WARNING_CONDITION" : alarms & 0x02 ? "CRITICAL_CONDITION" : "OK"};
     },
     tells_temperature},
};

constexpr Core::Rule<BoxStatus> location_rules[] = {
    {ATTR_NAME_BOX, Core::as_number<&BoxStatus::bPhysicalBox>},
    {ATTR_NAME_LOCATION,
     [](const BoxStatus& b) {
       return Choice{Core::bit<&BoxStatus::wConnectionFlags, 0>(b) ? "EXTERNAL" : "INTERNAL"};
     }},
    {ATTR_NAME_MULTI_DOMAIN_STATUS,
     [](const BoxStatus& b) {
       // A failed path outranks bad cabling, which is either of bits 13 and 14. A box with both
       // path maps empty gets no multi-domain status.
       return Choice{b.bRedundantPathFailureMap    ? "PATH_FAILURE"
                     : b.wConnectionFlags & 0x6000 ? "CABLING_NOT_RECOMMENDED"
                                                   : "OK"};
     },
     has_paths},
};

/// The controller on the backplane that the bays are plugged into, of one of two kinds.
constexpr Core::Rule<BoxStatus> backplane_rules[] = {
    {ATTR_NAME_SEP_DEVICE_COUNT, Core::as_number<&BoxStatus::bSEPCount>, has_processors},
    {ATTR_NAME_SEP_REPORTED_BACKPLANE_TYPE,
     [](const BoxStatus& b) { return Choice{Core::meaning_of(b.bSEPDeviceTypes[0], managements, unknown)}; },
     has_processors},
    {ATTR_NAME_BACKPLANE_PIC_PRESENT, [](const BoxStatus& b) { return has_greld(b) || has_ubm(b); }},
    {ATTR_NAME_BACKPLANE_PIC_APPLICATION_FW_VERSION,
     [](const BoxStatus& b) { return b.greldBackplaneInfo.bApplicationFWVersion; }, has_greld},
    {ATTR_NAME_BACKPLANE_PIC_BOOTLOADER_FW_VERSION,
     [](const BoxStatus& b) { return b.greldBackplaneInfo.bBootloaderFWVersion; }, has_greld},
    {ATTR_NAME_BACKPLANE_PIC_IN_BOOTLOADER,
     [](const BoxStatus& b) { return b.greldBackplaneInfo.bPICInBootloader == 1; }, has_greld},
    {ATTR_NAME_BACKPLANE_PIC_PRODUCT_NAME,
     [](const BoxStatus& b) { return field_text(b.greldBackplaneInfo.sProductString); }, has_greld},
    {ATTR_NAME_BACKPLANE_PIC_IMAGE_VERSION, [](const BoxStatus& b) { return ubm_version(b); }, has_ubm},
    {ATTR_NAME_BACKPLANE_PIC_PCI_VENDOR_ID, [](const BoxStatus& b) { return b.ubmBackplaneInfo.wPCIVendorID; },
     has_ubm},
    {ATTR_NAME_BACKPLANE_PIC_MANAGER_DEVICE_CODE,
     [](const BoxStatus& b) { return b.ubmBackplaneInfo.dwManagerDeviceCode; }, has_ubm},
    {ATTR_NAME_BACKPLANE_PIC_PART_NUMBER, [](const BoxStatus& b) { return field_text(b.ubmBackplaneInfo.sPartNumber); },
     has_ubm},
    {ATTR_NAME_BACKPLANE_PIC_PRODUCT_NAME,
     [](const BoxStatus& b) { return field_text(b.ubmBackplaneInfo.sProductString); }, has_ubm},
    {ATTR_NAME_BACKPLANE_PIC_TYPE, [](const BoxStatus&) { return Choice{"UBM"}; }, has_ubm},
};

// The argument matters just when both kinds of trouble are there. A failed fan beside a degraded
// supply is "CRITICAL" with First::critical and "DEGRADED" with First::degraded; a failed fan
// alone is "CRITICAL" with either. A supply that is NOT_REDUNDANT counts as neither.
std::string_view overall_status(const Core::AttributeSource& enclosure, First first) {
  const auto is = [&](std::string_view attribute, std::string_view value) {
    return enclosure.hasAttributeAndIs(attribute, value);
  };
  const bool critical = is(ATTR_NAME_FAN_STATUS, ATTR_VALUE_FAN_STATUS_FAILURE) ||
                        is(ATTR_NAME_TEMPERATURE_STATUS, ATTR_VALUE_TEMPERATURE_STATUS_CRITICAL_CONDITION);
  const bool degraded = is(ATTR_NAME_FAN_STATUS, ATTR_VALUE_FAN_STATUS_DEGRADED) ||
                        is(ATTR_NAME_POWER_SUPPLY_STATUS, ATTR_VALUE_POWER_SUPPLY_STATUS_REDUNDANT_DEGRADED) ||
                        is(ATTR_NAME_TEMPERATURE_STATUS, ATTR_VALUE_TEMPERATURE_STATUS_WARNING_CONDITION);
  if (critical && (!degraded || first == First::critical)) return "CRITICAL";
  return degraded ? "DEGRADED" : "OK";
}

/// An alarm in one of its boxes is the whole enclosure's.
void add_alarms(BoxStatus& enclosure, const BoxStatus& box) {
  // Bits are joined, so 0x01 in one box and 0x08 in another become 0x09. The valid bits must be
  // joined too, or an alarm in a later box would be ignored when the first box doesn't tell that
  // kind.
  enclosure.alarmData.bAlarmStatus |= box.alarmData.bAlarmStatus;
  enclosure.alarmData.bTempStatus |= box.alarmData.bTempStatus;
  enclosure.alarmData.bValidAlarmBits |= box.alarmData.bValidAlarmBits;
}

void publish_paths(Schema::StorageEnclosure& enclosure, const Schema::ArrayController& controller,
                   const BoxStatus& box) {
  if (!controller.hasAttributeAndIsTrue(ATTR_NAME_DUAL_DOMAIN_ENABLED)) return;
  // paths_of gives the active paths first, but paths_to takes the present ones first.
  const auto [active, present] = paths_of(box);
  enclosure.Publish(ATTR_NAME_MULTI_DOMAIN_PATHS,
                    paths_to(controller, box, present, active));  // when there are several
}

void forget(Schema::StorageEnclosure& enclosure) {
  // Rules with a condition may publish nothing this time, so a value from an earlier read would
  // remain if the tables' attributes weren't cleared.
  Core::clear(enclosure, health_rules);
  Core::clear(enclosure, location_rules);
  Core::clear(enclosure, inquiry_rules);
  Core::clear(enclosure, backplane_rules);
  // These don't come from the tables above and have to be named one by one.
  for (const std::string_view other : {ATTR_NAME_STATUS, ATTR_NAME_PORT, ATTR_NAME_MULTI_DOMAIN_PATHS})
    enclosure.Clear(other);
}

void read(Schema::StorageEnclosure& enclosure) {
  if (const auto controller = Core::findUp<Schema::ArrayController>(enclosure))
    publishEnclosure(enclosure, *controller, First::degraded);
}

bool has_no_controller(Core::Device& enclosure) { return !Core::findUp<Schema::ArrayController>(enclosure); }

// The filter makes the operation unavailable for an enclosure with no controller above it, for
// which read would publish nothing.
const Core::OperationRows rows = {{.name = OPERATION_READ_STORAGE_ENCLOSURE_INFO,
                                   .kind = Kind::read,
                                   .perform = on<read>,
                                   .filter = {{has_no_controller, ATTR_VALUE_UNAVAILABLE_REASON_NOT_IMPLEMENTED}},
                                   .modifier = EnTypeModifier::on_request}};

}  // namespace

void publishEnclosure(Schema::StorageEnclosure& enclosure, Schema::ArrayController& controller, First first) {
  forget(enclosure);
  BoxStatus told{};
  bool is_known = true;
  for (const auto& location : enclosure.driveCageLocationList()) {
    const auto box = ask<SenseBusParametersTrait>(controller, location.boxIndex);
    // One unaccepted answer settles it for the whole enclosure, but the loop goes on so that every
    // box index is still received.
    is_known = is_known && is_box(*box);
    // Apart from the alarms, everything published describes the first box. It is recognized by its
    // address, so driveCageLocationList has to give the same list on each call.
    if (&location == &enclosure.driveCageLocationList().front()) told = *box;
    add_alarms(told, *box);
    enclosure.Receive(ATTR_NAME_BOX_INDEX, location.boxIndex);
  }
  if (is_known) {
    Core::publish(enclosure, told, health_rules);
    Core::publish(enclosure, told, location_rules);
    Core::publish(enclosure, told, inquiry_rules);
    Core::publish(enclosure, told, backplane_rules);
    enclosure.Publish(ATTR_NAME_PORT, connector_name(controller, told));
    publish_paths(enclosure, controller, told);
  }
  // The attributes that overall_status reads were cleared and not published again when a box is
  // unknown; without this choice it would find no trouble and say "OK".
  enclosure.PublishChoice(ATTR_NAME_STATUS, is_known ? overall_status(enclosure, first) : unknown);
  publishMarketingName(enclosure);
}

void publishMarketingName(Schema::StorageEnclosure& enclosure) {
  // The published product id is tried first, then the one from SepUtils. If neither model has a
  // marketing name, a general one is used, so the attribute is never left empty.
  std::string_view name = Schema::enclosureModel(enclosure.getValueFor(ATTR_NAME_PRODUCT_ID)).marketingName;
  if (name.empty()) name = Schema::enclosureModel(SepUtils::getProductId(enclosure)).marketingName;
  enclosure.Receive(ATTR_NAME_MARKETING_NAME, name.empty() ? "Storage Enclosure" : name);
}

}  // namespace Operations
