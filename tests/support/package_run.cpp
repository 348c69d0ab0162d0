#include "tests/support/package_run.hpp"

#include <fstream>

#include "engine/hal/flash_device.hpp"

PackageRun::PackageRun() : context(new KestroComponent::RunContext{.logger = ComponentLogger(*terminal_, *terminal_)}) {
  context->directory = folder.path();
  context->hardware = hardware;
  context->component.parse(description);
  hardware->add("adapter", hardware->HbaAttrAdapterTypeValueGeneric);
  write_file("746469736b00.bin", image);  // for drives of any model
}

void PackageRun::add_drive(const std::string& id, Hardware::Attributes attributes, const std::string& controller) {
  attributes.insert({{hardware->PhysicalDriveAttrInterface, hardware->PhysicalDriveAttrInterfaceValueSAS},
                     {hardware->PhysicalDriveAttrVendor, hardware->PhysicalDriveAttrVendorValueQN},
                     {hardware->PhysicalDriveAttrModel, "QN XY100"},
                     {hardware->PhysicalDriveAttrFirmware, "0001"},
                     {hardware->PhysicalDriveAttrSerialNumber, "S" + id},
                     {hardware->PhysicalDriveAttrStatus, hardware->PhysicalDriveAttrStatusValueOk},
                     {hardware->PhysicalDriveAttrFastWrBufModes, "11"}});
  const bool behind_adapter = controller.starts_with("adapter");
  hardware->add(id, behind_adapter ? hardware->NonKestroDriveAttrNameType : hardware->PhysicalDriveAttrNameType,
                std::move(attributes), controller);
}

hal::FlashDeviceBase* PackageRun::device(const std::string& id) const {
  return dynamic_cast<hal::FlashDeviceBase*>(context->system.getDeviceTree()->findDevice(id));
}

void PackageRun::write_file(const std::string& name, const std::string& text) const {
  std::ofstream(folder / name, std::ios::binary) << text;
}
