/*
 * Checks how a controller's record of an enclosure becomes the attributes told of it: what it is,
 * its alarms, the paths to it and what controls its backplane. Each test hands check_boxes the
 * controller's flags and a table of rows. For each row the simulated enclosure is given a change
 * to make to its record, the enclosure in the tree is asked to read itself, and its attributes and
 * paths are compared. The rows of one call share a machine, so a row also shows that values from
 * the row before are gone.
 */
#include "simulator/enclosure.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/enclosure_model.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Enclosure;
using simulator::put;
using Box = payload::SENSE_BUS_PARAMETERS;
using Path = std::vector<std::string_view>;  ///< connector, box, status, whether it is in use

// A row that gives no paths still has them checked: the list must then be empty.
struct BoxCase {
  std::function<void(Box&)> tells;
  std::vector<std::pair<std::string_view, std::string_view>> expected;
  std::vector<Path> paths = {};
};

/// What is read of a box behind a controller with these flags, and that nothing is left of what was read before.
void check_boxes(std::initializer_list<std::string_view> flags, std::initializer_list<BoxCase> cases) {
  // One machine serves the whole table and nothing is cleared between rows, so an expected empty
  // value fails if the read leaves an older one standing.
  const Machine machine{"controller", "enclosure serial=S"};
  const auto root = read(machine);
  Core::Device& controller = *root->children().front();
  // The flags are set on the controller in the tree before the first row's read, and hold for each
  // row of the call.
  for (const std::string_view flag : flags) controller.PublishFlag(flag, true);
  const auto enclosure = root->find(controller.toString() + ",SE:S00");
  for (int number = 1; const auto& [tells, expected, paths] : cases) {
    // Replaces the change of the row before, so changes don't add up from row to row.
    machine->device<Enclosure>("enclosure").tells = tells;
    Core::DeviceOperation operation(OPERATION_READ_STORAGE_ENCLOSURE_INFO);
    EXPECT_TRUE(enclosure->perform(operation));
    for (const auto& [attribute, value] : expected)
      EXPECT_EQ(value_of(*enclosure, attribute), value) << "case " << number << ": " << attribute;
    // The order of the paths is compared too, not just which ones there are.
    std::vector<Path> found;
    std::vector<Core::AttributeSource> list;
    for (const auto& each :
         enclosure->getPublicValueFor(ATTR_NAME_MULTI_DOMAIN_PATHS).get<std::vector<Core::AttributeValue>>())
      list.push_back(each.get<Core::AttributeSource>());
    for (const Core::AttributeSource& path : list)
      found.push_back({path.getValueFor(ATTR_NAME_PORT), path.getValueFor(ATTR_NAME_BOX),
                       path.getValueFor(ATTR_NAME_MULTI_DOMAIN_STATUS), path.getValueFor(ATTR_NAME_IS_PATH_ACTIVE)});
    EXPECT_EQ(found, paths) << "case " << number;
    ++number;
  }
}

TEST(ReadEnclosure, TellsWhatItIs) {
  check_boxes({}, {{{},
                    {{ATTR_NAME_BOX, "1"},
                     {ATTR_NAME_PORT, "1I"},
                     {ATTR_NAME_LOCATION, "INTERNAL"},
                     {ATTR_NAME_PRODUCT_ID, "BOX12           "},
                     {ATTR_NAME_MARKETING_NAME, "Storage Enclosure"},
                     {ATTR_NAME_MULTI_DOMAIN_STATUS, ""}}},
                   {[](Box& box) {
                      // Without valid inquiry data the product ID told by the first row has to
                      // disappear. The connection flags make the box external and its cabling not
                      // recommended, although both paths are there.
                      box.bInquiryValid = 0;
                      box.wConnectionFlags = 0x2001;
                      box.bRedundantPathPresentMap = 0b11;
                    },
                    {{ATTR_NAME_LOCATION, "EXTERNAL"},
                     {ATTR_NAME_PRODUCT_ID, ""},
                     {ATTR_NAME_MULTI_DOMAIN_STATUS, "CABLING_NOT_RECOMMENDED"}}},
                   {[](Box& box) { box = {}; },
                    {{ATTR_NAME_STATUS, "UNKNOWN"}, {ATTR_NAME_FAN_STATUS, ""}, {ATTR_NAME_PORT, ""}}}});
}

