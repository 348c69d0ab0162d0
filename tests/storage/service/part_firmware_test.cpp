// Firmware for the parts that a controller flashes itself.
#include "tests/storage/flash/flashable.hpp"

namespace {

using namespace names;
using simulator::Fault;
using Commands = std::vector<std::string>;

const simulator::Bytes image = simulator::firmware_image("part", "2", 512);

Flashable::Arguments with_image() { return {{ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(image)}}; }

TEST(PartFirmware, ReachesThePartThatItIsFor) {
  const Flashable found("controller\nenclosure\nsas-drive\nenclosure\nsas-drive");
  auto& controller = found.controller();
  const auto far_drive = std::make_shared<Schema::PhysicalDrive>("", 300, Schema::PhysicalDrive::unassigned);
  controller.receive(far_drive);
  const auto second_enclosure = Core::findDown<Schema::StorageEnclosure>(*found.root).at(1);
  const struct {
    Core::Device& device;
    std::string_view operation;
    const char* command;
    std::uint32_t part;
  } cases[] = {
      {controller, OPERATION_WRITE_FLASH_FBWC, "controller 27 00 00 00 00 00 6C 02 00 00", 0},
      {*far_drive, OPERATION_WRITE_FLASH_DRIVE_KESTRO_CARRIER, "controller 27 00 2C 01 00 00 6C 02 00 01", 0x2C010000},
      {*second_enclosure, OPERATION_WRITE_FLASH_BACKPLANE_PIC, "controller 27 00 01 02 00 00 6C 02 00 00", 0x01020000}};
  auto& simulated = found.machine->device<simulator::KestroArray>("controller");
  for (const auto& [device, operation, command, part] : cases) {
    EXPECT_TRUE(found.perform(device, operation, with_image())) << operation;
    EXPECT_EQ(found.sent().back(), command);
    EXPECT_EQ(simulated.part_images[part], image) << operation;

    found.machine->traffic.disturb(Fault::failed, simulator::bmic(0x6C));
    const Core::OperationReturn result = found.perform(device, operation, with_image());
    EXPECT_EQ(result.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_FAILURE) << operation;
    EXPECT_TRUE(result.hasAttribute(ATTR_NAME_SCSI_SENSE_KEY)) << operation;
  }
  EXPECT_EQ(found.sent().size(), 6);
  EXPECT_EQ(simulated.part_images.size(), 3);
}

TEST(PartFirmware, IsNotSentWhenNobodyKnowsWhereTo) {
  const Flashable found;
  auto& enclosure = found.the<Schema::StorageEnclosure>();
  enclosure.Clear(ATTR_NAME_BOX_INDEX);
  EXPECT_FALSE(found.perform(enclosure, OPERATION_WRITE_FLASH_BACKPLANE_PIC, with_image()));
  EXPECT_EQ(found.sent(), Commands());

  const auto alone = std::make_shared<Schema::PhysicalDrive>("", 0, Schema::PhysicalDrive::unassigned);
  EXPECT_FALSE(found.perform(*alone, OPERATION_WRITE_FLASH_DRIVE_KESTRO_CARRIER, with_image()));
  EXPECT_EQ(refusal(*alone, OPERATION_WRITE_FLASH_DRIVE_KESTRO_CARRIER),
            ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED);
  EXPECT_EQ(found.sent(), Commands());
}

TEST(PartFirmware, IsRefusedForAReason) {
  const Flashable found;
  Core::Device &controller = found.controller(), &drive = found.the<Schema::PhysicalDrive>(),
               &enclosure = found.the<Schema::StorageEnclosure>();
  const auto activation = ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE,
             bad_controller = ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK,
             bad_carrier = ATTR_VALUE_UNAVAILABLE_REASON_CARRIER_AUTHENTICATION_STATUS_NOT_OK,
             other_family = ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED,
             no_cache = ATTR_VALUE_UNAVAILABLE_REASON_WRITE_CACHE_NOT_SUPPORTED,
             no_module = ATTR_VALUE_UNAVAILABLE_REASON_WRITE_CACHE_NOT_INSTALLED,
             not_applicable = ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_APPLICABLE;
  const struct {
    Core::Device& device;
    std::string_view attribute, value, module, carrier, backplane;
  } cases[] = {// each adds to those before it
               {controller, ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ZANTRO,
                other_family, other_family, not_applicable},
               {controller, ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL,
                no_cache, bad_carrier, not_applicable},
               {controller, ATTR_NAME_QUORTEL_CACHE_SUPPORTED, ATTR_VALUE_QUORTEL_CACHE_SUPPORTED_TRUE, no_module,
                bad_carrier, not_applicable},
               {controller, ATTR_NAME_QUORTEL_CACHE_INSTALLED, ATTR_VALUE_QUORTEL_CACHE_INSTALLED_TRUE, "", bad_carrier,
                not_applicable},
               {drive, ATTR_NAME_CARRIER_AUTHENTICATION_STATUS, ATTR_VALUE_CARRIER_AUTHENTICATION_STATUS_OK, "", "",
                not_applicable},
               {enclosure, ATTR_NAME_BACKPLANE_PIC_PRESENT, ATTR_VALUE_BACKPLANE_PIC_PRESENT_TRUE, "", "", ""},
               {controller, ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_OK, bad_controller, "", ""},
               {controller, ATTR_NAME_OFA_STATUS, ATTR_VALUE_OFA_STATUS_INITIATE_PENDING, bad_controller, activation,
                activation}};
  for (const auto& [device, attribute, value, module, carrier, backplane] : cases) {
    device.Publish(attribute, value);
    EXPECT_EQ(refusal(controller, OPERATION_WRITE_FLASH_FBWC), module) << value;
    EXPECT_EQ(refusal(drive, OPERATION_WRITE_FLASH_DRIVE_KESTRO_CARRIER), carrier) << value;
    EXPECT_EQ(refusal(enclosure, OPERATION_WRITE_FLASH_BACKPLANE_PIC), backplane) << value;
  }
}

}  // namespace
