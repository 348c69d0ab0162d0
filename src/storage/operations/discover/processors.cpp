// Finds the processors and the expanders of enclosures, and expanders that sit in none.
#include "storage/command/enclosure_commands.hpp"
#include "storage/common/conversion.hpp"
#include "storage/operations/boxes.hpp"
#include "storage/operations/connectors.hpp"
#include "storage/operations/discover/adapter_enclosures.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/enclosure_model.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

using namespace names;
using Schema::ArrayController;
using Schema::EnclosureModel;
using Schema::Expander;
using Schema::SEP;
using Status = payload::PHYSICAL_DRIVE_STATUS;

// The box numbers 0 and 0xFF stand for no box and aren't published.
constexpr Core::Rule<Status> rules[] = {
    {ATTR_NAME_BOX, Core::as_number<&Status::bPhysicalBox>,
     [](const Status& s) { return s.bPhysicalBox != 0 && s.bPhysicalBox != 0xFF; }},
    {ATTR_NAME_VENDOR_ID, [](const Status& s) { return text_in<0, 8>(s.sDriveModel); }},
    {ATTR_NAME_FIRMWARE_REVISION, Core::as_text<&Status::sDriveFirmwareRevision>},
    {ATTR_NAME_WWID, [](const Status& s) { return Conversion::arrayToString(std::span(s.bWWID).first<8>()); }},
};

// What processors and expanders have in common. The active path is added only if the controller
// supports several paths and the map has the bit of this one; the test comes before the path
// number is used as an index.
void describe(Core::Device& device, const ArrayController& controller, const Status& status) {
  publish_port(device, connector_name(controller, status));
  Core::publish(device, status, rules);
  const std::uint8_t path = status.bActivePathNumber;
  if (!controller.hasAttributeAndIsTrue(ATTR_NAME_MULTI_PATH_SUPPORTED) ||
      !(status.bRedundantPathPresentMap & path_bit(path)))
    return;
  device.Publish(ATTR_NAME_ACTIVE_PATH_PORT, path_connector(controller, status, path));
  device.Publish(ATTR_NAME_ACTIVE_PATH_BOX, status.bMultiPathBox[path]);
}

// The position ties an attribute to its version: the first takes version 0, the second version 1.
// A new entry must go where the enclosure reports that part.
constexpr std::string_view numbered_parts[] = {ATTR_NAME_SEP_VERSION,
                                               ATTR_NAME_BPM_VERSION,
                                               ATTR_NAME_FCM_VERSION,
                                               ATTR_NAME_HMM_VERSION,
                                               ATTR_NAME_7_SEGMENT_LED_DISPLAY_VERSION,
                                               ATTR_NAME_ISMIC_VERSION,
                                               ATTR_NAME_POWER_SUPPLY_VERSION};
// Tied by position as well, to the versions that are read with the help of the configuration page.
constexpr std::string_view parts_on_pages[] = {ATTR_NAME_DRIVE_BAY_VERSION,
                                               ATTR_NAME_DRIVE_BAY_CONNECTOR_VERSION,
                                               ATTR_NAME_ENCLOSURE_VERSION,
                                               ATTR_NAME_POWER_SUPPLY_VERSION,
                                               ATTR_NAME_FAN_MODULE_1_VERSION,
                                               ATTR_NAME_FAN_MODULE_2_VERSION,
                                               ATTR_NAME_PORT_A_ENCLOSURE_LINK_MODULE_VERSION,
                                               ATTR_NAME_PORT_A1_SAS_EXTERNAL_CONNECTOR_VERSION,
                                               ATTR_NAME_PORT_A2_SAS_EXTERNAL_CONNECTOR_VERSION,
                                               ATTR_NAME_PORT_A_SAS_EXPANDER_VERSION,
                                               ATTR_NAME_PORT_A_ALPHANUMERIC_DISPLAY_VERSION,
                                               ATTR_NAME_PORT_A_TEMPERATURE_SENSOR_VERSION,
                                               ATTR_NAME_PORT_B_ENCLOSURE_LINK_MODULE_VERSION,
                                               ATTR_NAME_PORT_B1_SAS_EXTERNAL_CONNECTOR_VERSION,
                                               ATTR_NAME_PORT_B2_SAS_EXTERNAL_CONNECTOR_VERSION,
                                               ATTR_NAME_PORT_B_SAS_EXPANDER_VERSION,
                                               ATTR_NAME_PORT_B_ALPHANUMERIC_DISPLAY_VERSION,
                                               ATTR_NAME_PORT_B_TEMPERATURE_SENSOR_VERSION,
                                               ATTR_NAME_MIDPLANE_LOGIC_VERSION,
                                               ATTR_NAME_LED_CONTROL_PSOC_VERSION,
                                               ATTR_NAME_MIDPLANE_TEMPERATURE_SENSOR_VERSION,
                                               ATTR_NAME_POWER_CONVERTER_BOX_VERSION};

