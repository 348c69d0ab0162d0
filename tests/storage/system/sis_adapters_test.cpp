/*
 * Lists the adapters of the aacraid driver on simulated machines and checks the handles that
 * sisAdapters makes of them. What a handle says is drawn from the driver's entries under /proc,
 * the PCI list, answers to driver calls and the SCSI devices under /sys. The tests change one
 * source at a time and see which field changes, which substitute steps in, or whether the adapter
 * is dropped.
 */
#include "storage/system/sis_adapters.hpp"

#include <gtest/gtest.h>

#include "base/sis_driver.hpp"
#include "storage/system/device_handle.hpp"
#include "tests/support/machine.hpp"

namespace {

using Core::SysMod::DeviceField;
using Interface::SysMod::Discovery::sisAdapters;
using simulator::driver_ioctl;

/// A field of each adapter that is found.
std::vector<std::string> found(DeviceField field) {
  // Keeps the order in which the adapters are listed, so an adapter that is left out shows as a
  // gap in the expected texts.
  std::vector<std::string> texts;
  for (const std::string& handle : sisAdapters()) texts.emplace_back(device_field(handle, field));
  return texts;
}

using Texts = std::vector<std::string>;

TEST(SisAdapters, KeepTheirNumbersWhenOthersAreLeftOut) {
  const std::string controller = "controller driver=aacraid";
  const Machine machine{controller, controller, controller, controller};
  EXPECT_EQ(found(DeviceField::serial_number), (Texts{"AAC0", "AAC1", "AAC2", "AAC3"}));
  // An empty entry drops adapter 0, but the others keep their own numbers instead of moving up,
  // since the number also names the node a command is sent to.
  machine->entries["/proc/scsi/aacraid/0"] = [] { return ""; };
  EXPECT_EQ(found(DeviceField::node), (Texts{"/dev/aac1", "/dev/aac2", "/dev/aac3"}));
  // These changes add to the one above. A link that is absent and one that leads elsewhere each
  // rule an adapter out, so only number 3 remains.
  machine->links["/dev/aac1"] = host::Link::none;
  machine->links["/dev/aac2"] = host::Link::elsewhere;
  EXPECT_EQ(found(DeviceField::unique_key), Texts{"/proc/driver/aacraid/3"});
}

TEST(SisAdapters, AreKnownByTheirEntriesAndByThePciList) {
  const struct {
    // The two halves of an ID change places: 0x08009005 becomes 90050800. Without a PCI ID in the
    // entry, the first board is still matched to a device in the PCI list, and the second, 0801,
    // is not. An entry that cannot be read gives fixed IDs and a location of zeros.
    std::string entry, board, device, location;
  } cases[] = {{"Board ID: 0x08009005\nPCI ID: 0x028F9005\n", "90050800", "9005028F", "0000010000"},
               {"Board ID: 0x08009005\n", "90050800", "9005028F", "0000010000"},
               {"Board ID: 0x08019005\n", "90050801", "", "0000000000"},
               {"nothing\n", "90050565", "9005028F", "0000000000"}};
  const Machine machine{"controller driver=aacraid"};
  for (const auto& [entry, board, device, location] : cases) {
    machine->entries["/proc/scsi/aacraid/0"] = [&] { return entry; };
    EXPECT_EQ(found(DeviceField::board_id), Texts{board}) << entry;
    EXPECT_EQ(found(DeviceField::pci_id), Texts{device}) << entry;
    EXPECT_EQ(found(DeviceField::pci_location), Texts{location}) << entry;
  }
}

/// What the firmware answers to each question: whether there is more to ask, and that the address is all zero.
simulator::Answer firmware_answer(std::uint8_t features) {
  Sis_Fib fib;
  fib.data[offsetof(Sis_AdapterInfo, features)] = features;
  return {bytes_of(fib)};
}

TEST(SisAdapters, TakeCommandsWhereTheirFirmwareOrTheSystemSays) {
  const std::string controller = "controller driver=aacraid";
  {
    const Machine machine{controller};
    EXPECT_EQ(found(DeviceField::address), Texts{"SCSI:2:7:1"});
    EXPECT_EQ(found(DeviceField::parent_address), Texts{"SCSI:2:7:1"});
    // When the driver refuses to tell its version, the text of the entry takes its place.
    machine->traffic.disturb(simulator::Fault::refused, driver_ioctl(0x420EC));
    EXPECT_EQ(found(DeviceField::driver_version), Texts{"1.2.1-52011"}) << "as its entry tells";
    // The firmware now answers with an address of zeros, and as no device is there, the adapter is
    // left out altogether.
    machine->traffic.answer(driver_ioctl(0x42008), firmware_answer(1));
    EXPECT_EQ(found(DeviceField::address), Texts{}) << "nothing is at 0:0:0";
  }
  const struct {
    std::string name, type, model, address;
  } cases[] = {{"5:1:3:0", "13\n", "Kestro Adapter\n", "SCSI:0:3:0"},
               {"5:0:3:0", "13\n", "Kestro Adapter\n", "SCSI:0:3:0"},
               {"5:3:2:0", "13\n", "Kestro Adapter\n", "SCSI:2:2:0"},
               {"5:3:2:0", "0\n", "Kestro Adapter\n", ""},
               {"5:3:2:0", "13\n", "CAGE8\n", ""},
               {"5", "13\n", "Kestro Adapter\n", ""}};
  for (const auto& [name, type, model, address] : cases) {
    // A new machine for each case keeps the entries of one from being found in the next.
    const Machine machine{controller};
    machine->traffic.answer(driver_ioctl(0x42008), firmware_answer(0));
    machine->entries["/sys/class/scsi_device/" + name + "/device/type"] = [&] { return type; };
    machine->entries["/sys/class/scsi_device/" + name + "/device/model"] = [&] { return model; };
    EXPECT_EQ(found(DeviceField::address), address.empty() ? Texts{} : Texts{address}) << name << type << model;
  }
}

TEST(SisAdapters, AreKnownByTheNumberOfTheirHost) {
  const std::string controller = "controller driver=aacraid";
  const Machine machine{controller, controller};
  machine->traffic.answer(driver_ioctl(0x42008), firmware_answer(0));
  // With two adapters the host number decides which device belongs to which: host 0 gives target 3
  // to the first and host 1 gives target 5 to the second.
  for (const std::string place : {"0:1:3:0", "1:1:5:0"}) {
    machine->entries["/sys/class/scsi_device/" + place + "/device/type"] = [] { return "13\n"; };
    machine->entries["/sys/class/scsi_device/" + place + "/device/model"] = [] { return "Kestro Adapter\n"; };
  }
  EXPECT_EQ(found(DeviceField::address), (Texts{"SCSI:0:3:0", "SCSI:0:5:0"}));
  // The caller's predicate can turn down every adapter, even though both were found just before.
  EXPECT_TRUE(sisAdapters([](const auto&) { return false; }).empty()) << "they may not be found";
}

}  // namespace