TEST(ReadEnclosure, TellsHowItsAlarmsAreToBeTaken) {
  // The first argument says which alarms count: bit 0 for the fan, bit 1 for the temperature and
  // bit 3 for the power supply. With 0x00 even alarms of 0xFF leave the status OK. The processor
  // of type 3 matters for power: with no valid bit it still gives NOT_REDUNDANT.
  const auto alarms = [](std::uint8_t valid, std::uint8_t alarm, std::uint8_t heat, std::uint8_t processor = 0) {
    return [=](Box& box) {
      box.alarmData.bValidAlarmBits = valid;
      box.alarmData.bAlarmStatus = alarm;
      box.alarmData.bTempStatus = heat;
      box.bSEPDeviceTypes[0] = processor;
    };
  };
  const auto health = [](std::string_view fan, std::string_view power, std::string_view heat, std::string_view status) {
    return std::vector<std::pair<std::string_view, std::string_view>>{{ATTR_NAME_FAN_STATUS, fan},
                                                                      {ATTR_NAME_POWER_SUPPLY_STATUS, power},
                                                                      {ATTR_NAME_TEMPERATURE_STATUS, heat},
                                                                      {ATTR_NAME_STATUS, status}};
  };
  // A fan alarm of 0x01 is a FAILURE by itself, while 0x19 makes it DEGRADED. Either way the
  // status of the whole box is no worse than DEGRADED.
  check_boxes({}, {{alarms(0x00, 0xFF, 0xFF, 3), health("", "NOT_REDUNDANT", "", "OK")},
                   {alarms(0x09, 0x19, 0x00), health("DEGRADED", "REDUNDANT_DEGRADED", "", "DEGRADED")},
                   {alarms(0x03, 0x01, 0x03), health("FAILURE", "", "WARNING_CONDITION", "DEGRADED")},
                   {alarms(0x08, 0x00, 0x00, 3), health("", "REDUNDANT", "", "OK")}});
}

TEST(ReadEnclosure, TellsThePathsToIt) {
  // Path 0 is present and path 1 is only in the map of failures, yet both are listed. Bit 2 of the
  // connector map adds a third path, which has no name and box 0.
  const auto two_paths = [](std::uint8_t active, std::uint32_t length) {
    return [=](Box& box) {
      box.bRedundantPathPresentMap = 0b01;
      box.bRedundantPathFailureMap = 0b10;
      box.bActivePathNumber = active;
      put(box.bMultiPathPort[1].text, "2");
      put(box.bLongConnectorName[1].text, " CN2");
      box.bMultiPathBox2 = 7;
      box.dwFixedStructureLength = length;
      box.bConnectorMap = 0b100;
      box.bActiveConnectorMap = 0;
    };
  };
  constexpr std::string_view yes = ATTR_VALUE_IS_PATH_ACTIVE_TRUE, no = ATTR_VALUE_IS_PATH_ACTIVE_FALSE,
                             ok = ATTR_VALUE_MULTI_DOMAIN_STATUS_OK,
                             failed = ATTR_VALUE_MULTI_DOMAIN_STATUS_PATH_FAILURE;
  // Without dual domain the failure shows in the status, but no paths are listed.
  check_boxes({}, {{two_paths(0, 0), {{ATTR_NAME_MULTI_DOMAIN_STATUS, "PATH_FAILURE"}, {ATTR_NAME_PORT, "1I"}}}});
  // The connector map counts only if the record is long enough to hold it: 1275 leaves the third
  // path out and 1276 brings it in. The active path comes first and the others follow by number;
  // with 0xFF none is active.
  check_boxes({ATTR_NAME_DUAL_DOMAIN_ENABLED},
              {{two_paths(1, 1275), {}, {{"2", "7", failed, yes}, {"1I", "1", ok, no}}},
               {two_paths(0xFF, 1276), {}, {{"1I", "1", ok, no}, {"2", "7", failed, no}, {"", "0", ok, no}}}});
  // With long names path 1 is CN2, trimmed of its blank. An active path 2 is listed even with a
  // length of 0, and as it has no name the port of the box falls back to 1I.
  check_boxes({ATTR_NAME_DUAL_DOMAIN_ENABLED, ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED},
              {{two_paths(1, 0), {{ATTR_NAME_PORT, "CN2"}}, {{"CN2", "7", failed, yes}, {"1I", "1", ok, no}}},
               {two_paths(2, 0),
                {{ATTR_NAME_PORT, "1I"}},
                {{"", "0", ok, yes}, {"1I", "1", ok, no}, {"CN2", "7", failed, no}}}});
}

