/*
 * Prepares a run context over text hardware, with a generic adapter and a drive image in a
 * temporary folder. Tests then add drives, change the description or the task by parsing further
 * XML, and take the inventory, after which devices can be looked up in the tree. Both streams
 * given to the logger are the same one, so terminal() shows what goes to either.
 */
#include "tests/support/package_run.hpp"

#include <gtest/gtest.h>

#include <fstream>

#include "base/ddff.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/installer/options.hpp"
#include "engine/runtime/extensions.hpp"

PackageRun::PackageRun() : context(new KestroComponent::RunContext{.logger = ComponentLogger(*terminal_, *terminal_)}) {
  context->directory = folder.path();
  context->hardware = hardware;
  context->component.parse(description);
  hardware->add("adapter", names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA);
  write_file("746469736b00.bin", image);  // for drives of any model
}

void PackageRun::add_drive(const std::string& id, Hardware::Attributes attributes, const std::string& controller) {
  // insert leaves keys that are already there alone, so what the test passed wins over these
  // defaults.
  attributes.insert({{names::ATTR_NAME_INTERFACE, names::ATTR_VALUE_INTERFACE_SAS},
                     {names::PhysicalDriveAttrVendor, names::PhysicalDriveAttrVendorValueQN},
                     {names::PhysicalDriveAttrSPCRev, "4"},
                     {names::ATTR_NAME_DRIVE_MODEL, "QN XY100"},
                     {names::ATTR_NAME_FIRMWARE_REVISION, "0001"},
                     {names::ATTR_NAME_SERIAL_NUMBER, "S" + id},
                     {names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK},
                     {names::PhysicalDriveAttrFastWrBufModes, "11"}});
  // Goes by the beginning of the id, so "adapter2" counts as an adapter too, and a controller must
  // not be named like that.
  const bool behind_adapter = controller.starts_with("adapter");
  hardware->add(
      id,
      behind_adapter ? names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE : names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE,
      std::move(attributes), controller);
}

hal::FlashDeviceBase* PackageRun::device(const std::string& id) const {
  // Null when the tree's device is of another kind. Drives are found only once the inventory was
  // taken after they were added.
  return dynamic_cast<hal::FlashDeviceBase*>(context->system.getDeviceTree()->findDevice(id));
}

void PackageRun::write_file(const std::string& name, const std::string& text) const {
  std::ofstream(folder / name, std::ios::binary) << text;
}

void PackageRun::name_image(const std::string& name) const {
  context->component.parse(
      Extensions::String::replaceAll(description, "</component>",
                                     "<payload><Devices><Device><FirmwareImages><FileName>" + name +
                                         "</FileName></FirmwareImages></Device></Devices></payload></component>"));
}

void PackageRun::restrict(const std::string& expression) const {
  // The expression goes in as it is, so it has to be well-formed XML.
  context->task.parse(
      "<task><installation><install><install_caps online='yes'/></install></installation><dependencies>"
      "<description>Not here</description><restrictions>" +
      expression + "</restrictions></dependencies></task>");
}

void PackageRun::add_option(const char* option) const {
  const char* const words[] = {"CP000001.zvexe", option};
  EXPECT_FALSE(parseCommandLineOptions(*context, 2, words));
}

Hardware::Bytes PackageRun::waiting_package(std::string_view version) {
  payload::SENSE_DEFERRED_UPDATE_STATUS status{};
  status.DDFFStatus.dwStatus = DDFF::STATUS::DDFF_PENDING;
  // Copies at most the size of the field and adds no terminator. A shorter version is followed by
  // the zeros that status was initialized with.
  version.copy(status.DDFFREquest.sComponentROMVersion, sizeof status.DDFFREquest.sComponentROMVersion);
  return bytes_of(status);
}