/// The versions of the enclosure's parts.
void publish_parts(SEP& processor) {
  // Walks the attributes, not the versions, so there must be at least as many versions as
  // attributes. Surplus versions are ignored.
  const auto publish = [&](const auto& attributes, const auto& versions) {
    for (std::size_t part = 0; part < std::size(attributes); ++part)
      processor.Publish(attributes[part], versions.at(part));
  };
  const auto answers = [&](auto& command) {
    command.SetTimeout(DriveQuestions::patience);
    return command(processor);
  };
  // The model decides which of the two ways the enclosure is asked. One that has neither gets no
  // versions.
  const EnclosureModel::Parts parts = Schema::enclosureModel(SepUtils::getProductId(processor)).parts;
  if (parts == EnclosureModel::numbered) {
    ReadEnclosureSubcomponentVersions versions;
    if (answers(versions)) publish(numbered_parts, versions.getEnclosureSubcomponentVersions());
  } else if (parts == EnclosureModel::on_pages) {
    // Has to be read first, because the versions on the other page can only be assigned to parts
    // with it. If only the second page fails, the processor's own version remains published.
    ReadEnclosureConfigurationDiagnosticPage configuration;
    if (!answers(configuration)) return;
    processor.Publish(ATTR_NAME_SEP_VERSION, "(1) " + configuration.getSEPRevisionLevel());
    ReadEnclosureSubcomponentVersions2 versions;
    if (answers(versions)) publish(parts_on_pages, versions.getEnclosureSubcomponentVersions(configuration));
  }
}

/// How the controller reaches it, as the box tells. What has another way has no type.
void publish_type(SEP& processor, const BoxStatus& box) {
  constexpr Core::Code types[] = {
      {0, "SIMPLE"}, {1, "DIRECT_SGPIO"}, {2, "SGPIO_OVER_SMP"}, {3, "SSP"}, {4, "DIRECT_I2C"}};
  // The box may tell a larger count than its reply has places for, so the smaller of the two
  // limits the loop.
  const std::size_t count = std::min<std::size_t>(box.bSEPCount, std::size(box.bSEPDeviceTypes));
  for (std::size_t i = 0; i < count; ++i)
    if (box.wSEPDeviceNumbers[i] == processor.bmicIndex())
      processor.PublishChoice(ATTR_NAME_SEP_TYPE, Core::meaning_of(box.bSEPDeviceTypes[i], types));
}

// The product id must be published before the marketing name is looked up, as the lookup reads it
// back from the processor. A model without a name is called "SEP".
void publish_model(SEP& processor, const Status& status) {
  processor.Publish(ATTR_NAME_PRODUCT_ID, text_in<8, 16>(status.sDriveModel));
  publish_parts(processor);
  const std::string_view name = Schema::enclosureModel(processor.getValueFor(ATTR_NAME_PRODUCT_ID)).processorName;
  processor.Publish(ATTR_NAME_MARKETING_NAME, name.empty() ? "SEP" : name);
}
// For an expander the product id is taken from the serial number field, not from the model field
// as for a processor.
void publish_model(Expander& expander, const Status& status) {
  expander.Publish(ATTR_NAME_PRODUCT_ID, text_in<0, 16>(status.sDriveSerialNumber));
}

