// A simulated host with one drive behind a controller, and what becomes of it when it is read:
//
//   OneDrive drive("controller", "sas-drive state=failed");
//   expect(drive.read(), {{ATTR_NAME_STATUS, "FAILED"}});
#pragma once

#include "simulator/scsi_device.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace told {

using DriveStatus = payload::PHYSICAL_DRIVE_STATUS;
using Attributes = std::vector<std::pair<std::string_view, std::string_view>>;

class OneDrive {
 public:
  OneDrive(std::string_view controller, std::string_view drive) : machine({controller, drive}) {}

  void tells(std::function<void(DriveStatus&)> changes) { device().tells = std::move(changes); }
  simulator::ScsiDevice& device() {
    return *dynamic_cast<simulator::ScsiDevice*>(
        machine->device<KestroArray>("controller").at(std::array<std::uint8_t, 8>{0, 0, 0, 0, 0, 0, 0, 1}));
  }

  /// As a full read of the host leaves it in the tree.
  Schema::PhysicalDrive& read() {
    root_ = told::read(machine);
    return inTree();
  }
  /// The same after a read of the drive alone.
  Schema::PhysicalDrive& readAgain() {
    Core::DeviceOperation operation(names::OPERATION_READ_PHYSICAL_DRIVE_INFO);
    EXPECT_TRUE(inTree().perform(operation));
    return inTree();
  }
  Schema::PhysicalDrive& inTree() { return *Core::findDown<Schema::PhysicalDrive>(*root_).at(0); }
  Core::Device& controllerInTree() { return *root_->children().front(); }

  const Machine machine;

 private:
  std::shared_ptr<Schema::ModRoot> root_;
};

inline void expect(const Core::Device& drive, const Attributes& expected) {
  for (const auto& [attribute, value] : expected) EXPECT_EQ(value_of(drive, attribute), value) << attribute;
}

}  // namespace told