TEST(ReadEnclosure, TellsWhatControlsItsBackplane) {
  // Both blocks of backplane data are filled in each row, so the types of the processors, and how
  // many of them count, decide what is told.
  const auto processors = [](std::uint8_t count, std::uint8_t first, std::uint8_t second = 0) {
    return [=](Box& box) {
      box.bSEPCount = count;
      box.bSEPDeviceTypes[0] = first;
      box.bSEPDeviceTypes[1] = second;
      box.greldBackplaneInfo = {.bApplicationFWVersion = 3, .bPICInBootloader = 2, .sProductString = "GRELD"};
      box.ubmBackplaneInfo = {.bImageVersionMajor = 1, .bImageVersionMinor = 5, .sProductString = {'U', 'B', 'M'}};
    };
  };
  // In the first row the two processors each add their part: the application version 3 is from the
  // first block, the image version and name from the second. The minor version is written with two
  // digits, so 1 and 5 give 1.05, and a bootloader value of 2 is not TRUE. In the second row the
  // count of 1 keeps the type in slot 1 from being looked at. A count of 0 is not told, and the
  // type in slot 0 is then ignored.
  check_boxes({}, {{processors(2, 5, 7),
                    {{ATTR_NAME_SEP_DEVICE_COUNT, "2"},
                     {ATTR_NAME_SEP_REPORTED_BACKPLANE_TYPE, "I2C_QNV_GRELD"},
                     {ATTR_NAME_BACKPLANE_PIC_PRESENT, "TRUE"},
                     {ATTR_NAME_BACKPLANE_PIC_APPLICATION_FW_VERSION, "3"},
                     {ATTR_NAME_BACKPLANE_PIC_IN_BOOTLOADER, "FALSE"},
                     {ATTR_NAME_BACKPLANE_PIC_IMAGE_VERSION, "1.05"},
                     {ATTR_NAME_BACKPLANE_PIC_PRODUCT_NAME, "UBM"},
                     {ATTR_NAME_BACKPLANE_PIC_TYPE, "UBM"}}},
                   {processors(1, 12, 6),
                    {{ATTR_NAME_SEP_REPORTED_BACKPLANE_TYPE, "UNKNOWN"},
                     {ATTR_NAME_BACKPLANE_PIC_PRESENT, "FALSE"},
                     {ATTR_NAME_BACKPLANE_PIC_IMAGE_VERSION, ""}}},
                   {processors(255, 1), {{ATTR_NAME_BACKPLANE_PIC_PRESENT, "FALSE"}}},
                   {processors(0, 6), {{ATTR_NAME_SEP_DEVICE_COUNT, ""}, {ATTR_NAME_BACKPLANE_PIC_PRESENT, "FALSE"}}}});
}

}  // namespace