/// Those of the listed numbers. Without a list each is asked where it sits, until one doesn't answer.
template <class Device>
OperationReturn discover(Core::Device& parent, ArrayController& controller, std::uint8_t box,
                         std::vector<std::uint16_t> listed = {}, const BoxStatus& told = {}) {
  constexpr bool is_processor = std::is_same_v<Device, SEP>;
  const auto& handles = controller.physicalDevices().ofType(is_processor ? ENCLOSURE_PROCESSOR : EXPANDER);
  // The number 0 is never a device, and others need a handle of this kind with the same index.
  const auto is_there = [&](std::uint16_t number) {
    return number != 0 && std::ranges::count(handles, number, Core::SysMod::getDeviceIndex) != 0;
  };
  // One wrong number discards the whole list of processors. With handles 5 and 6 and a list of 5
  // and 0, the 0 fails, so both are asked for their box instead. Expanders keep their list, where
  // a number without a handle simply matches nothing.
  if (is_processor && !std::ranges::all_of(listed, is_there)) listed.clear();

  OperationReturn result;
  for (const std::string& handle : handles) {
    const auto device = std::make_shared<Device>(handle);
    const bool is_listed = std::ranges::count(listed, device->bmicIndex()) != 0;
    if (!listed.empty() && !is_listed) continue;
    OperationReturn answer;
    const auto status = ask<IdentifyPhysicalDriveTrait>(controller, device->bmicIndex(), answer);
    // A listed processor that is silent is left out and the others are still found. A silent
    // expander, or a silent device without a list, ends the search with its failure; what was
    // received before stays.
    if (!answer && is_processor && is_listed) continue;
    if (!answer) return answer;
    // The list is proof enough of where a device sits. Without one, the box index that the device
    // itself reports must match.
    if (!is_listed && status->bBoxIndex != box) continue;
    describe(*device, controller, *status);
    publish_model(*device, *status);
    // Expanders have no overload of publish_type, so the call must not even be compiled for them.
    if constexpr (is_processor) publish_type(*device, told);
    parent.receive(device);
  }
  return result;
}

// Takes the devices that report 0xFF as their box index. There is no list to go by, so each handle
// of the kind is asked.
template <class Device>
OperationReturn discover_without_box(ArrayController& controller) {
  constexpr std::uint8_t none = 0xFF;
  return discover<Device>(controller, controller, none);
}

// Count and Numbers are pointers to members of BoxStatus, which lets processors and expanders
// share the code. A box that counts none passes an empty list, and discover then asks each device
// where it sits.
template <class Device, auto Count, auto Numbers>
OperationReturn discover_in_boxes(Schema::StorageEnclosure& enclosure) {
  const auto controller = Core::findUp<ArrayController>(enclosure);
  if (!controller) return OperationReturn(ATTR_VALUE_STATUS_FAILURE);
  OperationReturn result;
  for (const auto& location : enclosure.driveCageLocationList()) {
    const auto box = ask<SenseBusParametersTrait>(*controller, location.boxIndex);
    const auto& numbers = (*box).*Numbers;
    // Keeps the end of the range within the array, whatever count the box tells.
    const std::size_t count = std::min<std::size_t>((*box).*Count, std::size(numbers));
    const OperationReturn found =
        discover<Device>(enclosure, *controller, location.boxIndex, {numbers, numbers + count}, *box);
    // Keeps the first failure and still goes through the remaining boxes.
    if (result) result = found;
  }
  return result;
}

// An enclosure that knows the handle of its own processor is read through that, without a RAID
// controller. The box number then comes from the enclosure, as no controller tells it. If the
// processor can't be read, none is received and the outcome is still a success.
OperationReturn discover_processors(Schema::StorageEnclosure& enclosure) {
  const std::string& handle = enclosure.onExpander.processor;
  if (handle.empty()) return discover_in_boxes<SEP, &BoxStatus::bSEPCount, &BoxStatus::wSEPDeviceNumbers>(enclosure);
  if (const auto processor = read_processor(handle)) {
    processor->Receive(ATTR_NAME_BOX, enclosure.getValueFor(ATTR_NAME_BOX));
    publish_parts(*processor);
    enclosure.receive(processor);
  }
  return OperationReturn();
}

// Without a RAID controller above it, discover_in_boxes could only return a failure. As a filter
// this makes the search for expanders not applicable there.
bool is_behind_adapter(Core::Device& device) { return !Core::findUp<ArrayController>(device); }

// The search for processors has no such filter, since discover_processors also handles enclosures
// without a RAID controller.
const Core::OperationRows rows = {
    {OPERATION_DISCOVER_SEPS, Kind::discover, on<discover_without_box<SEP>, discover_processors>,
     Schema::notDuringActivation},
    {OPERATION_DISCOVER_EXPANDERS, Kind::discover,
     on<discover_without_box<Expander>,
        discover_in_boxes<Expander, &BoxStatus::bExpanderCount, &BoxStatus::wExpanderDeviceNumbers>>,
     Schema::notDuringActivation + Core::Filter{{is_behind_adapter, ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}}}};

}  // namespace

}  // namespace Operations
