// Drives that blink, so that somebody finds them.
#include "storage/core/operation_registry.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/parts.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/service/maintenance.hpp"
#include "tests/support/scripted_device.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Core::DeviceOperation;
using payload::MAINTENANCE_OPERATION;
using Numbers = std::vector<std::uint16_t>;
using simulator::Fault;

constexpr std::uint8_t lights = 0x17, set_lights = 0x16;

/// Those whose flag the controller has.
Numbers blinking(KestroArray& controller) {
  const auto& told = controller.tells<MAINTENANCE_OPERATION>(lights);
  const auto* const flags = reinterpret_cast<const std::uint8_t*>(&told) + told.wOffsetToExtendedMaintenanceFlags;
  Numbers numbers;
  for (std::uint16_t number = 0; number < 256; ++number)
    if (flags[number] != 0) numbers.push_back(number);
  return numbers;
}

class Blink : public DeviceOperation {
 public:
  explicit Blink(std::string_view interval = "30", bool concatenate = false)
      : DeviceOperation(OPERATION_WRITE_DEVICE_BLINK) {
    SetArgument(ATTR_NAME_BLINK_INTERVAL, interval);
    if (concatenate) SetArgument(ATTR_NAME_CONCATENATE, ATTR_VALUE_CONCATENATE_TRUE);
  }
};

TEST(Blink, ChangesWhatTheControllerKeepsOfItsDrives) {
  constexpr std::uint32_t all_day = 864'001;
  const struct {
    std::string_view interval;
    bool concatenate;
    std::uint32_t before, after;
    Bytes flags;  ///< of the first drives; the second is meant
  } cases[] = {
      {"30", false, 11, 301, {0, 1, 0}},
      {"30", true, 11, 301, {6, 7, 1}},
      {" +7", false, 11, 71, {0, 1, 0}},
      {"12 or so", false, 11, 121, {0, 1, 0}},
      {"0", true, 11, 11, {6, 6, 1}},
      {"", false, 11, 1, {0, 1, 0}},
      {"none", false, all_day, all_day, {6, 6, 1}},
      {"86400", false, 11, all_day, {0, 1, 0}},
  };
  for (const std::uint16_t units : Numbers{64, 200})
    for (const std::uint16_t extended : Numbers{0, 512}) {
      if (units == 200 && extended == 0) continue;
      for (const auto& [interval, concatenate, before, after, flags] : cases) {
        SCOPED_TRACE(std::to_string(units) + " " + std::string(interval));
        ScriptedDevice controller;
        controller.physicalUnits = units;
        MAINTENANCE_OPERATION told{.dwDuration = before,
                                   .dwElapsed = 5,
                                   .wOffsetToExtendedMaintenanceFlags = extended,
                                   .dwTotalStructureLength = 1024};
        Bytes data = bytes_of(told);
        data.resize(1024);
        const std::size_t place = units == 200 ? extended : offsetof(MAINTENANCE_OPERATION, pbMaintenanceFlags);
        std::ranges::copy(Bytes{6, 7, 1}, &data[place]);
        data[1023] = 9;  // goes back as it came
        controller.answers = {{.data = data}, {.data = data}};
        Schema::DriveMap drives;
        drives.insert(1);
        drives.insert(units);  // there is no such drive
        EXPECT_TRUE(Operations::blinkDevices(controller, drives, Blink(interval, concatenate)));

        const Bytes& sent = controller.sent.back().data;
        ASSERT_EQ(sent.size(), data.size());
        told.dwDuration = after;
        if (after != before) told.dwElapsed = 0;
        Bytes expected = bytes_of(told);
        expected.resize(1024);
        if (units == 64) std::ranges::copy(flags, &expected[8]);
        if (extended != 0) std::ranges::copy(flags, &expected[extended]);
        expected[1023] = 9;
        EXPECT_EQ(sent, expected);
        EXPECT_EQ(controller.blocks().back().substr(0, 14), "27000000000016");
      }
    }
}

