// Finds the enclosures behind a RAID controller, and the cages in them.
#include "storage/operations/boxes.hpp"
#include "storage/operations/connectors.hpp"
#include "storage/operations/discover/adapter_enclosures.hpp"
#include "storage/operations/read/enclosure.hpp"

namespace Operations {

namespace {

/// What tells the enclosure from others. A box can lack a serial number.
std::string identifier_of(const Schema::ArrayController& controller, const Box& box, std::string_view serial) {
  // A serial of blanks counts as none, and the controller's unique id takes its place. The box
  // index sets boxes of one controller apart then: serial "ABC" with index 3 gives "ABC30".
  const std::string_view own = trimmed(serial);
  return std::string(own.empty() ? controller.getValueFor(names::ATTR_NAME_UNIQUE_ID) : own) +
         std::to_string(box.index) + "0";
}

/// Boxes whose identifiers come out the same count as one enclosure.
OperationReturn discover_enclosures(Schema::ArrayController& controller) {
  // The serial is cut to this length before it goes into the identifier, so both hold the same
  // text.
  constexpr std::size_t longest_serial = 24;
  OperationReturn result;
  // Asked only for its outcome. A failure is returned in the end, but the boxes are still
  // searched.
  ask<IdentifyControllerTrait>(controller, result);
  std::vector<std::pair<std::string, std::shared_ptr<Schema::StorageEnclosure>>> enclosures;
  for (Box& box : find_boxes(controller)) {
    const std::string_view serial = field_text(box.reply->sChassisSerialNumber).substr(0, longest_serial);
    const std::string identifier = identifier_of(controller, box, serial);
    // The first box with an identifier gives the enclosure its box number and serial. Later ones
    // only add their cage location. The vector keeps the enclosures in the order in which they
    // were found.
    auto known = std::ranges::find(enclosures, identifier, [](const auto& each) { return each.first; });
    if (known == enclosures.end())
      known = enclosures.emplace(
          known, identifier, std::make_shared<Schema::StorageEnclosure>(box.reply->bPhysicalBox, serial, identifier));
    // The drives are moved out of the box here, so nothing after this may read them from it.
    known->second->AddDriveCageLocation({box.index, std::move(box.drives)});
  }
  // Needs a pass of its own: whether an enclosure has one cage or several is known only after all
  // boxes are sorted in.
  for (const auto& [identifier, enclosure] : enclosures) {
    const bool is_single = enclosure->driveCageLocationList().size() == 1;
    publishEnclosure(*enclosure, controller, is_single ? First::critical : First::degraded);
    controller.receive(enclosure);
  }
  return result;
}

// A reply that doesn't pass as a box still makes a cage, with the status UNKNOWN.
constexpr Core::Rule<BoxStatus> cage_rules[] = {
    {names::ATTR_NAME_DRIVE_BAYS, Core::as_number<&BoxStatus::bBayCount>},
    {names::ATTR_NAME_STATUS, [](const BoxStatus& b) { return Core::Choice{is_box(b) ? "OK" : "UNKNOWN"}; }},
};

// The locations come from discover_enclosures, which has to run first for an enclosure behind a
// RAID controller. One without such a controller above it gets no cages here.
void discover_cages(Schema::StorageEnclosure& enclosure) {
  const auto controller = Core::findUp<Schema::ArrayController>(enclosure);
  if (!controller) return;
  for (const Schema::DriveCageLocation& location : enclosure.driveCageLocationList()) {
    // A location keeps only the index and the drives of its box, so the box is asked again for the
    // rest.
    const auto box = ask<SenseBusParametersTrait>(*controller, location.boxIndex);
    const auto cage = std::make_shared<Schema::DriveCage>(location, connector_name(*controller, *box));
    cage->Publish(names::ATTR_NAME_BUS, location.boxIndex);
    Core::publish(*cage, *box, inquiry_rules);
    Core::publish(*cage, *box, cage_rules);
    enclosure.receive(cage);
  }
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_STORAGE_ENCLOSURES, Kind::discover, on<discover_enclosures, discover_adapter_enclosures>,
     Schema::onlyWithStatusOk + Schema::notDuringActivation +
         Core::Filter{{is_no_sas_adapter, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}}},
    {names::OPERATION_DISCOVER_DRIVE_CAGES, Kind::discover, on<discover_cages>, Schema::notDuringActivation}};

}  // namespace

}  // namespace Operations
