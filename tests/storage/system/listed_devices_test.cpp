#include <gtest/gtest.h>

#include "storage/system/logical_devices.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/roads.hpp"

namespace {

/// Otherwise the first logical drive would have the address of the controller.
TEST(ListedDevices, AreThoseThatCame) {
  const Machine machine{"controller\nsas-drive\nlogical-drive drives=1"};
  const std::string controller = device_handle(Protocol::ESXnQNKA, "0", controller_address.data(), "ARRAY_CONTROLLER");
  const auto address = [&](std::uint16_t drive) {
    Core::SysMod::Patience patience;
    const LogicalDeviceIterator devices(controller, patience);
    return std::string(Core::SysMod::device_field(devices.find(drive), Core::SysMod::DeviceField::address));
  };
  EXPECT_EQ(address(0), "CISS:0000004000000000");
  const auto second = [asked = 0](const simulator::Passage& passage) mutable {
    return simulator::scsi(0xC2)(passage) && ++asked == 2;
  };
  machine->traffic.disturb(simulator::Fault::cut_short, second);
  EXPECT_EQ(address(0), "BMIC:0");
}

}  // namespace