TEST(Blink, ChangesNothingThatItCannotRead) {
  for (const std::uint16_t offset : Numbers{0, 200, 400, 0xFFFF}) {
    ScriptedDevice controller;
    controller.physicalUnits = 200;
    controller.answers = {{.data = bytes_of(MAINTENANCE_OPERATION{.wOffsetToExtendedMaintenanceFlags = offset})}};
    EXPECT_FALSE(Operations::blinkDevices(controller, {}, Blink()));
    EXPECT_EQ(controller.sent.size(), 1) << offset;
  }
  const Machine machine{"controller", "sas-drive"};
  const auto controller = read(machine)->children().front();
  for (const std::uint8_t opcode : {lights, set_lights}) {
    Blink blink;
    machine->traffic.disturb(Fault::failed, simulator::bmic(opcode));
    EXPECT_EQ(value_of(controller->perform(blink), ATTR_NAME_STATUS), "FAILURE");
    EXPECT_EQ(blinking(machine->device<KestroArray>("controller")), Numbers());
  }
  for (const char* settings : {"", "max-drives=128"}) {
    const Machine cut{std::string("controller ") + settings, "sas-drive", "sas-drive"};
    const auto root = read(cut);
    Blink blink;
    EXPECT_TRUE(root->children().front()->perform(blink));
    cut->traffic.disturb(Fault::cut_short, simulator::bmic(lights), 100);
    EXPECT_FALSE(root->children().front()->perform(blink));
    EXPECT_EQ(std::ranges::count_if(cut->traffic.log(), simulator::bmic(set_lights)), 1) << "nothing is sent back";
  }
}

/// Two arrays, the first with a spare, and a drive that belongs to none. The last two drives sit in a box.
struct Arrays {
  const Machine machine{"controller",
                        "sas-drive",
                        "sas-drive",
                        "sas-drive",
                        "logical-drive drives=1-2 spares=3 raid=1",
                        "enclosure",
                        "sas-drive",
                        "sas-drive",
                        "logical-drive drives=4 raid=0"};
  KestroArray& controller = machine->device<KestroArray>("controller");
};

TEST(Blink, ReachesTheDrivesOfTheDeviceThatIsNamed) {
  Arrays arrays;
  const auto root = read(arrays.machine);
  const auto blinks = [&](const std::shared_ptr<Core::Device>& device) {
    Core::Device::RegisterOperation(device->type(), OPERATION_WRITE_DEVICE_BLINK);
    Blink blink;
    EXPECT_TRUE(device->perform(blink)) << device->toString();
    return blinking(arrays.controller);
  };
  EXPECT_EQ(blinks(Core::findDown<Schema::ArrayController>(*root).at(0)), (Numbers{0, 1, 2, 3, 4}));
  EXPECT_EQ(blinks(Core::findDown<Schema::Array>(*root).at(0)), (Numbers{0, 1, 2}));
  const auto mirrored = Core::findDown<Schema::LogicalDrive>(*root).at(0);
  EXPECT_EQ(blinks(mirrored), (Numbers{0, 1, 2}));
  mirrored->Publish(ATTR_NAME_RAID, ATTR_VALUE_RAID_0);
  EXPECT_EQ(blinks(mirrored), (Numbers{0, 1}));
  EXPECT_EQ(blinks(Core::findDown<Schema::StorageEnclosure>(*root).at(0)), (Numbers{3, 4}));
  EXPECT_EQ(blinks(Core::findDown<Schema::DriveCage>(*root).at(0)), (Numbers{3, 4}));
  EXPECT_EQ(blinks(root->find(root->children().front()->toString() + ",PD:4")), (Numbers{4}));

  DeviceOperation question(OPERATION_READ_DEVICE_LED_INFO);
  const auto result = root->children().front()->perform(question);
  EXPECT_EQ(result.getValueFor(ATTR_NAME_IDENTIFY_ORIGINAL_DURATION), "301");
  EXPECT_EQ(result.getValueFor(ATTR_NAME_IDENTIFY_ELAPSED_DURATION), "0");
  EXPECT_EQ(result.getValueFor(ATTR_NAME_NUM_DEVICES_IDENTIFYING), "1");
  EXPECT_EQ(result.getValueFor(ATTR_NAME_IDENTIFYING_DEVICE_NUMBERS), "4");
}

