/*
 * Looks up a logical drive's address when the controller's list comes whole, when it comes at the
 * second attempt and when it is cut short twice, which leaves only the drive's number to go by.
 * Each lookup has its own Patience and iterator, so nothing carries over.
 */
#include "storage/system/listed_devices.hpp"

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
  // The size test spares a read of the bare header, so the fault hits the read that wants entries
  // too.
  const auto whole_list = [](const simulator::Passage& passage) {
    return simulator::scsi(0xC2)(passage) && passage.wanted > sizeof(Core::SysMod::ListHeader);
  };
  machine->traffic.disturb(simulator::Fault::cut_short, whole_list);
  EXPECT_EQ(address(0), "CISS:0000004000000000") << "it is asked for again";
  machine->traffic.disturb(simulator::Fault::cut_short, whole_list, 2);
  EXPECT_EQ(address(0), "BMIC:0");
}

}  // namespace