TEST(BlinkingDrives, AreToldOnlyWhenThereAreAny) {
  const Machine machine{"controller"};
  const auto controller = read(machine)->children().front();
  DeviceOperation question(OPERATION_READ_DEVICE_LED_INFO);
  const auto none = controller->perform(question);
  EXPECT_EQ(none.getValueFor(ATTR_NAME_IDENTIFY_ORIGINAL_DURATION), "0");
  EXPECT_EQ(none.getValueFor(ATTR_NAME_NUM_DEVICES_IDENTIFYING), "0");
  EXPECT_FALSE(none.hasAttribute(ATTR_NAME_IDENTIFY_ELAPSED_DURATION));
  EXPECT_FALSE(none.hasAttribute(ATTR_NAME_IDENTIFYING_DEVICE_NUMBERS));
  machine->traffic.disturb(Fault::failed, simulator::bmic(lights));
  const auto unknown = controller->perform(question);
  EXPECT_FALSE(unknown);
  EXPECT_FALSE(unknown.hasAttribute(ATTR_NAME_NUM_DEVICES_IDENTIFYING));
}

TEST(Blink, IsNotOfferedWhereTheControllerCannotMakeDrivesBlink) {
  Arrays arrays;
  const auto root = read(arrays.machine);
  Core::Device& controller = *root->children().front();
  const auto drive = Core::findDown<Schema::PhysicalDrive>(*root).at(0);
  const auto array = Core::findDown<Schema::Array>(*root).at(0);
  const auto ports = Core::findDown<Schema::Port>(*root);
  const auto reason = [](Core::Device& device) {
    const auto refusal = Core::operation(OPERATION_WRITE_DEVICE_BLINK).filter.refusal(device);
    return refusal ? value_of(*refusal, ATTR_NAME_UNAVAILABLE_REASON) : "";
  };
  const auto reasons = [&] { return std::vector{reason(controller), reason(*array), reason(*drive)}; };
  using Texts = std::vector<std::string>;
  EXPECT_EQ(reason(*root), "NOT_APPLICABLE");
  EXPECT_EQ(reasons(), Texts(3));

  controller.PublishFlag(ATTR_NAME_HBA_MIXED_MODE_SUPPORTED, true);
  EXPECT_EQ(reasons(), Texts(3, "ALL_PORTS_IN_HBA_MODE"));
  for (const auto& port : ports) port->Publish(ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_MIXED);
  EXPECT_EQ(reasons(), Texts(3));
  drive->getAssociation(ASSOCIATION_PORT_DEVICE).at(0)->Publish(ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_HBA);
  EXPECT_EQ(reasons(), (Texts{"", "", "PORT_IN_HBA_MODE"}));
  EXPECT_EQ(reason(*Core::findDown<Schema::DriveCage>(*root).at(0)), "UNKNOWN_PORT_MODE");
  Blink blink;
  EXPECT_TRUE(controller.perform(blink));
  EXPECT_EQ(blinking(arrays.controller), Numbers()) << "all drives hang on that port";

  controller.Publish(ATTR_NAME_PENDING_CONTROLLER_MODE, ATTR_VALUE_PENDING_CONTROLLER_MODE_HBA);
  EXPECT_EQ(reasons(), Texts(3, "CONTROLLER_IN_PENDING_HBA_MODE"));
  controller.Publish(ATTR_NAME_CONTROLLER_MODE, ATTR_VALUE_CONTROLLER_MODE_HBA);
  EXPECT_EQ(reasons(), Texts(3, "CONTROLLER_IN_HBA_MODE"));
  controller.PublishFlag(ATTR_NAME_HBA_MODE_LED_SUPPORT, true);
  EXPECT_EQ(reasons(), Texts(3));
  Blink again;
  EXPECT_TRUE(controller.perform(again));
  EXPECT_EQ(blinking(arrays.controller).size(), 5);
  controller.Publish(ATTR_NAME_OFA_STATUS, ATTR_VALUE_OFA_STATUS_FLUSHING);
  EXPECT_EQ(reasons(), Texts(3, "OFA_ACTIVE"));
}

}  // namespace
